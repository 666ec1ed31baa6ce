#pragma once

#include "ui/engine_objects.h"

#include <QCoroTask>
#include <QObject>
#include <QSet>
#include <QtQml/qqmlregistration.h>

class ClosingSteps;
class DatabaseSession;
class DialogService;
class QueryResultsNotifier;
class SnackBar;
class TerminalSession;
class WorkspaceParts;
class WorkspaceSessionsNotifier;

// Ends sessions, and asks before that stops a statement or throws changes away: no tab, no
// reconnect and no closing window does so silently.
class SessionClosing : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    SessionClosing(WorkspaceSessionsNotifier &sessions, WorkspaceParts &parts,
                   DialogService &dialogs, SnackBar &snackBar, ClosingSteps &closingSteps);
    static SessionClosing *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<SessionClosing>(engine);
    }

    // What would be lost: what the tab holds, which outlives its connection, or work on the server.
    enum Loss { Tab, Work };
    // A question whose answer "no" keeps a session open; it comes before the one about an open
    // transaction. Asked only while its owner lives.
    using Question = std::function<QCoro::Task<bool>(DatabaseSession *)>;
    void addQuestion(const QObject *owner, Loss loss, Question question);

    Q_INVOKABLE void closeSession(const QString &tabId);
    // After "Close Connection?".
    Q_INVOKABLE void closeConnection(const QString &tabId);
    // Asks, then closes all sessions.
    Q_INVOKABLE void leaveWorkspace();
    // Connects anew with the newest settings.
    Q_INVOKABLE void reconnect(DatabaseSession *session);

Q_SIGNALS:
    // The last session is closed.
    void workspaceLeft();

private:
    QCoro::Task<void> close(QString tabId, bool ask);
    QCoro::Task<void> closeAll();
    QCoro::Task<void> closeDeleted(QPointer<DatabaseSession> session);
    QCoro::Task<void> connectAnew(QPointer<DatabaseSession> session);
    int indexOf(const QString &tabId) const;
    // False when a tab must stay open.
    QCoro::Task<bool> mayCloseTab(QString tabId);
    QCoro::Task<bool> mayClose(QPointer<DatabaseSession> session);
    // False when a session must stay connected.
    QCoro::Task<bool> mayEnd(QPointer<DatabaseSession> session);
    QCoro::Task<bool> agree(Loss loss, QPointer<DatabaseSession> session);
    QCoro::Task<bool> askForWork(QPointer<DatabaseSession> session);
    QCoro::Task<bool> mayStop(QPointer<QueryResultsNotifier> results, QString name);
    QCoro::Task<bool> mayEndTransaction(QPointer<DatabaseSession> session);
    QCoro::Task<bool> mayEndProgram(QPointer<TerminalSession> terminal, QString name);
    QCoro::Task<bool> mayEndAll();

    WorkspaceSessionsNotifier &m_sessions;
    WorkspaceParts &m_parts;
    DialogService &m_dialogs;
    SnackBar &m_snackBar;
    struct Asking
    {
        QPointer<const QObject> owner;
        Loss loss;
        Question question;
    };
    QList<Asking> m_questions;
    QSet<const QObject *> m_asked; // whose question is open
};
