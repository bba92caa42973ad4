#include "platform/base/MovedFiles.h"

#include <mutex>
#include <vector>

#include "platform/base/HangingDisks.h"

namespace {

struct Move {
    std::string from;
    std::string to;
};
std::mutex g_mutex;
std::vector<Move> g_moves;  // in their order

}  // namespace

void rememberMovedFile(const std::filesystem::path& from, const std::filesystem::path& to)
{
    const std::scoped_lock lock(g_mutex);
    g_moves.push_back({from.lexically_normal().string(), to.lexically_normal().string()});
}

std::string presentPath(const std::string& path)
{
    const std::scoped_lock lock(g_mutex);
    if (g_moves.empty() || path.empty() || isThere(path))
        return path;
    std::string present = path;
    for (const auto& [from, to] : g_moves) {
        const bool isPart = present.starts_with(from) && (present.size() == from.size() || present[from.size()] == '/');
        if (isPart)
            present.replace(0, from.size(), to);
    }
    return isThere(present) ? present : path;
}
