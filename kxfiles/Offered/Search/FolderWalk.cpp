/*
 * Walks a tree without recursion, by means of a stack of directory iterators with the deepest
 * folder at the back. next() returns one item per call and only notes a folder for entry; the
 * following call opens it, which gives the caller the chance to call skipContents() in between. At
 * the end or after the deadline the stack is emptied, so further calls return nothing either.
 */
#include "kxfiles/Offered/Search/FolderWalk.h"

#include <algorithm>
#include <utility>

#include "kxfiles/Source/FileSystem.h"

namespace fs = std::filesystem;

namespace {

// Also limits how many directories are open at once. A folder below the last level is returned,
// but not entered.
constexpr size_t kMaxLevels = 64;
constexpr std::string_view kBackupFolder = "Backups.backupdb";

// Asks in the order in which the answers come with the folder's listing.
fs::file_type typeOf(const fs::directory_entry& entry)
{
    std::error_code error;
    // Has to come first, because is_directory() follows links: a link to a folder above would lead
    // the walk in circles.
    if (entry.is_symlink(error))
        return fs::file_type::symlink;
    if (entry.is_directory(error))
        return fs::file_type::directory;
    return entry.is_regular_file(error) ? fs::file_type::regular : fs::file_type::unknown;
}

}  // namespace

FolderWalk::Deadline FolderWalk::deadlineIn(double seconds)
{
    constexpr double kWeek = 604800;
    // Zero stands for a week, not for no time.
    const std::chrono::duration<double> time(seconds == 0 ? kWeek : std::min(seconds, kWeek));
    return Deadline::clock::now() + std::chrono::duration_cast<Deadline::duration>(time);
}

FolderWalk::FolderWalk(const std::string& root, Deadline deadline, std::vector<std::string> leftOut)
    : m_deadline(deadline), m_leftOut(std::move(leftOut)), m_folderToEnter(root)
{
    m_leftOut.insert(m_leftOut.end(), {"/proc", "/sys", "/dev"});
}

std::optional<FolderWalk::Item> FolderWalk::next()
{
    std::error_code error;  // a folder that cannot be read ends there
    if (const auto folder = std::exchange(m_folderToEnter, {}); !folder.empty() && m_levels.size() < kMaxLevels)
        m_levels.emplace_back(folder, error);
    while (!m_levels.empty() && Deadline::clock::now() < m_deadline) {
        auto& level = m_levels.back();
        if (level == fs::directory_iterator()) {
            m_levels.pop_back();
            continue;
        }
        // Copied before the increment, which changes the entry that the iterator refers to.
        Item item {level->path(), level->path().filename(), typeOf(*level)};
        level.increment(error);
        if (item.isFolder()) {
            if (item.name == kBackupFolder || std::ranges::find(m_leftOut, item.path) != m_leftOut.end())
                continue;
            m_folderToEnter = item.path;
        }
        return item;
    }
    m_levels.clear();
    return std::nullopt;
}

std::vector<std::string> otherVolumeRoots(const std::string& root)
{
    std::vector<std::string> roots;
    for (const auto& volume : filesystem::mountedVolumes())
        if (volume.root != root)
            roots.push_back(volume.root);
    return roots;
}
