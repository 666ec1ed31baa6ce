#include "store_fixture.h"

#include "store/query_history_notifier.h"
#include "store/sync_service.h"
#include "testing/standins.h"
#include "ui/settings_notifier.h"

class CountingSync : public SyncService
{
public:
    void notifyLocalChange() override { ++notices; }
    int notices = 0;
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
                    {.connectionName = QStringLiteral("Orders"), .query = QString::number(i)});
                if (i < 60)
                    rows.setBookmarked(id, true);
            }
        });
        const QList<HistoryEntry> entries = rows.loadRecent();
        QCOMPARE(entries.size(), 110);
        QCOMPARE(entries.first().query, QStringLiteral("59"));
        QCOMPARE(entries.at(60).query, QStringLiteral("119"));
        QCOMPARE(rows.loadRecentForConnection(QStringLiteral("Other")).size(), 0);
        rows.clearUnbookmarked();
        QCOMPARE(rows.loadRecent().size(), 60);
    }

    void removedSavedQueriesAreRecordedForSync()
    {
        StoreFixture fixture;
        StandInPreferences preferences;
        SettingsNotifier settings(preferences, nullptr);
        CountingSync sync;
        QueryHistoryNotifier history(fixture.store, preferences, settings, sync);
        for (const char *query : {"SELECT 1", "SELECT 2"})
            history.addEntry(
                {.connectionName = QStringLiteral("Orders"), .query = QString::fromLatin1(query)});
        const HistoryEntry first = history.entries().first();
        const HistoryEntry second = history.entries().last();
        history.setBookmarked(first.id, true);
        QCOMPARE(history.savedQueryCount(), 1);
        QVERIFY(!preferences.value(QStringLiteral("sync_deleted_saved_query_ids")).isValid());

        history.setBookmarked(first.id, false);
        history.deleteEntry(second.id);
        QCOMPARE(preferences.value(QStringLiteral("sync_deleted_saved_query_ids")).toStringList(),
                 (QStringList{first.uuid, second.uuid}));
        QCOMPARE(sync.notices, 3);
        QCOMPARE(history.entries().size(), 1);

        settings.setSaveHistory(false);
        history.addEntry({.connectionName = QStringLiteral("Orders")});
        QCOMPARE(history.entries().size(), 1);
    }
};

QTEST_GUILESS_MAIN(TestQueryHistory)
#include "tst_query_history.moc"
