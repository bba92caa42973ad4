#include "platform/base/OpenFile.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

#include "platform/base/Clock.h"
#include "platform/base/Links.h"

namespace {

constexpr std::string_view descriptors = "/proc/self/fd/";

// Opens a file on which another program has a lease. The system has asked for it, and file servers give theirs back at
// once. Fails with EBUSY if that takes too long: the system itself would wait 45 seconds for each file.
int openWithLease(const std::filesystem::path& path, int flags, mode_t modeOfNew)
{
    constexpr uint64_t second = 1'000'000, pause = 2'000;
    static std::mutex mutex;
    static std::map<dev_t, uint64_t> lastRefusals;
    struct stat item {};
    const auto disk = ::stat(path.c_str(), &item) == 0 ? item.st_dev : 0;
    const auto start = microsecondsNow();
    // Who keeps one lease may keep hundreds.
    const bool isRefusing = [&] {
        const std::scoped_lock lock(mutex);
        const auto last = lastRefusals.find(disk);
        return last != lastRefusals.end() && start < last->second + 10 * second;
    }();
    const auto end = start + (isRefusing ? second / 50 : second);
    int file = -1;
    do {
        ::usleep(pause);
        file = ::open(path.c_str(), flags, modeOfNew);
    } while (file < 0 && errno == EWOULDBLOCK && microsecondsNow() < end);
    if (file < 0 && errno == EWOULDBLOCK) {
        const std::scoped_lock lock(mutex);
        lastRefusals[disk] = microsecondsNow();
        errno = EBUSY;
    }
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
    } else if ((flags & (O_ACCMODE | O_CREAT | O_NOFOLLOW)) == O_RDONLY) {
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
