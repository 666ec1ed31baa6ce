/*
 * Passes calls to the system's key store through one queue, so that the next begins after the
 * answer to the one before. Once the store has answered Locked, that answer is kept; each later
 * call first asks whether the store is still locked and, if so, gets the kept answer without
 * reaching it.
 */
#include "store/vault/secure_store.h"

#include "flow/answer.h"
#include "store/file/store_error.h"

using namespace Qt::StringLiterals;

SecureStore::SecureStore(SecretStore *secrets, std::function<QString()> folderName)
    : m_secrets(secrets)
    , m_folderName(std::move(folderName))
{ }

// Runs when the call's turn comes, not when it is queued, so the folder's name of that moment
// counts. A folder "x" turns auth_session into auth_session@x.
QString SecureStore::entryOf(const QString &name) const
{
    const QString folder = m_folderName ? m_folderName() : QString();
    return folder.isEmpty() ? name : name + u'@' + folder;
}

QCoro::Task<SecretAnswer> SecureStore::read(QString name)
{
    return enqueue([this, name](SecretStore &secrets, SecretStore::Answered answered) {
        secrets.read(entryOf(name), std::move(answered));
    });
}

QCoro::Task<SecretAnswer> SecureStore::write(QString name, QString text)
{
    return enqueue([this, name, text](SecretStore &secrets, SecretStore::Answered answered) {
        secrets.write(entryOf(name), text, std::move(answered));
    });
}

QCoro::Task<SecretAnswer> SecureStore::remove(QString name)
{
    return enqueue([this, name](SecretStore &secrets, SecretStore::Answered answered) {
        secrets.remove(entryOf(name), std::move(answered));
    });
}

// The call is in the queue before the task is returned, so the order of calling holds even when
// the tasks are awaited later.
QCoro::Task<SecretAnswer> SecureStore::enqueue(Call call)
{
    const Answer<SecretAnswer> answer;
    if (m_secrets) {
        m_queue.enqueue(
            {std::move(call), [answer](const SecretAnswer &given) { answer.give(given); }});
        startNext();
    } else {
        answer.give({SecretAnswer::NoKeyStore, u"This system has no key store"_s});
    }
    return answer.wait();
}

void SecureStore::leaveUserAlone()
{
    m_refusal = {SecretAnswer::Locked, u"The key store is locked"_s};
}

void SecureStore::startNext()
{
    if (m_isRunning || m_queue.isEmpty())
        return;
    m_isRunning = true;
    if (!m_refusal) {
        runNext();
        return;
    }
    m_secrets->findWhetherLocked([self = QPointer(this)](bool isLocked) {
        if (!self)
            return;
        if (!isLocked)
            self->mayAskUser();
        self->runNext();
    });
}

void SecureStore::runNext()
{
    const QueuedCall next = m_queue.dequeue();
    // The refusal is kept before the caller hears of it. The answer may lead to the end of this
    // object, hence the second look at self. m_isRunning falls only after the answer, so a call
    // made from within it waits its turn.
    const auto finish = [self = QPointer(this), answered = next.answered](SecretAnswer answer) {
        if (self && answer.outcome == SecretAnswer::Locked)
            self->m_refusal = answer;
        answered(std::move(answer));
        if (!self)
            return;
        self->m_isRunning = false;
        self->startNext();
    };
    if (m_refusal) {
        finish(*m_refusal);
        return;
    }
    // entryOf may throw while it asks for the folder. The call is answered all the same, or
    // m_isRunning would stay set and the queue would stand still.
    try {
        next.call(*m_secrets, finish);
    } catch (const StoreError &error) {
        finish({SecretAnswer::Failed, error.text()});
    }
}
