/*
 * Turns the key files named in a route form into records for saved keys, without storing them.
 * wantedKey() picks the log-ins whose file is to be kept; importKeys() reads those files one after
 * the other on a worker and makes its own copy of the route name the new ids. The form is read
 * only before the first file, since it may change during a wait.
 */
#include "ssh/profiles/key_import.h"

#include "flow/on_worker.h"
#include "ssh/profiles/route_form.h"
#include "ssh/route/private_key.h"
#include "store/file/local_store.h"

using namespace Qt::StringLiterals;

// A log-in whose key file is to be kept.
struct WantedKey
{
    QString place; // "server" or "jump"
    QString name;
};

static std::optional<WantedKey> wantedKey(const SshLoginForm *login, const QString &place,
                                          const QString &words)
{
    if (!login->savesKey || login->usesPassword() || login->usesSavedKey())
        return std::nullopt;
    // A name of blanks counts as none: "  " for the server of profile "db" gives "Key for db".
    const QString typed = login->keyName.trimmed();
    return WantedKey{place, typed.isEmpty() ? words : typed};
}

QCoro::Task<KeyImport> importKeys(RouteForm *form, QString profileName)
{
    KeyImport import;
    import.route = form->settings();
    QList<WantedKey> wanted;
    if (const auto key = wantedKey(form->server(), u"server"_s, u"Key for "_s + profileName))
        wanted << *key;
    if (form->useJumpHost()) {
        if (const auto key = wantedKey(form->jump(), u"jump"_s, u"Jump Key for "_s + profileName))
            wanted << *key;
    }
    for (const WantedKey &key : wanted) {
        SshLoginSettings &login = key.place == "jump"_L1 ? import.route.jump : import.route.server;
        const QString path = login.privateKeyPath;
        const auto read = [path] { return readKeyFile(path); };
        const KeyFileText file = co_await onWorker(read);
        import.error = file.error;
        if (import.error.isEmpty() && !file.text.contains("PRIVATE KEY"_L1))
            import.error = u"The file holds no private key"_s;
        if (!import.error.isEmpty()) {
            import.wrongField = key.place + u".privateKeyPath"_s;
            // When the jump key fails, the server key may already stand in newKeys and in the
            // route, so the result is of use only with an empty error.
            break;
        }
        login.privateKeySource = u"saved"_s;
        login.privateKeyId = generateUuidV4();
        import.newKeys.append({{"id"_L1, login.privateKeyId},
                               {"name"_L1, key.name},
                               {"key_type"_L1, detectSshKeyType(file.text)},
                               {"private_key"_L1, file.text},
                               { "passphrase"_L1,
                                 login.passphrase }});
    }
    co_return import;
}
