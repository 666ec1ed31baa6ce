#pragma once

#include "store/history/query_history_dao.h"
#include "ui/engine_objects.h"

#include <QObject>
#include <QtQml/qqmlregistration.h>

class PreferencesStore;
class SettingsNotifier;
struct CloudServices;

// The runs of SQL that the history panel lists.
class QueryHistoryNotifier : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON
    Q_PROPERTY(int count READ count NOTIFY changed)
    Q_PROPERTY(int savedQueryCount READ savedQueryCount NOTIFY changed)

public:
    QueryHistoryNotifier(LocalStore &store, PreferencesStore &preferences,
                         SettingsNotifier &settings, const CloudServices &cloud);
    ~QueryHistoryNotifier() override;
    static QueryHistoryNotifier *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<QueryHistoryNotifier>(engine);
    }

    // Read from the store when they are asked for, not after each run.
    const QList<HistoryEntry> &entries();
    int count() { return int(entries().size()); }
    int savedQueryCount();

    // The entries may have changed behind this holder.
    void readAgain();
    Q_INVOKABLE void loadAll();
    // The store was erased, and whatever is still on its way belongs to that.
    void forgetAll();
    void loadForConnection(const QString &connectionName);
    // Writes it beside the UI thread. Does nothing while the user keeps no history.
    void addEntry(const HistoryEntry &entry);
    // Whatever is still on its way: before the history is cleared, and before the program ends.
    void writeNow();

    Q_INVOKABLE void deleteEntry(qint64 id);
    Q_INVOKABLE void setBookmarked(qint64 id, bool bookmarked);
    // Saved queries stay.
    Q_INVOKABLE void clearUnbookmarkedHistory();
    // All saved queries are about to be deleted: without this record the next sync would bring them
    // back. Throws StoreError, and then they must stay.
    void recordSavedQueryDeletions();

Q_SIGNALS:
    void changed();

private:
    QCoro::Task<void> writeBeside(QString uuid);
    void recordDeletions(const QStringList &uuids);
    void takeBackDeletion(const QString &uuid);
    void tellChange();
    HistoryEntry *entry(qint64 id);

    QueryHistoryDao m_rows;
    const std::shared_ptr<UnwrittenRuns> m_unwritten = std::make_shared<UnwrittenRuns>();
    int m_writing = 0; // flows that write beside the UI thread
    PreferencesStore &m_preferences;
    SettingsNotifier &m_settings;
    const CloudServices &m_cloud;
    QString m_connectionName; // whose entries are listed; empty: those of all connections
    QList<HistoryEntry> m_entries;
    int m_savedQueryCount = 0;
    bool m_isOld = true;
};
