// A tunnel against `ssh -L`: the same server, the same key, both with their default ciphers.
#include "figure.h"

#include "testing/fixtures/route_fixture.h"
#include "testing/servers/scripted_server.h"
#include "testing/servers/server_sandbox.h"

#include <QElapsedTimer>
#include <QFile>
#include <QProcess>
#include <QThread>

#include <algorithm>

using namespace Qt::StringLiterals;

using Step = ScriptedServer::Step;

// Decimal megabytes, as in the titles of the figures.
static constexpr qsizetype amount = 200 * 1000 * 1000;
static const char done[] = "done";

// The tunnel of the peer, until this is destroyed.
class SshProcess
{
public:
    // Returns once the forwarded port takes a connection, so that the start of ssh is in no
    // measurement. -F /dev/null keeps the user's configuration out, and BatchMode makes ssh fail
    // instead of asking for something.
    SshProcess(const QString &keyFile, quint16 target)
        : m_port(ServerSandbox::freePort())
    {
        m_process.start(u"ssh"_s,
                        {"-N", "-F", "/dev/null", "-i", keyFile, "-o", "StrictHostKeyChecking=no",
                         "-o", "UserKnownHostsFile=/dev/null", "-o", "BatchMode=yes", "-L",
                         u"127.0.0.1:%1:127.0.0.1:%2"_s.arg(m_port).arg(target), "-p",
                         QString::number(SshServers::instance().port(SshServers::Interactive)),
                         SshServers::user() + u"@127.0.0.1"_s});
        for (;;) {
            try {
                const TunnelClient client(address());
                return;
            } catch (const RouteFailure &) {
                // A refused connection means that ssh is not ready yet or has ended. Waiting 50 ms
                // for its end tells these apart and also spaces the attempts.
                if (m_process.waitForFinished(50))
                    throw std::runtime_error(m_process.readAllStandardError().toStdString());
            }
        }
    }
    ~SshProcess()
    {
        // Waits for the end, since a QProcess must not be destroyed while its program still runs.
        m_process.terminate();
        m_process.waitForFinished();
    }

    DialAddress address() const { return {u"127.0.0.1"_s, m_port}; }

private:
    const quint16 m_port;
    QProcess m_process;
};

// The clock starts after connecting and stops at the server's answer, which comes only when all
// bytes have arrived. Stopping after send() would count bytes that still wait in buffers.
static double secondsToSend(const DialAddress &address, const QByteArray &bytes)
{
    const TunnelClient client(address);
    QElapsedTimer timer;
    timer.start();
    client.send(bytes);
    if (client.receive(4) != done)
        throw std::runtime_error("The server did not get everything");
    return double(timer.nsecsElapsed()) / 1e9;
}

static double secondsToReceive(const DialAddress &address)
{
    const TunnelClient client(address);
    QElapsedTimer timer;
    timer.start();
    qsizetype count = 0;
    // An empty piece is the end of the stream, as the server closes after its last byte. The count
    // then tells a whole transfer from one that broke off.
    for (QByteArray piece; !(piece = client.receive(1024 * 1024)).isEmpty();)
        count += piece.size();
    if (count != amount)
        throw std::runtime_error("The client did not get everything");
    return double(timer.nsecsElapsed()) / 1e9;
}

// How fast the tunnel is, as a part of the peer's speed. Single runs vary widely: the best counts.
template <typename Measure>
static double speed(const DialAddress &ours, const DialAddress &peer, Measure measure)
{
    double best = 1e9;
    double bestOfPeer = 1e9;
    // The two take turns, so a change in the load of the machine meets both. A best time of 0.5 s
    // against 0.4 s for the peer gives 0.8.
    for (int run = 0; run < 5; ++run) {
        best = std::min(best, measure(ours));
        bestOfPeer = std::min(bestOfPeer, measure(peer));
    }
    return bestOfPeer / best;
}

// The second field of statm is the resident memory in pages: 25600 pages of 4096 bytes are about
// 104.9 MB. The file exists on Linux only.
static double megabytesInMemory()
{
    QFile file(u"/proc/self/statm"_s);
    if (!file.open(QFile::ReadOnly))
        throw std::runtime_error("The size of the process cannot be read");
    return file.readAll().split(' ')[1].toDouble() * double(sysconf(_SC_PAGESIZE)) / 1e6;
}

// The growth while nobody takes the bytes that wait.
template <typename Fill> static double growth(Fill fill)
{
    const double before = megabytesInMemory();
    fill();
    // Gives the bytes time to arrive and pile up before the second reading.
    QThread::msleep(1500);
    return megabytesInMemory() - before;
}

// Waits until the tunnel is open and throws the message of its error otherwise, so no figure is
// taken on a tunnel that failed.
static std::shared_ptr<SshTunnel> openTunnel(RouteFixture &fixture, const QString &keyFile,
                                             const ScriptedServer &server)
{
    RouteSpec route;
    route.hops = {keyHop(SshServers::Interactive, keyFile)};
    auto tunnel = fixture.service.openSshTunnel(u"bench"_s, route, u"127.0.0.1"_s, server.port());
    if (const auto error = QCoro::waitFor(tunnel->opened()))
        throw std::runtime_error(error->message.toStdString());
    return tunnel;
}

static QList<Figure> measure()
{
    const QString key = SshServers::instance().addKey({"-t", "ed25519", "-N", ""});
    RouteFixture fixture;
    // Made before the first reading of the memory, so these 200 MB are not counted as growth.
    const QByteArray bytes(amount, 'b');
    const ScriptedServer sink(QList<Step>{{Step::Expect, bytes}, {Step::Send, done}});
    const ScriptedServer source(QList<Step>{{Step::Send, bytes}, {Step::Close}});
    // Reads nothing for 5 seconds, longer than the 1.5 seconds that growth() waits, and closes
    // only then.
    const ScriptedServer deaf(QList<Step>{{Step::Wait, {}, 5000}, {Step::Close}});
    const auto up = openTunnel(fixture, key, sink);
    const auto down = openTunnel(fixture, key, source);
    const auto toDeaf = openTunnel(fixture, key, deaf);

    QList<Figure> figures;
    {
        const TunnelClient idle(down->dial());
        // Nothing is left to fill here: the server sends by itself as soon as the client is
        // connected, and the client never reads.
        figures << Figure{"200 MB wait for a client: growth", growth([] {}), "MB", 16};
    }
    {
        const TunnelClient client(toDeaf->dial());
        const auto fill = [&] { client.sendWhatFits(bytes); };
        figures << Figure{"200 MB wait for a server: growth", growth(fill), "MB", 16};
    }
    // Each peer forwards to the same scripted server as the tunnel it is compared with.
    const SshProcess peerUp(key, sink.port());
    const SshProcess peerDown(key, source.port());
    const auto send = [&](const DialAddress &address) { return secondsToSend(address, bytes); };
    figures << Figure{"200 MB to a server: speed of ssh -L",
                      speed(up->dial(), peerUp.address(), send), "x", 0.8, true}
            << Figure{"200 MB from a server: speed of ssh -L",
                      speed(down->dial(), peerDown.address(), secondsToReceive), "x", 0.8, true};
    return figures;
}

static const FigureSource source("tunnel", measure);
