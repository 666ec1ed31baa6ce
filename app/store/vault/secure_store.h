#pragma once

#include "platform/secret_store.h"

#include <QCoroTask>
#include <QObject>
#include <QQueue>

// The one door to the system's key store. Calls run one at a time, in the order in which they were
// made, whoever makes them. A user who has declined to unlock it is left alone: calls are answered
// without it until it is open, or the user does something that cannot be done without it.
class SecureStore : public QObject
{
    Q_OBJECT

public:
    // Without a key store every call fails.
    explicit SecureStore(SecretStore *secrets);

    QCoro::Task<SecretAnswer> read(QString name);
    QCoro::Task<SecretAnswer> write(QString name, QString text);
    QCoro::Task<SecretAnswer> remove(QString name);

    // As if the user had declined in this run.
    void leaveUserAlone();
    void mayAskUser() { m_refusal.reset(); }

private:
    using Call = std::function<void(SecretStore &secrets, SecretStore::Answered answered)>;
    struct QueuedCall
    {
        Call call;
        SecretStore::Answered answered;
    };

    QCoro::Task<SecretAnswer> enqueue(Call call);
    void startNext();
    void runNext();

    SecretStore *m_secrets;
    QQueue<QueuedCall> m_queue;
    bool m_isRunning = false;
    std::optional<SecretAnswer> m_refusal;
};
