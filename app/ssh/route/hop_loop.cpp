/*
 * Moves bytes both ways between two stream ends on one thread, with an SSH session and watched
 * sockets sharing one poll. The callbacks that run in a poll only set flags; the reading and
 * writing happens in CarriedStream::carry(), which then tells both ends what to wait for next. So
 * carry() belongs between calls of wait(), and a true result means that it should run again
 * without a long wait.
 */
#include "ssh/route/hop_loop.h"

#include <new>
#include <utility>

static constexpr int pieceSize = 64 * 1024;

EventLoop::EventLoop(ssh_session session)
    : m_session(session)
    , m_event(ssh_event_new())
{
    // Thrown before the session is touched: the destructor does not run for a half-built object
    // and could not take the session out again.
    if (!m_event)
        throw std::bad_alloc();
    if (session) {
        ssh_set_blocking(session, 0);
        ssh_event_add_session(m_event, session);
    }
}

EventLoop::~EventLoop()
{
    // The session only leaves the loop and stays with its owner. Whatever is Watched must be gone
    // by now, since its destructor still uses m_event.
    if (m_session)
        ssh_event_remove_session(m_event, m_session);
    ssh_event_free(m_event);
}

void EventLoop::wait(std::chrono::milliseconds limit)
{
    const bool waitsForNothing = m_hasNews || sessionEnded();
    m_hasNews = false;
    ssh_event_dopoll(m_event, waitsForNothing ? 0 : int(limit.count()));
    // One poll reads 4 KB at most; gathering some of them spares as many writes.
    for (int more = 0; m_hasNews && more < 15; ++more) {
        // Cleared before each poll, so the first one that brings no channel news ends the
        // gathering. With the first poll that makes 16 at most, about 64 KB or one full piece.
        m_hasNews = false;
        ssh_event_dopoll(m_event, 0);
    }
    // Whatever came is looked at before the next wait.
    m_hasNews = false;
}

void EventLoop::Watched::expect(short events)
{
    if (events == m_expected)
        return;
    if (m_expected)
        ssh_event_remove_fd(m_loop.m_event, m_descriptor);
    if (events)
        ssh_event_add_fd(m_loop.m_event, m_descriptor, events, noteEvents, this);
    m_expected = events;
}

int EventLoop::Watched::noteEvents(socket_t, int, void *watched)
{
    static_cast<Watched *>(watched)->m_happened = true;
    return 0;
}

ChannelEnd::ChannelEnd(EventLoop &loop, ssh_channel channel)
    : m_loop(loop)
    , m_channel(channel)
{
    ssh_callbacks_init(&m_callbacks);
    m_callbacks.userdata = this;
    m_callbacks.channel_data_function
        = [](ssh_session, ssh_channel, void *, uint32_t, int, void *end) {
              noteNews(end);
              return 0; // read() takes them
          };
    m_callbacks.channel_eof_function = [](ssh_session, ssh_channel, void *end) { noteNews(end); };
    m_callbacks.channel_close_function = [](ssh_session, ssh_channel, void *end) { noteNews(end); };
    m_callbacks.channel_write_wontblock_function
        = [](ssh_session, ssh_channel, uint32_t, void *end) {
              noteNews(end);
              return 0;
          };
    // The library keeps the address of m_callbacks, not a copy, so it must stay in place until the
    // destructor takes it back.
    ssh_set_channel_callbacks(m_channel, &m_callbacks);
}

ChannelEnd::~ChannelEnd()
{
    // The library keeps the channel until the server has closed it too.
    ssh_remove_channel_callbacks(m_channel, &m_callbacks);
    ssh_channel_free(m_channel);
}

int ChannelEnd::read(char *to, int count)
{
    // Without news it would look into the session, which costs as much as a wait.
    if (!std::exchange(m_mayRead, false))
        return Nothing;
    const int got = ssh_channel_read_nonblocking(m_channel, to, uint32_t(count), 0);
    const bool isOver = ssh_channel_is_eof(m_channel) || ssh_channel_is_closed(m_channel);
    if (got > 0) {
        // A full buffer may have left bytes behind, and the end brings no further callback, so
        // both call for another read. Reading can itself run the callbacks, and "|=" keeps the
        // news they noted.
        m_mayRead |= got == count || isOver;
        return got;
    }
    return isOver || got == SSH_EOF || got == SSH_ERROR ? Ended : Nothing;
}

int ChannelEnd::write(const char *from, int count)
{
    const int taken = ssh_channel_write(m_channel, from, uint32_t(count));
    return taken >= 0 ? taken : Ended;
}

void ChannelEnd::noteNews(void *end)
{
    const auto self = static_cast<ChannelEnd *>(end);
    self->m_mayRead = true;
    self->m_loop.noteNews();
}

// Takes at most four steps, so that one busy stream cannot hold up the rest of the thread. Two
// full reads and two full writes, 128 KB, use them up and return true.
bool CarriedStream::OneWay::carry(StreamEnd &from, StreamEnd &to)
{
    for (int pieces = 0; pieces < 4; ++pieces) {
        if (m_place < m_size) {
            const int taken = to.write(m_buffer.get() + m_place, m_size - m_place);
            // From here on the source is still read, but its bytes are dropped.
            if (taken == StreamEnd::Ended)
                m_passedOn = true;
            if (taken <= 0 && !m_passedOn)
                return false;
            m_place = m_passedOn ? m_size : m_place + taken;
            continue;
        }
        if (m_sourceEnded) {
            if (!m_passedOn)
                to.endWriting();
            m_passedOn = true;
            return false;
        }
        if (!m_buffer)
            m_buffer = std::make_unique_for_overwrite<char[]>(pieceSize);
        const int got = from.read(m_buffer.get(), pieceSize);
        if (got == StreamEnd::Nothing)
            return false;
        m_sourceEnded = got == StreamEnd::Ended;
        // Bytes that nobody takes any more are read and dropped: closing a socket that holds
        // unread bytes resets it, and its peer would lose what it was sent last.
        m_size = m_sourceEnded || m_passedOn ? 0 : got;
        m_place = 0;
    }
    return true;
}

CarriedStream::CarriedStream(std::unique_ptr<StreamEnd> client, std::unique_ptr<StreamEnd> server)
    : m_client(std::move(client))
    , m_server(std::move(server))
{ }

bool CarriedStream::carry()
{
    // Two statements on purpose: joined by || the second direction would not run while the first
    // has more to do.
    const bool moreUp = m_up.carry(*m_client, *m_server);
    const bool moreDown = m_down.carry(*m_server, *m_client);
    // An end is read only while the buffer it fills is empty. With 5000 bytes left for the server,
    // the client is not read and the server waits to write.
    m_client->expect(!m_up.hasBytes() && !m_up.sourceEnded(), m_down.hasBytes());
    m_server->expect(!m_down.hasBytes() && !m_down.sourceEnded(), m_up.hasBytes());
    return moreUp || moreDown;
}
