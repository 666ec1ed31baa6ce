/*
 * Opens files as earlier versions left them and checks what the store makes of them. The sqlite3
 * tool writes such a file before the store first uses it, because the store opens its file on the
 * first call that needs it. After that the tests read through the repositories, and compare raw
 * file bytes where it matters that nothing was written or that an old value is really gone. Files
 * that are too new or no database must be refused and left untouched.
 */
#include "store_fixture.h"

#include "store/file/old_values.h"
#include "testing/fixtures/awaited.h"
#include "testing/fixtures/standins.h"

// Files as earlier versions left them. What the tables held then is known only in part.
static const char version1[] = R"(
CREATE TABLE connections_table (id TEXT PRIMARY KEY, name TEXT NOT NULL, type TEXT NOT NULL,
    color_value INTEGER NOT NULL, is_active INTEGER NOT NULL, encrypted_details TEXT NOT NULL);
CREATE TABLE folders_table (id TEXT PRIMARY KEY, name TEXT NOT NULL);
INSERT INTO folders_table VALUES ('f', 'Production');
)";
// Each part holds what its version added, so a file is built from the parts up to its number.
// There are two history rows so that the test can see whether each gets a uuid of its own.
static const char version2[] = R"(
CREATE TABLE query_history (id INTEGER PRIMARY KEY AUTOINCREMENT, connection_name TEXT NOT NULL,
    query TEXT NOT NULL, status TEXT NOT NULL, duration_ms INTEGER NOT NULL,
    row_count INTEGER DEFAULT 0, bookmarked INTEGER DEFAULT 0, executed_at TEXT NOT NULL);
INSERT INTO query_history (connection_name, query, status, duration_ms, executed_at)
    VALUES ('Shop', 'SELECT 1', 'success', 3, '2024-01-01T00:00:00.000Z'), ('Shop', 'SELECT 2', 'x', 1, '');
)";
// Has no recovery_encrypted_payload column; the upgrade has to add it and leave it NULL for this
// row.
static const char version3[] = R"(
CREATE TABLE security_vault (id INTEGER PRIMARY KEY CHECK (id = 1), encrypted_payload TEXT NOT NULL,
    updated_at TEXT NOT NULL);
INSERT INTO security_vault VALUES (1, 'sealed', '2024-01-01T00:00:00.000Z');
)";
static const char version4[] = R"(
CREATE TABLE known_hosts_table (id TEXT PRIMARY KEY, host TEXT NOT NULL, port INTEGER NOT NULL,
    fingerprint TEXT NOT NULL, key_type TEXT NOT NULL, created_at TEXT NOT NULL);
)";

class TestOldFiles : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void opensEveryVersion_data()
    {
        QTest::addColumn<int>("version");
        for (const int version : {1, 2, 3, 4, 5})
            QTest::addRow("version %d", version) << version;
    }
    void opensEveryVersion()
    {
        QFETCH(int, version);
        StoreFixture fixture;
        const char *const parts[] = {version1, version2, version3, version4};
        QByteArray sql = "PRAGMA user_version = " + QByteArray::number(version) + ';';
        // Version 5 has no part of its own and gets the same tables as version 4. The columns
        // missing there must be added although the number is already 5.
        for (int part = 0; part < qMin(version, 4); ++part)
            sql += parts[part];
        // The folder_id inside the encrypted details is a trap: the folder is taken from the
        // column of the table, which is empty here, so the stale value must not show up.
        sql += "INSERT INTO connections_table (id, name, type, color_value, is_active,"
               " encrypted_details) VALUES ('c', 'Shop', 'postgres', 4280391411, 1, '"
            + fixture.encryption.encrypt("{\"dbPort\":5432,\"folder_id\":\"stale\"}") + "');";
        // Has to come before the first use of the repositories, which would otherwise create a new
        // file.
        runTool("sqlite3", {fixture.store.filePath()}, sql);

        const auto connections = fixture.repositories.connections.loadAllDecrypted();
        QCOMPARE(connections.rows.size(), 1);
        QCOMPARE(connections.rows.first().map()["dbPort"].toInt(), 5432);
        QVERIFY(connections.rows.first().map()["folder_id"].isNull());
        // The old folders table has no type, so the upgrade must supply this one.
        QCOMPARE(fixture.repositories.folders.loadAll().rows.first().type, "connection");
        // No version above has a table for SSH keys; that the query works at all shows that it was
        // created.
        QCOMPARE(fixture.repositories.sshKeys.loadAllDecrypted().rows.size(), 0);
        // Expected are the version, the number of different uuids and the vault rows without a
        // recovery payload. A file of version 2 gives 5, 2 and 0; one of version 3 gives 5, 2 and
        // 1.
        QCOMPARE(runTool("sqlite3",
                         {fixture.store.filePath(),
                          "PRAGMA user_version; SELECT count(DISTINCT uuid) FROM query_history;"
                          "SELECT count(*) FROM security_vault WHERE recovery_encrypted_payload IS"
                          " NULL"}),
                 QByteArray("5\n") + (version < 2 ? "0" : "2") + '\n' + (version < 3 ? "0" : "1")
                     + '\n');

        // A second store on the upgraded file must find nothing left to do and not change a byte.
        const QByteArray complete = fixture.fileBytes();
        LocalStore again(fixture.folder.path());
        again.database();
        QVERIFY(fixture.fileBytes() == complete);
    }

    void rewritesOldValues()
    {
        StoreFixture fixture;
        SqliteDatabase &database = fixture.store.database();
        // The cloud time is a recognisable text, so that a rewrite which touches the sync columns
        // would be noticed.
        const auto insert = [&database](const QByteArray &id, const QByteArray &details,
                                        int deleted = 0) {
            database.run("INSERT INTO connections_table (id, name, type, color_value, is_active,"
                         " encrypted_details, sync_deleted, sync_last_cloud_updated_at)"
                         " VALUES (?, '', '', 0, 0, ?, ?, 'cloud')",
                         id, details, deleted);
        };
        // The first two values open with the fixture's key. The third is sealed with another key,
        // so it can be neither read nor rewritten here.
        const QByteArray good = oldValue("{\"password\":\"secret\"}");
        const QByteArray deleted = oldValue("{\"password\":\"deleted\"}");
        const QByteArray foreign = oldValue("{\"password\":\"other\"}", otherKey());
        insert("good", good);
        insert("deleted", deleted, 1);
        insert("foreign", foreign);
        // This one can be decrypted, but its JSON is a string and not an object, so it still
        // counts as unreadable.
        insert("no object", oldValue("\"text\""));
        database.run("INSERT INTO known_hosts_table VALUES ('h', ?, 22, ?, '', '')",
                     oldValue("db.example"), oldValue("fingerprint"));
        // What a deleted row once left in a free page goes too.
        database.execute("PRAGMA secure_delete = OFF");
        // The 9000 extra bytes push the row onto overflow pages, which the delete frees. With
        // secure_delete off SQLite does not overwrite them, so the old value stays in the file.
        insert("gone", deleted + QByteArray(9000, 'A'));
        database.execute("DELETE FROM connections_table WHERE id = 'gone';"
                         "PRAGMA secure_delete = ON");

        // Columns that a rewrite must not change. Sealing a value anew is not an edit, so the row
        // must not become dirty or get a new time.
        const QByteArray others = "SELECT id, name, sync_dirty, sync_deleted, updated_at,"
                                  " sync_last_local_change_at, sync_last_cloud_updated_at"
                                  " FROM connections_table ORDER BY id";
        const QByteArray before = runTool("sqlite3", {fixture.store.filePath(), others});

        // A failure leaves every value as it was.
        database.execute("CREATE TRIGGER full BEFORE UPDATE ON known_hosts_table"
                         " BEGIN SELECT RAISE(ABORT, 'disk full'); END");
        // The failure is in known_hosts_table, yet the old value of the connection stays as well:
        // the tables are rewritten together or not at all. The error does not reach the caller.
        rewriteOldValues(fixture.store, fixture.encryption);
        QVERIFY(fixture.fileBytes().contains(good));
        database.execute("DROP TRIGGER full");

        StandInPreferences preferences;
        // Takes care of the text in freed pages; the rewrite that follows replaces the values in
        // rows that still exist.
        awaited(wipeDeletedText(fixture.store, preferences));
        rewriteOldValues(fixture.store, fixture.encryption);
        const QByteArray rewritten = fixture.fileBytes();
        QVERIFY(!rewritten.contains(good));
        QVERIFY(!rewritten.contains(deleted));
        // Kept byte for byte, since replacing a value that cannot be opened would destroy it for
        // good.
        QVERIFY(rewritten.contains(foreign));
        QCOMPARE(runTool("sqlite3", {fixture.store.filePath(), others}), before);
        const auto connections = fixture.repositories.connections.loadAllDecrypted();
        QCOMPARE(connections.rows.size(), 1);
        // The two are "foreign" and "no object". The row marked as deleted counts neither as
        // loaded nor as unreadable.
        QCOMPARE(connections.unreadableCount, 2);
        QCOMPARE(connections.rows.first().map()["password"], "secret");
        QCOMPARE(fixture.repositories.knownHosts.loadAll().rows.first().host, "db.example");

        // Doing it again must change nothing, as values already in the new form are left alone.
        rewriteOldValues(fixture.store, fixture.encryption);
        QVERIFY(fixture.fileBytes() == rewritten);

        // What no key opens is there at each start.
        const auto wipes = [&fixture, &preferences] {
            // The count of saved preferences tells whether a wipe took place, since a wipe that
            // finds nothing new saves nothing.
            const int before = preferences.saves;
            awaited(wipeDeletedText(fixture.store, preferences));
            return preferences.saves > before;
        };
        // The rewrite since the last wipe gives this one a reason. The next call has none,
        // although the unreadable values are still there; without that rule each start would wipe
        // again. A newly added old value is a reason once more.
        QVERIFY(wipes());
        const QByteArray wiped = fixture.fileBytes();
        QVERIFY(!wipes());
        QVERIFY(fixture.fileBytes() == wiped);
        insert("new", foreign);
        QVERIFY(wipes());
    }

    void leavesForeignFilesAlone_data()
    {
        QTest::addColumn<QByteArray>("sql");
        QTest::addColumn<StoreOpenError::Reason>("reason");
        QTest::newRow("newer") << QByteArray("PRAGMA user_version = 7; CREATE TABLE t (a);")
                               << StoreOpenError::NewerFile;
        // An empty text stands for a file that is no database; the test then writes 5000 bytes of
        // x instead of running the tool.
        QTest::newRow("no database") << QByteArray() << StoreOpenError::Unusable;
    }
    void leavesForeignFilesAlone()
    {
        QFETCH(QByteArray, sql);
        QFETCH(StoreOpenError::Reason, reason);
        StoreFixture fixture;
        QFile file(fixture.store.filePath());
        if (!sql.isEmpty()) {
            runTool("sqlite3", {file.fileName()}, sql);
        } else {
            QVERIFY(file.open(QIODevice::WriteOnly));
            file.write(QByteArray(5000, 'x'));
            file.close();
        }
        const QByteArray before = fixture.fileBytes();
        // Tried twice, because the first failure must not leave a half-open store that the second
        // call would hand out. The reason has to be the same both times.
        for (int attempt = 0; attempt < 2; ++attempt) {
            try {
                fixture.store.database();
                QFAIL("The file was opened");
            } catch (const StoreOpenError &error) {
                QCOMPARE(error.reason, reason);
            }
        }
        QVERIFY(fixture.fileBytes() == before);

        // What blocked the way is gone: the same store opens.
        QVERIFY(file.remove());
        // The failure is not remembered: the same object now creates a new file, which group and
        // others may not read.
        fixture.store.database();
        QCOMPARE(file.permissions() & (QFile::ReadGroup | QFile::ReadOther), QFile::Permissions());
    }
};

QTEST_GUILESS_MAIN(TestOldFiles)
#include "tst_old_files.moc"
