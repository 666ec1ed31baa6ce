#pragma once

#include "ssh/route/host_key_verifier.h"
#include "ssh/route/private_key.h"
#include "ssh/route/route_socket.h"

// "Jump host b.example.com:22", as messages name a hop.
QString hopName(const RouteSpec &route, int hop);

// The private key of a log-in, read from its file where need be; none for passwords. Throws
// RouteFailure.
SshKey loadPrivateKey(const RouteSpec &route, int hop);

// One session with one SSH server. Used by one thread, which may block in it; a cancel ends every
// blocked call.
class SshHop
{
public:
    SshHop(const RouteSpec &route, int hop, const CancelToken &cancel);
    ~SshHop();
    SshHop(const SshHop &) = delete;
    SshHop &operator=(const SshHop &) = delete;

    // The handshake over a connected socket. The server is asked for a key of the stored type
    // first, since one with several keys would look changed otherwise.
    void connect(Descriptor socket, const QString &storedKeyType);
    HostKey hostKey() const;
    void logIn(ssh_key key);
    // A channel that leads from this server to another.
    ssh_channel openForwardChannel(const QString &host, quint16 port);

    ssh_session session() const { return m_session; }

private:
    void beginStep();
    [[noreturn]] void fail(const QString &text, RouteError::Kind kind = RouteError::Failed) const;
    [[noreturn]] void failWithSessionError(RouteError::Kind kind = RouteError::Failed) const;
    template <typename Ask> int answerTo(const Ask &ask) const;
    void checkLogin(int result, const char *method) const;
    void logInWithPassword();
    int answerQuestions();

    const RouteHop m_hop;
    const QString m_name;
    const std::chrono::milliseconds m_limit;
    const CancelToken m_cancel;
    std::chrono::steady_clock::time_point m_stepEnd;
    // The session owns its socket's number and may close it at any time; this copy stays valid.
    Descriptor m_socket;
    CancelToken::Watch m_watch;
    const ssh_session m_session;
};
