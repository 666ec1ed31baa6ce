#pragma once

#include <QCoroTask>
#include <QObject>

#include <chrono>

class EncryptionService;
class LocalStore;
class PreferencesStore;
class SecureStore;

// Erases all that is saved on this device: first the data, then what the key store and the
// preferences have of the user. What was begun is finished, if need be by the next start.
class LocalErase : public QObject
{
    Q_OBJECT

public:
    // With a key store that hangs the user waits no longer than for the call that ends behind the
    // patience.
    LocalErase(LocalStore &store, SecureStore &secrets, EncryptionService &encryption,
               PreferencesStore &preferences,
               std::chrono::milliseconds patience = std::chrono::seconds(10));

    // Empties the file and notes in the same step that the rest has to go: preferences or a file of
    // another time never make a start erase anything. Answers what failed, and then nothing is
    // erased.
    QString begin();
    bool isBegun() const;
    // Throws StoreError as long as something readable may be left.
    QCoro::Task<void> finish();

private:
    QString erasePreferences();

    LocalStore &m_store;
    SecureStore &m_secrets;
    EncryptionService &m_encryption;
    PreferencesStore &m_preferences;
    const std::chrono::milliseconds m_patience;
};
