/*
 * Makes the device key and its start vector, turns them into text and back, and keeps them as two
 * entries in the key store. A read takes the key first and the vector second, and starts over with
 * both when the store fails. A write stores them in the same order and then goes through that same
 * read, so success rests on what the store gives back.
 */
#include "store/vault/device_key.h"

#include "flow/flow.h"
#include "store/file/store_log.h"
#include "store/vault/cipher.h"
#include "store/vault/secret_entries.h"
#include "store/vault/secure_store.h"

#include <QCoroTimer>
#include <QElapsedTimer>

using namespace Qt::StringLiterals;

DeviceKey generateDeviceKeyMaterial()
{
    return {randomBytes(DeviceKey::keySize), randomBytes(DeviceKey::ivSize)};
}

QString deviceKeyText(const QByteArray &bytes)
{
    return QString::fromLatin1(bytes.toBase64(QByteArray::Base64UrlEncoding));
}

static QByteArray parseBytes(QString text)
{
    // Maps the standard alphabet to the URL-safe one, "+/" to "-_", so that one strict decoder
    // reads both.
    text.replace(u'+', u'-').replace(u'/', u'_');
    const auto parsed = QByteArray::fromBase64Encoding(
        text.toUtf8(), QByteArray::Base64UrlEncoding | QByteArray::AbortOnBase64DecodingErrors);
    // A text that does not decode becomes an empty array, which the size check in parseDeviceKey
    // turns down.
    return parsed ? *parsed : QByteArray();
}

std::optional<DeviceKey> parseDeviceKey(const QString &keyText, const QString &ivText)
{
    const DeviceKey key{parseBytes(keyText), parseBytes(ivText)};
    if (key.key.size() != DeviceKey::keySize || key.iv.size() != DeviceKey::ivSize)
        return std::nullopt;
    return key;
}

static QCoro::Task<DeviceKeyAnswer> readOnce(SecureStore &secrets)
{
    const SecretAnswer key = co_await whileAlive(&secrets, secrets.read(SecretEntry::deviceKey));
    // Without the key the vector is not asked for, so a locked store gets one call instead of two.
    // The answer's text is passed on as the error here, while for a found entry it is the value.
    if (key.outcome != SecretAnswer::Found)
        co_return {key.outcome, {}, key.text};
    const SecretAnswer iv = co_await whileAlive(&secrets, secrets.read(SecretEntry::deviceIv));
    if (iv.outcome != SecretAnswer::Found)
        co_return {iv.outcome, {}, iv.text};
    if (const auto parsed = parseDeviceKey(key.text, iv.text))
        co_return {SecretAnswer::Found, *parsed, {}};
    // Both entries are there but unusable. This counts as failed, not absent, so that it is not
    // taken for a device without a key.
    co_return {SecretAnswer::Failed, {}, u"The entry in the key store is no key"_s};
}

QCoro::Task<DeviceKeyAnswer> readDeviceKeyFromSecureStorage(SecureStore &secrets)
{
    constexpr int attempts = 5;
    // A keyring that hangs keeps each call waiting for most of a minute.
    constexpr int patience = 10'000;
    // The loop ends only through the return inside. The clock starts anew with each attempt, so
    // patience limits a single attempt and not the sum of them.
    for (int attempt = 1;; ++attempt) {
        QElapsedTimer clock;
        clock.start();
        const DeviceKeyAnswer answer = co_await readOnce(secrets);
        if (answer.outcome != SecretAnswer::Failed || attempt == attempts
            || clock.elapsed() > patience) {
            if (answer.outcome == SecretAnswer::Failed)
                qCWarning(storeLog, "SecurityVaultService: secure storage read failed: %s",
                          qUtf8Printable(answer.errorText));
            co_return answer;
        }
        // The pauses grow by 150 ms: 150, 300, 450 and 600, together 1.5 seconds before the fifth
        // and last attempt.
        co_await whileAlive(&secrets, QCoro::sleepFor(std::chrono::milliseconds(150 * attempt)));
    }
}

// Whatever else the store answers to a write, the text is not there.
static DeviceKeyAnswer notStored(const SecretAnswer &answer)
{
    const bool isAbsent = answer.outcome == SecretAnswer::Absent;
    return {isAbsent ? SecretAnswer::Failed : answer.outcome, {}, answer.text};
}

QCoro::Task<DeviceKeyAnswer> writeDeviceKey(SecureStore &secrets, DeviceKey key)
{
    const SecretAnswer keyAnswer = co_await whileAlive(
        &secrets, secrets.write(SecretEntry::deviceKey, deviceKeyText(key.key)));
    if (keyAnswer.outcome != SecretAnswer::Found)
        co_return notStored(keyAnswer);
    const SecretAnswer ivAnswer = co_await whileAlive(
        &secrets, secrets.write(SecretEntry::deviceIv, deviceKeyText(key.iv)));
    if (ivAnswer.outcome != SecretAnswer::Found)
        co_return notStored(ivAnswer);
    const DeviceKeyAnswer stored = co_await readDeviceKeyFromSecureStorage(secrets);
    // An absent pair passes on to the comparison below, where its empty key differs from the one
    // written and the answer becomes failed.
    if (stored.outcome != SecretAnswer::Found && stored.outcome != SecretAnswer::Absent)
        co_return stored;
    if (stored.key != key)
        co_return {SecretAnswer::Failed, {}, u"The key store did not keep the new key"_s};
    co_return stored;
}
