#pragma once

#include "flow/answer.h"
#include "flow/cancel_token.h"

#include <QHash>
#include <QObject>
#include <QSet>

#include <functional>
#include <memory>
#include <optional>

class KnownHostDao;
struct KnownHostRecord;

// The key that a server showed in the handshake.
struct HostKey
{
    QString host;
    quint16 port = 22;
    QString keyType; // "ssh-ed25519"
    QString fingerprint; // MD5 as "00:01:…"
    QString fingerprintSha256; // as "SHA256:…"
};

// What the user is asked about a new or changed host key.
struct HostKeyQuestion
{
    HostKey key;
    bool changed = false;
    QString expectedFingerprint; // of the stored key, when it changed
    QString expectedFingerprintSha256; // empty in rows that know MD5 alone
};

enum class SSHFingerprintResult { trustAndSave, acceptOnce, cancel };

struct HostKeyVerdict
{
    bool trusted = false;
    QString reason; // why not, in words for the user
};

// The keys that the user accepted without saving them. They hold for all connections that the
// program makes for one thing that he opened, and go with it. Used on the UI thread alone.
class AcceptedHostKeys
{
public:
    void add(const HostKey &key) { m_keys.insert(nameOf(key)); }
    bool contains(const HostKey &key) const { return m_keys.contains(nameOf(key)); }

private:
    static QString nameOf(const HostKey &key);

    QSet<QString> m_keys;
};

// Decides whether a server's host key may be trusted: by the stored keys, else by asking the user.
// Lives on the UI thread.
class HostKeyVerifier : public QObject
{
    Q_OBJECT

public:
    // Shows the question and gives the answer, or none when no window can show it. The token is
    // cancelled, on any thread, when nobody waits for the answer any more: the question then
    // closes.
    using Ask = std::function<QCoro::Task<std::optional<SSHFingerprintResult>>(HostKeyQuestion,
                                                                               CancelToken)>;

    // `saved` runs after each change of the stored keys.
    HostKeyVerifier(KnownHostDao &knownHosts, Ask ask, std::function<void()> saved = {},
                    QObject *parent = nullptr);

    // Never fails: what goes wrong refuses the key. Without `accepted` each call asks anew about a
    // key that is accepted once.
    QCoro::Task<HostKeyVerdict> verify(HostKey key, CancelToken cancel,
                                       std::shared_ptr<AcceptedHostKeys> accepted);
    QCoro::Task<HostKeyVerdict> verify(HostKey key, CancelToken cancel)
    {
        return verify(std::move(key), std::move(cancel), nullptr);
    }

    // The type of the stored key, which the server must be asked for; empty when none is known.
    QString storedKeyType(const QString &host, quint16 port) const;

private:
    using Place = std::pair<QString, quint16>;
    struct Turn;

    std::optional<KnownHostRecord> findStored(const Place &place) const;
    QCoro::Task<HostKeyVerdict> askAndSave(HostKey key, std::optional<KnownHostRecord> stored,
                                           CancelToken cancel,
                                           std::shared_ptr<AcceptedHostKeys> accepted);

    KnownHostDao &m_knownHosts;
    const Ask m_ask;
    const std::function<void()> m_saved;
    // Until the turn ends: with the SHA256 of the key that the user refused, if so.
    QHash<Place, Answer<QString>> m_asking;
};
