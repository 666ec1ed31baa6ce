#include "platform/preferences_store.h"
#include "store/file/local_store.h"
#include "store/file/row_reading.h"
#include "store/file/sync_columns.h"
#include "store/profiles/profile_repositories.h"
#include "store/vault/encryption_service.h"

static const QLatin1String oldPrefix("known_host_");

KnownHostDao::KnownHostDao(LocalStore &store, EncryptionService &encryption,
                           PreferencesStore *preferences)
    : m_store(store)
    , m_encryption(encryption)
    , m_preferences(preferences)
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
    record.fingerprint = fingerprints.value(0);
    record.fingerprintSha256 = fingerprints.value(1);
    record.keyType = row.text(4);
    record.createdAt = row.text(5);
    return record;
}

// An old entry is "known_host_10_0_0_5_2222" with the MD5 text as its value. A name that does not
// end in a port is one of port 22.
static KnownHostRecord fromOldEntry(const QString &name, const QString &fingerprint)
{
    KnownHostRecord record;
    record.fingerprint = fingerprint;
    const QStringList parts = name.split(QLatin1Char('_'));
    bool hasPort = false;
    const int port = parts.last().toInt(&hasPort);
    if (hasPort) {
        record.port = port;
        record.host = parts.mid(2, parts.size() - 3).join(QLatin1Char('.'));
    }
    if (record.host.isEmpty())
        record.host = name.mid(oldPrefix.size());
    return record;
}

void KnownHostDao::moveOldEntries()
{
    // Not tried again before the next start, whatever happens.
    PreferencesStore *preferences = std::exchange(m_preferences, nullptr);
    if (!preferences)
        return;
    QStringList names = preferences->names();
    names.removeIf([](const QString &name) { return !name.startsWith(oldPrefix); });
    if (names.isEmpty())
        return;
    try {
        const QList<KnownHostRecord> known = readAll().rows;
        for (const QString &name : std::as_const(names)) {
            const KnownHostRecord old = fromOldEntry(name, preferences->value(name).toString());
            // What the user trusted since then holds.
            const bool isKnown = std::ranges::any_of(known, [&old](const KnownHostRecord &record) {
                return record.host == old.host && record.port == old.port;
            });
            if (!old.fingerprint.isEmpty() && !isKnown)
                insert(old);
            preferences->setValue(name, {});
        }
        if (const QString error = preferences->save(); !error.isEmpty())
            throw StoreError(error);
        qCInfo(storeLog, "Migrated %d known hosts from the preferences to SQLite successfully.",
               int(names.size()));
    } catch (const StoreError &error) {
        qCWarning(storeLog, "Failed to migrate known hosts: %s", error.what());
    }
}

LoadedRows<KnownHostRecord> KnownHostDao::loadAll()
{
    m_encryption.requireKey();
    moveOldEntries();
    return readAll();
}

LoadedRows<KnownHostRecord> KnownHostDao::readAll()
{
    SqliteStatement rows = m_store.database().prepare(
        "SELECT id, host, port, fingerprint, key_type, created_at FROM known_hosts_table"
        " ORDER BY rowid");
    return readRows<KnownHostRecord>(
        rows, "Error decrypting Known Host",
        [this](const SqliteStatement &row) { return readKnownHost(row, m_encryption); });
}

void KnownHostDao::insert(const KnownHostRecord &record)
{
    QString fingerprints = record.fingerprint;
    if (!record.fingerprintSha256.isEmpty())
        fingerprints += QLatin1Char(' ') + record.fingerprintSha256;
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
