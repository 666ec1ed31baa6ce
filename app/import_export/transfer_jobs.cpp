#include "import_export/transfer_jobs.h"

#include "sessions/session_closing.h"
#include "ui/ui_holders.h"

static TransferJob *runningJob(DatabaseSession *session)
{
    const auto jobs = session->findChildren<TransferJob *>(QString(), Qt::FindDirectChildrenOnly);
    const auto found = std::find_if(jobs.begin(), jobs.end(),
                                    [](const TransferJob *job) { return job->isRunning(); });
    return found == jobs.end() ? nullptr : *found;
}

TransferJob *TransferJobs::jobOf(DatabaseSession *session)
{
    if (!session)
        return nullptr;
    if (TransferJob *running = runningJob(session))
        return running;
    // Their pages are gone.
    for (TransferJob *job :
         session->findChildren<TransferJob *>(QString(), Qt::FindDirectChildrenOnly))
        job->deleteLater();
    return new TransferJob(*session, m_parts, m_ui);
}

static QCoro::Task<bool> nothingToStop()
{
    co_return true;
}

void TransferJobs::askBeforeClosing(SessionClosing &closing)
{
    closing.addQuestion(this, SessionClosing::Work, [this](DatabaseSession *session) {
        TransferJob *job = runningJob(session);
        return job ? mayStop(job) : nothingToStop();
    });
}

QCoro::Task<bool> TransferJobs::mayStop(QPointer<TransferJob> job)
{
    const bool isExport = job->isExport();
    DialogQuestion question;
    question.title = isExport ? QStringLiteral("Export Running") : QStringLiteral("Import Running");
    question.text = (isExport ? QStringLiteral("Closing stops the export of %1.")
                              : QStringLiteral("Closing stops the import into %1."))
                        .arg(job->place());
    question.actions = {{QStringLiteral("Keep Running"), {}, DialogAction::Dismiss},
                        {QStringLiteral("Stop"), true, DialogAction::Destructive}};
    const QVariant answer = co_await m_ui.dialogs.ask(std::move(question));
    co_return answer.toBool();
}
