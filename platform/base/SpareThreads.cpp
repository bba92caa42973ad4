#include "platform/base/SpareThreads.h"

#include <sys/resource.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "platform/base/SystemFile.h"

namespace {

constexpr int64_t kLeastSpare = 256;

// The number after `label` in one of the system's files. Nullopt if there is none, as for "max".
std::optional<int64_t> numberIn(const std::string& file, std::string_view label = {})
{
    std::array<char, 4096> room {};
    auto text = readSystemFile(file.c_str(), room);
    const auto start = text.find(label);
    if (start == std::string_view::npos)
        return std::nullopt;
    text.remove_prefix(std::min(text.size(), text.find_first_not_of(" \t", start + label.size())));
    int64_t number = 0;
    const auto result = std::from_chars(text.data(), text.data() + text.size(), number);
    return result.ec == std::errc() ? std::optional(number) : std::nullopt;
}

bool isFull(int64_t used, int64_t limit) { return limit - used < std::min(kLeastSpare, limit / 4); }

// The program's control group, below the folder of all groups.
std::filesystem::path controlGroup()
{
    std::array<char, 4096> room {};
    const auto groups = readSystemFile("/proc/self/cgroup", room);
    const auto start = groups.find("0::/");
    if (start == std::string_view::npos)
        return {};
    const auto path = groups.substr(start + 4);
    return path.substr(0, path.find('\n'));
}

}  // namespace

bool hasSpareThreads()
{
    // Other programs of the user count, too, but nobody tells how many threads they have. So this one uses half.
    struct rlimit limit {};
    const auto own = numberIn("/proc/self/status", "\nThreads:");
    if (own && ::getrlimit(RLIMIT_NPROC, &limit) == 0 && limit.rlim_cur != RLIM_INFINITY
        && *own >= int64_t(limit.rlim_cur / 2))
        return false;
    for (auto group = controlGroup(); !group.empty(); group = group.parent_path()) {
        const auto folder = "/sys/fs/cgroup/" + group.string();
        const auto most = numberIn(folder + "/pids.max"), used = numberIn(folder + "/pids.current");
        if (most && used && isFull(*used, *most))
            return false;
    }
    return true;
}
