/*
 * Serves the run history to QML as a singleton and to C++ callers as a const list. QML sees only
 * the two counts as properties, and both share one change signal. The object is built outside QML
 * with references to the store, the preferences, the settings and the sync, so those must outlive
 * it.
 */
#pragma once

#include "store/query_history_dao.h"
#include "ui/engine_objects.h"

#include <QObject>
#include <QtQml/qqmlregistration.h>

class PreferencesStore;
class SettingsNotifier;
class SyncService;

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
                         SettingsNotifier &settings, SyncService &sync);
    // QML calls this factory in place of the constructor, whose arguments it could not supply;
    // nothing is created here.
    static QueryHistoryNotifier *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<QueryHistoryNotifier>(engine);
    }

    // Refers to the member itself, so a caller that keeps rows across a change of the list needs
    // its own copy.
    const QList<HistoryEntry> &entries() const { return m_entries; }
    int count() const { return int(m_entries.size()); }
    int savedQueryCount() const { return m_savedQueryCount; }

    Q_INVOKABLE void loadAll();
    void loadForConnection(const QString &connectionName);
    // Does nothing while the user keeps no history.
    void addEntry(const HistoryEntry &entry);

    Q_INVOKABLE void deleteEntry(qint64 id);
    Q_INVOKABLE void setBookmarked(qint64 id, bool bookmarked);
    // Saved queries stay.
    Q_INVOKABLE void clearUnbookmarkedHistory();

Q_SIGNALS:
    void changed();

private:
    void replaceEntries(const QList<HistoryEntry> &entries);
    void recordSavedQueryDeletion(const QString &uuid);
    HistoryEntry *entry(qint64 id);

    QueryHistoryDao m_rows;
    PreferencesStore &m_preferences;
    SettingsNotifier &m_settings;
    SyncService &m_sync;
    QList<HistoryEntry> m_entries;
    int m_savedQueryCount = 0;
};
