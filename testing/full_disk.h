#pragma once

#include <csignal>

#include <sys/resource.h>

// As long as it lives, writing fails as on a full disk: no file grows beyond its first bytes.
class FullDisk
{
public:
    explicit FullDisk(rlim_t longestFile)
    {
        std::signal(SIGXFSZ, SIG_IGN);
        getrlimit(RLIMIT_FSIZE, &m_before);
        const rlimit limit{longestFile, m_before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~FullDisk() { setrlimit(RLIMIT_FSIZE, &m_before); }
    FullDisk(const FullDisk &) = delete;
    FullDisk &operator=(const FullDisk &) = delete;

private:
    rlimit m_before{};
};
