#pragma once

#include "import_export/transfer_job.h"
#include "ui/engine_objects.h"

class SessionClosing;

// Gives each database session its imports and exports, one at a time, and asks before a tab that is
// closed takes one along.
class TransferJobs : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    TransferJobs(WorkspaceParts &parts, UiHolders &ui)
        : m_parts(parts)
        , m_ui(ui)
    { }
    static TransferJobs *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<TransferJobs>(engine);
    }

    // The one that runs, else a new one.
    Q_INVOKABLE TransferJob *jobOf(DatabaseSession *session);

    void askBeforeClosing(SessionClosing &closing);

private:
    QCoro::Task<bool> mayStop(QPointer<TransferJob> job);

    WorkspaceParts &m_parts;
    UiHolders &m_ui;
};
