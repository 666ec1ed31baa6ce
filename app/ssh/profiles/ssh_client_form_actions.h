#pragma once

#include "ssh/profiles/ssh_client_form_state.h"
#include "store/profiles/ssh_client_save.h"
#include "ui/engine_objects.h"

#include <QCoroTask>

class HostKeyVerifier;
struct StoreHolders;
struct UiHolders;

// Opens the terminal of a saved SSH client: the workspace is a room above this one.
using OpenTerminal = std::function<void(const QString &clientId)>;

// What the buttons of the form work with; alive until the program ends.
struct SshClientFormServices
{
    StoreHolders &store;
    HostKeyVerifier &hostKeys;
    OpenTerminal openTerminal;
    UiHolders &ui;
    OpenTerminal openStorage; // the same for an SFTP profile
};

// What the buttons of an SshClientFormPage do.
class SshClientFormActions : public QObject
{
    Q_OBJECT
    QML_ELEMENT
    QML_SINGLETON

public:
    explicit SshClientFormActions(SshClientFormServices services);
    static SshClientFormActions *create(QQmlEngine *, QJSEngine *engine)
    {
        return engineObject<SshClientFormActions>(engine);
    }

    // Fills the form with a stored client, or SFTP profile; an empty id stands for a new one.
    Q_INVOKABLE void edit(SshClientFormState *form, const QString &clientId) const;
    Q_INVOKABLE void testNetworkRoute(SshClientFormState *form);
    // Ends with the form's signal saved(). The terminal of a new client opens, unless it was wanted
    // by the page that opened the form.
    Q_INVOKABLE void save(SshClientFormState *form, bool returnSavedProfile);

private:
    bool validate(SshClientFormState *form) const;
    QCoro::Task<void> runTest(SshClientFormState *form);
    QCoro::Task<void> runSave(SshClientFormState *form, bool opensTab);
    SavedSshClient store(const SshClientFormState &form, const SshClientSave &save) const;

    const SshClientFormServices m_services;
};
