/*
 * Builds the program's SSH objects from the holders of the store and the UI, and hands three of
 * them to the script engine. A question about a host key goes from the verifier through dialogOf()
 * and askInDialog() to a dialog, whose answer comes back as a string and is turned into a result.
 */
#include "ssh/ssh_holders.h"

#include "ssh/route/route_socket.h"
#include "store/store_holders.h"
#include "ui/module_file.h"
#include "ui/ui_holders.h"

using namespace Qt::StringLiterals;

static QVariantMap dialogProperties(const HostKeyQuestion &question)
{
    return {{u"changed"_s, question.changed},
            {u"host"_s, question.key.host},
            {u"address"_s, hostAndPort(question.key.host, question.key.port)},
            {u"keyType"_s, question.key.keyType},
            {u"fingerprint"_s, question.key.fingerprint},
            {u"fingerprintSha256"_s, question.key.fingerprintSha256},
            {u"expectedFingerprint"_s, question.expectedFingerprint},
            {u"expectedFingerprintSha256"_s, question.expectedFingerprintSha256}};
}

static QCoro::Task<std::optional<SSHFingerprintResult>>
askInDialog(DialogService *dialogs, HostKeyQuestion question, CancelToken closeWhen)
{
    // No window means no result at all, which the caller can tell from a refusal.
    if (!dialogs->hasWindow())
        co_return std::nullopt;
    const QVariant answer
        = co_await dialogs->open(moduleFile(u"Ssh", u"HostKeyVerificationDialog"),
                                 dialogProperties(question), std::move(closeWhen));
    // Only these two strings let the connection go on. Whatever else comes back, an empty answer
    // included, ends as cancel.
    if (answer == u"trustAndSave"_s)
        co_return SSHFingerprintResult::trustAndSave;
    if (answer == u"acceptOnce"_s)
        co_return SSHFingerprintResult::acceptOnce;
    co_return SSHFingerprintResult::cancel;
}

static HostKeyVerifier::Ask dialogOf(DialogService *dialogs)
{
    return [dialogs](HostKeyQuestion question, CancelToken closeWhen) {
        return askInDialog(dialogs, std::move(question), std::move(closeWhen));
    };
}

// hostKeys has to be built before tunnels and terminals, which take it. Its last argument captures
// this, so the object must stay where it was built.
SshHolders::SshHolders(StoreHolders &store, UiHolders &ui)
    : keys(store.sshKeys)
    , knownHosts(store.knownHosts)
    , hostKeys(store.repositories.knownHosts, dialogOf(&ui.dialogs), [this] { knownHosts.load(); })
    , tunnels(hostKeys)
    , terminals{store.sshClients, store.sshKeys, hostKeys}
    , savedKeys(store.sshKeys, ui)
    , trustedHosts(knownHosts, ui)
{ }

void SshHolders::giveTo(QJSEngine *engine)
{
    setEngineObject(engine, &keys);
    setEngineObject(engine, &savedKeys);
    setEngineObject(engine, &trustedHosts);
}
