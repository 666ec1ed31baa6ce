#pragma once

#include "ssh/profiles/ssh_client_form_actions.h"
#include "store/profiles/profile_list_page_state.h"

// The list page of the SSH clients.
class SshTerminalsPageState : public ProfileListPageState
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    SshTerminalsPageState(StoreHolders &store, OpenTerminal openTerminal, UiHolders &ui);
    static SshTerminalsPageState *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<SshTerminalsPageState>(engine);
    }

    Q_INVOKABLE void openTerminal(const QString &clientId) const { m_openTerminal(clientId); }

protected:
    // What is linked to the client keeps its copy of the route.
    WriteResult deleteProfile(const QString &id) override;

private:
    StoreHolders &m_store;
    const OpenTerminal m_openTerminal;
    UiHolders &m_ui;
};
