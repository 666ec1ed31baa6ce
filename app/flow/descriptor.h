#pragma once

#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <system_error>
#include <utility>

// Systems without it deliver the signal of a cut link; threads that send block it anyway.
#ifndef MSG_NOSIGNAL
#define MSG_NOSIGNAL 0
#endif

// Programs that are started at the same moment would inherit a new socket and keep it open behind
// our back. Systems without the flag close it to them a little later, in keepFromPrograms().
#ifndef SOCK_CLOEXEC
#define SOCK_CLOEXEC 0
#endif

// Owns one open descriptor.
class Descriptor
{
public:
    Descriptor() = default;
    explicit Descriptor(int number)
        : m_number(number)
    { }
    Descriptor(Descriptor &&other) noexcept
        : m_number(std::exchange(other.m_number, -1))
    { }
    Descriptor &operator=(Descriptor &&other) noexcept
    {
        std::swap(m_number, other.m_number);
        return *this;
    }
    ~Descriptor() { close(); }

    int number() const { return m_number; }
    bool isOpen() const { return m_number >= 0; }
    int release() { return std::exchange(m_number, -1); }
    void close()
    {
        if (m_number >= 0)
            ::close(std::exchange(m_number, -1));
    }

private:
    int m_number = -1;
};

inline void keepFromPrograms(int descriptor)
{
    fcntl(descriptor, F_SETFD, FD_CLOEXEC);
}

inline void setNonBlocking(int descriptor)
{
    fcntl(descriptor, F_SETFL, fcntl(descriptor, F_GETFL) | O_NONBLOCK);
    keepFromPrograms(descriptor);
}

inline Descriptor openSocket(int family, int type, int protocol = 0)
{
    Descriptor opened(socket(family, type | SOCK_CLOEXEC, protocol));
    if (opened.isOpen()) // else the caller asks errno
        keepFromPrograms(opened.number());
    return opened;
}

// As pipe(), closed to programs as openSocket() is: at once, or a little later.
inline int openPipe(int (&ends)[2])
{
#ifdef __linux__
    return pipe2(ends, O_CLOEXEC);
#else
    return pipe(ends);
#endif
}

// Ends a poll on another thread: its descriptor is readable from wake() until clear().
class WakePipe
{
public:
    WakePipe()
    {
        int ends[2];
        if (openPipe(ends) != 0)
            throw std::system_error(errno, std::generic_category());
        m_read = Descriptor(ends[0]);
        m_write = Descriptor(ends[1]);
        setNonBlocking(ends[0]);
        setNonBlocking(ends[1]);
    }

    int descriptor() const { return m_read.number(); }
    void wake() const
    {
        // A full pipe is readable anyway.
        [[maybe_unused]] const ssize_t written = write(m_write.number(), "", 1);
    }
    void clear() const
    {
        char bytes[64];
        while (read(m_read.number(), bytes, sizeof bytes) > 0) { }
    }

private:
    Descriptor m_read;
    Descriptor m_write;
};
