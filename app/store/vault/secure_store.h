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
    // The name sets the entries of a data folder apart from those of others. Every call fails while
    // asking for it throws a StoreError, and without a key store.
    explicit SecureStore(SecretStore *secrets, std::function<QString()> folderName = {});

    // The plain entries, which earlier versions use for every folder.
    SecureStore ofEarlierVersions() const { return SecureStore(m_secrets); }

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

    QString entryOf(const QString &name) const;
    QCoro::Task<SecretAnswer> enqueue(Call call);
    void startNext();
    void runNext();

    SecretStore *m_secrets;
    const std::function<QString()> m_folderName;
    QQueue<QueuedCall> m_queue;
    bool m_isRunning = false;
    std::optional<SecretAnswer> m_refusal;
};
