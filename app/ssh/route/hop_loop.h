#pragma once

#include <libssh/callbacks.h>
#include <libssh/libssh.h>

#include <chrono>
#include <memory>
#include <utility>

// One end of a carried connection. Nothing here ever blocks.
class StreamEnd
{
public:
    enum Answer { Nothing = 0, Ended = -1 };

    virtual ~StreamEnd() = default;
    // The number of bytes, Nothing for now, or Ended.
    virtual int read(char *to, int count) = 0;
    virtual int write(const char *from, int count) = 0;
    virtual void endWriting() = 0;
    // What the end waits for; a channel's session is always watched.
    virtual void expect(bool reading, bool writing) = 0;
};

// The poll of one thread that works with a hop: its session, sockets, and whatever wakes it.
class EventLoop
{
public:
    explicit EventLoop(ssh_session session);
    ~EventLoop();
    EventLoop(const EventLoop &) = delete;
    EventLoop &operator=(const EventLoop &) = delete;

    void wait(std::chrono::milliseconds limit);
    // Many calls of the library read from the session, for whichever channel. What comes that way
    // would not end the next wait.
    void noteNews() { m_hasNews = true; }
    bool sessionEnded() const { return m_session && !ssh_is_connected(m_session); }

    // A descriptor in the loop.
    class Watched
    {
    public:
        Watched(EventLoop &loop, int descriptor)
            : m_loop(loop)
            , m_descriptor(descriptor)
        { }
        ~Watched() { expect(0); }
        Watched(const Watched &) = delete;
        Watched &operator=(const Watched &) = delete;

        // A descriptor that waits for nothing leaves the loop: a hang-up would wake it for ever.
        void expect(short events);
        // Whether any event came since the last question.
        bool takeEvent() { return std::exchange(m_happened, false); }

    private:
        static int noteEvents(socket_t, int, void *watched);

        EventLoop &m_loop;
        const int m_descriptor;
        short m_expected = 0;
        bool m_happened = false;
    };

private:
    const ssh_session m_session;
    const ssh_event m_event;
    bool m_hasNews = false;
};

// An open channel of the session in the loop; owns it.
class ChannelEnd : public StreamEnd
{
public:
    ChannelEnd(EventLoop &loop, ssh_channel channel);
    ~ChannelEnd() override;

    int read(char *to, int count) override;
    // May take fewer bytes than given, and none while the session renews its keys.
    int write(const char *from, int count) override;
    void endWriting() override { ssh_channel_send_eof(m_channel); }
    void expect(bool, bool) override { }

private:
    static void noteNews(void *end);

    EventLoop &m_loop;
    const ssh_channel m_channel;
    ssh_channel_callbacks_struct m_callbacks{};
    bool m_mayRead = true;
};

// One connection: what a client on this machine sends, and what the server behind answers.
class CarriedStream
{
public:
    CarriedStream(std::unique_ptr<StreamEnd> client, std::unique_ptr<StreamEnd> server);

    // Whether there may be more to do at once.
    bool carry();
    bool isDone() const { return m_up.sourceEnded() && m_up.passedOn() && m_down.passedOn(); }
    // A channel does not tell that it takes bytes again after the session renewed its keys: look
    // again soon.
    bool waitsForServer() const { return m_up.hasBytes(); }

private:
    // The bytes that go one way. The source is read only when the destination has taken everything
    // before, so that neither a slow reader nor a stalled server fills the memory.
    class OneWay
    {
    public:
        bool carry(StreamEnd &from, StreamEnd &to);

        bool hasBytes() const { return m_place < m_size; }
        bool sourceEnded() const { return m_sourceEnded; }
        // The destination has everything and knows that no more comes, or it takes nothing any
        // more.
        bool passedOn() const { return m_passedOn; }

    private:
        std::unique_ptr<char[]> m_buffer;
        int m_size = 0;
        int m_place = 0;
        bool m_sourceEnded = false;
        bool m_passedOn = false;
    };

    const std::unique_ptr<StreamEnd> m_client;
    const std::unique_ptr<StreamEnd> m_server;
    OneWay m_up;
    OneWay m_down;
};
