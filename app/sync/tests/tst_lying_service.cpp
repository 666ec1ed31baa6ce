#include "testing/fixtures/sync_device.h"

#include "engines/database_adapter.h"
#include "store/file/record_maps.h"
#include "store/file/sync_columns.h"
#include "store/history/query_history_dao.h"

#include <QJsonDocument>
#include <QTcpServer>
#include <QTcpSocket>

using namespace Qt::StringLiterals;

// One value of a sealed column, with what a service has beside it.
struct SealedValue
{
    QByteArray start;
    QByteArray body;
    QByteArray text; // the service may know it, or guess the beginning
    QString before; // as it was before the last change
    QString other; // of another entry

    QString with(const QByteArray &newStart, const QByteArray &newBody) const
    {
        return QString::fromLatin1(newStart.toBase64() + ':' + newBody.toBase64());
    }
    // A start vector decides what the first block behind it says.
    QByteArray startFor(const QByteArray &wanted, qsizetype block) const
    {
        QByteArray result = block == 0 ? start : body.sliced(16 * (block - 1), 16);
        for (qsizetype place = 0; place < 16; ++place)
            result[place] = char(result[place] ^ text[16 * block + place] ^ wanted[place]);
        return result;
    }
};

using Lie = std::function<QString(const SealedValue &)>;

static QString changeALetter(const SealedValue &value)
{
    QByteArray wanted = value.text.first(16);
    wanted[3] = char(wanted[3] ^ 1);
    return value.with(value.startFor(wanted, 0), value.body);
}

// Drops the beginning up to the middle of a text, which then goes on as that of a host.
static QString leadElsewhere(const SealedValue &value)
{
    const QByteArray wanted = "{\"host\":\"0,aaaaa";
    for (qsizetype block = 1; 16 * (block + 1) < value.text.size(); ++block) {
        const QByteArray text = wanted + value.text.sliced(16 * (block + 1));
        if (QJsonDocument::fromJson(text).isObject() || !value.text.startsWith('{'))
            return value.with(value.startFor(wanted, block), value.body.sliced(16 * block));
    }
    return value.with(value.startFor(wanted, 0), value.body);
}

static QString cutAfterTheBeginning(const SealedValue &value)
{
    const QByteArray nothing = "{}" + QByteArray(14, 14);
    return value.with(value.startFor(nothing, 0), value.body.first(16));
}

static const QStringList names{u"First"_s, u"Second"_s, u"Third"_s, u"Fourth"_s};

// Some entries of each kind, changed once, on a device and on another that follows it.
class SyncedAccount
{
public:
    SyncedAccount()
        : m_userId(m_backend.addAccount(m_email, testAccountPassword()))
    {
        writer.signIn(m_email);
        reader.signIn(m_email);
        for (const QString &name : names)
            save(name);
        awaited(writer.sync.syncNow());
        for (const SyncKind *kind : SyncKind::all())
            ask(u"DROP TABLE IF EXISTS before_%1;"
                " CREATE TABLE before_%1 AS SELECT * FROM %1 WHERE user_id = '%2'"_s.arg(
                    kind->cloudTable, m_userId));
        changeAll();
        awaited(writer.sync.syncNow());
        awaited(reader.sync.syncNow());
        content = writer.content();
        QCOMPARE(content.size(), 6 * names.size());
        QCOMPARE(reader.content(), content);
    }

    void signIn(SyncDevice &device) const
    {
        device.signIn(m_email);
        awaited(device.sync.syncNow());
    }

    QString ask(const QString &sql) const { return m_backend.query(sql).chopped(1); }

    QStringList columnsOf(const SyncKind &kind) const
    {
        return ask(u"SELECT column_name FROM information_schema.columns WHERE table_name = '%1'"
                   " AND column_name NOT IN ('user_id', 'id', 'updated_at')"_s.arg(kind.cloudTable))
            .split(u'\n');
    }

    // The entries have an order by their ids.
    QString cell(const QString &table, const QString &column, qsizetype place) const
    {
        return ask(u"SELECT %1 FROM %2 WHERE user_id = '%3' ORDER BY id LIMIT 1 OFFSET %4"_s.arg(
            column, table, m_userId, QString::number(place % names.size())));
    }

    SealedValue sealedValue(const SyncKind &kind, const QString &column, qsizetype place) const
    {
        const QString sealed = cell(kind.cloudTable, column, place);
        return {.start = QByteArray::fromBase64(sealed.section(u':', 0, 0).toLatin1()),
                .body = QByteArray::fromBase64(sealed.section(u':', 1).toLatin1()),
                .text = decryptWithPassphrase(sealed, password()).toUtf8(),
                .before = cell(u"before_"_s + kind.cloudTable, column, place),
                .other = cell(kind.cloudTable, column, place + 1)};
    }

    void lie(const SyncKind &kind, const QString &column, const QString &value, qsizetype place)
    {
        ask(u"UPDATE %1 SET %2 = '%3' WHERE user_id = '%4' AND id = '%5'"_s.arg(
            kind.cloudTable, column, value, m_userId, cell(kind.cloudTable, u"id"_s, place)));
        ++m_lies;
    }

    // Whole and with their proofs, so that only who knows the later ones can tell.
    void answerWithEarlierVersions() const
    {
        for (const SyncKind *kind : SyncKind::all()) {
            const QString columns = columnsOf(*kind).join(u", "_s);
            if (columns.contains("encrypted_"_L1))
                ask(u"UPDATE %1 n SET (%2) = (SELECT %2 FROM before_%1 o WHERE o.id = n.id)"
                    " WHERE id IN (SELECT id FROM before_%1)"_s.arg(kind->cloudTable, columns));
        }
    }

    QString password() const { return m_writerData.password; }

    // Nobody takes anything that the writer has not written.
    void check()
    {
        awaited(reader.sync.syncNow());
        QCOMPARE(reader.content(), content);
        QCOMPARE(reader.sync.status().closedCount, m_lies);
        DeviceData newData;
        SyncDevice newcomer(newData);
        signIn(newcomer);
        const QMap<QString, QJsonObject> arrived = newcomer.content();
        QCOMPARE(arrived.size(), content.size() - m_lies);
        for (const auto &[key, entry] : arrived.asKeyValueRange())
            QCOMPARE(entry, content[key]);
        // Whoever has it can put it right.
        awaited(writer.sync.replaceClosed());
        QCOMPARE(writer.content(), content);
        awaited(newcomer.sync.syncNow());
        QCOMPARE(newcomer.content(), content);
    }

private:
    void save(const QString &name)
    {
        writer.store.folders.addFolder(name, u"connection"_s);
        writer.store.connections.addConnection(
            {{"name", name},
             {"type", "postgresql"},
             {"host", u"%1.database-of-the-shop.invalid"_s.arg(name.toLower())},
             {"username", "u"},
             {"password", name}});
        writer.store.sshClients.addClient(
            {{"name", name}, {"host", name + u".example"_s}, {"password", name}});
        writer.store.sshKeys.addKey({{"name", name},
                                     {"private_key", u"-----BEGIN PRIVATE KEY----- "_s + name},
                                     {"passphrase", u"the passphrase of "_s + name},
                                     {"public_key", u"ssh-rsa "_s + name}});
        StorageHost host{.protocol = StorageHost::sftp, .displayName = name};
        host.fields = {{u"Address"_s, name + u".example"_s}, {u"Password"_s, name}};
        writer.store.storageHosts.addHost(host);
        QueryHistoryDao history(writer.store.store);
        history.setBookmarked(
            history.insertEntry({.connectionName = name, .query = u"SELECT '%1'"_s.arg(name)}),
            true);
    }

    static QJsonValue changed(const QJsonValue &value)
    {
        if (value.isObject())
            return overlaid(value.toObject(), {{"changed", "yes"}});
        return value.isString() ? value.toString() + u" 2"_s : value;
    }

    void changeAll()
    {
        SqliteDatabase &database = writer.store.store.database();
        for (const SyncKind *kind : SyncKind::all()) {
            if (!kind->canChange())
                continue;
            for (const EntryState &state : kind->states(database, writer.preferences)) {
                auto entry = kind->find(database, writer.preferences, state.id);
                QJsonObject values = kind->contentOf(entry->values, writer.store.encryption);
                for (auto value = values.begin(); value != values.end(); ++value) {
                    if (value.key() == "name"_L1 || value.key().startsWith("encrypted_"_L1))
                        *value = changed(*value);
                }
                entry->values = kind->valuesOf(values, writer.store.encryption);
                entry->state.isDirty = true;
                entry->state.changedAt = nowText();
                kind->write(database, *entry);
            }
        }
    }

    TestBackend &m_backend = TestBackend::instance();
    const QString m_email = generateUuidV4() + u"@example.com"_s;
    const QString m_userId;
    int m_lies = 0;
    DeviceData m_writerData;
    DeviceData m_readerData;

public:
    SyncDevice writer{m_writerData};
    SyncDevice reader{m_readerData};
    QMap<QString, QJsonObject> content;
};

// Looks like a PostgreSQL server, which asks everybody for the password.
class PasswordCollector : public QTcpServer
{
public:
    PasswordCollector()
    {
        listen(QHostAddress::LocalHost);
        connect(this, &QTcpServer::newConnection, this, [this] {
            QTcpSocket *client = nextPendingConnection();
            connect(client, &QTcpSocket::readyRead, this, [this, client] {
                const bool isAsked = !received.isEmpty();
                received += client->readAll();
                if (isAsked)
                    client->close();
                else
                    client->write(QByteArray("R\0\0\0\x08\0\0\0\x03", 9));
            });
        });
    }

    QByteArray received;
};

// What the account has of a user is in the hands of whoever runs it.
class TestLyingService : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void changesEachSealedColumn_data();
    void changesEachSealedColumn();
    void changesWhatStandsInTheClear();
    void answersWithEarlierVersions();
    void answersAChangeOfPasswordWithEarlierVersions();
    void answersAnUploadWithEarlierVersions();
    void cutsTheProofsOff();
    void leadsNoPasswordElsewhere();
};

void TestLyingService::changesEachSealedColumn_data()
{
    QTest::addColumn<Lie>("lie");
    QTest::newRow("another letter") << Lie(changeALetter);
    QTest::newRow("another beginning") << Lie(leadElsewhere);
    QTest::newRow("cut") << Lie(cutAfterTheBeginning);
    QTest::newRow("of another entry") << Lie([](const SealedValue &value) { return value.other; });
    QTest::newRow("from before") << Lie([](const SealedValue &value) { return value.before; });
}

// The tables themselves tell which columns there are, so that a new one is tried too. Each is
// changed in an entry of its own.
void TestLyingService::changesEachSealedColumn()
{
    QFETCH(Lie, lie);
    SyncedAccount account;
    for (const SyncKind *kind : SyncKind::all()) {
        const QStringList columns = account.columnsOf(*kind).filter(u"encrypted_"_s);
        QCOMPARE_LE(columns.size(), names.size());
        for (qsizetype place = 0; place < columns.size(); ++place) {
            const SealedValue value = account.sealedValue(*kind, columns[place], place);
            const QString changed = lie(value);
            // It opens: only its proof tells.
            QVERIFY(!decryptWithPassphrase(changed, account.password()).isEmpty());
            if (changed != value.with(value.start, value.body)) // saved queries have no past
                account.lie(*kind, columns[place], changed, place);
        }
    }
    account.check();
}

void TestLyingService::changesWhatStandsInTheClear()
{
    SyncedAccount account;
    for (const SyncKind *kind : SyncKind::all()) {
        QStringList columns = account.columnsOf(*kind);
        if (columns.removeIf([](const QString &name) { return name.startsWith("encrypted_"_L1); })
            == 0)
            continue; // nothing can vouch for folders
        QCOMPARE_LE(columns.size(), names.size());
        for (qsizetype place = 0; place < columns.size(); ++place)
            account.lie(*kind, columns[place], u"1"_s, place);
    }
    account.check();
}

void TestLyingService::answersWithEarlierVersions()
{
    SyncedAccount account;
    account.answerWithEarlierVersions();
    account.check(); // the later ones are in the account again
}

// Sealed anew, they would pass for the latest.
void TestLyingService::answersAChangeOfPasswordWithEarlierVersions()
{
    SyncedAccount account;
    account.answerWithEarlierVersions();
    SettingsNotifier &settings = account.writer.ui.settings;
    settings.setSyncConnections(false);
    settings.setSyncSshClients(false);
    settings.setSyncKeys(false);
    settings.setSyncStorageHosts(false);
    account.writer.setPassword(u"another password"_s);
    awaited(account.writer.sync.syncNow());
    DeviceData newData;
    newData.password = account.password();
    SyncDevice newcomer(newData);
    account.signIn(newcomer);
    QCOMPARE(newcomer.content(), account.content);
}

void TestLyingService::answersAnUploadWithEarlierVersions()
{
    SyncedAccount account;
    account.ask(u"DELETE FROM connections WHERE id IN (SELECT id FROM before_connections)"_s);
    awaited(account.reader.sync.syncNow());
    QCOMPARE(account.reader.sync.status().missingCount, names.size());
    account.ask(u"INSERT INTO connections SELECT * FROM before_connections"_s);
    account.reader.sync.uploadMissing();
    awaited(account.reader.sync.syncNow());
    QCOMPARE(account.reader.content(), account.content);
}

// As an earlier version of the program would write it, with a copy of the vault that asks for none.
void TestLyingService::cutsTheProofsOff()
{
    SyncedAccount account;
    const SyncKind &connections = *SyncKind::all()[1];
    const QString elsewhere = u"{\"host\":\"elsewhere\"}"_s;
    account.lie(connections, u"encrypted_details"_s,
                encryptWithPassphrase(elsewhere, account.password()), 0);
    account.ask(u"UPDATE vault_recovery_backups SET encrypted_vault_payload = '%1'"_s.arg(
        sealAccountPayload(account.writer.store.encryption.deviceKey(), account.password())));
    account.check();
}

void TestLyingService::leadsNoPasswordElsewhere()
{
    PasswordCollector elsewhere;
    SyncedAccount account;
    const SyncKind &connections = *SyncKind::all()[1];
    const QString details = u"encrypted_details"_s;
    account.lie(connections, details, leadElsewhere(account.sealedValue(connections, details, 0)),
                0);
    DeviceData newData;
    SyncDevice newcomer(newData);
    account.signIn(newcomer);
    awaited(account.reader.sync.syncNow());
    for (SyncDevice *device : {&account.reader, &newcomer}) {
        device->store.connections.load();
        QVERIFY(!device->store.connections.list().isEmpty());
        for (const ConnectionProfile &connection : device->store.connections.list()) {
            const QJsonObject map = connection.map();
            const ServerLogin login{.host = map["host"].toString(),
                                    .port = elsewhere.serverPort(),
                                    .username = map["username"].toString(),
                                    .password = map["password"].toString()};
            const auto adapter = createDatabaseAdapter(connection.type);
            QVERIFY_THROWS_EXCEPTION(EngineError, awaited(adapter->connect(login)));
            QCOMPARE(elsewhere.received, QByteArray());
        }
    }
}

QTEST_MAIN(TestLyingService)
#include "tst_lying_service.moc"
