#include "platform/base/MovedFiles.h"

#include <algorithm>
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

// Where the path may lead now. Several files can have had it, one after the other: the last one comes first.
std::vector<std::string> movedPaths(const std::string& path)
{
    std::vector<std::string> paths;
    for (auto first = g_moves.end(); first != g_moves.begin();) {
        if (!isInFolder(path, (--first)->from))
            continue;
        auto& moved = paths.emplace_back(path);
        for (auto move = first; move != g_moves.end(); ++move)
            if (isInFolder(moved, move->from))
                moved.replace(0, move->from.size(), move->to);
    }
    return paths;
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
        return std::tuple(movedPaths(path), descriptor, std::filesystem::read_symlink(pathOf(descriptor), error));
    }();  // others do not wait if the disk stops to answer now
    const bool isFollowed = isPlaceOf(descriptor, place);
    const auto found = isFollowed ? moved.end() : std::ranges::find_if(moved, isThere);
    const std::scoped_lock lock(g_mutex);
    if (isFollowed || found != moved.end())
        g_seen[path] = isFollowed ? place.string() : *found;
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
