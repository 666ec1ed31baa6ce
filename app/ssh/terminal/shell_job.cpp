/*
 * Runs a shell on one SSH channel and carries bytes between it and a terminal. The terminal leaves
 * typed bytes and its size in a ShellLink and wakes the loop of ShellJob::run() through a pipe.
 * The loop carries those bytes to the channel and the server's output back into the terminal,
 * whose answers join the typed bytes. The loop ends with the shell, the session or a cancel.
 */
#include "ssh/terminal/shell_job.h"

#include "ssh/route/hop_loop.h"
#include "ssh/route/route_socket.h"

#include <poll.h>

using namespace Qt::StringLiterals;
using namespace std::chrono_literals;

static constexpr size_t mostWaiting = 1 << 20; // for a server that asks and never listens

void ShellLink::type(std::string_view bytes)
{
    const std::lock_guard lock(m_mutex);
    m_typed += bytes;
    m_wake.wake();
}

void ShellLink::resize(TerminalSize size)
{
    const std::lock_guard lock(m_mutex);
    m_size = size;
    m_wake.wake();
}

void ShellLink::show(std::string_view bytes)
{
    // Fed before m_mutex is taken, so that the terminal's lock and this one are not held together
    // here.
    const std::string answers = m_terminal->feed(bytes, m_isCut);
    if (answers.empty())
        return;
    const std::lock_guard lock(m_mutex);
    // Checked before the answers are added, so the buffer may pass the limit by one batch. Answers
    // are dropped as a whole, while typed bytes have no such limit.
    if (m_typed.size() > mostWaiting)
        return;
    m_typed += answers;
    m_wake.wake();
}

int ShellLink::takeTyped(char *to, int count)
{
    const std::lock_guard lock(m_mutex);
    // Copies at most count bytes. The rest stays in order for the next read, and an empty buffer
    // gives 0.
    const size_t taken = m_typed.copy(to, size_t(count));
    m_typed.erase(0, taken);
    return int(taken);
}

TerminalSize ShellLink::size() const
{
    const std::lock_guard lock(m_mutex);
    return m_size;
}

// The terminal as the end of a carried stream.
class TerminalEnd : public StreamEnd
{
public:
    TerminalEnd(EventLoop &loop, ShellLink &link, bool &shellEnded)
        : m_link(link)
        , m_shellEnded(shellEnded)
        , m_woken(loop, link.wakePipe().descriptor())
    {
        m_woken.expect(POLLIN);
    }

    int read(char *to, int count) override
    {
        // Cleared first: what is typed from here on wakes again.
        if (m_woken.takeEvent())
            m_link.wakePipe().clear();
        return m_link.takeTyped(to, count);
    }
    int write(const char *from, int count) override
    {
        m_link.show({from, size_t(count)});
        return count;
    }
    void endWriting() override { m_shellEnded = true; }
    // While the server takes nothing, what is typed would wake the loop again and again.
    void expect(bool reading, bool) override { m_woken.expect(reading ? POLLIN : 0); }

private:
    ShellLink &m_link;
    bool &m_shellEnded;
    EventLoop::Watched m_woken;
};

// Errors come beside the output where a server keeps them apart. Unread, they would fill the
// channel and stop the output too.
class ErrorOutput
{
public:
    ErrorOutput(ssh_channel channel, ShellLink &link)
        : m_channel(channel)
    {
        ssh_callbacks_init(&m_callbacks);
        m_callbacks.userdata = &link;
        m_callbacks.channel_data_function
            = [](ssh_session, ssh_channel, void *data, uint32_t size, int isError, void *to) {
                  // With 0 nothing counts as consumed, so libssh keeps ordinary output in the
                  // channel for the stream to read.
                  if (!isError)
                      return 0;
                  static_cast<ShellLink *>(to)->show({static_cast<char *>(data), size});
                  return int(size);
              };
        ssh_add_channel_callbacks(m_channel, &m_callbacks);
    }
    ~ErrorOutput() { ssh_remove_channel_callbacks(m_channel, &m_callbacks); }
    ErrorOutput(const ErrorOutput &) = delete;
    ErrorOutput &operator=(const ErrorOutput &) = delete;

private:
    const ssh_channel m_channel;
    ssh_channel_callbacks_struct m_callbacks{};
};

static QString sessionError(ssh_session session)
{
    return plainText(QString::fromUtf8(ssh_get_error(session))).trimmed();
}

static ssh_channel openShell(ssh_session session, TerminalSize size)
{
    const auto check = [session](int result, const char *what) {
        if (result != SSH_OK) {
            throw RouteFailure(RouteError::Failed,
                               QLatin1String(what) + ": "_L1 + sessionError(session));
        }
    };
    // Frees the channel when one of the checks below throws. On success release() leaves it to the
    // caller.
    std::unique_ptr<ssh_channel_struct, decltype(&ssh_channel_free)> channel(
        ssh_channel_new(session), ssh_channel_free);
    if (!channel)
        throw std::bad_alloc();
    check(ssh_channel_open_session(channel.get()), "The server opens no session");
    check(ssh_channel_request_pty_size(channel.get(), "xterm-256color", size.columns, size.rows),
          "The server allows no terminal");
    check(ssh_channel_request_shell(channel.get()), "The server allows no shell");
    return channel.release();
}

void ShellJob::run(ssh_session session, const CancelToken &cancel)
{
    // Read before the shell is opened: a resize during the opening then differs from this value
    // and is sent in the first round of the loop.
    TerminalSize size = m_link->size();
    const ssh_channel channel = openShell(session, size);
    EventLoop loop(session);
    bool shellEnded = false;
    CarriedStream stream(std::make_unique<TerminalEnd>(loop, *m_link, shellEnded),
                         std::make_unique<ChannelEnd>(loop, channel));
    // Declared after the stream and so destroyed before it: the callbacks leave the channel first.
    const ErrorOutput errors(channel, *m_link);
    const auto watch = cancel.onCancel([link = m_link] { link->wakePipe().wake(); });

    m_reports.started();
    while (!shellEnded && !cancel.isCancelled() && !loop.sessionEnded()) {
        // The old size, returned by exchange(), is compared with the new one just stored. A change
        // from 80x24 to 100x30 is sent once, and several changes between two rounds are sent as
        // the last one.
        if (std::exchange(size, m_link->size()) != size)
            ssh_channel_change_pty_size(channel, size.columns, size.rows);
        const bool more = stream.carry();
        // No waiting while there is more to carry, and short waits while the server takes nothing.
        // Otherwise an hour does no harm, since typing, resizing and cancelling wake the pipe.
        if (!shellEnded)
            loop.wait(more ? 0ms : stream.waitsForServer() ? 50ms : 1h);
    }
    // What had arrived when the session ended.
    for (int round = 0; round < 16 && !shellEnded && stream.carry(); ++round) { }

    if (cancel.isCancelled())
        return;
    // Both look like an end of the output; only an end is announced by the server.
    const bool isLost = !ssh_channel_is_eof(channel);
    m_reports.ended({isLost, isLost ? sessionError(session) : QString()});
}
