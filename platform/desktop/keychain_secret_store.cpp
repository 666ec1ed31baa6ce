#include "platform/desktop/keychain_secret_store.h"

#include <QLibrary>
#include <QTimer>

#include <qt6keychain/keychain.h>

#ifdef Q_OS_LINUX
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusMetaType>
#include <QDBusObjectPath>
#include <QDBusPendingCallWatcher>
#include <QDBusPendingReply>

#include <algorithm>
#include <memory>
#endif

using namespace Qt::StringLiterals;

static const QString service = u"KORVEL Secure Storage"_s;

// The keychain library talks to a keyring through libsecret, whose connection keeps its session
// when the keyring was restarted: every later call would fail until the program ends.
static void forgetConnection()
{
#ifdef Q_OS_LINUX
    using Disconnect = void (*)();
    static const auto disconnect = reinterpret_cast<Disconnect>(
        QLibrary::resolve(u"secret-1"_s, 0, "secret_service_disconnect"));
    if (disconnect)
        disconnect();
#endif
}

#ifdef Q_OS_LINUX
static bool hasKeyring(const QStringList &namesOnBus)
{
    return std::ranges::any_of(namesOnBus, [](const QString &name) {
        return name == "org.freedesktop.secrets"_L1 || name.startsWith("org.kde.kwalletd"_L1);
    });
}

// Whether a keyring runs or could be started. Without one no call will ever work.
static void findKeyring(std::function<void(bool isThere)> found)
{
    const QDBusConnection bus = QDBusConnection::sessionBus();
    if (!bus.isConnected()) {
        found(false);
        return;
    }
    auto names = std::make_shared<QStringList>();
    auto open = std::make_shared<int>(2);
    for (const char *method : {"ListNames", "ListActivatableNames"}) {
        const QDBusMessage ask = QDBusMessage::createMethodCall(
            u"org.freedesktop.DBus"_s, u"/org/freedesktop/DBus"_s, u"org.freedesktop.DBus"_s,
            QString::fromLatin1(method));
        auto *watcher = new QDBusPendingCallWatcher(bus.asyncCall(ask));
        QObject::connect(watcher, &QDBusPendingCallWatcher::finished, watcher,
                         [watcher, names, open, found] {
                             watcher->deleteLater();
                             const QDBusPendingReply<QStringList> reply = *watcher;
                             names->append(reply.value());
                             if (--*open > 0)
                                 return;
                             found(hasKeyring(*names));
                         });
    }
}
#endif

// Hands on an answer; a failure may mean that this machine has no key store at all.
static void answerWith(const SecretAnswer &answer, const SecretStore::Answered &answered)
{
#ifdef Q_OS_LINUX
    if (answer.outcome == SecretAnswer::Failed) {
        findKeyring([answer, answered](bool isThere) {
            answered({isThere ? SecretAnswer::Failed : SecretAnswer::NoKeyStore, answer.text});
        });
        return;
    }
#endif
    answered(answer);
}

// What the library's error means. Only its own "not found" may be read as absent.
static SecretAnswer refusal(const QKeychain::Job &job)
{
    switch (job.error()) {
    case QKeychain::EntryNotFound:
        return {SecretAnswer::Absent, {}};
    case QKeychain::AccessDenied:
    case QKeychain::AccessDeniedByUser:
        return {SecretAnswer::Locked, job.errorString()};
    default:
        forgetConnection();
        return {SecretAnswer::Failed, job.errorString()};
    }
}

// What a call was answered; the first answer counts.
class OpenCall
{
public:
    explicit OpenCall(SecretStore::Answered answered)
        : m_answered(std::move(answered))
    { }

    void answer(const SecretAnswer &answer)
    {
        if (const auto answered = std::exchange(m_answered, {}))
            answered(answer);
    }

private:
    SecretStore::Answered m_answered;
};

#ifdef Q_OS_LINUX
// The library waits for ever for a keyring that ends during a call, and all later calls behind it.
// A keyring that was never there is none that ended: the library may be starting it.
class KeyringWatch : public QObject
{
public:
    KeyringWatch(QKeychain::Job *job, std::shared_ptr<OpenCall> call)
        : QObject(job)
        , m_job(job)
        , m_call(std::move(call))
    {
        connect(&m_timer, &QTimer::timeout, this, &KeyringWatch::ask);
        m_timer.start(std::chrono::seconds(1));
        ask();
    }

private:
    void ask()
    {
        const QDBusMessage question
            = QDBusMessage::createMethodCall(u"org.freedesktop.DBus"_s, u"/org/freedesktop/DBus"_s,
                                             u"org.freedesktop.DBus"_s, u"ListNames"_s);
        auto *watcher
            = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(question), this);
        connect(watcher, &QDBusPendingCallWatcher::finished, this, [this, watcher] {
            watcher->deleteLater();
            const QDBusPendingReply<QStringList> names = *watcher;
            if (!names.isError())
                take(hasKeyring(names.value()));
        });
    }

    void take(bool isThere)
    {
        static bool wasThere = false;
        wasThere = wasThere || isThere;
        m_missed = isThere ? 0 : m_missed + 1;
        if (!wasThere || m_missed <= 3)
            return;
        m_timer.stop();
        forgetConnection();
        m_call->answer({SecretAnswer::Failed, u"The keyring has ended"_s});
        // The library runs one job at a time. It may still use this one, so that it stays.
        Q_EMIT m_job->finished(m_job);
    }

    QKeychain::Job *const m_job;
    const std::shared_ptr<OpenCall> m_call;
    QTimer m_timer;
    int m_missed = 0;
};

// The library reports an entry of a locked keyring as not found, and its removal as done. The
// service on the bus tells locked entries apart.
static void confirmAbsence(const QString &name, const SecretStore::Answered &answered)
{
    using Attributes = QMap<QString, QString>;
    using Paths = QList<QDBusObjectPath>;
    qDBusRegisterMetaType<Attributes>();
    QDBusMessage search = QDBusMessage::createMethodCall(
        u"org.freedesktop.secrets"_s, u"/org/freedesktop/secrets"_s,
        u"org.freedesktop.Secret.Service"_s, u"SearchItems"_s);
    search.setArguments(
        {QVariant::fromValue(Attributes{{u"server"_s, service}, {u"user"_s, name}})});
    auto *watcher = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(search));
    QObject::connect(watcher, &QDBusPendingCallWatcher::finished, watcher, [watcher, answered] {
        watcher->deleteLater();
        const QDBusPendingReply<Paths, Paths> found = *watcher;
        // Another kind of keyring answered the library, and it knows its entries.
        const bool noSuchService = found.error().type() == QDBusError::ServiceUnknown;
        if (found.isError() && !noSuchService)
            answered({SecretAnswer::Failed, found.error().message()});
        else if (!found.isError() && !found.argumentAt<1>().isEmpty())
            answered({SecretAnswer::Locked, u"The keyring is locked"_s});
        else if (!found.isError() && !found.argumentAt<0>().isEmpty())
            answered({SecretAnswer::Failed, u"The keyring does not give its entry"_s});
        else
            answered({SecretAnswer::Absent, {}});
    });
}

// Whoever has no keyring yet is asked for its password at the first entry. That they said no looks
// like any other failure to the library.
static void findWhetherStillWithoutKeyring(std::function<void(bool isWithout)> found)
{
    QDBusMessage ask = QDBusMessage::createMethodCall(
        u"org.freedesktop.secrets"_s, u"/org/freedesktop/secrets"_s,
        u"org.freedesktop.Secret.Service"_s, u"ReadAlias"_s);
    ask.setArguments({u"default"_s});
    auto *watcher = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(ask));
    QObject::connect(watcher, &QDBusPendingCallWatcher::finished, watcher, [watcher, found] {
        watcher->deleteLater();
        const QDBusPendingReply<QDBusObjectPath> keyring = *watcher;
        found(!keyring.isError() && keyring.value().path() == "/"_L1);
    });
}
#else
static void confirmAbsence(const QString &, const SecretStore::Answered &answered)
{
    answered({SecretAnswer::Absent, {}});
}

static void findWhetherStillWithoutKeyring(std::function<void(bool isWithout)> found)
{
    found(false);
}
#endif

static SecretStore::Answered firstAnswerOf([[maybe_unused]] QKeychain::Job *job,
                                           SecretStore::Answered answered)
{
    const auto call = std::make_shared<OpenCall>(std::move(answered));
#ifdef Q_OS_LINUX
    new KeyringWatch(job, call);
#endif
    return [call](const SecretAnswer &answer) { call->answer(answer); };
}

void KeychainSecretStore::read(const QString &name, Answered answered)
{
    auto *job = new QKeychain::ReadPasswordJob(service);
    job->setKey(name);
    answered = firstAnswerOf(job, std::move(answered));
    QObject::connect(job, &QKeychain::Job::finished, job, [job, name, answered] {
        if (job->error() == QKeychain::NoError)
            answered({SecretAnswer::Found, job->textData()});
        else if (job->error() == QKeychain::EntryNotFound)
            confirmAbsence(name, answered);
        else
            answerWith(refusal(*job), answered);
    });
    job->start();
}

static void writeText(const QString &name, const QString &text, bool mayRetry,
                      const SecretStore::Answered &answered)
{
    auto *job = new QKeychain::WritePasswordJob(service);
    job->setKey(name);
    job->setTextData(text);
    const SecretStore::Answered first = firstAnswerOf(job, answered);
    QObject::connect(job, &QKeychain::Job::finished, job, [=] {
        if (job->error() == QKeychain::NoError) {
            first({SecretAnswer::Found, text});
            return;
        }
        const SecretAnswer answer = refusal(*job);
        if (answer.outcome != SecretAnswer::Failed) {
            first(answer);
            return;
        }
        findWhetherStillWithoutKeyring([=](bool isWithout) {
            // The first call behind a restart of the keyring has only found the connection dead.
            if (isWithout)
                first({SecretAnswer::Locked, u"No keyring was set up"_s});
            else if (mayRetry)
                writeText(name, text, false, first);
            else
                answerWith(answer, first);
        });
    });
    job->start();
}

void KeychainSecretStore::write(const QString &name, const QString &text, Answered answered)
{
    writeText(name, text, true, answered);
}

void KeychainSecretStore::remove(const QString &name, Answered answered)
{
    auto *job = new QKeychain::DeletePasswordJob(service);
    job->setKey(name);
    answered = firstAnswerOf(job, std::move(answered));
    QObject::connect(job, &QKeychain::Job::finished, job, [job, name, answered] {
        if (job->error() == QKeychain::NoError || job->error() == QKeychain::EntryNotFound)
            confirmAbsence(name, answered);
        else
            answerWith(refusal(*job), answered);
    });
    job->start();
}

#ifdef Q_OS_LINUX
void KeychainSecretStore::findWhetherLocked(std::function<void(bool isLocked)> found)
{
    QDBusMessage ask = QDBusMessage::createMethodCall(
        u"org.freedesktop.secrets"_s, u"/org/freedesktop/secrets/aliases/default"_s,
        u"org.freedesktop.DBus.Properties"_s, u"Get"_s);
    ask.setArguments({u"org.freedesktop.Secret.Collection"_s, u"Locked"_s});
    auto *watcher = new QDBusPendingCallWatcher(QDBusConnection::sessionBus().asyncCall(ask));
    QObject::connect(watcher, &QDBusPendingCallWatcher::finished, watcher, [watcher, found] {
        watcher->deleteLater();
        const QDBusPendingReply<QDBusVariant> isLocked = *watcher;
        // Another kind of keyring does not tell; where there is none, nobody would be asked.
        if (isLocked.isError())
            findKeyring(found);
        else
            found(isLocked.value().variant().toBool());
    });
}
#endif
