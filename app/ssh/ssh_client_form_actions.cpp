/*
 * Carries out what the SSH client form offers: loading a client, testing its route and saving it.
 * Testing and saving first check that the form is idle and valid, then run as coroutines on the UI
 * side, which suspend while a dialog is open. The form may vanish during such a pause, so the
 * flags set at the start are cleared through a guarded pointer.
 */
#include "ssh/ssh_client_form_actions.h"

#include "flow/flow.h"
#include "ssh/key_import.h"
#include "ssh/route_test.h"
#include "store/store_holders.h"
#include "ui/module_file.h"
#include "ui/ui_holders.h"

#include <QScopeGuard>

using namespace Qt::StringLiterals;

SshClientFormActions::SshClientFormActions(SshClientFormServices services)
    : m_services(std::move(services))
{ }

// An id that is not in the list leaves the form as it was.
void SshClientFormActions::edit(SshClientFormState *form, const QString &clientId) const
{
    for (const SshClientProfile &client : m_services.store.sshClients.list()) {
        if (client.id == clientId)
            form->load(client.id, client.name, RouteSettings::fromClient(client.map()));
    }
}

bool SshClientFormActions::validate(SshClientFormState *form) const
{
    // The form needs the current ids before it validates, since a key it refers to may have been
    // deleted since.
    form->route()->setSavedKeys(m_services.store.sshKeys.savedIds());
    return form->validate();
}

void SshClientFormActions::testNetworkRoute(SshClientFormState *form)
{
    if (!form->isBusy() && validate(form))
        startFlow("Testing a network route failed", runTest(form));
}

QCoro::Task<void> SshClientFormActions::runTest(SshClientFormState *form)
{
    form->setTesting(true);
    // Runs on every way out, early returns and exceptions included. The QPointer turns null if the
    // form was destroyed while a dialog was open.
    const auto done = qScopeGuard([form = QPointer(form)] {
        if (form)
            form->setTesting(false);
    });
    const MadeRouteSpec made
        = makeRouteSpec(form->route()->settings(), m_services.store.sshKeys.list());
    if (!made.error.isEmpty()) {
        const DialogQuestion report{.title = u"Configuration Error"_s,
                                    .text = made.error,
                                    .actions = {{u"OK"_s, true, DialogAction::Main}}};
        co_await m_services.ui.dialogs.ask(report);
        co_return;
    }
    const auto test = new RouteTest(made.spec, m_services.hostKeys, this);
    const QVariantMap properties{{u"test"_s, QVariant::fromValue(test)}};
    const QUrl dialog = moduleFile(u"Ssh", u"RouteTestDialog");
    co_await whileAlive(this, m_services.ui.dialogs.open(dialog, properties));
    // Closing the dialog ends the test too, whether or not it had finished.
    test->cancel();
    test->deleteLater(); // after the dialog, which goes in the same way
}

void SshClientFormActions::save(SshClientFormState *form, bool returnSavedProfile)
{
    // A terminal opens only for a new client, and not when the caller wants the saved profile
    // back.
    if (!form->isBusy() && validate(form))
        startFlow("Saving an SSH client failed",
                  runSave(form, form->isNew() && !returnSavedProfile));
}

QCoro::Task<void> SshClientFormActions::runSave(SshClientFormState *form, bool opensTerminal)
{
    form->setSaving(true);
    const auto done = qScopeGuard([form = QPointer(form)] {
        if (form)
            form->setSaving(false);
    });
    SshClientSave save;
    save.id = form->id();
    save.name = form->name().trimmed();
    if (form->isNew()) {
        const DialogQuestion question{
            .title = u"Create Linked SFTP Storage?"_s,
            .text = u"Would you like to automatically create a corresponding SFTP Storage profile "
                    "for this SSH Client?"_s,
            .actions = {{u"No"_s, false}, {u"Yes"_s, true, DialogAction::Main}}};
        const QVariant answer = co_await whileAlive(form, m_services.ui.dialogs.ask(question));
        // No answer at all gives up the save, while "No" is a valid false and goes on without the
        // SFTP profile.
        if (!answer.isValid())
            co_return;
        save.createSftpProfile = answer.toBool();
    }
    // Comes before anything is stored, so a key that cannot be imported leaves the store untouched
    // and is shown at its field.
    const KeyImport import = co_await whileAlive(form, importKeys(form->route(), save.name));
    if (!import.error.isEmpty()) {
        form->showProblem(import.wrongField, import.error);
        co_return;
    }
    save.route = import.route;
    // The new keys go to the store in the same call as the client whose route uses them.
    save.newKeys = import.newKeys;

    const SavedSshClient saved = m_services.store.sshClients.saveClient(save);
    switch (saved.result.outcome) {
    case WriteResult::Ok:
        if (opensTerminal)
            m_services.openTerminal(saved.id);
        Q_EMIT form->saved(saved.id);
        break;
    case WriteResult::Gone:
        // Without the old id, the next save creates a client instead of updating one that no
        // longer exists.
        form->forgetId();
        m_services.ui.snackBar.show(
            u"This SSH client was deleted meanwhile. Save again to store it as a new one."_s,
            SnackBar::Danger);
        break;
    case WriteResult::Failed:
        m_services.ui.snackBar.show(u"The SSH client was not saved: "_s + saved.result.errorText,
                                    SnackBar::Danger);
        break;
    }
}
