/*
 * Settles whether a shown host key is trusted, first by the stored rows and the keys accepted
 * once, then by a question to the user. For each host and port one question is open at a time;
 * other callers wait for its Turn to end and then go through the same checks again. The map of
 * open questions has no lock and relies on all of this running on one thread.
 */
#include "ssh/route/host_key_verifier.h"

#include "flow/flow.h"
#include "ssh/route/route_socket.h"
#include "ssh/route/ssh_log.h"
#include "store/profiles/profile_repositories.h"

#include <QCoroFuture>

using namespace Qt::StringLiterals;

Q_LOGGING_CATEGORY(sshLog, "korvel.ssh")

// The question about one host and port; who meets the same server meanwhile waits for its end, and
// takes a refusal of the same key for his own answer.
struct HostKeyVerifier::Turn
{
    Turn(HostKeyVerifier *verifier, Place place)
        : verifier(verifier)
        , place(std::move(place))
    {
        // The parameter of the same name has been moved from by now, so the member is meant.
        verifier->m_asking.insert(this->place, ended);
    }
    ~Turn()
    {
        // The place is freed before the answer is given, so a waiter that wakes can open a
        // question of its own. The verifier may be gone before the coroutine that holds this turn.
        if (verifier)
            verifier->m_asking.remove(place);
        ended.give(refusedKey);
    }

    const QPointer<HostKeyVerifier> verifier;
    const Place place;
    const Answer<QString> ended;
    // Set only when the user refuses. After any other end the waiters check again for themselves.
    QString refusedKey;
};

HostKeyVerifier::HostKeyVerifier(KnownHostDao &knownHosts, Ask ask, std::function<void()> saved,
                                 QObject *parent)
    : QObject(parent)
    , m_knownHosts(knownHosts)
    , m_ask(std::move(ask))
    , m_saved(std::move(saved))
{ }

// Earlier versions could store several rows for one server. The last is what the user said last. A
// row without any fingerprint says nothing.
std::optional<KnownHostRecord> HostKeyVerifier::findStored(const Place &place) const
{
    // Loaded anew at each call, so a waiter sees what was saved during the question it waited for.
    const QList<KnownHostRecord> rows = m_knownHosts.loadAll().rows;
    const auto found = std::find_if(rows.crbegin(), rows.crend(), [&](const auto &row) {
        return row.host == place.first && row.port == place.second
            && !(row.fingerprint.isEmpty() && row.fingerprintSha256.isEmpty());
    });
    return found == rows.crend() ? std::nullopt : std::optional(*found);
}

QString HostKeyVerifier::storedKeyType(const QString &host, quint16 port) const
{
    // A store that cannot be read counts here as no known key; verify() refuses the key in that
    // case.
    try {
        const auto stored = findStored({host, port});
        return stored ? stored->keyType : QString();
    } catch (const std::exception &) {
        return {};
    }
}

static bool isSameKey(const KnownHostRecord &stored, const HostKey &key)
{
    // Where the row has a SHA256 it decides alone, and an equal MD5 does not help. MD5 counts only
    // for rows without one.
    return stored.fingerprintSha256.isEmpty() ? stored.fingerprint == key.fingerprint
                                              : stored.fingerprintSha256 == key.fingerprintSha256;
}

QString AcceptedHostKeys::nameOf(const HostKey &key)
{
    return hostAndPort(key.host, key.port) + QLatin1Char(' ') + key.fingerprintSha256;
}

// The parameters are values because the coroutine outlives the call that started it.
QCoro::Task<HostKeyVerdict> HostKeyVerifier::verify(HostKey key, CancelToken cancel,
                                                    std::shared_ptr<AcceptedHostKeys> accepted)
{
    const Place place{key.host, key.port};
    try {
        // Two connections may show the same new key: the first asks, the second waits. If the user
        // saves the key, the second finds it in its next round. If he accepts it once, the second
        // passes only when both share `accepted`, and otherwise asks itself.
        for (;;) {
            const std::optional<KnownHostRecord> stored = findStored(place);
            if ((stored && isSameKey(*stored, key)) || (accepted && accepted->contains(key)))
                co_return HostKeyVerdict{true, {}};
            // Nothing suspends between this check and the Turn that askAndSave() creates first, so
            // two callers cannot both find the place free.
            if (!m_asking.contains(place))
                co_return co_await askAndSave(key, stored, cancel, accepted);
            const QString refused = co_await whileAlive(this, m_asking.value(place).wait());
            if (cancel.isCancelled() || refused == key.fingerprintSha256)
                co_return HostKeyVerdict{};
        }
    } catch (const std::exception &error) {
        // Errors from askAndSave() arrive here too, since it is awaited inside the try. A key that
        // the user trusted but that could not be saved is therefore refused.
        qCWarning(sshLog, "HostKeyVerifier: Error verifying host key: %s", error.what());
        co_return HostKeyVerdict{false, QString::fromUtf8(error.what())};
    }
}

// Log lines name the server and the key that it showed.
static QByteArray describe(const HostKey &key)
{
    return (hostAndPort(key.host, key.port) + " ("_L1 + key.fingerprintSha256 + QLatin1Char(')'))
        .toUtf8();
}

QCoro::Task<HostKeyVerdict> HostKeyVerifier::askAndSave(HostKey key,
                                                        std::optional<KnownHostRecord> stored,
                                                        CancelToken cancel,
                                                        std::shared_ptr<AcceptedHostKeys> accepted)
{
    // Must come before the first co_await. Its destructor wakes the waiters on every way out,
    // exceptions included.
    Turn turn(this, {key.host, key.port});
    HostKeyQuestion question{key, stored.has_value(), {}, {}};
    const char *state = "untrusted";
    if (stored) {
        state = "changed";
        question.expectedFingerprint = stored->fingerprint;
        question.expectedFingerprintSha256 = stored->fingerprintSha256;
        // Both log lines show the same kind of fingerprint, so that they can be compared.
        const bool hasSha256 = !stored->fingerprintSha256.isEmpty();
        qCWarning(sshLog, "HostKeyVerifier: SECURITY WARNING! Host key changed for %s!",
                  qUtf8Printable(hostAndPort(key.host, key.port)));
        qCWarning(sshLog, "Expected: %s",
                  qUtf8Printable(hasSha256 ? stored->fingerprintSha256 : stored->fingerprint));
        qCWarning(sshLog, "Received: %s",
                  qUtf8Printable(hasSha256 ? key.fingerprintSha256 : key.fingerprint));
    }

    std::optional<SSHFingerprintResult> answer;
    if (m_ask)
        answer = co_await whileAlive(this, m_ask(question, cancel));
    // Nobody refused the key here, so refusedKey stays empty and the waiters try for themselves.
    if (!answer) {
        qCWarning(sshLog, "HostKeyVerifier: [Headless] Securely rejected %s host key for %s", state,
                  qUtf8Printable(hostAndPort(key.host, key.port)));
        co_return HostKeyVerdict{false, u"No window could show the question"_s};
    }
    // Tested before the refusal below: otherwise one abandoned connection would refuse the key for
    // all that wait.
    if (*answer == SSHFingerprintResult::cancel && cancel.isCancelled())
        co_return HostKeyVerdict{}; // closed because nobody waits for it, not by the user
    if (*answer == SSHFingerprintResult::cancel) {
        qCInfo(sshLog, "HostKeyVerifier: User rejected %s host key for %s", state,
               describe(key).constData());
        turn.refusedKey = key.fingerprintSha256;
        co_return HostKeyVerdict{};
    }
    if (*answer == SSHFingerprintResult::acceptOnce) {
        qCInfo(sshLog, "HostKeyVerifier: User accepted %shost key once for %s",
               stored ? "changed " : "", describe(key).constData());
        if (accepted)
            accepted->add(key);
        co_return HostKeyVerdict{true, {}};
    }
    KnownHostRecord record;
    record.host = key.host;
    record.port = key.port;
    record.keyType = key.keyType;
    record.fingerprint = key.fingerprint;
    record.fingerprintSha256 = key.fingerprintSha256;
    // Stored before the turn ends, so that the waiters find the row when they wake.
    m_knownHosts.insert(record);
    if (m_saved)
        m_saved();
    qCInfo(sshLog, "HostKeyVerifier: User %s host key for %s",
           stored ? "replaced" : "trusted and saved", describe(key).constData());
    co_return HostKeyVerdict{true, {}};
}
