// Other users of this machine. Only tests that run as root can act as them, or give them something.
#pragma once

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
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

constexpr uid_t stranger = 4321;

// Makes a stranger the owner of a file, folder or link. Returns false if that is not allowed.
inline bool giveToStranger(const std::filesystem::path& item) { return lchown(item.c_str(), stranger, gid_t(-1)) == 0; }
