/*
 * Hands out the TransferJob of a session and asks before a running one is stopped. The children of
 * the session are the only register: each job has its session as parent, so no list has to be kept
 * in step.
 */
#include "import_export/transfer_jobs.h"

#include "sessions/session_closing.h"
#include "ui/ui_holders.h"

using namespace Qt::StringLiterals;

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
    // The idle jobs above are still children at this point, as deleteLater() waits for the event
    // loop. Being idle, they are not found by runningJob().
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
    // The job is read before the wait and not touched after it, as it may be gone by the time of
    // the answer.
    const bool isExport = job->isExport();
    DialogQuestion question;
    question.title = isExport ? u"Export Running"_s : u"Import Running"_s;
    question.text
        = (isExport ? u"Closing stops the export of %1."_s : u"Closing stops the import into %1."_s)
              .arg(job->place());
    question.actions = {{u"Keep Running"_s, {}, DialogAction::Dismiss},
                        {u"Stop"_s, true, DialogAction::Destructive}};
    const QVariant answer = co_await m_ui.dialogs.ask(std::move(question));
    // Only "Stop" carries true; the empty value of "Keep Running" reads as false.
    co_return answer.toBool();
}
