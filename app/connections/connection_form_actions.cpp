/*
 * Offers the choices of a connection form and carries out its actions: filling it from a stored
 * profile, picking a folder, testing and saving. No form is kept here; each action gets one as an
 * argument, reads it through settings() and changes it through its public methods. Tests and saves
 * first pass the busy check and validate(), then run on as coroutines handed to startFlow(). Where
 * such a coroutine uses the form after a wait, it waits through whileAlive(), since the page can
 * close in the meantime.
 */
#include "connections/connection_form_actions.h"

#include "connections/connection_test.h"
#include "connections/form_files.h"
#include "flow/busy_mark.h"
#include "flow/flow.h"
#include "flow/on_worker.h"
#include "platform/app_environment.h"
#include "sessions/session_openers.h"
#include "store/store_holders.h"
#include "ui/file_paths.h"
#include "ui/module_file.h"
#include "ui/ui_holders.h"

using namespace Qt::StringLiterals;

ConnectionFormActions::ConnectionFormActions(ConnectionFormServices services)
    : m_services(services)
{
    // Both lists end in one signal, so a change in either makes QML read the clients, the
    // unreadable mark and the certificates again.
    for (StoredList *list :
         std::initializer_list<StoredList *>{&services.store.sshClients, &services.store.sshKeys})
        connect(list, &StoredList::listChanged, this, &ConnectionFormActions::listsChanged);
}

QVariantList ConnectionFormActions::sshClients() const
{
    // The empty value is the choice of no client: applySshClientProfile() takes it as the wish to
    // drop the link.
    QVariantList entries{QVariantMap{{u"text"_s, u"Enter details manually"_s},
                                     {u"value"_s, u""_s},
                                     {u"iconName"_s, u"edit_note"_s}}};
    for (const SshClientProfile &client : m_services.store.sshClients.list()) {
        entries << QVariantMap{
            {u"text"_s, client.name.isEmpty() ? u"Unnamed Profile"_s : client.name},
            {u"value"_s, client.id},
            {u"badge"_s, u"ssh"_s}};
    }
    return entries;
}

bool ConnectionFormActions::hasUnreadableSshClients() const
{
    return m_services.store.sshClients.unreadableCount() > 0;
}

QVariantList ConnectionFormActions::certificates() const
{
    QVariantList entries{
        QVariantMap{{u"text"_s, u"Select a saved certificate..."_s}, {u"value"_s, u""_s}}};
    for (const SshKeyRecord &key : m_services.store.sshKeys.list()) {
        // The two-argument arg() fills both places in one pass, so a "%2" inside a key's name
        // stays plain text. The name prod and the type rsa give "prod (rsa)".
        entries << QVariantMap{{u"text"_s, u"%1 (%2)"_s.arg(key.name, key.keyType)},
                               {u"value"_s, key.id}};
    }
    return entries;
}

bool ConnectionFormActions::canSync() const
{
    return m_services.environment.hasBackend();
}

QVariantList ConnectionFormActions::engines(const QString &current) const
{
    QVariantList entries;
    for (const EngineType &engine :
         offeredEngines(EngineType::fromText(current), m_services.environment)) {
        entries << QVariantMap{
            {u"text"_s, engine.text()}, {u"value"_s, engine.text()}, {u"badge"_s, engine.text()}};
    }
    return entries;
}

void ConnectionFormActions::edit(ConnectionFormState *form, const QString &profileId) const
{
    m_services.store.connections.noteEdited(profileId, form);
    // A new or unknown id ends here and leaves the form as it stands, which after construction is
    // the empty form of load({}).
    const ConnectionProfile *profile = m_services.store.connections.find(profileId);
    if (!profile)
        return;
    ConnectionSettings settings = ConnectionSettings::fromMap(profile->map());
    if (settings.useSSH && !settings.linkedSshClientId.isEmpty()) {
        // Its route is edited here, too.
        m_services.store.sshClients.noteEdited(settings.linkedSshClientId, form);
        try {
            // A list that could not be loaded would not say whether the client was deleted. While
            // it does not open, the connection has a copy of the route.
            const auto client
                = m_services.store.repositories.sshClients.loadById(settings.linkedSshClientId);
            // A deleted client loses its link, but its route stays as the connection's own copy.
            // An unreadable one keeps both link and copy. Only a readable client replaces the copy
            // with its present route.
            if (client.isGone())
                settings.linkedSshClientId.clear();
            else if (!client.isUnreadable())
                settings.route = RouteSettings::fromClient(client->map());
        } catch (const StoreError &error) {
            // The connection has a copy of the route.
            m_services.ui.snackBar.show(error.text(), SnackBar::Danger);
        }
    }
    // Comes after the client's route is merged in, because load() also takes the snapshot for
    // isChanged(). Merged later, the route would look like an edit of the user.
    form->load(settings);
}

void ConnectionFormActions::applySshClientProfile(ConnectionFormState *form,
                                                  const QString &clientId) const
{
    if (clientId.isEmpty())
        return form->linkSshClient({}, {});
    m_services.store.sshClients.noteEdited(clientId, form);
    try {
        const auto client = m_services.store.repositories.sshClients.loadById(clientId);
        // For a gone or unreadable client nothing is linked, and the form keeps its earlier link
        // and route.
        if (!client.isGone() && !client.isUnreadable())
            form->linkSshClient(clientId, RouteSettings::fromClient(client->map()));
    } catch (const StoreError &error) {
        m_services.ui.snackBar.show(error.text(), SnackBar::Danger);
    }
}

// Compares the link ids of all listed connections and storage hosts with that of the form. A
// client used by this form, two other connections and one host gives 1 + 2 + 1 = 4; without a link
// the answer is 0.
int ConnectionFormActions::countSharedWith(ConnectionFormState *form) const
{
    const QString clientId = form->linkedSshClientId();
    if (clientId.isEmpty())
        return 0;
    int count = 1; // the SSH client itself
    const QString ownId = form->settings().id;
    for (const ConnectionProfile &profile : m_services.store.connections.list()) {
        if (profile.id != ownId && profile.map().value("linkedSshClientId"_L1) == clientId)
            ++count;
    }
    for (const StorageHost &host : m_services.store.storageHosts.list()) {
        if (host.fields.value(u"linkedSshClientId"_s) == clientId)
            ++count;
    }
    return count;
}

bool ConnectionFormActions::validate(ConnectionFormState *form) const
{
    // The key ids are handed over anew before each check, as keys may have come or gone since the
    // form was filled.
    form->route()->setSavedKeys(m_services.store.sshKeys.savedIds());
    return form->validate();
}

void ConnectionFormActions::pickSqliteFolder(ConnectionFormState *form)
{
    startFlow("Choosing a folder failed", pickFolder(form));
}

QCoro::Task<void> ConnectionFormActions::pickFolder(ConnectionFormState *form)
{
    const FileDialogRequest request{.mode = FileDialogRequest::Folder,
                                    .suggestedPath = form->folder()};
    const FileDialogAnswer chosen
        = co_await whileAlive(form, m_services.ui.filePicker.pick(request));
    // An error is reported and leaves the folder alone. So does an answer without paths, for which
    // value(0) gives an empty text.
    if (!chosen.error.isEmpty()) {
        const DialogQuestion report = fileDialogFailure(m_services.ui.translator, chosen.error);
        co_await m_services.ui.dialogs.ask(report);
    } else if (const QString folder = chosen.paths.value(0); !folder.isEmpty()) {
        form->setFolder(folder);
    }
}

void ConnectionFormActions::startConnectionTest(ConnectionFormState *form)
{
    // The busy check comes first, so a second press during a save or while a file is created does
    // not even touch the errors shown.
    if (!form->isBusy() && validate(form))
        startFlow("Testing a connection failed", test(form));
}

// Answers what failed, else an empty text.
static QCoro::Task<QString> createChosenFile(ConnectionFormState *form, QString path)
{
    // As a local of the coroutine, the mark lasts through the wait below.
    const BusyMark mark(form, &ConnectionFormState::setTesting);
    // The worker gets a copy of the path and nothing of the form, which belongs to the thread of
    // the user interface.
    const auto create = [path] { return createDatabaseFile(path); };
    co_return co_await onWorker(create);
}

QCoro::Task<void> ConnectionFormActions::test(ConnectionFormState *form)
{
    // One snapshot serves both the file and the test, so edits made while waiting do not change
    // what is tested.
    const ConnectionSettings settings = form->settings();
    if (settings.engine.isFile() && form->createsFile()) {
        const QString error = co_await whileAlive(form, createChosenFile(form, settings.database));
        if (!error.isEmpty()) {
            m_services.ui.snackBar.show(u"Failed to create SQLite file: "_s + error,
                                        SnackBar::Danger);
            co_return;
        }
    }
    const ConnectServices services{m_services.store.repositories.sshKeys, m_services.tunnels};
    auto *test = new ConnectionTest(settings, services);
    // Not awaited, so that the dialog opens while the test is still running.
    startFlow("Testing a connection failed", test->runTest());
    const QVariantMap properties{{u"test"_s, QVariant::fromValue(test)}};
    co_await m_services.ui.dialogs.open(moduleFile(u"Connections", u"TestConnectionDialog"),
                                        properties);
    // The dialog may be closed before the test has ended. The form may be gone by now, too, and is
    // not used any more.
    test->cancel();
    test->deleteLater(); // after the dialog, which goes in the same way
}

void ConnectionFormActions::saveConnectionForm(ConnectionFormState *form, bool returnSavedProfile)
{
    // Whether a session opens is settled before the save starts: only for a new connection, and
    // only when returnSavedProfile is false.
    if (!form->isBusy() && validate(form))
        startFlow("Saving a connection failed", save(form, form->isNew() && !returnSavedProfile));
}

QCoro::Task<void> ConnectionFormActions::save(ConnectionFormState *form, bool opensSession)
{
    const BusyMark mark(form, &ConnectionFormState::setSaving);
    // The leading :: picks the free function; without it the member of the same name would be
    // found. An empty id ends the flow without the signal saved().
    const QString id = co_await whileAlive(form, ::saveConnectionForm(form, m_services));
    if (id.isEmpty())
        co_return;
    // The profile is looked up by its id in the list and may be missing there; then no session
    // opens, but saved() is still sent.
    const ConnectionProfile *profile = m_services.store.connections.find(id);
    if (opensSession && profile)
        m_services.openers.openSavedConnectionSession(profile->map());
    Q_EMIT form->saved(id);
}
