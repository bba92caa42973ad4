/*
 * Calls write() until all data is out, and lifts the soft limit for open files to the hard one.
 */
#include "platform/base/Descriptor.h"

#include <sys/resource.h>

std::error_code writeAll(int descriptor, std::span<const uint8_t> data)
{
    while (!data.empty()) {
        const auto written = ::write(descriptor, data.data(), data.size());
        if (written < 0 && errno != EINTR)
            return lastError();
        // An interrupted call has written nothing, so the same data is tried again.
        data = data.subspan(written < 0 ? 0 : size_t(written));
    }
    return {};
}

void allowManyFiles()
{
    struct rlimit limit {};
    if (::getrlimit(RLIMIT_NOFILE, &limit) != 0 || limit.rlim_cur == limit.rlim_max)
        return;
    limit.rlim_cur = limit.rlim_max;
    ::setrlimit(RLIMIT_NOFILE, &limit);
}
