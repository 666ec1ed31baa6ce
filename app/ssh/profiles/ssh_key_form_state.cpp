#include "ssh/profiles/ssh_key_form_state.h"

#include "flow/flow.h"
#include "flow/on_worker.h"
#include "platform/typed_path.h"
#include "ssh/route/private_key.h"
#include "store/profiles/ssh_keys_notifier.h"
#include "ui/file_picker.h"
#include "ui/snack_bar.h"

using namespace Qt::StringLiterals;

static SshKeysNotifier *savedKeys(const QObject *view)
{
    return engineObject<SshKeysNotifier>(qmlEngine(view));
}

SshKeyFormState::SshKeyFormState(QObject *parent)
    : QObject(parent)
{
    connect(this, &SshKeyFormState::changed, this, &SshKeyFormState::forgetMendedErrors);
}

void SshKeyFormState::edit(const QString &keyId)
{
    savedKeys(this)->noteEdited(keyId, this);
    for (const SshKeyRecord &key : savedKeys(this)->list()) {
        if (key.id != keyId)
            continue;
        m_keyId = keyId;
        m_name = key.name;
        m_privateKey = key.privateKey;
        m_passphrase = key.passphrase;
        m_hiddenPublicKey = key.publicKey;
        m_loaded = entries();
        Q_EMIT changed();
    }
    if (hidesPublicKey())
        startFlow("Comparing the halves of a key failed", showPublicKey());
}

// It stands in the clear in the account: whoever puts a key of his own there would be let in where
// the user takes it.
QCoro::Task<void> SshKeyFormState::showPublicKey()
{
    const auto compare
        = [keyText = m_privateKey, passphrase = m_passphrase, given = m_hiddenPublicKey] {
              return publicHalfOf(keyText, passphrase, given);
          };
    const QString publicKey = co_await whileAlive(this, onWorker(compare));
    if (publicKey.isEmpty() || !hidesPublicKey() || !m_publicKey.isEmpty())
        co_return;
    m_hiddenPublicKey.clear();
    m_publicKey = publicKey;
    m_loaded.last() = publicKey;
    Q_EMIT changed();
}

void SshKeyFormState::loadKeyFile(const QString &field)
{
    startFlow("Loading a key file failed", loadChosenFile(field.toLatin1()));
}

QCoro::Task<void> SshKeyFormState::loadChosenFile(QByteArray field)
{
    auto *picker = engineObject<FilePicker>(qmlEngine(this));
    const FileDialogRequest anyFile{.usualFolder = typedPath(u"~/.ssh"_s)};
    const FileDialogAnswer chosen = co_await whileAlive(this, picker->pick(anyFile));
    const QString path = chosen.paths.value(0);
    if (path.isEmpty() && chosen.error.isEmpty())
        co_return;
    KeyFileText file{{}, chosen.error};
    const auto read = [path] { return readKeyFile(path); };
    if (!path.isEmpty())
        file = co_await whileAlive(this, onWorker(read));
    if (file.error.isEmpty())
        setProperty(field.constData(), file.text);
    else
        showFailure(u"Failed to read key file: "_s + file.error);
}

QVariantMap SshKeyFormState::findErrors() const
{
    QVariantMap errors;
    if (m_name.trimmed().isEmpty())
        errors[u"name"_s] = u"Key name is required"_s;
    if (m_privateKey.trimmed().isEmpty())
        errors[u"privateKey"_s] = u"Private key content is required"_s;
    else if (!m_privateKey.contains("PRIVATE KEY"_L1))
        errors[u"privateKey"_s] = u"Does not look like a valid private key PEM format"_s;
    return errors;
}

void SshKeyFormState::forgetMendedErrors()
{
    const QVariantMap found = findErrors();
    const auto isMended
        = [&found](const auto &error) { return found.value(error.key()) != *error; };
    if (m_errors.removeIf(isMended) > 0)
        Q_EMIT errorsChanged();
}

void SshKeyFormState::save()
{
    m_errors = findErrors();
    Q_EMIT errorsChanged();
    if (!m_errors.isEmpty())
        return;

    const QString keyText = m_privateKey.trimmed();
    const QString typed = m_publicKey.trimmed();
    const QString publicKey = typed.isEmpty() && hidesPublicKey() ? m_hiddenPublicKey : typed;
    const QJsonObject key{{u"name"_s, m_name.trimmed()},
                          {u"key_type"_s, detectSshKeyType(keyText)},
                          {u"private_key"_s, keyText},
                          {u"passphrase"_s, m_passphrase},
                          {u"public_key"_s, publicKey.isEmpty() ? QJsonValue() : publicKey}};
    SshKeysNotifier *keys = savedKeys(this);
    const WriteResult result
        = m_keyId.isEmpty() ? keys->addKey(key) : keys->updateKey(m_keyId, key);
    switch (result.outcome) {
    case WriteResult::Ok:
        Q_EMIT saved();
        break;
    case WriteResult::Gone:
        m_keyId.clear();
        showFailure(u"This key was deleted meanwhile. Save again to store it as a new key."_s);
        break;
    case WriteResult::Failed:
        showFailure(u"The key was not saved: "_s + result.errorText);
        break;
    }
}

void SshKeyFormState::showFailure(const QString &text) const
{
    engineObject<SnackBar>(qmlEngine(this))->show(text, SnackBar::Danger);
}
