/*
 * Asks the user about what would be lost before a session ends, and closes only after a yes. For a
 * database tab the way leads from the registered questions over a running query to the open
 * transaction; for a terminal there is one question about a full-screen program. The first refusal
 * ends the chain, but what was agreed to before it, such as a stopped query or a commit, stays
 * done. Sessions travel as QPointer or tab id, because they can vanish while a dialog is open.
 */
#include "sessions/session_closing.h"

#include "flow/flow.h"
#include "flow/next_signal.h"
#include "sessions/workspace_parts.h"
#include "sessions/workspace_sessions_notifier.h"
#include "ssh/terminal/terminal_session.h"
#include "ui/closing_steps.h"
#include "ui/dialog_service.h"
#include "ui/snack_bar.h"

using namespace Qt::StringLiterals;

SessionClosing::SessionClosing(WorkspaceSessionsNotifier &sessions, WorkspaceParts &parts,
                               DialogService &dialogs, SnackBar &snackBar,
                               ClosingSteps &closingSteps)
    : m_sessions(sessions)
    , m_parts(parts)
    , m_dialogs(dialogs)
    , m_snackBar(snackBar)
{
    closingSteps.addQuestion(this, [this] { return mayEndAll(); });
    connect(&sessions, &WorkspaceSessionsNotifier::deletedWhileOpen, this,
            [this](DatabaseSession *session) {
                startFlow("Closing a deleted connection failed", closeDeleted(session));
            });
}

void SessionClosing::addQuestion(const QObject *owner, Loss loss, Question question)
{
    m_questions.append({owner, loss, std::move(question)});
}

QCoro::Task<bool> SessionClosing::mayClose(QPointer<DatabaseSession> session)
{
    // The questions about the tab come first. Callers that keep the tab or have no choice about it
    // go straight to mayEnd().
    const bool agreed = co_await whileAlive(this, agree(Tab, session));
    if (!agreed)
        co_return false;
    co_return co_await mayEnd(session);
}

QCoro::Task<bool> SessionClosing::mayEnd(QPointer<DatabaseSession> session)
{
    // Asked for twice, while the first question is open.
    const DatabaseSession *asked = session;
    if (m_asked.contains(asked))
        co_return false;
    m_asked.insert(asked);
    const bool ends = co_await whileAlive(this, askForWork(session));
    // The raw pointer is only a key and is never followed: the session may be gone by now, and its
    // QPointer, then null, would not find the entry.
    m_asked.remove(asked);
    co_return ends;
}

QCoro::Task<bool> SessionClosing::agree(Loss loss, QPointer<DatabaseSession> session)
{
    // A copy, since a question added during a wait could move the list under the loop.
    const auto questions = m_questions;
    for (const Asking &asking : questions) {
        // Once the session is gone, the remaining questions are skipped and the answer is yes:
        // there is nothing left to lose.
        if (asking.loss != loss || !asking.owner || !session)
            continue;
        const bool agreed = co_await whileAlive(this, asking.question(session));
        if (!agreed)
            co_return false;
    }
    co_return true;
}

QCoro::Task<bool> SessionClosing::askForWork(QPointer<DatabaseSession> session)
{
    const bool agreed = co_await whileAlive(this, agree(Work, session));
    if (!agreed)
        co_return false;
    const QPointer<QueryResultsNotifier> results(m_parts.resultsOf(session));
    // A short run ends before anybody could read a question about it.
    while (results && results->isRunning() && !results->isRunningLong())
        co_await nextSignal(results.data(), &QueryResultsNotifier::runningLongChanged);
    // Looked at again, because the short run may have ended during the wait above.
    if (results && results->isRunning()) {
        const bool stops = co_await whileAlive(this, mayStop(results, session->name()));
        if (!stops)
            co_return false;
    }
    // Stopping is only a request to the server. Whether a transaction is open and holds changes
    // can be told only when the run is over.
    while (results && results->isRunning())
        co_await nextSignal(results.data(), &QueryResultsNotifier::runningChanged);
    co_return co_await mayEndTransaction(session);
}

QCoro::Task<bool> SessionClosing::mayStop(QPointer<QueryResultsNotifier> results, QString name)
{
    DialogQuestion question;
    question.title = u"Query Running"_s;
    question.text = u"Closing stops the query that runs in %1."_s.arg(name);
    question.actions = {{u"Keep Running"_s, {}, DialogAction::Dismiss},
                        {u"Stop"_s, true, DialogAction::Destructive}};
    const QVariant answer = co_await m_dialogs.ask(std::move(question));
    // A dismissed dialog answers with an empty value, which reads as false and leaves the query
    // alone.
    if (answer.toBool() && results)
        results->cancel();
    co_return answer.toBool();
}

QCoro::Task<bool> SessionClosing::mayEndTransaction(QPointer<DatabaseSession> session)
{
    const QPointer<QueryResultsNotifier> results(m_parts.resultsOf(session));
    // A transaction that has only read ends without a question.
    if (!session || !results || !session->hasOpenTransaction() || !results->mayHoldChanges())
        co_return true;

    enum Choice { Commit = 1, Rollback };
    DialogQuestion question;
    question.title = u"Open Transaction"_s;
    // By a function that a SELECT calls, too: nobody knows whether it changes anything.
    question.text = u"%1 has an open transaction. What it has changed is not committed."_s.arg(
        session->name());
    // The roles give Cancel the focus.
    question.actions = {{u"Cancel"_s, {}, DialogAction::Dismiss},
                        {u"Rollback"_s, Rollback, DialogAction::Destructive},
                        {u"Commit"_s, Commit, DialogAction::Plain}};
    const QVariant choice = co_await whileAlive(this, m_dialogs.ask(std::move(question)));
    // Dismissed means no while the session lives. If it went away behind the dialog, its
    // transaction went too, and the answer is yes.
    if (!choice.isValid() || !results)
        co_return !results;
    if (choice.toInt() == Rollback)
        co_return true; // the server does that when the session ends
    const TransactionAnswer answer = co_await results->commit();
    if (answer.failure.isEmpty())
        co_return true;
    // The session stays open after a failed commit, so that the user can still decide about the
    // changes.
    m_snackBar.show(answer.failure, SnackBar::Danger);
    co_return false;
}

QCoro::Task<bool> SessionClosing::mayEndProgram(QPointer<TerminalSession> terminal, QString name)
{
    const TerminalSession *asked = terminal;
    // A shell at its prompt does not count: only a program that fills the screen is worth a
    // question.
    if (!terminal || !terminal->runsFullScreenProgram())
        co_return true;
    if (m_asked.contains(asked))
        co_return false;
    m_asked.insert(asked);
    DialogQuestion question;
    question.title = u"Program Running"_s;
    question.text = u"Closing ends the program that runs in %1. What was not saved "
                    "there is lost."_s.arg(name);
    question.actions = {{u"Keep Running"_s, {}, DialogAction::Dismiss},
                        {u"Close"_s, true, DialogAction::Destructive}};
    const QVariant answer = co_await whileAlive(this, m_dialogs.ask(std::move(question)));
    m_asked.remove(asked);
    co_return answer.toBool();
}

// Positions shift when tabs close during a dialog, so callers keep the id and look up the index
// right before they use it.
int SessionClosing::indexOf(const QString &tabId) const
{
    const QList<WorkspaceSession> &sessions = m_sessions.sessions();
    for (int i = 0; i < sessions.size(); ++i) {
        if (sessions.at(i).id == tabId)
            return i;
    }
    return -1;
}

QCoro::Task<bool> SessionClosing::mayCloseTab(QString tabId)
{
    const int index = indexOf(tabId);
    // A tab that is already gone has nothing to object.
    if (index < 0)
        co_return true;
    // A copy, because the list may change while the questions are open.
    const WorkspaceSession session = m_sessions.sessions().at(index);
    if (session.database)
        co_return co_await mayClose(session.database);
    co_return co_await mayEndProgram(session.terminal, session.profile["name"_L1].toString());
}

QCoro::Task<bool> SessionClosing::mayEndAll()
{
    QStringList open;
    // The ids are collected first, since the list itself may change during the questions.
    for (const WorkspaceSession &session : m_sessions.sessions())
        open.append(session.id);
    for (const QString &tabId : std::as_const(open)) {
        // One tab after the other, and nothing is closed here. With three tabs, a no at the second
        // leaves the third unasked and all three open.
        const bool ends = co_await mayCloseTab(tabId);
        if (!ends)
            co_return false;
    }
    co_return true;
}

void SessionClosing::closeSession(const QString &tabId)
{
    // Without the general question; those about work that would be lost still come.
    startFlow("Closing a session failed", close(tabId, false));
}

void SessionClosing::closeConnection(const QString &tabId)
{
    startFlow("Closing a session failed", close(tabId, true));
}

QCoro::Task<void> SessionClosing::close(QString tabId, bool ask)
{
    if (ask) {
        DialogQuestion question;
        question.title = u"Close Connection?"_s;
        question.text = u"Are you sure you want to close this database connection?"_s;
        question.actions
            = {{u"No"_s, {}, DialogAction::Dismiss}, {u"Yes"_s, true, DialogAction::Destructive}};
        const QVariant answer = co_await whileAlive(this, m_dialogs.ask(std::move(question)));
        if (!answer.toBool())
            co_return;
    }
    const bool ends = co_await whileAlive(this, mayCloseTab(tabId));
    if (!ends)
        co_return;
    // The index is looked up only now, after the dialogs. The workspace is left only if this very
    // removal has emptied it.
    if (m_sessions.removeSessionAt(indexOf(tabId)) && m_sessions.count() == 0)
        Q_EMIT workspaceLeft();
}

void SessionClosing::leaveWorkspace()
{
    startFlow("Leaving the workspace failed", closeAll());
}

QCoro::Task<void> SessionClosing::closeAll()
{
    const bool several = m_sessions.count() > 1;
    DialogQuestion question;
    question.title = several ? u"Close All Sessions?"_s : u"Close Connection?"_s;
    question.text = several
        ? u"Are you sure you want to close all database and SSH sessions and return "
          "to the home screen?"_s
        : u"Are you sure you want to close this database/SSH session and return to "
          "the home screen?"_s;
    // The sentence holds for database sessions alone, so a workspace with nothing but terminals
    // does not get it.
    if (std::ranges::any_of(m_sessions.sessions(), &WorkspaceSession::database))
        question.text += u" Query tabs and their SQL are kept."_s;
    question.actions
        = {{u"No"_s, {}, DialogAction::Dismiss},
           {several ? u"Yes, close all"_s : u"Yes, close"_s, true, DialogAction::Destructive}};
    const QVariant answer = co_await whileAlive(this, m_dialogs.ask(std::move(question)));
    if (!answer.toBool())
        co_return;
    // The general yes does not cover running queries or open transactions: one refusal here keeps
    // all sessions open.
    const bool allEnd = co_await whileAlive(this, mayEndAll());
    if (!allEnd)
        co_return;
    m_sessions.closeAll();
    Q_EMIT workspaceLeft();
}

QCoro::Task<void> SessionClosing::closeDeleted(QPointer<DatabaseSession> session)
{
    // The connection is deleted already, so the questions about the tab are left out; those about
    // unfinished work are not.
    const bool ends = co_await whileAlive(this, mayEnd(session));
    if (ends && session)
        session->close();
}

void SessionClosing::reconnect(DatabaseSession *session)
{
    startFlow("Connecting failed", connectAnew(session));
}

QCoro::Task<void> SessionClosing::connectAnew(QPointer<DatabaseSession> session)
{
    // A new connection ends the old session on the server, with its query and transaction, while
    // the tab stays: only the work is asked about.
    const bool ends = co_await whileAlive(this, mayEnd(session));
    if (ends && session)
        session->reconnect();
}
