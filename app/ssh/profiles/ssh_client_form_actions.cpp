/*
 * Fills, checks, tests and saves the form of an SSH client or, in SFTP mode, of a storage host
 * with its route. Testing and saving both refuse a busy form and pass validate() before they start
 * a coroutine, which marks the form as busy while it runs. runSave() goes from the question about
 * a linked profile through the key import to store(), and the outcome of that write decides what
 * the user is told.
 */
#include "ssh/profiles/ssh_client_form_actions.h"

#include "flow/busy_mark.h"
#include "flow/flow.h"
#include "ssh/profiles/key_import.h"
#include "ssh/route/private_key.h"
#include "ssh/route/route_test.h"
#include "store/profiles/linked_profiles.h"
#include "store/store_holders.h"
#include "ui/module_file.h"
#include "ui/ui_holders.h"

using namespace Qt::StringLiterals;

SshClientFormActions::SshClientFormActions(SshClientFormServices services)
    : m_services(std::move(services))
{ }

// Without a stored profile of this id the form stays as it is, though noteEdited() has been called
// by then.
void SshClientFormActions::edit(SshClientFormState *form, const QString &clientId) const
{
    if (form->sftpMode()) {
        m_services.store.storageHosts.noteEdited(clientId, form);
        const StorageHost *host = m_services.store.storageHosts.find(clientId);
        if (!host)
            return;
        // Its route is edited here, too.
        m_services.store.sshClients.noteEdited(host->field(u"linkedSshClientId"_s), form);
        const SftpRoute route = sftpRoute(*host, m_services.store.sshClients.list());
        form->load(host->id, host->displayName, route.settings);
        return form->setOwnKey(route.ownKey);
    }
    m_services.store.sshClients.noteEdited(clientId, form);
    if (const SshClientProfile *client = m_services.store.sshClients.find(clientId))
        form->load(client->id, client->name, RouteSettings::fromClient(client->map()));
}

bool SshClientFormActions::validate(SshClientFormState *form) const
{
    // An own key is held by the profile itself and need not be among the saved ones. Its id joins
    // this copy of the set, or problems() would treat it as not chosen.
    auto savedKeys = m_services.store.sshKeys.savedIds();
    if (savedKeys && form->ownKey())
        savedKeys->insert(form->ownKey()->id);
    form->route()->setSavedKeys(savedKeys);
    return form->validate();
}

void SshClientFormActions::testNetworkRoute(SshClientFormState *form)
{
    if (!form->isBusy() && validate(form))
        startFlow("Testing a network route failed", runTest(form));
}

QCoro::Task<void> SshClientFormActions::runTest(SshClientFormState *form)
{
    const BusyMark mark(form, &SshClientFormState::setTesting);
    // The own key is added for the same reason as in validate(): the route names it by id, and
    // makeRouteSpec() is given its keys in this list.
    QList<SshKeyRecord> keys = m_services.store.sshKeys.list();
    if (form->ownKey())
        keys.append(*form->ownKey());
    const MadeRouteSpec made = makeRouteSpec(form->route()->settings(), keys);
    if (!made.error.isEmpty()) {
        co_await m_services.ui.dialogs.tell(u"Configuration Error"_s, made.error);
        co_return;
    }
    const auto test = new RouteTest(made.spec, m_services.hostKeys, this);
    const QVariantMap properties{{u"test"_s, QVariant::fromValue(test)}};
    const QUrl dialog = moduleFile(u"Ssh", u"RouteTestDialog");
    co_await whileAlive(this, m_services.ui.dialogs.open(dialog, properties));
    // Closing the dialog ends the test, finished or not.
    test->cancel();
    test->deleteLater(); // after the dialog, which goes in the same way
}

void SshClientFormActions::save(SshClientFormState *form, bool returnSavedProfile)
{
    // A tab is opened only for a new profile, and only if the caller does not want the saved one
    // returned.
    if (!form->isBusy() && validate(form))
        startFlow("Saving an SSH client failed",
                  runSave(form, form->isNew() && !returnSavedProfile));
}

// A key that the profile held as a text becomes a saved one, as long as the route still uses it.
static void keepOwnKey(const SshKeyRecord &key, SftpProfileSave &save)
{
    // A reference into the route: the new id written below goes there as well as into the record,
    // which ties the two together. The passphrase is taken from the route, too, so it is the one
    // in the form.
    QString &used = save.route.server.privateKeyId;
    if (used != key.id)
        return;
    used = generateUuidV4();
    save.newKeys.append({{"id"_L1, used},
                         {"name"_L1, u"Key for "_s + save.name},
                         {"key_type"_L1, detectSshKeyType(key.privateKey)},
                         {"private_key"_L1, key.privateKey},
                         {"passphrase"_L1, save.route.server.passphrase}});
}

SavedSshClient SshClientFormActions::store(const SshClientFormState &form,
                                           const SshClientSave &save) const
{
    if (!form.sftpMode())
        return m_services.store.sshClients.saveClient(save);
    // Starts with the imported keys, to which keepOwnKey() may add one more. createSftpProfile is
    // not passed on, as runSave() sets it only outside SFTP mode.
    SftpProfileSave profile{save.id, save.name, save.route, save.newKeys};
    if (form.ownKey())
        keepOwnKey(*form.ownKey(), profile);
    return m_services.store.storageHosts.saveSftpProfile(profile);
}

QCoro::Task<void> SshClientFormActions::runSave(SshClientFormState *form, bool opensTab)
{
    const BusyMark mark(form, &SshClientFormState::setSaving);
    SshClientSave save;
    // Id and name are read before the question is asked, the route only after the answer.
    save.id = form->id();
    save.name = form->name().trimmed();
    if (form->isNew() && !form->sftpMode()) {
        const DialogQuestion question{
            .title = u"Create Linked SFTP Storage?"_s,
            .text = u"Would you like to automatically create a corresponding SFTP Storage profile "
                    "for this SSH Client?"_s,
            .actions = {{u"No"_s, false}, {u"Yes"_s, true, DialogAction::Main}}};
        const QVariant answer = co_await whileAlive(form, m_services.ui.dialogs.ask(question));
        // An invalid answer is no choice at all and ends the save, while "No" is a valid false and
        // goes on.
        if (!answer.isValid())
            co_return;
        save.createSftpProfile = answer.toBool();
    }
    const KeyImport import = co_await whileAlive(form, importKeys(form->route(), save.name));
    // Checked before the route is taken over, as a failed import may have rewritten one log-in
    // already. Nothing is stored up to here.
    if (!import.error.isEmpty()) {
        form->showProblem(import.wrongField, import.error);
        co_return;
    }
    // Only this copy names the new keys; the form still names their files. A save repeated after
    // Gone or Failed reads the files again and makes new ids.
    save.route = import.route;
    save.newKeys = import.newKeys;

    const SavedSshClient saved = store(*form, save);
    switch (saved.result.outcome) {
    case WriteResult::Ok:
        if (opensTab)
            (form->sftpMode() ? m_services.openStorage : m_services.openTerminal)(saved.id);
        Q_EMIT form->saved(saved.id);
        break;
    case WriteResult::Gone:
        form->forgetId();
        m_services.ui.snackBar.show(
            u"This profile was deleted meanwhile. Save again to store it as a new one."_s,
            SnackBar::Danger);
        break;
    case WriteResult::Failed:
        m_services.ui.snackBar.show(u"The profile was not saved: "_s + saved.result.errorText,
                                    SnackBar::Danger);
        break;
    }
}
