/*
 * Checks how query runs are stored, trimmed, sorted and deleted, first through QueryHistoryDao
 * alone and then through QueryHistoryNotifier, which hands its writes on instead of waiting for
 * them. Every test builds its own StoreFixture, so no rows pass from one test to the next. Where
 * the notifier writes late, a DAO on the same store reads back what has really reached the file.
 * NotedSync takes the place of the sync and keeps what the preferences held at each notice.
 */
#include "store_fixture.h"

#include "store/cloud_services.h"
#include "store/history/query_history_notifier.h"
#include "testing/fixtures/standins.h"
#include "ui/settings_notifier.h"

using namespace Qt::StringLiterals;

static const QString deletedQueriesKey = u"sync_deleted_saved_query_ids"_s;

// Notes which deletions are recorded when a sync may begin.
struct NotedSync : SyncService
{
    explicit NotedSync(const PreferencesStore &preferences)
        : preferences(preferences)
    { }
    void notifyLocalChange() override
    {
        // The list is read during the call itself, so a deletion that is noted only after the
        // notice would be absent here.
        notices.append(preferences.value(deletedQueriesKey).toStringList());
    }

    const PreferencesStore &preferences;
    QList<QStringList> notices;
};

class TestQueryHistory : public QObject
{
    Q_OBJECT

private Q_SLOTS:
    void savedQueriesHideNoRecentRun()
    {
        StoreFixture fixture;
        QueryHistoryDao rows(fixture.store);
        fixture.store.transaction([&rows] {
            for (int i = 0; i < 120; ++i) {
                const qint64 id = rows.insertEntry(
                    {.connectionName = u"Orders"_s, .query = QString::number(i)});
                // The bookmark is set right behind the insertion, before 50 later runs of the same
                // connection could push the row out.
                if (i < 60)
                    rows.setBookmarked(id, true);
            }
        });
        const QList<HistoryEntry> entries = rows.loadRecent();
        // 60 bookmarked runs and the newest 50 of the other 60. The bookmarked ones come first,
        // each group newest first, so index 0 holds "59" and index 60 holds "119".
        QCOMPARE(entries.size(), 110);
        QCOMPARE(entries.first().query, u"59"_s);
        QCOMPARE(entries.at(60).query, u"119"_s);
        QCOMPARE(rows.loadRecentForConnection(u"Other"_s).size(), 0);
        rows.clearUnbookmarked();
        QCOMPARE(rows.loadRecent().size(), 60);
    }

    // Age goes by the order of insertion and not by executed_at. The old rows claim the year 2999,
    // so a trim by date would throw away the new runs and keep these.
    void keepsTheNewestRunsWhateverTheClockSays()
    {
        StoreFixture fixture;
        QueryHistoryDao rows(fixture.store);
        const auto count = [&fixture] {
            SqliteStatement all
                = fixture.store.database().prepare("SELECT count(*) FROM query_history");
            return all.next() ? int(all.integer(0)) : 0;
        };
        fixture.store.transaction([&fixture] { // as earlier versions have left it
            for (int i = 0; i < 120; ++i)
                fixture.store.database().run(
                    "INSERT INTO query_history (connection_name, query, status, duration_ms,"
                    " bookmarked, executed_at) VALUES ('Orders', '', 'success', 1, ?, '2999')",
                    i == 0);
        });
        rows.insertEntry({.connectionName = u"Seldom used"_s, .query = u"SELECT 1"_s});
        for (int i = 0; i < 60; ++i)
            rows.insertEntry({.connectionName = u"Orders"_s, .query = QString::number(i)});
        // One bookmarked old row, one run of the seldom used connection and the newest 50 of
        // "Orders": the limit counts for each connection, and bookmarked rows are outside it.
        QCOMPARE(count(), 52);
        QCOMPARE(rows.loadRecentForConnection(u"Seldom used"_s).size(), 1);
        const QList<HistoryEntry> entries = rows.loadRecent();
        // The common list takes the bookmarked row and the newest 50 others. The seldom used run
        // is older than those 50, so only the list of its own connection still shows it.
        QCOMPARE(entries.size(), 51);
        QVERIFY(entries.first().bookmarked);
        QCOMPARE(entries.at(1).query, u"59"_s);

        // Summer time ends.
        fixture.store.database().execute("UPDATE query_history SET executed_at = '2026-10-25T02:59'"
                                         " WHERE query = '58'");
        fixture.store.database().execute("UPDATE query_history SET executed_at = '2026-10-25T02:01'"
                                         " WHERE query = '59'");
        QCOMPARE(rows.loadRecent().at(1).query, u"59"_s);
    }

    void writesRunsInTheirOrderBesideTheUiThread()
    {
        StoreFixture fixture;
        StandInPreferences preferences;
        SettingsNotifier settings(preferences, nullptr);
        const CloudServices cloud{};
        QueryHistoryDao rows(fixture.store);
        // Held in an optional so that the test can destroy the notifier and build another over the
        // same store, as at the end and the start of a program.
        std::optional<QueryHistoryNotifier> history(std::in_place, fixture.store, preferences,
                                                    settings, cloud);
        const auto add = [&history](const char *query) {
            history->addEntry({.connectionName = u"Orders"_s, .query = QString::fromLatin1(query)});
        };
        const auto stored = [&rows] {
            QStringList queries;
            for (const HistoryEntry &entry : rows.loadRecent())
                queries.append(entry.query);
            return queries.join(QLatin1Char(' '));
        };
        add("0");
        history->clearUnbookmarkedHistory();
        {
            // A second connection holds the write transaction until the block ends. It is held by
            // this same thread, so an addEntry that waited for the lock would stop the test from
            // ever releasing it.
            SqliteDatabase other(fixture.store.filePath());
            const SqliteTransaction writing(other);
            for (const char *query : {"1", "2", "3"})
                add(query);
            QCOMPARE(stored(), QString());
        }
        QTRY_COMPARE(stored(), u"3 2 1"_s);
        QTRY_COMPARE(history->count(), 3);

        add("4");
        add("5");
        history.reset(); // the program ends
        // Compared without waiting: the destructor has to write the pending runs before it
        // returns.
        QCOMPARE(stored(), u"5 4 3 2 1"_s);

        history.emplace(fixture.store, preferences, settings, cloud);
        add("6");
        fixture.store.eraseTransaction([&fixture] { fixture.store.clearAllData(); });
        // Run "6" may still be pending when the store is erased. Without this call it could be
        // written afterwards and bring a row back into the emptied history.
        history->forgetAll();
        QCOMPARE(history->count(), 0);
        history.reset();
        QCOMPARE(stored(), QString());
    }

    void removedSavedQueriesAreRecordedForSync()
    {
        StoreFixture fixture;
        StandInPreferences preferences;
        SettingsNotifier settings(preferences, nullptr);
        NotedSync sync(preferences);
        const CloudServices cloud{.sync = &sync};
        QueryHistoryNotifier history(fixture.store, preferences, settings, cloud);
        for (const char *query : {"SELECT 1", "SELECT 2"})
            history.addEntry({.connectionName = u"Orders"_s, .query = QString::fromLatin1(query)});
        // Newest first, so this is "SELECT 2", and the last entry is "SELECT 1".
        const HistoryEntry first = history.entries().first();
        const HistoryEntry second = history.entries().last();
        history.setBookmarked(first.id, true);
        QCOMPARE(history.savedQueryCount(), 1);
        history.setBookmarked(first.id, false);
        history.deleteEntry(second.id);
        // Setting the bookmark gives a notice with nothing deleted, taking it away records the
        // first id, and the deletion adds the second, although that run was not bookmarked. The
        // two added runs give no notice.
        const QList<QStringList> expected{{}, {first.uuid}, {first.uuid, second.uuid}};
        QCOMPARE(sync.notices, expected);
        QCOMPARE(history.entries().size(), 1);

        // What cannot be recorded would come back, so it stays.
        history.setBookmarked(first.id, true);
        preferences.values.remove(deletedQueriesKey);
        preferences.error = u"The disk is full"_s;
        history.deleteEntry(first.id);
        QCOMPARE(history.savedQueryCount(), 1);

        settings.setSaveHistory(false);
        // With saving switched off the run is dropped, so the one entry is still the bookmarked
        // run that could not be deleted.
        history.addEntry({.connectionName = u"Orders"_s});
        QCOMPARE(history.entries().size(), 1);
    }
};

QTEST_GUILESS_MAIN(TestQueryHistory)
#include "tst_query_history.moc"
