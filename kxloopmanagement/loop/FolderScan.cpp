/*
 * Searches a folder tree without recursion. Two ordered sets hold the folders still to be read,
 * and each folder read adds its subfolders to one of them. Folders are recognised by device and
 * inode, not by path, so links can't cause endless loops. Cancelling returns what has been found
 * so far.
 */
#include "kxloopmanagement/loop/FolderScan.h"

#include <cerrno>
#include <cstring>
#include <dirent.h>
#include <filesystem>
#include <linux/magic.h>
#include <memory>
#include <set>
#include <sys/stat.h>
#include <sys/vfs.h>

#include "kxloopmanagement/loop/CFileIndexInfo.h"
#include "kxloopmanagement/loop/Files/NodeTypesHelper.h"
#include "platform/base/Log.h"

namespace loop {
namespace {

// Movies are not accepted, although NodeTypesHelper knows them.
bool isLoopFile(const std::string& path)
{
    const auto type = NodeTypesHelper::nodeTypeFromPath(path);
    return type == NodeType::AIFF || type == NodeType::WAVE || type == NodeType::CAF;
}

using FolderIds = std::set<std::pair<dev_t, ino_t>>;

// The folders that contain `folder`. A link to one of them, such as "/" in a pack of loops, would have all of a
// computer searched.
FolderIds foldersAbove(const std::string& folder)
{
    FolderIds above;
    std::error_code error;
    // For "/a/b" this visits "/a" and "/". If the path can't be resolved it is empty, and so is
    // the result.
    for (auto path = std::filesystem::canonical(folder, error); path.has_relative_path();) {
        path = path.parent_path();
        struct stat status {};
        if (::stat(path.c_str(), &status) == 0)
            above.emplace(status.st_dev, status.st_ino);
    }
    return above;
}

// Such as "/proc", from which links lead everywhere.
bool isOfKernel(int folder)
{
    struct statfs system {};
    return ::fstatfs(folder, &system) == 0 && (system.f_type == PROC_SUPER_MAGIC || system.f_type == SYSFS_MAGIC);
}

}  // namespace

FolderScan scanFolder(const std::string& root, const std::atomic<bool>& cancel)
{
    FolderScan found;
    // Starting with the folders above as visited makes the check below skip them like any folder
    // seen before.
    FolderIds visited = foldersAbove(root);
    std::set<std::string> folders {root};
    std::set<std::string> linkedFolders;  // scanned last, so that folders are listed by their own path if possible
    while (!(folders.empty() && linkedFolders.empty()) && !cancel) {
        // Linked folders get their turn only while no ordinary folder is waiting.
        auto& next = folders.empty() ? linkedFolders : folders;
        const auto folder = std::move(next.extract(next.begin()).value());
        struct stat status {};
        const std::unique_ptr<DIR, int (*)(DIR*)> entries(::opendir(folder.c_str()), ::closedir);
        // Asks the open folder for its identity, not the path, so that it belongs to the entries
        // read below.
        if (!entries || ::fstat(::dirfd(entries.get()), &status) != 0) {
            ++found.unreadable;
            continue;
        }
        if (!visited.emplace(status.st_dev, status.st_ino).second || isOfKernel(::dirfd(entries.get())))
            continue;
        while (const auto* entry = cancel ? nullptr : ::readdir(entries.get())) {
            if (entry->d_name[0] == '.')
                continue;
            auto path = folder + (folder.ends_with('/') ? "" : "/") + entry->d_name;
            // Flags of 0 follow links: a link to a folder counts as a folder here, and d_type
            // tells them apart. A link without a target fails and is counted as unreadable.
            if (::fstatat(::dirfd(entries.get()), entry->d_name, &status, 0) != 0) {
                logMessage("stat error = '%s' (#%d)", std::strerror(errno), errno);
                ++found.unreadable;
            } else if (S_ISDIR(status.st_mode)) {
                (entry->d_type == DT_LNK ? linkedFolders : folders).insert(std::move(path));
            } else if (S_ISREG(status.st_mode) && path.size() <= decltype(CFileIndexInfo::fileName)::kMaxLength
                && isLoopFile(path)) {
                found.files.emplace(std::move(path), status.st_mtime);
            }
        }
    }
    return found;
}

}  // namespace loop
