#include "platform/base/MovedFiles.h"

#include <map>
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
std::map<std::string, std::string> g_seen;  // where files that were moved have been found
std::map<std::string, std::string> g_copies;

}  // namespace

void rememberMovedFile(const std::filesystem::path& from, const std::filesystem::path& to)
{
    const std::scoped_lock lock(g_mutex);
    g_moves.push_back({from.lexically_normal().string(), to.lexically_normal().string()});
}

std::string presentPath(const std::string& path)
{
    const auto moves = [] {
        const std::scoped_lock lock(g_mutex);
        return g_moves;
    }();  // others do not wait if the disk stops to answer now
    if (moves.empty() || path.empty() || isThere(path))
        return path;
    std::string present = path;
    for (const auto& [from, to] : moves) {
        const bool isPart = present.starts_with(from) && (present.size() == from.size() || present[from.size()] == '/');
        if (isPart)
            present.replace(0, from.size(), to);
    }
    const bool isFound = isThere(present);
    const std::scoped_lock lock(g_mutex);
    if (isFound)
        g_seen[path] = present;
    const auto seen = g_seen.find(path);
    return seen == g_seen.end() ? path : seen->second;
}

void rememberCopy(const std::string& original, const std::string& copy)
{
    const std::scoped_lock lock(g_mutex);
    g_copies[original] = copy;
}

std::string copyOf(const std::string& original)
{
    const auto copy = [&] {
        const std::scoped_lock lock(g_mutex);
        const auto known = g_copies.find(original);
        return known == g_copies.end() ? std::string() : known->second;
    }();
    return presentPath(copy);
}
