/*
 * Stores the keys by which SSH servers are recognised, with host and fingerprints encrypted and
 * port and key type in plain columns. Since a host cannot be searched for in SQL, finding one
 * means decrypting the rows and comparing them here. An insert takes this way too: it first
 * deletes what is stored for the same host and port, which loads all rows and deletes the matches
 * by id.
 */
#include "store/encryption_service.h"
#include "store/local_store.h"
#include "store/profile_repositories.h"
#include "store/row_reading.h"

KnownHostDao::KnownHostDao(LocalStore &store, EncryptionService &encryption)
    : m_store(store)
    , m_encryption(encryption)
{ }

static KnownHostRecord readKnownHost(const SqliteStatement &row,
                                     const EncryptionService &encryption)
{
    KnownHostRecord record;
    record.id = row.text(0);
    record.host = encryption.decryptText(row.text(1));
    record.port = int(row.integer(2));
    // Both fingerprints in one text; older rows know MD5 alone.
    const QStringList fingerprints = encryption.decryptText(row.text(3)).split(QLatin1Char(' '));
    // value() answers an empty text for a part that is not there, so a row with a single
    // fingerprint gets an empty SHA-256 and no failure.
    record.fingerprint = fingerprints.value(0);
    record.fingerprintSha256 = fingerprints.value(1);
    record.keyType = row.text(4);
    record.createdAt = row.text(5);
    return record;
}

LoadedRows<KnownHostRecord> KnownHostDao::loadAll()
{
    // Through this call insert() and deleteByHostPort() need the device key as well; deleteById()
    // and clearAll() do without it.
    m_encryption.requireKey();
    SqliteStatement rows = m_store.database().prepare(
        "SELECT id, host, port, fingerprint, key_type, created_at FROM known_hosts_table"
        " ORDER BY rowid");
    return readRows<KnownHostRecord>(
        rows, "Error decrypting Known Host",
        [this](const SqliteStatement &row) { return readKnownHost(row, m_encryption); });
}

void KnownHostDao::insert(const KnownHostRecord &record)
{
    // "aa:bb" and "SHA256:xyz" become "aa:bb SHA256:xyz". The first fingerprint must not contain a
    // space, because reading splits the text there.
    QString fingerprints = record.fingerprint;
    if (!record.fingerprintSha256.isEmpty())
        fingerprints += QLatin1Char(' ') + record.fingerprintSha256;
    // Deleting and inserting belong together, or a failed insert would lose the entry that was
    // known before. deleteByHostPort() opens a transaction of its own inside this one.
    m_store.transaction([&] {
        deleteByHostPort(record.host, record.port);
        m_store.database().run(
            "INSERT OR REPLACE INTO known_hosts_table (id, host, port, fingerprint, key_type,"
            " created_at) VALUES (?, ?, ?, ?, ?, ?)",
            record.id.isEmpty() ? generateUuidV4() : record.id,
            m_encryption.encryptText(record.host), record.port,
            m_encryption.encryptText(fingerprints), record.keyType,
            record.createdAt.isEmpty() ? localNowText() : record.createdAt);
    });
}

int KnownHostDao::deleteByHostPort(const QString &host, int port)
{
    // Each encryption of a host gives another text, so that SQL cannot find it.
    return m_store.transaction([&] {
        int deleted = 0;
        // Goes on after a match, so duplicates of the same host and port are deleted too. The
        // answer is 0 when none matches.
        for (const KnownHostRecord &record : loadAll().rows) {
            if (record.host == host && record.port == port)
                deleted += deleteById(record.id);
        }
        return deleted;
    });
}

int KnownHostDao::deleteById(const QString &id)
{
    return m_store.database().run("DELETE FROM known_hosts_table WHERE id = ?", id);
}

int KnownHostDao::clearAll()
{
    return m_store.database().run("DELETE FROM known_hosts_table");
}
