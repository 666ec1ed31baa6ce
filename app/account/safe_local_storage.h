#pragma once

#include <QCoroTask>
#include <QObject>

struct StoreHolders;

// Keeps the session of the account between two runs: in the system's key store or, where that takes
// nothing, sealed under the vault. Without a vault either, the session lasts as long as the
// program.
class SafeLocalStorage : public QObject
{
    Q_OBJECT

public:
    explicit SafeLocalStorage(StoreHolders &store)
        : m_store(store)
    { }

    // Empty when there is none, or none that can be read. Waits for a vault that has to open first.
    QCoro::Task<QString> readSession();
    // False when it lasts only as long as the program.
    QCoro::Task<bool> saveSession(QString text);
    QCoro::Task<void> removeSession();
    // The vault has been thrown away. True when it had sealed the session, which is kept no more.
    bool forgetSealed();

private:
    bool keepSealed(const QVariant &value);

    StoreHolders &m_store;
};
