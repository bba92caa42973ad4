#include "kxloopmanagement/loop/FolderScan.h"

#include <cerrno>
#include <cstring>
#include <dirent.h>
#include <memory>
#include <set>
#include <sys/stat.h>

#include "kxloopmanagement/loop/CFileIndexInfo.h"
#include "kxloopmanagement/loop/Files/NodeTypesHelper.h"
#include "platform/base/Log.h"

namespace loop {
namespace {

bool isLoopFile(const std::string& path)
{
    const auto type = NodeTypesHelper::nodeTypeFromPath(path);
    return type == NodeType::AIFF || type == NodeType::WAVE || type == NodeType::CAF;
}

}  // namespace

FolderScan scanFolder(const std::string& root, const std::atomic<bool>& cancel)
{
    FolderScan found;
    std::set<std::pair<dev_t, ino_t>> visited;  // a link may lead back to a folder above it
    std::set<std::string> folders {root};
    std::set<std::string> linkedFolders;  // scanned last, so that folders are listed by their own path if possible
    while (!(folders.empty() && linkedFolders.empty()) && !cancel) {
        auto& next = folders.empty() ? linkedFolders : folders;
        const auto folder = std::move(next.extract(next.begin()).value());
        struct stat status {};
        const std::unique_ptr<DIR, int (*)(DIR*)> entries(::opendir(folder.c_str()), ::closedir);
        if (!entries || ::fstat(::dirfd(entries.get()), &status) != 0) {
            ++found.unreadable;
            continue;
        }
        if (!visited.emplace(status.st_dev, status.st_ino).second)
            continue;
        while (const auto* entry = cancel ? nullptr : ::readdir(entries.get())) {
            if (entry->d_name[0] == '.')
                continue;
            auto path = folder + (folder.ends_with('/') ? "" : "/") + entry->d_name;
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
