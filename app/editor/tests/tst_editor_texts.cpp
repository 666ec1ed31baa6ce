/*
 * Checks the texts around the editor: tab titles, the age shown for a stored time, and tabs that
 * are written to a store and read back. The title and time tests are tables of input and expected
 * text. The store tests work on a database in a temporary folder and read through a fresh
 * QueryTabStore, so that they see the rows and not what the saving object remembers. Saves beside
 * the UI thread are awaited before the end result is compared.
 */
#include "editor/history_model.h"
#include "editor/query_tab_store.h"
#include "editor/tab_titles.h"
#include "store/file/local_store.h"
#include "store/vault/encryption_service.h"
#include "testing/fixtures/awaited.h"

#include <QTemporaryDir>
#include <QTest>
#include <QThread>

using namespace Qt::StringLiterals;

class TestEditorTexts : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void titles_data()
    {
        QTest::addColumn<QString>("sql");
        QTest::addColumn<QString>("title");
        const auto row = [](const char *sql, const char *title) {
            QTest::newRow(sql) << QString::fromUtf8(sql) << QString::fromUtf8(title);
        };
        row("", "Query 3");
        row("-- only a comment", "Query 3");
        row("SELECT * FROM public.users", "users");
        // The "from" inside the string literal must not count; the first real one stands in the
        // subquery.
        row("select 'a from b' as x, (select 1 from `My Shop`.`Order items`)", "Order items");
        row("SELECT 1", "SELECT");
        // What follows the semicolon has no say in the title.
        row("SELECT 1; SELECT * FROM later", "SELECT");
        row("INSERT INTO shop.item VALUES (1)", "item");
        row("UPDATE `item` SET a = 1", "item");
        row("DELETE FROM item WHERE a = 1", "item");
        row("/* x */ create table x (id int)", "CREATE x");
        row("CREATE TABLE IF NOT EXISTS a.x (id int)", "CREATE x");
        // Two tokens leave no place for a name, and in the next row USER is not among the kinds
        // that are titled by name.
        row("DROP INDEX", "DDL");
        row("CREATE USER ada", "DDL");
        row("vacuum", "VACUUM");
        // Fifteen letters, one more than a verb may have as a title.
        row("abcdefghijklmno", "Query 3");
        row("(SELECT 1)", "Query 3");
    }

    void titles()
    {
        QFETCH(QString, sql);
        // The 3 is the number that the rows with "Query 3" expect.
        QTEST(suggestTabTitle({EngineId::MySql, true}, sql, 3), "title");
    }

    void times_data()
    {
        QTest::addColumn<QString>("stored");
        QTest::addColumn<QString>("shown");
        const auto row = [](const char *stored, const char *shown) {
            QTest::newRow(stored) << stored << shown;
        };
        // All rows are measured against 12:00:00 on 10 April 2025, so this one lies 30 seconds in
        // the future.
        row("2025-04-10T12:00:30.000", "Just now"); // another device's clock
        row("2025-04-10T11:59:01.000", "Just now");
        // Ninety seconds are rounded down to one minute, and digits beyond milliseconds do no
        // harm.
        row("2025-04-10T11:58:30.123456", "1 min ago");
        row("2025-04-10T11:00:01.000", "59 min ago");
        // One minute short of a full day still counts in hours.
        row("2025-04-09T12:01:00.000", "23h ago");
        row("2025-04-03T13:00:00.000", "6d ago");
        // Exactly seven days is where the date takes over, with the day before the month.
        row("2025-04-03T12:00:00", "3/4/2025");
        // A text that cannot be read as a time is shown as it is.
        row("10 April 2025", "10 April 2025");
    }

    void times()
    {
        QFETCH(QString, stored);
        const QDateTime now({2025, 4, 10}, {12, 0});
        QTEST(relativeTimeText(stored, now), "shown");
    }

    void tabsOfOneConnectionAreSaved()
    {
        const QTemporaryDir folder;
        LocalStore store(folder.path());
        // The connections must exist first, as a save for a deleted one is refused.
        for (const char *id : {"orders", "other"})
            store.database().run("INSERT INTO connections_table (id, name, type, color_value,"
                                 " is_active, encrypted_details) VALUES (?, '', '', 0, 0, '')",
                                 QString::fromLatin1(id));
        QueryTabStore orders(store, m_encryption, u"orders"_s);
        QueryTabStore other(store, m_encryption, u"other"_s);
        QVERIFY(orders.load() && other.load());
        // No-break space, line separator, a character outside the basic plane, tab and CRLF must
        // all come back unchanged.
        const StoredQueryTab first{.id = u"1"_s,
                                   .title = u"A"_s,
                                   .text = u"SELECT 'a\u00a0b\u2028\U0001F600\t'\r\n"_s,
                                   .database = u"shop"_s,
                                   .hasCustomTitle = true};
        StoredQueryTab second{.id = u"2"_s, .title = u"B"_s, .followsProfile = true, .index = 1};
        QVERIFY(orders.save({first, second}));
        QVERIFY(other.save({{.id = u"3"_s, .title = u"C"_s}}));
        QCOMPARE(*QueryTabStore(store, m_encryption, u"orders"_s).load(),
                 (QList<StoredQueryTab>{first, second}));

        // One save both removes the first tab and moves the second to its place.
        second.index = 0;
        QVERIFY(orders.save({second}));
        QCOMPARE(*QueryTabStore(store, m_encryption, u"orders"_s).load(),
                 QList<StoredQueryTab>{second});
        QCOMPARE(other.load()->size(), 1);

        // Whatever is on its way beside the UI thread, the last save counts.
        const StoredQueryTab typed{.id = second.id, .text = u"typed last"_s};
        // Keeps the task beyond the lambda in which it starts, so that it can be awaited after the
        // transaction.
        std::optional<QCoro::Task<void>> late;
        store.transaction([&] {
            late = orders.saveBeside({first, second});
            // The save beside has not come back yet, so this one has to mark it outdated;
            // otherwise it could put both old tabs over the typed text.
            QVERIFY(orders.save({typed}));
        });
        awaited(std::move(*late));
        QCOMPARE(*QueryTabStore(store, m_encryption, u"orders"_s).load(),
                 QList<StoredQueryTab>{typed});
        QCoro::Task<void> early = orders.saveBeside({first, second});
        // Waits until the rows are written, but runs no event loop, so the coroutine has not
        // resumed. m_saved still holds only the typed tab, and save() must compare with m_sent to
        // remove the first one again.
        while (QueryTabStore(store, m_encryption, u"orders"_s).load()->size() != 2)
            QThread::msleep(1);
        QVERIFY(orders.save({typed}));
        awaited(std::move(early));
        QCOMPARE(*QueryTabStore(store, m_encryption, u"orders"_s).load(),
                 QList<StoredQueryTab>{typed});
        // After two replaced saves, one that is left alone must get through.
        awaited(orders.saveBeside({second}));
        QCOMPARE(*QueryTabStore(store, m_encryption, u"orders"_s).load(),
                 QList<StoredQueryTab>{second});

        // An editor that outlives its connection brings nothing back.
        store.database().execute("DELETE FROM query_tabs_table;"
                                 "UPDATE connections_table SET sync_deleted = 1");
        QVERIFY(!orders.save({first, second}));
        // An empty list, not none: the store could be read and holds no tabs.
        QVERIFY(orders.load()->isEmpty());
    }

    void textsWithPasswordsAreSealed()
    {
        const QTemporaryDir folder;
        LocalStore store(folder.path());
        const QString secret = u"CREATE USER ada IDENTIFIED BY 'pässword'"_s;
        store.database().execute(
            "INSERT INTO connections_table (id, name, type, color_value,"
            " is_active, encrypted_details) VALUES ('orders', '', '', 0, 0, '')");
        // Written past QueryTabStore, so that the password stands in the table in plain text.
        store.database().run("INSERT INTO query_tabs_table (id, connection_id, title, query_text,"
                             " tab_index, created_at) VALUES ('1', 'orders', 'old', ?, 0, '')",
                             secret);
        // Reads the column as it lies in the table, without decryption, all texts in one string.
        const auto stored = [&store] {
            SqliteStatement row = store.database().prepare(
                "SELECT group_concat(query_text, '|') FROM query_tabs_table ORDER BY id");
            row.next();
            return row.text(0);
        };
        EncryptionService encryption;
        encryption.setKeyMaterial(generateDeviceKeyMaterial());
        QueryTabStore tabs(store, encryption, u"orders"_s);
        QList<StoredQueryTab> shown = *tabs.load(); // as an earlier version has left it
        QCOMPARE(shown.first().text, secret);
        // The list is compared with a fresh load below, when this text has been sealed.
        shown.first().standsOpen = false;
        shown.append({.id = u"2"_s, .text = u"SELECT 1"_s, .index = 1});
        // This text and the two after it are unfinished statements in mixed case; they must be
        // sealed as well. Each contains "ada", so one search finds any that stayed readable.
        shown.append({.id = u"3"_s, .text = u"alter login ada with Password ="_s, .index = 2});
        shown.append({.id = u"4"_s, .text = u"copy ada credentials '"_s, .index = 3});
        shown.append({.id = u"5"_s, .text = u"unload ada Secret_access_key '"_s, .index = 4});
        awaited(tabs.saveBeside(shown));
        // Only texts with secrets are sealed; the plain query stays readable.
        QVERIFY(!stored().contains("ada") && stored().contains("SELECT 1"));
        // The second save removes the first tab's row and the third brings it back.
        QVERIFY(tabs.save(shown) && tabs.save(shown.mid(1))
                && tabs.save(shown)); // rows found again
        QCOMPARE(*QueryTabStore(store, encryption, u"orders"_s).load(), shown);
        QVERIFY(!QueryTabStore(store, m_encryption, u"orders"_s).load()); // locked: kept for later
    }

private:
    const EncryptionService m_encryption; // without a key
};

// Needs no display, yet provides the application object whose event loop the awaited saves depend
// on.
QTEST_GUILESS_MAIN(TestEditorTexts)
#include "tst_editor_texts.moc"
