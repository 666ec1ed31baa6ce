#pragma once

#include "store/sync_service.h"

#include <QCoroTask>
#include <QObject>

#include <optional>

// Who is signed in on this device.
class Account : public QObject
{
    Q_OBJECT

public:
    // Empty while nobody is.
    virtual QString userId() const = 0;
    // The account gets a new vault: the user's other devices have to sign in again, and stay open
    // until its password is entered there. Answers what failed, or an empty text.
    virtual QCoro::Task<QString> endOtherSessions() = 0;

Q_SIGNALS:
    void userIdChanged();
};

// Whether the account keeps encrypted data. Unreachable says nothing about whether there are any.
// HalfEmptied: CloudVault::clear() has broken off, and no password opens the rest.
enum class CloudData { Yes, No, Unreachable, HalfEmptied };

// Whether a master password opens what the account keeps, and what the copy of the vault there
// brings along.
struct OpenedCopy
{
    CloudData answer = CloudData::No;
    QString recoveryPayload; // null without a copy
    QString time; // of the copy, as the service wrote it; null without one
};

// What the account keeps of the user's vault. Only ciphertext ever gets there.
class CloudVault
{
public:
    virtual ~CloudVault() = default;
    virtual QCoro::Task<CloudData> hasData() = 0;
    virtual QCoro::Task<OpenedCopy> opens(QString masterPassword) = 0;
    // Nothing when the code opens no master password there. Throws StoreError when the account
    // cannot be asked.
    virtual QCoro::Task<std::optional<QString>> recoverMasterPassword(QString code) = 0;
    // Deletes all of the user's data there. Answers what failed, or an empty text. Whatever it
    // leaves, any device can call it again.
    virtual QCoro::Task<QString> clear() = 0;
};

// What the saved data ask of a backend. A room that knows one puts its own forms in the place of
// those that do without, before the saved data are first opened.
struct CloudServices
{
    Account *account = nullptr;
    CloudVault *vault = nullptr;
    SyncService *sync = nullptr;
};
