#pragma once

#include "sessions/database_session.h"
#include "sessions/query_results_notifier.h"
#include "ui/engine_objects.h"

// Gives each database session its results: made at the first call, gone with the session.
class QueryRuns : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    QueryRuns(SettingsNotifier &settings, QueryHistoryNotifier &history);
    static QueryRuns *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<QueryRuns>(engine);
    }

    Q_INVOKABLE QueryResultsNotifier *resultsOf(DatabaseSession *session);

private:
    SettingsNotifier &m_settings;
    QueryHistoryNotifier &m_history;
};
