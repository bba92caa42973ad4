#include "platform/base/OpenFile.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <string_view>
#include <tuple>
#include <utility>

#include "platform/base/Clock.h"
#include "platform/base/Links.h"

namespace {

constexpr std::string_view descriptors = "/proc/self/fd/";

// How long leases on each disk may still hold up this program. Who has one may have thousands, or give each back late.
// So a file gets half of what is left, and after ten seconds there is as much as before.
class PatienceWithLeases {
public:
    uint64_t forFileOn(dev_t disk)
    {
        const std::scoped_lock lock(m_mutex);
        auto& [start, left] = m_disks[disk];
        const auto now = microsecondsNow();
        if (start == 0 || now - start > 10 * second)
            std::tie(start, left) = std::pair(now, 2 * second);
        return left / 2;
    }
    void use(dev_t disk, uint64_t time)
    {
        const std::scoped_lock lock(m_mutex);
        auto& left = m_disks[disk].second;
        left -= std::min(left, time);
    }

private:
    static constexpr uint64_t second = 1'000'000;

    std::mutex m_mutex;
    std::map<dev_t, std::pair<uint64_t, uint64_t>> m_disks;
};

// Opens a file on which another program has a lease. The system has asked for it, and file servers give theirs back at
// once. Fails with EBUSY if that takes too long: the system itself would wait 45 seconds for each file.
int openWithLease(const std::filesystem::path& path, int flags, mode_t modeOfNew)
{
    constexpr uint64_t pause = 2'000;
    static PatienceWithLeases patience;
    struct stat item {};
    const auto disk = ::stat(path.c_str(), &item) == 0 ? item.st_dev : 0;
    const auto most = patience.forFileOn(disk);
    const auto start = microsecondsNow();
    int file = -1;
    errno = EWOULDBLOCK;
    while (file < 0 && errno == EWOULDBLOCK && microsecondsNow() - start + pause < most) {
        ::usleep(pause);
        file = ::open(path.c_str(), flags, modeOfNew);
    }
    const int error = errno == EWOULDBLOCK ? EBUSY : errno;
    patience.use(disk, microsecondsNow() - start);
    errno = error;
    return file;
}

}  // namespace

std::filesystem::path pathOf(int descriptor) { return std::string(descriptors) + std::to_string(descriptor); }

bool isPathOfDescriptor(const std::filesystem::path& path) { return path.native().starts_with(descriptors); }

int openFile(const std::filesystem::path& path, int flags, struct stat& status, mode_t modeOfNew)
{
    if (isPathOfDescriptor(path)) {
        if (path.native().find('/', descriptors.size()) != std::string::npos)
            flags |= O_NOFOLLOW;
    } else if (!path.empty() && (flags & (O_ACCMODE | O_CREAT | O_NOFOLLOW)) == O_RDONLY) {
        const auto found = followLinks(path, LinkUse::Read);
        if (found.item.isOpen())
            return openFile(pathOf(found.item), flags, status);
        errno = found.error.value();
        return -1;
    }
    // Without O_NONBLOCK opening a pipe would wait for the program at its other end.
    flags |= O_NONBLOCK | O_NOCTTY | O_CLOEXEC;
    int file = ::open(path.c_str(), flags, modeOfNew);
    if (file < 0 && errno == EWOULDBLOCK)
        file = openWithLease(path, flags, modeOfNew);
    if (file < 0)
        return -1;
    const int error = ::fstat(file, &status) != 0 ? errno
        : S_ISREG(status.st_mode)                 ? 0
        : S_ISDIR(status.st_mode)                 ? EISDIR
                                                  : ENOTSUP;
    if (error == 0)
        return file;
    ::close(file);
    errno = error;
    return -1;
}
