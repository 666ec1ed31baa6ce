#pragma once

#include "sessions/database_names.h"
#include "sessions/query_results_notifier.h"
#include "ui/engine_objects.h"

struct UiHolders;

// Gives each database session what its workspace shows: made at the first call, gone with the
// session.
class WorkspaceParts : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    WorkspaceParts(UiHolders &ui, QueryHistoryNotifier &history);
    static WorkspaceParts *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<WorkspaceParts>(engine);
    }

    Q_INVOKABLE QueryResultsNotifier *resultsOf(DatabaseSession *session);
    Q_INVOKABLE DatabaseNames *databasesOf(DatabaseSession *session);

Q_SIGNALS:
    // A database was created (no old name), renamed, or dropped (no new name), by the editor or a
    // form of this session.
    void databaseChanged(DatabaseSession *session, const QString &oldName, const QString &newName);

private:
    UiHolders &m_ui;
    QueryHistoryNotifier &m_history;
};
