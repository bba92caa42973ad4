/*
 * Walks the path one part at a time, with the parts still to come on a stack and the link-free
 * place reached so far beside it. A link's target goes onto the same stack, and the link is noted
 * with its owner. The noted links are judged only at the end, as isTrap() needs the final place.
 */
#include "platform/base/LinkTraps.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <string>
#include <vector>

#include "platform/base/Descriptor.h"

namespace fs = std::filesystem;

std::optional<fs::path> realPathToRead(const fs::path& path)
{
    constexpr size_t mostLinks = 40;
    struct Link {
        fs::path path;
        uid_t owner;
    };
    std::vector<Link> links;
    std::vector<fs::path> way;  // its next part is the last one
    const auto go = [&](const fs::path& further) {
        const std::vector<fs::path> parts(further.begin(), further.end());
        // Reversed, so that pop_back() gives the parts in order: of "a/b", a comes off first.
        way.insert(way.end(), parts.rbegin(), parts.rend());
    };
    std::error_code error;
    go(fs::absolute(path, error));
    fs::path place;
    while (!way.empty()) {
        const auto part = way.back();
        way.pop_back();
        if (part.empty() || part == ".")
            continue;
        if (part == "..") {
            place = place.parent_path();
            continue;
        }
        place /= part;  // the root replaces what was there
        // Opens a link itself, not its target, so that owner and text come from the same item even
        // if the name is replaced meanwhile.
        const Descriptor item(::open(place.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
        struct stat found {};
        if (!item.isOpen() || ::fstat(item.get(), &found) != 0)
            return std::nullopt;
        if (!S_ISLNK(found.st_mode))
            continue;
        char text[PATH_MAX];
        const auto length = ::readlinkat(item.get(), "", text, sizeof(text));
        // The limit also ends links that lead in a circle.
        if (length <= 0 || links.size() == mostLinks)
            return std::nullopt;
        links.push_back({place, found.st_uid});
        // A relative target counts from the link's folder.
        place = place.parent_path();
        go(std::string(text, size_t(length)));
    }
    const bool isSafe =
        std::ranges::none_of(links, [&](const Link& link) { return isTrap(link.path, link.owner, place); });
    return isSafe ? std::optional(place) : std::nullopt;
}
