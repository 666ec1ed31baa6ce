/*
 * Carries out the actions of the form for a file store: filling it, trying out its settings and
 * storing them. Each call gets the form it works on, so this object keeps no form of its own. A
 * test and a save both begin with validate() and then read the settings through host(), while
 * their messages go to the snack bar.
 */
#include "storage/profiles/storage_host_form_actions.h"

#include "flow/busy_mark.h"
#include "flow/flow.h"
#include "sessions/session_openers.h"
#include "storage/certificate_question.h"
#include "store/profiles/profile_folders.h"
#include "store/store_holders.h"
#include "ui/ui_holders.h"

using namespace Qt::StringLiterals;

StorageHostFormActions::StorageHostFormActions(StoreHolders &store,
                                               const StorageConnector &connector,
                                               SessionOpeners &openers, UiHolders &ui)
    : m_store(store)
    , m_connector(connector)
    , m_openers(openers)
    , m_ui(ui)
{ }

QVariantList StorageHostFormActions::kinds()
{
    QVariantList all;
    for (const StorageKind &kind : storageKinds()) {
        const bool isS3 = kind.protocol == StorageProtocol::S3;
        all << QVariantMap{{u"name"_s, QString(kind.name)},
                           {u"description"_s, QString(kind.description)},
                           {u"badge"_s, QString(isS3 ? kind.word : kind.name)},
                           {u"isSftp"_s, kind.protocol == StorageProtocol::Sftp}};
    }
    return all;
}

void StorageHostFormActions::edit(StorageHostFormState *form, const QString &profileId) const
{
    m_store.storageHosts.noteEdited(profileId, form);
    if (const StorageHost *host = m_store.storageHosts.find(profileId))
        form->load(*host);
}

void StorageHostFormActions::testConnection(StorageHostFormState *form)
{
    // A running test blocks a second one, and validate() is not even called then.
    if (!form->isTesting() && form->validate())
        startFlow("Testing a file store failed", test(form));
}

QCoro::Task<void> StorageHostFormActions::test(StorageHostFormState *form)
{
    std::optional<StorageError> error;
    const BusyMark mark(form, &StorageHostFormState::setTesting);
    // Read after the mark: setTesting(true) puts a new token into the form, and only that one is
    // reached by cancelTest().
    const CancelToken stop = form->testStop();
    do {
        error.reset();
        const std::shared_ptr<StorageThread> thread = m_connector.open(form->host());
        const auto watch = stop.onCancel([thread] { thread->close(); });
        // The empty job does nothing but wait its turn: it is served once the connection stands,
        // or gets the error that ended it.
        auto connecting = thread->run([](StorageAdapter &) {});
        try {
            co_await whileAlive(form, std::move(connecting));
        } catch (const StorageError &thrown) {
            error = thrown;
        }
        // Asked out here because a coroutine cannot co_await inside a catch block. A yes changes
        // what host() returns, so the next round connects with the hash; a no leaves the error to
        // be shown below.
        if (!error || !error->certificate)
            break;
        const bool isTrusted
            = co_await whileAlive(form, askToTrust(m_ui.dialogs, *error->certificate));
        if (!isTrusted)
            break;
        form->trust(error->certificate->sha256);
    } while (true);
    if (stop.isCancelled())
        co_return;
    if (error)
        m_ui.snackBar.show(u"Connection failed: "_s + error->text(), SnackBar::Danger);
    else
        m_ui.snackBar.show(u"Successfully connected to %1 host!"_s.arg(form->protocol()),
                           SnackBar::Success);
}

void StorageHostFormActions::save(StorageHostFormState *form, bool returnSavedProfile)
{
    if (!form->validate())
        return;
    StorageHost host = form->host();
    const bool isNew = form->isNew();
    if (isNew)
        host.id = generateUuidV4();
    const WriteResult result = isNew ? m_store.storageHosts.addHost(host)
                                     : m_store.storageHosts.updateHost(host.id, host);
    if (result.outcome == WriteResult::Gone) {
        // Without its id the form counts as new, so the next save takes the addHost() branch with
        // a new id.
        form->forgetId();
        return m_ui.snackBar.show(
            u"This profile was deleted meanwhile. Save again to store it as a new one."_s,
            SnackBar::Danger);
    }
    const QString failure = failureOfChange(result);
    if (!failure.isEmpty())
        return m_ui.snackBar.show(failure, SnackBar::Danger);
    if (isNew && !returnSavedProfile)
        m_openers.openStorageSession(host.id);
    Q_EMIT form->saved(host.id);
}
