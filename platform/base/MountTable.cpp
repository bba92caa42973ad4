#include "platform/base/MountTable.h"

#include <fcntl.h>
#include <poll.h>

#include <algorithm>
#include <array>
#include <fstream>
#include <iterator>
#include <mutex>
#include <sstream>
#include <system_error>

#include "platform/base/Descriptor.h"

namespace fs = std::filesystem;

namespace {

// The table writes blanks and line ends in names as "\040".
std::string withoutEscapes(std::string_view text)
{
    std::string result;
    for (size_t i = 0; i < text.size(); ++i) {
        const auto isDigit = [&](size_t at) { return text[at] >= '0' && text[at] <= '7'; };
        if (text[i] == '\\' && i + 3 < text.size() && isDigit(i + 1) && isDigit(i + 2) && isDigit(i + 3)) {
            result += static_cast<char>((text[i + 1] - '0') * 64 + (text[i + 2] - '0') * 8 + (text[i + 3] - '0'));
            i += 3;
        } else {
            result += text[i];
        }
    }
    return result;
}

// What is mounted at that very place.
const Mount* mountAt(const Mounts& mounts, const fs::path& place)
{
    const auto last =
        std::find_if(mounts.rbegin(), mounts.rend(), [&](const Mount& mount) { return mount.root == place.native(); });
    return last == mounts.rend() ? nullptr : &*last;
}

// Local disks can also be served by a program, as "fuseblk". A network folder that is only mounted when it is used is
// "autofs" until then, with the option "direct" if there is only one in that place.
bool canStopToAnswer(const Mount& mount)
{
    return mount.isNetwork() || mount.type == "fuse" || mount.type.starts_with("fuse.")
        || (mount.type == "autofs" && mount.options.find(",direct") != std::string::npos);
}

}  // namespace

bool Mount::isNetwork() const
{
    constexpr std::array<std::string_view, 10> types {
        "nfs", "nfs4", "cifs", "smb3", "smbfs", "afs", "ncpfs", "9p", "ceph", "fuse.sshfs"};
    return std::ranges::find(types, type) != types.end();
}

Mounts mountsIn(std::string_view mountInfo)
{
    Mounts mounts;
    std::istringstream lines {std::string(mountInfo)};
    for (std::string line; std::getline(lines, line);) {
        // number parent device root mount-point options [fields...] - type source super-options
        std::istringstream fields(line);
        const std::vector<std::string> words {std::istream_iterator<std::string>(fields), {}};
        const auto dash = std::find(words.begin() + std::min<ptrdiff_t>(6, std::ssize(words)), words.end(), "-");
        if (words.end() - dash < 2)
            continue;
        mounts.push_back({withoutEscapes(words[4]), dash[1], words[5] == "ro" || words[5].starts_with("ro,")});
        if (words.end() - dash > 3)
            mounts.back().options = dash[3];
    }
    return mounts;
}

std::shared_ptr<const Mounts> presentMounts()
{
    constexpr const char* path = "/proc/self/mountinfo";
    // Never destroyed, as threads that ask a disk may still use them when the program ends.
    static auto& mutex = *new std::mutex;
    static const auto& table = *new Descriptor(::open(path, O_RDONLY | O_CLOEXEC));
    static auto& known = *new std::shared_ptr<const Mounts>;
    const std::scoped_lock lock(mutex);
    pollfd change {table.get(), POLLPRI, 0};
    if (!known || ::poll(&change, 1, 0) != 0) {
        std::ifstream file(path);
        known = std::make_shared<const Mounts>(mountsIn(std::string(std::istreambuf_iterator<char>(file), {})));
    }
    return known;
}

bool isBelowVolumesFolder(std::string_view path)
{
    return std::ranges::any_of(
        volumesFolders, [&](auto folder) { return path.size() > folder.size() && path.starts_with(folder); });
}

std::vector<std::string> rootsOfDisks()
{
    std::vector<std::string> roots;
    for (const auto& mount : *presentMounts()) {
        if (isBelowVolumesFolder(mount.root))
            roots.push_back(mount.root);
    }
    return roots;
}

fs::path serverOn(const fs::path& way)
{
    constexpr int mostLinks = 40;
    const auto mounts = presentMounts();
    if (!way.is_absolute() || std::ranges::none_of(*mounts, canStopToAnswer))
        return {};
    std::vector<fs::path> parts;  // the next one is the last
    const auto go = [&](const fs::path& further) {
        const std::vector<fs::path> next(further.begin(), further.end());
        parts.insert(parts.end(), next.rbegin(), next.rend());
    };
    fs::path place;
    go(way);
    for (int links = 0; !parts.empty() && links <= mostLinks;) {
        const auto part = parts.back();
        parts.pop_back();
        if (part.empty() || part == ".")
            continue;
        const auto next = part == ".." ? place.parent_path() : place / part;  // part of it all if that is "/"
        if (const auto* mount = mountAt(*mounts, next); mount && canStopToAnswer(*mount))
            return next;
        std::error_code isNoLink;
        const auto target = part == ".." || part.is_absolute() ? fs::path() : fs::read_symlink(next, isNoLink);
        if (target.empty()) {
            place = next;
        } else {
            ++links;
            go(target);
        }
    }
    return {};
}
