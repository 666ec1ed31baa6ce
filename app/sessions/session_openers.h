#pragma once

#include "ui/engine_objects.h"

#include <QCoroTask>
#include <QJsonObject>
#include <QObject>
#include <QtQml/qqmlregistration.h>

struct StoreHolders;
struct UiHolders;
class WorkspaceSessionsNotifier;

// Puts a saved profile into the workspace and shows it: in the tab that it has, else in a new one.
class SessionOpeners : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    SessionOpeners(WorkspaceSessionsNotifier &sessions, StoreHolders &store, UiHolders &ui);
    static SessionOpeners *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<SessionOpeners>(engine);
    }

    // For a page that stays below the workspace.
    Q_INVOKABLE void openConnectionSession(const QString &profileId);
    Q_INVOKABLE void openStorageSession(const QString &profileId);
    // For the form, which the workspace replaces: it ends itself right after the call.
    void openSavedConnectionSession(const QJsonObject &profile);
    // The same for the terminal of an SSH client. One that is not connected connects anew.
    void openSshTerminalTab(const QString &clientId);
    // Lets the user choose a profile for one more tab of the workspace, which is shown.
    Q_INVOKABLE void openNewSession();

    // Opens the form on the stored profile. Its session connects afterwards when the saved settings
    // lead elsewhere.
    Q_INVOKABLE void editConnection(const QString &profileId);

Q_SIGNALS:
    // Also when its tab was shown already.
    void sessionChosen();

private:
    QCoro::Task<void> chooseSession();
    QCoro::Task<void> edit(QString profileId);
    // An open tab bears the newest name of its file store.
    void followStorageHosts();
    bool openStorageTab(const QString &profileId);
    bool showSshTerminal(const QString &clientId);
    void showWorkspace();

    WorkspaceSessionsNotifier &m_sessions;
    StoreHolders &m_store;
    UiHolders &m_ui;
};
