#pragma once

#include <QStringList>

class EncryptionService;
class PreferencesStore;

// The master passwords that held before. What the account still has under them is sealed anew by
// the next syncs; then they are forgotten. They are kept as everything encrypted in the local
// store.

// Whether the account may still have something under another password, known or not.
bool hadEarlierPassword(const PreferencesStore &preferences);
QStringList earlierPasswords(const PreferencesStore &preferences,
                             const EncryptionService &encryption);
// Empty for one that is not known any more. Throws StoreError when it cannot be kept: then the
// password must not change, since nobody could open what the account has under it.
void rememberEarlierPassword(PreferencesStore &preferences, const EncryptionService &encryption,
                             const QString &password);
// Only the given ones: the password may have changed again since they were asked for.
void forgetEarlierPasswords(PreferencesStore &preferences, const EncryptionService &encryption,
                            const QStringList &passwords);
