#pragma once

#include "flow/answer.h"
#include "store/file/store_problem.h"

#include <QCoroTask>
#include <QObject>

class EncryptionService;
class LocalStore;
class SecurityVaultService;
class StoredList;

enum class VaultStatus { Loading, Unlocked };

// Whether the saved profiles can be used. Loading with a problem waits for the user to retry.
struct VaultState
{
    VaultStatus status = VaultStatus::Loading;
    StoreProblem problem = StoreProblem::None;
    QString errorText; // the technical one

    bool operator==(const VaultState &) const = default;
};

// Opens the user's data when the program starts, and again whenever it is asked to.
class VaultNotifier : public QObject
{
    Q_OBJECT
    Q_PROPERTY(bool isPreloading READ isPreloading NOTIFY isPreloadingChanged)

public:
    VaultNotifier(LocalStore &store, EncryptionService &encryption, SecurityVaultService &service,
                  QList<StoredList *> lists);

    const VaultState &state() const { return m_state; }
    bool isPreloading() const { return m_isPreloading; }

    // One pass at a time: a call during a pass waits for it. Never throws; the state tells how it
    // ended.
    QCoro::Task<void> refresh();

Q_SIGNALS:
    void stateChanged();
    void isPreloadingChanged();

private:
    QCoro::Task<void> evaluate();
    void markUnlocked();
    void preloadUserData();
    void setState(const VaultState &state);
    void setPreloading(bool isPreloading);

    LocalStore &m_store;
    EncryptionService &m_encryption;
    SecurityVaultService &m_service;
    const QList<StoredList *> m_lists;
    VaultState m_state;
    bool m_isPreloading = false;
    std::optional<Answer<bool>> m_pass;
};
