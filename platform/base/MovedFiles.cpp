#include "platform/base/MovedFiles.h"

#include <map>
#include <mutex>
#include <tuple>
#include <utility>
#include <vector>

#include "platform/base/Folders.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/OpenFile.h"

namespace {

struct Move {
    std::string from;
    std::string to;
};
std::mutex g_mutex;
std::vector<Move> g_moves;  // in their order
std::map<std::string, std::string> g_seen;  // where files that were moved have been found
std::map<std::string, std::string> g_copies;
std::map<std::string, std::vector<int>> g_open;  // descriptors of followed files, the newest last

// Whether the open file is there. If it was deleted, or its disk is gone, the system's path leads nowhere, or to
// another file.
bool isPlaceOf(int descriptor, const std::filesystem::path& place)
{
    std::error_code error;
    return !place.empty() && !isInTrash(place) && isThere(place)
        && std::filesystem::equivalent(pathOf(descriptor), place, error);
}

std::string movedPath(std::string path)
{
    for (const auto& [from, to] : g_moves) {
        const bool isPart = path.starts_with(from) && (path.size() == from.size() || path[from.size()] == '/');
        if (isPart)
            path.replace(0, from.size(), to);
    }
    return path;
}

}  // namespace

FollowedFile::FollowedFile(std::string path, int descriptor) : m_path(std::move(path)), m_descriptor(descriptor)
{
    const std::scoped_lock lock(g_mutex);
    g_open[m_path].push_back(m_descriptor);
}

FollowedFile::~FollowedFile()
{
    const std::scoped_lock lock(g_mutex);
    auto& descriptors = g_open[m_path];
    std::erase(descriptors, m_descriptor);
    if (descriptors.empty())
        g_open.erase(m_path);
}

void rememberMovedFile(const std::filesystem::path& from, const std::filesystem::path& to)
{
    const std::scoped_lock lock(g_mutex);
    g_moves.push_back({from.lexically_normal().string(), to.lexically_normal().string()});
}

std::string presentPath(const std::string& path)
{
    const auto mayHaveMoved = [&] {
        const std::scoped_lock lock(g_mutex);
        return !g_moves.empty() || g_open.contains(path) || g_seen.contains(path);
    };
    if (path.empty() || !mayHaveMoved() || isThere(path))
        return path;
    const auto [moved, descriptor, place] = [&] {
        const std::scoped_lock lock(g_mutex);
        const auto open = g_open.find(path);
        const int descriptor = open == g_open.end() ? -1 : open->second.back();
        std::error_code error;
        return std::tuple(movedPath(path), descriptor, std::filesystem::read_symlink(pathOf(descriptor), error));
    }();  // others do not wait if the disk stops to answer now
    const bool isFollowed = isPlaceOf(descriptor, place);
    const auto present = isFollowed ? place.string() : moved;
    const bool isFound = isFollowed || isThere(moved);
    const std::scoped_lock lock(g_mutex);
    if (isFound)
        g_seen[path] = present;
    const auto seen = g_seen.find(path);
    return seen == g_seen.end() ? path : seen->second;
}

void forgetMovedFiles()
{
    const std::scoped_lock lock(g_mutex);
    g_moves.clear();
    g_seen.clear();
    g_copies.clear();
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
