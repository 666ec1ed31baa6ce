/*
 * Keeps a list of passwords in the preferences, each sealed on its own by the encryption service.
 * Adding compares opened passwords but leaves the sealed entries as they are, while forgetting
 * builds the list anew. A failed store throws when a password is added and is only logged when
 * some are forgotten.
 */
#include "store/vault/earlier_passwords.h"

#include "platform/preferences_store.h"
#include "store/file/store_error.h"
#include "store/file/store_log.h"
#include "store/vault/encryption_service.h"

using namespace Qt::StringLiterals;

static const QString passwordsKey = u"sync_earlier_passwords"_s;

bool hadEarlierPassword(const PreferencesStore &preferences)
{
    // Looks at the type alone and opens nothing, so it can be true while earlierPasswords gives an
    // empty list.
    return preferences.value(passwordsKey).typeId() == QMetaType::QStringList;
}

QStringList earlierPasswords(const PreferencesStore &preferences,
                             const EncryptionService &encryption)
{
    QStringList passwords;
    for (const QString &sealed : preferences.value(passwordsKey).toStringList()) {
        try {
            passwords.append(encryption.decryptText(sealed));
        } catch (const StoreError &) {
            continue; // of another device key: it opens nothing any more
        }
    }
    return passwords;
}

void rememberEarlierPassword(PreferencesStore &preferences, const EncryptionService &encryption,
                             const QString &password)
{
    // Starts from the sealed texts, so entries that this device key cannot open stay in the list.
    QStringList sealed = preferences.value(passwordsKey).toStringList();
    if (!password.isEmpty() && !earlierPasswords(preferences, encryption).contains(password))
        sealed.append(encryption.encryptText(password));
    if (const QString error = preferences.store(passwordsKey, sealed); !error.isEmpty())
        throw StoreError(error);
}

void forgetEarlierPasswords(PreferencesStore &preferences, const EncryptionService &encryption,
                            const QStringList &passwords)
{
    if (!preferences.value(passwordsKey).isValid())
        return;
    QStringList left;
    // Only entries that open come through here, so the rest leave the list too.
    for (const QString &password : earlierPasswords(preferences, encryption)) {
        if (!passwords.contains(password))
            left.append(encryption.encryptText(password));
    }
    // An invalid value takes the place of an empty list: of A and B, forgetting A stores B alone,
    // forgetting both stores no list.
    const QVariant sealed = left.isEmpty() ? QVariant() : QVariant(left);
    if (const QString error = preferences.store(passwordsKey, sealed); !error.isEmpty())
        qCWarning(storeLog, "Forgetting the earlier master passwords failed: %ls",
                  qUtf16Printable(error));
}
