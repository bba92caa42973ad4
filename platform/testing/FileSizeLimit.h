// Scope guard that limits the size of files that this process can write, to simulate a full disk.
#pragma once

#include <csignal>

#include <sys/resource.h>

inline namespace platform_testing {

class FileSizeLimit {
public:
    explicit FileSizeLimit(rlim_t length) : m_oldHandler(std::signal(SIGXFSZ, SIG_IGN))
    {
        getrlimit(RLIMIT_FSIZE, &m_old);
        const rlimit limit { length, m_old.rlim_max };
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~FileSizeLimit()
    {
        setrlimit(RLIMIT_FSIZE, &m_old);
        std::signal(SIGXFSZ, m_oldHandler);
    }
    FileSizeLimit(const FileSizeLimit&) = delete;
    FileSizeLimit& operator=(const FileSizeLimit&) = delete;

private:
    void (*m_oldHandler)(int);
    rlimit m_old {};
};

}  // namespace platform_testing
