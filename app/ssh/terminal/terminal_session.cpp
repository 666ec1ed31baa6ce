/*
 * Runs the shell of one tab: it opens a route from the profile, passes input to the link and turns
 * reports of the connection into states. The first resize starts connectShell, whose reports are
 * queued to the UI thread and end in setState or end(). Link and route belong to one connection
 * and are dropped together, while the terminal and its text stay for the next. A report counts
 * only while its link is still the present one.
 */
#include "ssh/terminal/terminal_session.h"

#include "ssh/route/host_key_verifier.h"
#include "ssh/route/route_socket.h"
#include "store/profiles/ssh_clients_notifier.h"
#include "store/profiles/ssh_keys_notifier.h"

#include <QCoreApplication>

using namespace Qt::StringLiterals;

// Runs the function on the UI thread, if the object still lives then.
template <typename Function>
static void post(const QPointer<TerminalSession> &to, Function function)
{
    // Queued to the application and not to the session, so that a calling thread need not touch
    // the session. The pointer is tested on the UI thread, which is sound as long as sessions are
    // destroyed there too.
    QMetaObject::invokeMethod(
        qApp,
        [to, function = std::move(function)] {
            if (to)
                function(to.data());
        },
        Qt::QueuedConnection);
}

// What the terminal says while a route opens; empty for steps that need no line.
static QString progressLine(const RouteSpec &route, RouteStep step)
{
    const RouteHop &hop = route.hops[step.hop];
    const QString address = hostAndPort(hop.host, hop.port);
    const QString addressAndUser = address + " as "_L1 + hop.user;
    // Only the last hop is the target. With two hops, connecting to hop 0 announces the first hop,
    // and connecting to hop 1 tells that the jump host let us in.
    const bool isJumpHost = step.hop + 1 < route.hops.size();
    switch (step.kind) {
    case RouteStep::Connect:
        if (step.hop > 0)
            return "Authenticated to Jump Host. Forwarding port to target "_L1 + address + "..."_L1;
        return "Connecting to first hop "_L1 + address + " via "_L1
            + (route.proxy ? "Proxy"_L1 : "Direct Socket"_L1) + "..."_L1;
    case RouteStep::Handshake:
        return (isJumpHost ? "Authenticating to Jump Host "_L1 : "Connecting to target host "_L1)
            + addressAndUser + "..."_L1;
    case RouteStep::Login:
        return isJumpHost ? QString() : u"Authenticating to target..."_s;
    case RouteStep::Forward:
        return u"Authenticated! Opening shell..."_s;
    case RouteStep::Proxy:
    case RouteStep::HostKey:
        break;
    }
    return {};
}

// A line of our own, whatever the server or the profile put into it.
static std::string terminalLine(const QString &text)
{
    return plainText(text).replace(u'\n', "\r\n"_L1).toStdString() + "\r\n";
}

// The message goes through plainText before the colour codes are put around it, so these stay
// intact. Breaks become "\r\n" because a terminal may take a bare line feed as a step down in the
// same column.
static std::string redLine(const QString &text)
{
    return "\r\n\033[1;31m" + plainText(text).replace(u'\n', "\r\n"_L1).toStdString()
        + "\033[0m\r\n";
}

TerminalSession::TerminalSession(QJsonObject profile, TerminalServices services, QObject *parent)
    : QObject(parent)
    , m_profile(std::move(profile))
    , m_services(services)
    , m_terminal(std::make_shared<SharedTerminal>([self = QPointer(this)] {
        // The shared terminal may outlive the session, so its callback holds a guarded pointer
        // instead of this.
        post(self, [](TerminalSession *session) { Q_EMIT session->changed(); });
    }))
{ }

TerminalSession::~TerminalSession()
{
    disconnectShell();
}

bool TerminalSession::runsFullScreenProgram() const
{
    // The emulator keeps its screen after the connection ends, so its answer counts only while a
    // shell runs.
    return m_state == Connected && m_terminal->use([](const TerminalEmulator &emulator) {
        return emulator.isFullScreen();
    });
}

void TerminalSession::resize(TerminalSize size)
{
    if (m_size == size)
        return;
    // Taken before m_size is set, and m_size is set before connectShell, which reads it. On the
    // first size there is no link yet to tell.
    const bool isFirst = !m_size;
    m_size = size;
    m_terminal->use(
        [size](TerminalEmulator &emulator) { emulator.resize(size.columns, size.rows); });
    if (m_link)
        m_link->resize(size);
    if (isFirst)
        connectShell();
}

void TerminalSession::type(const QByteArray &bytes)
{
    if (m_state != Connected)
        return;
    // Only typing does this; what goes through send alone leaves the emulator as it is.
    m_terminal->use([](TerminalEmulator &emulator) { emulator.endLostString(); });
    send(bytes);
}

void TerminalSession::send(const QByteArray &bytes)
{
    // Connected implies a link: only a report of the present link sets that state, and whoever
    // drops the link sets another state before control returns to the event loop.
    if (m_state == Connected && !bytes.isEmpty())
        m_link->type({bytes.constData(), size_t(bytes.size())});
}

void TerminalSession::reconnect()
{
    // Without a size connectShell cannot run; the first resize will connect anyway.
    if (!m_size)
        return;
    disconnectShell();
    m_terminal->use([](TerminalEmulator &emulator) { emulator.startAnew(); });
    show("\r\n--- Reconnecting ---\r\n");
    connectShell();
}

void TerminalSession::revive()
{
    // Connecting is also the state before the first size, so a session that was never laid out is
    // left to resize.
    if (m_state != Connecting && m_state != Connected)
        reconnect();
}

void TerminalSession::connectShell()
{
    // Also clears the error text of the connection before.
    setState(Connecting);
    QJsonObject profile = m_profile;
    const QString id = profile["id"_L1].toString();
    if (!id.isEmpty()) {
        const SshClientProfile *stored = m_services.clients.find(id);
        if (!stored)
            return fail(u"This SSH profile was deleted"_s);
        profile = stored->map();
    }
    const MadeRouteSpec made
        = makeRouteSpec(RouteSettings::fromClient(profile), m_services.keys.list());
    if (!made.error.isEmpty())
        return fail(made.error);

    // Of an older connection nothing counts any more.
    const auto link = std::make_shared<ShellLink>(m_terminal, *m_size);
    // Each report holds its link, so the address cannot be reused by a newer one and comparing the
    // pointers is enough to tell connections apart.
    const auto postFrom = [self = QPointer(this), link](auto function) {
        post(self, [link, function](TerminalSession *session) {
            if (session->m_link == link)
                function(session);
        });
    };
    // The job leaves here how the shell ended, and the final report copies it before posting. The
    // UI thread thus gets a copy and never reads the shared value. It stays empty if no shell end
    // was reported.
    const auto shellEnd = std::make_shared<std::optional<ShellEnd>>();
    // Must be set before the route opens, or the first reports would not match and be dropped.
    m_link = link;
    m_route
        = openSshRoute(made.spec, &m_services.hostKeys,
                       std::make_unique<ShellJob>(
                           link,
                           ShellJob::Reports{[postFrom] {
                                                 postFrom([](TerminalSession *session) {
                                                     session->setState(Connected);
                                                 });
                                             },
                                             [shellEnd](const ShellEnd &how) { *shellEnd = how; }}),
                       {[route = made.spec, link](RouteStep step) {
                            // Written through the link and not through show(), so progress does
                            // not wait for the UI thread.
                            const QString line = progressLine(route, step);
                            if (!line.isEmpty())
                                link->show(terminalLine(line));
                            if (step.kind == RouteStep::Forward)
                                link->show("\r\n");
                        },
                        [postFrom, shellEnd](const std::optional<RouteError> &error) {
                            postFrom([error, how = *shellEnd](TerminalSession *session) {
                                session->end(error, how);
                            });
                        }});
}

void TerminalSession::disconnectShell()
{
    // Once m_link is empty, reports that are still queued no longer match and do nothing.
    if (m_link)
        m_link->cut();
    m_link.reset();
    m_route.reset();
}

void TerminalSession::end(const std::optional<RouteError> &error,
                          const std::optional<ShellEnd> &shellEnd)
{
    const bool hadShell = m_state == Connected;
    disconnectShell();
    // An end before the shell ran is a failed connect, even if the route gives no error.
    if (!hadShell) {
        return fail(error ? error->message : u"The server closed the connection"_s);
    }
    // It may be the last copy of what was typed.
    m_terminal->use([](TerminalEmulator &emulator) { emulator.keepScreen(); });
    if (shellEnd && !shellEnd->isLost) {
        show("\r\n\033[1;31m--- Session Closed ---\033[0m\r\n");
        return setState(Closed);
    }
    // The shell's own reason goes before the route's error, which is asked only if no shell end
    // was reported. An empty reason gets the general text.
    const QString reason = shellEnd ? shellEnd->reason : error ? error->message : QString();
    setState(Lost, reason.isEmpty() ? u"The server closed the connection"_s : reason);
}

void TerminalSession::fail(const QString &text)
{
    show(redLine("Connection failed: "_L1 + text));
    setState(Failed, plainText(text));
}

void TerminalSession::show(std::string_view text)
{
    // feed takes a flag by which output can be cut; for our own lines it stays false.
    static const std::atomic_bool isCut = false;
    m_terminal->feed(text, isCut);
}

void TerminalSession::setState(State state, const QString &errorText)
{
    // Both values are set before the signal, since both properties announce their change with it.
    m_state = state;
    m_errorText = errorText;
    Q_EMIT stateChanged();
}
