#pragma once

#include <unistd.h>

#include <cstdlib>
#include <stdexcept>

// While it exists, a test that runs as root acts as an ordinary user. Other tests stay who they are.
class AnotherUser {
public:
    AnotherUser()
    {
        if (m_isRoot && seteuid(65534) != 0)
            throw std::runtime_error("The test cannot change its user.");
    }
    ~AnotherUser()
    {
        if (m_isRoot && seteuid(0) != 0)
            std::abort();
    }
    AnotherUser(const AnotherUser&) = delete;
    AnotherUser& operator=(const AnotherUser&) = delete;

private:
    const bool m_isRoot = geteuid() == 0;
};
