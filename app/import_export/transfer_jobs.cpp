#include "import_export/transfer_jobs.h"

#include "sessions/session_closing.h"
#include "ui/ui_holders.h"

static TransferJob *lastJob(DatabaseSession *session)
{
    return session->findChild<TransferJob *>(QString(), Qt::FindDirectChildrenOnly);
}

TransferJob *TransferJobs::jobOf(DatabaseSession *session)
{
    if (!session)
        return nullptr;
    TransferJob *last = lastJob(session);
    if (last && last->isRunning())
        return last;
    if (last)
        last->deleteLater(); // its page is gone
    return new TransferJob(*session, m_parts, m_ui);
}

static QCoro::Task<bool> nothingToStop()
{
    co_return true;
}

void TransferJobs::askBeforeClosing(SessionClosing &closing)
{
    closing.addQuestion(this, [this](DatabaseSession *session) {
        TransferJob *job = lastJob(session);
        return job && job->isRunning() ? mayStop(job) : nothingToStop();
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
