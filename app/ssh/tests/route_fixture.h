/*
 * Gives tests of SSH routes a complete tunnel service over a temporary store, hops and proxies
 * that point at the local test servers, and a plain client for the tunnel's near end. The service
 * asks its verifier about host keys, and the fixture notes each question and answers from think or
 * answer. A test sets these two before it opens a route, then connects a Client to the tunnel's
 * address.
 */
#pragma once

#include "ssh/host_key_verifier.h"
#include "ssh/route_socket.h"
#include "ssh/ssh_tunnel_service.h"
#include "store/file/local_store.h"
#include "store/profiles/profile_repositories.h"
#include "store/vault/encryption_service.h"
#include "testing/ssh_servers.h"

#include <QTemporaryDir>

#include <sys/socket.h>

// A store of its own and a user who answers every question about a host key in the same way.
struct RouteFixture
{
    RouteFixture()
    {
        encryption.setKeyMaterial(
            {QByteArray(DeviceKey::keySize, 'k'), QByteArray(DeviceKey::ivSize, 'i')});
        // Opened now, so that tests which count open files don't count the store's.
        knownHosts.loadAll();
    }

    // What happens on the UI thread while the user thinks.
    std::function<QCoro::Task<std::optional<SSHFingerprintResult>>(CancelToken)> think;
    // Without a value, the question ends without a decision.
    std::optional<SSHFingerprintResult> answer = SSHFingerprintResult::trustAndSave;
    QList<HostKeyQuestion> questions;

    static QCoro::Task<std::optional<SSHFingerprintResult>>
    ask(RouteFixture *fixture, HostKeyQuestion question, CancelToken cancel)
    {
        // Noted before any waiting, so a test can see the question while think is still running.
        fixture->questions.append(question);
        if (fixture->think)
            co_return co_await fixture->think(cancel);
        co_return fixture->answer;
    }

    // The order matters: each member is built from those above it, and the service goes first and
    // the folder last when the fixture is destroyed.
    QTemporaryDir folder;
    LocalStore store{folder.path()};
    EncryptionService encryption;
    KnownHostDao knownHosts{store, encryption};
    HostKeyVerifier verifier{knownHosts, [this](HostKeyQuestion question, CancelToken cancel) {
                                 return ask(this, question, cancel);
                             }};
    SshTunnelService service{verifier};
};

inline RouteHop passwordHop(SshServers::Server server,
                            const QString &password = SshServers::password())
{
    HopLogin login;
    login.password = password;
    return {QStringLiteral("127.0.0.1"), SshServers::instance().port(server), SshServers::user(),
            login};
}

inline RouteHop keyHop(SshServers::Server server, const QString &keyFile,
                       const QString &passphrase = {})
{
    HopLogin login;
    login.method = HopLogin::Key;
    login.keyFile = keyFile;
    // No passphrase leaves the list empty, which differs from a list with one empty entry.
    if (!passphrase.isEmpty())
        login.passphrases << passphrase;
    return {QStringLiteral("127.0.0.1"), SshServers::instance().port(server), SshServers::user(),
            login};
}

inline ProxySpec testProxy(ProxySpec::Type type)
{
    const SshServers &servers = SshServers::instance();
    return {type, QStringLiteral("127.0.0.1"),
            type == ProxySpec::Http ? servers.httpPort() : servers.socksPort(), SshServers::user(),
            SshServers::password()};
}

// A blocking client of a tunnel, as database libraries are.
class Client
{
public:
    explicit Client(const DialAddress &address)
    {
        RouteWait wait(QStringLiteral("Tunnel"), std::chrono::seconds(5), CancelToken());
        m_socket = connectSshSocket(address.host, address.port, wait);
        // Clears the non-blocking flag, so that the calls below wait for data or room.
        fcntl(m_socket.number(), F_SETFL, 0);
    }

    void send(const QByteArray &bytes) const
    {
        for (qsizetype sent = 0; sent < bytes.size();) {
            // May take only a part, hence the loop. MSG_NOSIGNAL turns a closed connection into an
            // error, where a signal would end the whole test.
            const ssize_t count = ::send(m_socket.number(), bytes.constData() + sent,
                                         size_t(bytes.size() - sent), MSG_NOSIGNAL);
            if (count <= 0)
                return;
            sent += count;
        }
    }
    // Until nobody has taken more for a moment.
    void sendWhatFits(const QByteArray &bytes) const
    {
        // Half a second. A send that times out fails, and the loop in send gives up; the limit
        // stays on the socket for later sends.
        const timeval moment{0, 500'000};
        setsockopt(m_socket.number(), SOL_SOCKET, SO_SNDTIMEO, &moment, sizeof moment);
        send(bytes);
    }
    // Closes one direction only; answers can still be received.
    void endSending() const { shutdown(m_socket.number(), SHUT_WR); }
    QByteArray receiveFirst() const
    {
        char bytes[100];
        // Waits for the first bytes and returns up to 100. A failure gives -1, which QByteArray
        // would take as a request to look for a terminating zero in the unfilled buffer, so it is
        // raised to 0.
        return {bytes, std::max<ssize_t>(recv(m_socket.number(), bytes, sizeof bytes, 0), 0)};
    }
    // Up to this many bytes; fewer only at the end.
    QByteArray receive(qsizetype most) const
    {
        QByteArray bytes(most, Qt::Uninitialized);
        const ssize_t got = recv(m_socket.number(), bytes.data(), size_t(most), MSG_WAITALL);
        return bytes.left(std::max<ssize_t>(got, 0));
    }

private:
    Descriptor m_socket;
};
