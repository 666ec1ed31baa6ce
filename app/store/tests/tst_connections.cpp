/*
 * Drives the connection and folder lists, and the SSH clients and SFTP hosts linked to them,
 * against a real store file in a temporary folder. The first tests check the rules for engines
 * alone; the later ones save, edit, move and delete, and force failures with SQL triggers and
 * spoiled rows. Lists stands for one running program, so a second one on the same fixture acts
 * like a restart. Results are read from the lists, from the repositories or straight from the
 * tables, depending on which of them has to be right. Within a test the steps build on the ids of
 * earlier saves, so their order counts.
 */
#include "platform/app_environment.h"
#include "store/no_cloud.h"
#include "store/profiles/connections_notifier.h"
#include "store/profiles/folders_notifier.h"
#include "store/profiles/ssh_clients_notifier.h"
#include "store/profiles/storage_hosts_notifier.h"
#include "store/tests/store_fixture.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <QSemaphore>
#include <QSignalSpy>

// The lists of one running program; several may share the file of the fixture.
struct Lists
{
    explicit Lists(StoreFixture &fixture)
        : writer(fixture.store, fixture.encryption, cloud)
        , connections(fixture.repositories, writer)
        , folders(fixture.repositories, writer)
    {
        // Loaded at once, so a new Lists shows what the file holds at that moment.
        connections.load();
        folders.load();
    }

    // An id that the list does not know gives default settings instead of a null pointer to trip
    // over.
    ConnectionSettings settings(const QString &id) const
    {
        const ConnectionProfile *profile = connections.find(id);
        return profile ? ConnectionSettings::fromMap(profile->map()) : ConnectionSettings();
    }

    NoSync sync;
    // Points at the member above, which is therefore built before and destroyed after everything
    // that can reach it.
    CloudServices cloud{.sync = &sync};
    ProfileWriter writer;
    ConnectionsNotifier connections;
    FoldersNotifier folders;
};

// Fills server, jump host and proxy, so that a part lost from the route shows. The password has
// spaces at both ends, which have to survive.
static ConnectionSettings behindTunnel(const QString &name)
{
    ConnectionSettings settings;
    settings.name = name;
    settings.host = "db.example";
    settings.port = 5432;
    settings.password = " s3cret ";
    settings.useSSH = true;
    settings.route.server = {.host = "ssh.example", .username = "me", .password = "pw"};
    settings.route.useJumpHost = true;
    settings.route.jump = {.host = "jump.example", .username = "me", .password = "pw"};
    settings.route.useProxy = true;
    settings.route.proxy.host = "proxy.example";
    return settings;
}

// Answers the time and the encrypted bytes of a row as one text, for comparing before and after.
// Even a rewrite with the same content shows, since every encryption gives other bytes. The table
// name is joined in because SQL cannot bind it; a missing row gives an empty text.
static QByteArray storedRow(StoreFixture &fixture, const char *table, const QString &id)
{
    SqliteStatement row
        = fixture.store.database().prepare(QByteArray("SELECT quote(updated_at) || quote(")
                                           + "encrypted_details) FROM " + table + " WHERE id = ?");
    row.bind(id);
    return row.next() ? row.bytes(0).toByteArray() : QByteArray();
}

// Counts what is in the table, including rows that are only marked as deleted. The -1 can never
// equal an expected count.
static qint64 countRows(StoreFixture &fixture, const char *table)
{
    SqliteStatement count
        = fixture.store.database().prepare(QByteArray("SELECT count(*) FROM ") + table);
    return count.next() ? count.integer(0) : -1;
}

class TestConnections : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void knowsTheEngines_data()
    {
        QTest::addColumn<int>("port");
        QTest::addColumn<QString>("database");
        QTest::addColumn<QString>("label");
        QTest::addColumn<bool>("allDatabases");
        QTest::addColumn<quint32>("color");
        QTest::newRow("MySQL") << 3306 << "mysql"
                               << "Database Name" << true << 0xFFFFAB40;
        QTest::newRow("PostgreSQL") << 5432 << "postgres"
                                    << "Database Name" << true << 0xFF2196F3;
        // A file has no port, so 0 stands for none.
        QTest::newRow("SQLite") << 0 << "postgres"
                                << "Database" << false << 0xFF9E9E9E;
        QTest::newRow("MSSQL") << 1433 << "master"
                               << "Database Name" << true << 0xFF3F51B5;
        QTest::newRow("AWS Redshift") << 5439 << "dev"
                                      << "Database Name" << true << 0xFF673AB7;
        QTest::newRow("Oracle") << 1521 << "orcl"
                                << "Service Name / SID" << false << 0xFFEA1C24;
        // An engine nobody knows keeps its name but gets no port, the plain label and the same
        // color as PostgreSQL.
        QTest::newRow("Somebase") << 0 << "postgres"
                                  << "Database" << false << 0xFF2196F3;
    }
    void knowsTheEngines()
    {
        // The tag of the row is the name as it is stored, so the first compare also shows that
        // text() gives back what fromText() took.
        const auto engine = EngineType::fromText(QTest::currentDataTag());
        QCOMPARE(engine.text(), QTest::currentDataTag());
        QTEST(defaultPortForEngine(engine), "port");
        QTEST(defaultDatabaseForEngine(engine), "database");
        QTEST(databaseFieldLabel(engine), "label");
        QTEST(offersAllDatabases(engine), "allDatabases");
        QTEST(engine.row().cardColor, "color");
    }

    void keepsTheStrengthOfSsl_data()
    {
        QTest::addColumn<EngineType::Id>("engine");
        QTest::addColumn<QString>("mode");
        QTest::addColumn<QString>("result");
        QTest::newRow("kept") << EngineType::CockroachDb << "verify-full"
                              << "verify-full";
        // The modes are spelled differently by engine: the same strength is verify-full for
        // PostgreSQL and verify_identity for MariaDB.
        QTest::newRow("to MariaDB") << EngineType::MariaDb << "verify-full"
                                    << "verify_identity";
        QTest::newRow("from MySQL") << EngineType::PostgreSql << "verify_ca"
                                    << "verify-ca";
        QTest::newRow("new MySQL") << EngineType::MySql << "require"
                                   << "required";
        // Where the engine does not offer the strength, the result is still a mode that encrypts.
        QTest::newRow("no such strength") << EngineType::SqlServer << "verify-full"
                                          << "required";
        // SSL is switched on, so a mode that turns it off cannot stand and becomes the engine's
        // plain encrypted one.
        QTest::newRow("off while on") << EngineType::PostgreSql << "disable"
                                      << "require";
        QTest::newRow("off elsewhere") << EngineType::MySql << "disable"
                                       << "required";
        // An engine without SSL answers disabled, whatever was asked for.
        QTest::newRow("no SSL at all") << EngineType::Sqlite << "require"
                                       << "disabled";
    }
    void keepsTheStrengthOfSsl()
    {
        QFETCH(EngineType::Id, engine);
        QFETCH(QString, mode);
        QTEST(sslModeWhileOn(engine, mode), "result");
    }

    void hidesEnginesByTheEnvironment()
    {
        QTemporaryDir folder;
        QFile file(folder.filePath("env"));
        QVERIFY(file.open(QIODevice::WriteOnly));
        file.write("SHOW_AMAZON_AURORA_MYSQL=yes\nSHOW_ORACLE=TRUE\nSHOW_MSSQL=\n");
        // Closed before loading, so that the buffered text is really in the file.
        file.close();
        AppEnvironment environment;
        // SQL Server is the second argument of every call. It stays shown below although its own
        // switch is empty.
        const auto shown = [&environment](EngineType::Id engine) {
            return isEngineShown(engine, EngineType::SqlServer, environment);
        };
        QVERIFY(shown(EngineType::AuroraMySql)); // nothing was loaded
        QCOMPARE(environment.load(file.fileName()), "");
        // The value "yes" does not switch an engine on, while "TRUE" does for Oracle.
        QVERIFY(!shown(EngineType::AuroraMySql));
        QVERIFY(shown(EngineType::Oracle));
        // The file has no line for MySQL, and an engine without a switch is shown.
        QVERIFY(shown(EngineType::MySql));
        QVERIFY(shown(EngineType::SqlServer));
    }

    void storesTheSameKeysAgain()
    {
        StoreFixture fixture;
        QList<EngineType> engines = allEngines();
        // A profile with an engine unknown to this program must survive a save too.
        engines.append(EngineType::fromText("Somebase"));
        for (const EngineType &engine : engines) {
            ConnectionSettings settings = behindTunnel(engine.text());
            settings.engine = engine;
            settings.database = engine.isFile() ? "/data/a b.db" : "shop";
            settings.caCertId = "certificate";
            // This Lists is gone at the end of the statement, so the next one can get the profile
            // only from the file.
            const ConnectionSettings saved
                = Lists(fixture).connections.saveConnection({settings}).connection;

            const Lists afterRestart(fixture);
            const QJsonObject stored = afterRestart.connections.find(saved.id)->map();
            const QJsonObject map = saved.toMap();
            // Makes a key that was added or dropped show up; whoever changes the fields of a
            // connection changes this number with them.
            QCOMPARE(map.size(), 45);
            // Only the keys of toMap() are compared, so the stored profile may hold others
            // besides.
            for (const QString &key : map.keys())
                QCOMPARE(std::pair(key, stored.value(key)), std::pair(key, map.value(key)));
            QCOMPARE(afterRestart.settings(saved.id).toMap(), map);
        }
    }

    void readsOlderProfiles_data()
    {
        QTest::addColumn<QByteArray>("profile");
        QTest::addColumn<QString>("target");
        QTest::newRow("address in one") << QByteArray(R"({"host":"10.1.2.3:6543","database":"d",
            "username":"u","password":"p"})")
                                        << "PostgreSQL u:p@10.1.2.3:6543/d";
        // A missing port is taken from the engine, here 3306.
        QTest::newRow("no port") << QByteArray(R"({"type":"MySQL","host":"10.1.2.3"})")
                                 << "MySQL :@10.1.2.3:3306/";
        QTest::newRow("port as text")
            << QByteArray(R"({"dbHost":"h","dbPort":"5433"})") << "PostgreSQL :@h:5433/";
        // 70000 is above 65535 and so no port. It becomes 0 and not the engine's default, unlike a
        // port that is missing.
        QTest::newRow("no port at all")
            << QByteArray(R"({"dbHost":"h","dbPort":70000})") << "PostgreSQL :@h:0/";
        // A null counts like a missing key, so engine and port get their defaults.
        QTest::newRow("null texts")
            << QByteArray(R"({"type":null,"dbHost":null,"dbName":null})") << "PostgreSQL :@:5432/";
        // The descriptor wins over the separate host "old". It gives host db1, port 1522 and the
        // service name as the database, and its protocol tcps turns SSL on. Spaces, quotes and
        // small letters in it do no harm.
        QTest::newRow("connect descriptor")
            << QByteArray(R"x({"type":"Oracle","useOracleConnectionString":true,"dbHost":"old",)x"
                          R"x("dbName":"(DESCRIPTION=(ADDRESS=(PROTOCOL=tcps)(host = 'db1'))x"
                          R"x((PORT=1522))(CONNECT_DATA=(SERVICE_NAME=sales)))"})x")
            << "Oracle tls :@db1:1522/sales";
        // A SID is no service name, so the whole descriptor stays as the database. Host db1 is
        // still taken from it, and the missing port becomes 1521.
        QTest::newRow("connect descriptor with a SID")
            << QByteArray(R"x({"type":"Oracle","dbHost":"old",)x"
                          R"x("dbName":"(DESCRIPTION=(HOST=db1)(SID=ERP))"})x")
            << "Oracle :@db1:1521/(DESCRIPTION=(HOST=db1)(SID=ERP))";
        // For a file the path moves from the host to the database. The target then has two
        // slashes: the one of the format and the first of the path.
        QTest::newRow("file") << QByteArray(R"({"type":"SQLite","host":"/a/b.db","dbPort":0})")
                              << "SQLite :@:0//a/b.db";
    }
    void readsOlderProfiles()
    {
        QFETCH(QByteArray, profile);
        const auto s = ConnectionSettings::fromMap(QJsonDocument::fromJson(profile).object());
        // Puts the settings into one line: engine, "tls" if SSL is on, user, password, host, port
        // and database.
        QTEST(QString("%1 %2%3:%4@%5:%6/%7")
                  .arg(s.engine.text(), s.useSSL ? "tls " : "", s.username, s.password, s.host)
                  .arg(s.port)
                  .arg(s.database),
              "target");
    }

    void sharesARoute()
    {
        StoreFixture fixture;
        ProfileRepositories &repositories = fixture.repositories;
        Lists lists(fixture);
        ConnectionSave first{behindTunnel("First")};
        // Both linked profiles are made from this route and named after the connection.
        first.createSshClient = first.createSftpProfile = true;
        const ConnectionSettings one = lists.connections.saveConnection(first).connection;
        const QString clientId = one.linkedSshClientId;
        QCOMPARE(repositories.sshClients.loadById(clientId)->name, "First Tunnel");
        QCOMPARE(repositories.storageHosts.loadAllDecrypted().rows.first().displayName,
                 "First SFTP");

        // Using the client in another connection changes neither the client nor its other links.
        const QByteArray clientRow = storedRow(fixture, "ssh_clients_table", clientId);
        ConnectionSave second{behindTunnel("Second")};
        second.connection.linkedSshClientId = clientId;
        // Asks for an SFTP profile for a server that has one already. The count below stays at 1,
        // so no second one is made.
        second.createSftpProfile = true;
        ConnectionSettings two = lists.connections.saveConnection(second).connection;
        QCOMPARE(storedRow(fixture, "ssh_clients_table", clientId), clientRow);
        QCOMPARE(countRows(fixture, "storage_hosts_table"), 1);

        // The changed port has to travel from this connection to the linked client, and from there
        // to the first connection and the SFTP profile. Only the route travels: all names stay as
        // they were.
        two.route.server.port = 2222;
        lists.connections.saveConnection({two, {}, true});
        const auto client = repositories.sshClients.loadById(clientId);
        const RouteSettings route = RouteSettings::fromClient(client->map());
        QCOMPARE(route.server.port, 2222);
        QVERIFY(route.useJumpHost && route.useProxy);
        QCOMPARE(client->name, "First Tunnel");
        QVERIFY(lists.settings(one.id).route == route);
        QCOMPARE(lists.settings(one.id).name, "First");
        const StorageHost sftp = repositories.storageHosts.loadAllDecrypted().rows.first();
        QCOMPARE(sftp.fields.value("Port"), "2222");
        QCOMPARE(sftp.displayName, "First SFTP");

        // The client is deleted while a connection still links to it. Saving must neither fail nor
        // bring the client back; the connection loses the link and keeps the route as its own.
        repositories.sshClients.softDelete(clientId);
        QVERIFY(lists.connections.saveConnection({two, {}, true}).result.isOk());
        QCOMPARE(repositories.sshClients.loadById(clientId)->sync.deleted, 1);
        QCOMPARE(lists.settings(two.id).linkedSshClientId, "");
        QVERIFY(lists.settings(two.id).route == route);
    }

    // A row that does not open is neither deleted nor free to be replaced.
    void keepsWhatItCannotRead()
    {
        StoreFixture fixture;
        Lists lists(fixture);
        ConnectionSave save{behindTunnel("Orders")};
        save.createSshClient = true;
        ConnectionSettings orders = lists.connections.saveConnection(save).connection;
        // Writes past the repositories a text that cannot be decrypted, and returns the row as it
        // then stands for the later compare.
        const auto spoil = [&fixture](const char *table, const QString &id) {
            fixture.store.database().run(
                QByteArray("UPDATE ") + table + " SET encrypted_details = 'x' WHERE id = ?", id);
            return storedRow(fixture, table, id);
        };

        const QByteArray client = spoil("ssh_clients_table", orders.linkedSshClientId);
        orders.name = "Renamed";
        orders.route.server.port = 2222;
        // The client does not open, so the changed route is kept in the connection alone. The save
        // counts as done, the link stays, and the row of the client is not touched.
        const SavedConnection saved = lists.connections.saveConnection({orders, {}, true});
        QVERIFY(saved.result.isOk());
        QCOMPARE(saved.connection.linkedSshClientId, orders.linkedSshClientId);
        QCOMPARE(lists.settings(orders.id).route.server.port, 2222);
        QCOMPARE(storedRow(fixture, "ssh_clients_table", orders.linkedSshClientId), client);

        const QByteArray row = spoil("connections_table", orders.id);
        // Here the connection's own row does not open. The answer is Failed and not Gone, which is
        // kept for a connection that was deleted.
        QCOMPARE(lists.connections.saveConnection({orders}).result.outcome, WriteResult::Failed);
        QCOMPARE(lists.connections.changeKeys(orders.id, {{"dbName", "x"}}).outcome,
                 WriteResult::Failed);
        QCOMPARE(storedRow(fixture, "connections_table", orders.id), row);
    }

    void storesAllOfASaveOrNothing()
    {
        StoreFixture fixture;
        Lists lists(fixture);
        ConnectionSave save{behindTunnel("New")};
        save.newKeys = {QJsonObject{{"id", "key"}, {"name", "Key"}, {"private_key", "-----"}}};
        save.createSshClient = save.createSftpProfile = true;
        // Makes the insert of the connection fail. ABORT undoes just that one statement, so rows
        // written before it disappear only if the whole save is one transaction.
        fixture.store.database().execute("CREATE TRIGGER full BEFORE INSERT ON connections_table"
                                         " BEGIN SELECT RAISE(ABORT, 'disk full'); END");
        const SavedConnection failed = lists.connections.saveConnection(save);
        QCOMPARE(failed.result.errorText, "disk full");
        // The caller gets back what it passed in, without links to profiles that were not kept.
        QVERIFY(failed.connection == save.connection);
        const std::initializer_list<const char *> tables
            = {"connections_table", "ssh_keys_table", "ssh_clients_table", "storage_hosts_table"};
        for (const char *table : tables)
            QCOMPARE(countRows(fixture, table), 0);

        fixture.store.database().execute("DROP TRIGGER full");
        // The very same save must work once the cause is gone, so the failed one may leave nothing
        // behind, not even the key with its fixed id.
        QVERIFY(lists.connections.saveConnection(save).result.isOk());
        for (const char *table : tables)
            QCOMPARE(countRows(fixture, table), 1);
        QCOMPARE(lists.connections.list().size(), 1);
    }

    void letsNoOldCopyWin()
    {
        StoreFixture fixture;
        Lists lists(fixture);
        const ConnectionSettings opened
            = lists.connections.saveConnection({behindTunnel("a")}).connection;
        // This copy is older than the move into the folder below. Saving it must bring the new
        // password and yet leave the folder as it is stored.
        ConnectionSettings corrected = opened;
        corrected.password = "new";
        const QString folder = lists.folders.addFolderWith("Folder", "connection", opened.id).id;
        lists.connections.saveConnection({corrected});
        // Changes one key of the stored profile, so the password saved just before has to stay.
        QVERIFY(lists.connections.changeKeys(opened.id, {{"dbName", "shop"}}).isOk());
        QCOMPARE(lists.settings(opened.id).password, "new");
        QCOMPARE(lists.settings(opened.id).database, "shop");
        QCOMPARE(lists.settings(opened.id).folderId, folder);

        // After the deletion every way of writing answers Gone, and none may create the connection
        // anew from its old copy.
        QVERIFY(lists.connections.deleteConnection(opened.id).isOk());
        QCOMPARE(lists.connections.changeKeys(opened.id, {{"dbName", "x"}}).outcome,
                 WriteResult::Gone);
        QCOMPARE(lists.connections.saveConnection({opened}).result.outcome, WriteResult::Gone);
        QCOMPARE(lists.connections.updateConnection(opened.id, opened.toMap()).outcome,
                 WriteResult::Gone);
        QCOMPARE(lists.connections.list().size(), 0);
    }

    void editsWhatTheSyncHasSaved()
    {
        StoreFixture fixture;
        Lists here(fixture);
        const QString id = here.connections.saveConnection({behindTunnel("a")}).connection.id;
        QJsonObject changed = here.connections.find(id)->map();
        changed["dbPassword"] = "new";
        // Written past the list, as a sync does, so the list still holds the old password.
        fixture.repositories.connections.updateConnection(id, changed);
        here.writer.noteOutdated(ProfileList::Connections);
        const QObject form;
        // The list is marked as outdated, so it has to be read again before a form takes its
        // values from it.
        here.connections.noteEdited(id, &form);
        QCOMPARE(here.settings(id).password, "new");

        // Nothing is read again without need.
        here.writer.announce(ProfileList::Connections);
        // Created after announce(), so the spy counts only what noteEdited() itself sets off.
        const QSignalSpy reads(&here.connections, &StoredList::listChanged);
        here.connections.noteEdited(id, &form);
        QCOMPARE(reads.size(), 0);
    }

    // Who opens a form while a sync writes the entry would else save over what has just come.
    void editsWhatIsBeingWritten()
    {
        StoreFixture fixture;
        Lists here(fixture);
        const QString id = here.connections.saveConnection({behindTunnel("a")}).connection.id;
        QJsonObject changed = here.connections.find(id)->map();
        changed["dbPassword"] = "new";
        here.writer.noteOutdated(ProfileList::Connections); // as the sync does before it writes
        QSemaphore begun;
        // The thread opens the file a second time, since a transaction belongs to one database
        // handle and this one has to stand against the other.
        const std::unique_ptr<QThread> sync(QThread::create([&] {
            LocalStore otherHandle(fixture.folder.path());
            ProfileRepositories others(otherHandle, fixture.encryption);
            otherHandle.transaction([&] {
                others.connections.updateConnection(id, changed);
                // Released inside the transaction: the new password is written but not yet
                // committed.
                begun.release();
                // Holds the transaction open until the edit is noted. So noteEdited() has to enter
                // the id first and wait for the writer after that; if it never entered the id,
                // this loop would not end.
                while (!here.writer.edited.contains(id))
                    QThread::yieldCurrentThread();
            });
        }));
        sync->start();
        // Makes sure that the edit begins while the other handle is in the middle of writing.
        begun.acquire();
        const QObject form;
        here.connections.noteEdited(id, &form);
        // The thread uses locals of this test by reference, so it has to end before they do.
        sync->wait();
        QCOMPARE(here.settings(id).password, "new");
    }

    void movesAndDeletesFolders()
    {
        StoreFixture fixture;
        ProfileRepositories &repositories = fixture.repositories;
        Lists lists(fixture);
        repositories.sshClients.insertClient({{"id", "ssh"}, {"name", "Web"}, {"port", 2222}});
        const QString connection
            = lists.connections.saveConnection({behindTunnel("a")}).connection.id;
        // The folder is of the kind "ssh", but a connection can be moved into it too. The removal
        // below depends on this difference.
        const QString folder = lists.folders.addFolder("Old", "ssh").id;
        QVERIFY(lists.folders.moveProfile("ssh", "ssh", folder).isOk());
        QVERIFY(lists.folders.moveProfile("connection", connection, folder).isOk());
        // A move changes the folder and leaves the other values of the profile alone.
        QCOMPARE(repositories.sshClients.loadById("ssh")->map()["port"], 2222);
        QVERIFY(lists.folders.renameFolder(folder, "New").isOk());
        QCOMPARE(lists.folders.list().first().name, "New");

        // Removing a folder updates its row, which fails here. The client must then still be
        // there, so both belong to one transaction.
        fixture.store.database().execute("CREATE TRIGGER full BEFORE UPDATE ON folders_table"
                                         " BEGIN SELECT RAISE(ABORT, 'disk full'); END");
        QCOMPARE(lists.folders.removeFolderWithProfiles(folder, {"ssh"}).errorText, "disk full");
        QCOMPARE(repositories.sshClients.loadAllDecrypted().rows.size(), 1);
        fixture.store.database().execute("DROP TRIGGER full");

        // Only profiles of the folder's own kind go with it, and none that has come meanwhile.
        repositories.sshClients.insertClient({{"id", "late"}, {"name", "Db"}});
        QVERIFY(lists.folders.moveProfile("ssh", "late", folder).isOk());
        // The connection is named as well but is of another kind, so it only leaves the folder.
        // "late" lies in the folder and is not named, so it stays.
        QVERIFY(lists.folders.removeFolderWithProfiles(folder, {"ssh", connection}).isOk());
        const auto clients = repositories.sshClients.loadAllDecrypted().rows;
        QCOMPARE(clients.size(), 1);
        QCOMPARE(clients.first().map()["id"], "late");
        QCOMPARE(lists.folders.list().size(), 0);
        QCOMPARE(lists.settings(connection).folderId, "");

        // Makes a folder and moves the profile into it in one call. That the connection takes the
        // new folder also shows that it outlived the removal of the old one.
        const QString kept = lists.folders.addFolderWith("Kept", "connection", connection).id;
        QCOMPARE(lists.settings(connection).folderId, kept);
        // This way of removing takes the folder alone and leaves the profile without one.
        QVERIFY(lists.folders.removeFolder(kept).isOk());
        QCOMPARE(lists.settings(connection).folderId, "");
    }
};

QTEST_GUILESS_MAIN(TestConnections)
#include "tst_connections.moc"
