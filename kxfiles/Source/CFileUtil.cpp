/*
 * Copies, moves, compares, deletes, locks and inspects the items that CFileRef objects point to,
 * mostly translating errno or error codes into a FileStatus. No state is kept between calls; what
 * a function knows about an item it asks the disk at that moment. Renaming and moving both go
 * through moveItem, which tries a plain rename and turns to moveToOtherVolume when the target lies
 * on another volume. A file may have companions, a sidecar with its resources and a waveform
 * overview, so the order of steps matters: the main item goes first, and its companions follow
 * only if that succeeded.
 */
#include "kxfiles/Source/CFileUtil.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <string>
#include <utility>
#include <vector>

#include "kxfiles/Source/CFileIO.h"
#include "kxfiles/Source/CFileUtilNames.h"
#include "kxfiles/Source/CopyFile.h"
#include "kxfiles/Source/FileAttributes.h"
#include "kxfiles/Source/FileDates.h"
#include "kxfiles/Source/ResourceFork.h"
#include "platform/base/CopyFile.h"
#include "platform/base/Descriptor.h"
#include "platform/base/HeldFolder.h"
#include "platform/base/OpenFile.h"
#include "platform/base/WorkFolder.h"

namespace fs = std::filesystem;

namespace {

constexpr size_t kBlock = 65536;
// The write bits of owner, group and others, 0222 in octal. Locking clears all three; a file
// counts as locked only if none of them is set.
constexpr mode_t kWriteModes = S_IWUSR | S_IWGRP | S_IWOTH;

// Refuses a taken path and a missing parent folder before any data is written. Only the status of
// the file itself is returned.
int32_t copyToNewFile(const CFileRef& copy, const CFileRef& source, const std::function<void(int)>& progress)
{
    if (copy.Exists())
        return kFileExists;
    const std::string to(copy), from(source);
    if (!filesystem::realPath(filesystem::parentPath(to)))
        return kFileNoFolder;
    const auto status = copyFileWithResources(to, from, progress);
    // The overview is an extra: it is copied only after the file succeeded, and a failure here
    // does not change the result.
    CFileRef overview, copyOfOverview;
    if (status == kFileOk && CFileUtilGetOverviewFile(source, &overview) && overview.Exists()
        && CFileUtilGetOverviewFile(copy, &copyOfOverview))
        copyFileData(std::string(copyOfOverview), std::string(overview), nullptr);
    return status;
}

bool isFolderAt(const std::string& path)
{
    struct stat entry {};
    // lstat looks at the entry itself, so a symbolic link to a folder is not a folder here. A
    // missing item gives false.
    return lstat(path.c_str(), &entry) == 0 && S_ISDIR(entry.st_mode);
}

int32_t renameWithoutReplacing(const std::string& from, const std::string& to)
{
    // With RENAME_NOREPLACE the kernel checks for an existing target and renames in one step.
    if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0)
        return kFileOk;
    // EINVAL also results when a folder is to be moved into itself. The plain rename below then
    // fails for the same reason, so that case still ends in an error.
    if (errno != EINVAL)
        return PosixErrorToOSErr();
    // Some file systems do not support RENAME_NOREPLACE.
    if (filesystem::itemAt(to))
        return kFileExists;
    return rename(from.c_str(), to.c_str()) == 0 ? int32_t(kFileOk) : PosixErrorToOSErr();
}

// Copying takes time. Nobody else can exchange or change the original meanwhile, as it would be deleted in the end.
int32_t moveToOtherVolume(const std::string& from, const std::string& to)
{
    const auto name = fs::path(from).filename();
    // The work folder is created for the parent of the original. The item is taken into it under
    // its own name and copied from there, not from its old path.
    WorkFolder work(fs::path(from).parent_path());
    if (!work.isOpen())
        return PosixErrorToOSErr();
    auto error = work.take(name);
    if (!error)
        error = copyItem(work.takenPath(name), to, {.replacesOriginal = true});
    if (error)
        return fileStatusFromErrno(error.value());
    removeSidecar(to);
    // Only the item itself was taken, so its sidecar is still found next to the old path.
    const bool hasResources = hasSidecar(from);
    if (hasResources)
        error = copyItem(sidecarPath(from), sidecarPath(to), {.replacesOriginal = true});
    // Flush the copy to disk before deleting the original.
    if (const Descriptor folder(open(filesystem::parentPath(to).c_str(), O_RDONLY | O_CLOEXEC));
        !error && folder.isOpen() && syncfs(folder.get()) != 0)
        error = lastError();
    // The original is deleted only if the copy, its sidecar and the flush reported no error.
    if (!error)
        error = work.deleteTaken(name);
    if (error)
        removeItem(to);
    else if (hasResources)
        removeSidecar(from);
    return fileStatusFromErrno(error.value());
}

// Permissions are changed for the very file that was looked at.
Descriptor openToLock(const CFileRef& file, struct stat& entry)
{
    // O_PATH needs no read permission for the file, so one whose mode forbids reading can still be
    // locked or unlocked. O_NOFOLLOW opens a link itself instead of its target.
    Descriptor item(file.GetPath() ? open(file.GetPath(), O_PATH | O_NOFOLLOW | O_CLOEXEC) : -1);
    return item.isOpen() && fstat(item.get(), &entry) == 0 ? std::move(item) : Descriptor(-1);
}

// Follows symbolic links, unlike openToLock. Invalid references and missing items both give
// nullopt, which the callers turn into 0.
std::optional<struct stat> entryOf(const CFileRef& item)
{
    struct stat entry {};
    return item.GetPath() && stat(item.GetPath(), &entry) == 0 ? std::optional(entry) : std::nullopt;
}

}  // namespace

bool CFileUtilExists(const CFileRef& file)
{
    return file.Exists();
}

bool CFileUtilFileExists(const CFileRef& file) { return file.IsFile(); }

bool CFileUtilPathExists(const CFileRef& folder) { return folder.IsFolder(); }

bool CFileUtilCompareCFileRef(const CFileRef& a, const CFileRef& b)
{
    return a == b;
}

bool CFileUtilEquals(const CFileRef& a, const CFileRef& b)
{
    if (a == b)
        return true;
    CFileIO first(a, CFileIO::kReadOnly), second(b, CFileIO::kReadOnly);
    // Comparing the sizes first avoids reading files that cannot be equal, and lets one counter
    // drive both reads below. Two empty files are equal without any read.
    if (!first.isOpen() || !second.isOpen() || first.GetEOF() != second.GetEOF())
        return false;
    std::vector<char> ofFirst(kBlock), ofSecond(kBlock);
    for (int64_t left = first.GetEOF(); left > 0; left -= int64_t(kBlock)) {
        const auto count = int32_t(std::min<int64_t>(left, kBlock));
        // Whole buffers are compared even when the last block is shorter. That works because the
        // bytes behind it are left from the previous round, where they were equal, or are still
        // zero. For 70000 bytes the rounds read 65536 and 4464 bytes; the second leaves the rest
        // of both buffers untouched.
        if (first.Read(ofFirst.data(), count) != kFileOk || second.Read(ofSecond.data(), count) != kFileOk
            || ofFirst != ofSecond)
            return false;
    }
    return true;
}

int64_t CFileUtilFileSize(const CFileRef& file, bool withResourceFork)
{
    const auto entry = entryOf(file);
    return entry ? entry->st_size + (withResourceFork ? resourceForkSize(file.GetPath()) : 0) : 0;
}

int64_t CFileUtilPhysicalFileSize(const CFileRef& file)
{
    const auto entry = entryOf(file);
    // This is the space allocated on disk, so it can be larger than the file size or, for sparse
    // files, smaller. 8 blocks of 512 bytes give 4096.
    return entry ? entry->st_blocks * S_BLKSIZE : 0;
}

uint32_t CFileUtilFileCreator(const CFileRef& file)
{
    return file.IsFile() ? readFinderInfo(std::string(file)).creator : 0;
}

uint16_t CFileUtilFileFlags(const CFileRef& item) { return readFinderInfo(std::string(item)).flags; }

uint32_t CFileUtilModDate(const CFileRef& item)
{
    const auto entry = entryOf(item);
    return entry ? ConvertUTCToLocalTime(fileDateOf(entry->st_mtime)) : 0;
}

int32_t CFileUtilBumpDate(const CFileRef& item)
{
    // A null time pointer sets the access date as well as the modification date to now.
    return utimensat(AT_FDCWD, std::string(item).c_str(), nullptr, 0) == 0 ? int32_t(kFileOk) : PosixErrorToOSErr();
}

bool CFileUtilIsNetworkDrive(int16_t volume)
{
    // An unknown volume number is answered with the flag of a default Volume.
    return filesystem::volumeWithNumber(volume).value_or(Volume()).isNetwork;
}

bool CFileUtilIsReadOnlyVolume(int16_t volume)
{
    return filesystem::volumeWithNumber(volume).value_or(Volume()).isReadOnly;
}

int32_t CFileUtilDirItemCount(const CFileRef& folder, uint32_t* count)
{
    if (!count)
        return kFileBadParameter;
    *count = UINT32_MAX;
    const std::string path(folder);
    std::error_code error;
    uint32_t found = 0;
    // The iterator reports through `error` instead of throwing. On failure it becomes the end
    // iterator, so the loop stops, and `count` keeps the value set above rather than a partial
    // number.
    for (fs::directory_iterator item(folder.IsFile() ? filesystem::parentPath(path) : path, error); item != end(item);
         item.increment(error)) {
        found += !isSidecar(item->path());
    }
    if (!error)
        *count = found;
    return fileStatusFromErrno(error.value());
}

int32_t CFileUtilCreateDir(const CFileRef& folder, uint16_t permissions)
{
    if (!folder.GetPath())
        return kFileBadParameter;
    // mkdir creates only the last component, so the parent must exist, and the process's umask may
    // remove some of the permissions.
    return folder.IsFolder() || mkdir(folder.GetPath(), permissions) == 0 ? int32_t(kFileOk) : PosixErrorToOSErr();
}

int32_t CFileUtilCreate(const CFileRef& file, uint32_t creator, uint32_t type, uint16_t permissions)
{
    // Create takes the type before the creator, the reverse of this function's order.
    return CFileIO().Create(file, permissions, type, creator);
}

int32_t CFileUtilDelete(const CFileRef& file, const std::function<int16_t(const CFileRef&)>& isInUse,
    const std::function<void(const CFileRef&)>& wasDeleted)
{
    const auto* path = file.GetPath();
    if (!path)
        return kFileBadParameter;
    // A missing file counts as deleted, but neither callback is called for it.
    if (!file.Exists())
        return kFileOk;
    if (const int32_t refusal = isInUse ? isInUse(file) : 0)
        return refusal;
    // The parent folder is held, and both the item and its sidecar are deleted through the path
    // this gives.
    const HeldPlace place {HeldFolder(fs::path(path).parent_path()), fs::path(path).filename()};
    const auto held = place.path();
    if (!place.folder.isOpen() || (file.IsFolder() ? rmdir(held.c_str()) : unlink(held.c_str())) != 0)
        return fileStatusFromErrno(errno);
    // Done only after the item is gone, so a refused deletion leaves the file with its resources.
    removeSidecar(held);
    if (wasDeleted)
        wasDeleted(file);
    return kFileOk;
}

int32_t CFileUtilDeleteDirIfEmpty(const CFileRef& folder, bool withEmptyFolders)
{
    if (!folder.IsFolder())
        return kFileOk;
    const fs::path path(std::string {folder});
    const HeldFolder above(path.parent_path());
    if (withEmptyFolders ? above.removeWithEmptyFolders(path.filename()) : above.removeEmpty(path.filename()))
        return kFileOk;
    // POSIX lets rmdir report a folder that is not empty with either of these codes.
    return errno == ENOTEMPTY || errno == EEXIST ? int32_t(kFileFolderNotEmpty) : fileStatusFromErrno(errno);
}

int32_t CFileUtilCopyFile(
    CFileRef* destination, const CFileRef& source, const std::function<void(int percent)>& progress)
{
    if (!destination || !source.GetPath())
        return kFileBadParameter;
    // Works on a local reference, so that `destination` is unchanged on failure. If it is the
    // folder /b and the source is /a/x.aif, the copy becomes /b/x.aif.
    CFileRef copy = *destination;
    if (copy.IsFolder())
        copy.AddToPath(source);
    if (!copy.GetPath())
        return kFileBadParameter;
    // Copying a file onto itself, for example into the folder it is already in, succeeds without
    // doing anything.
    if (copy != source) {
        const auto status = copyToNewFile(copy, source, progress);
        if (status != kFileOk)
            return status;
    }
    *destination = std::move(copy);
    return kFileOk;
}

int32_t CFileUtilCopyFolder(const CFileRef& destination, const CFileRef& source)
{
    if (!destination.IsFolder() || !source.IsFolder())
        return kFileNoFolder;
    // Real paths are compared, so that a symbolic link cannot hide that the destination lies
    // within the source, as when copying /a into /a/b.
    const auto from = filesystem::realPath(std::string(source)), into = filesystem::realPath(std::string(destination));
    if (!from || !into || filesystem::join(*into, "").starts_with(filesystem::join(*from, "")))  // it would never end
        return kFileFailed;
    return copyItem(*from, filesystem::join(*into, source.GetFileName()), {.unlocks = true}) ? kFileFailed : kFileOk;
}

int32_t moveItem(const std::string& from, const std::string& to)
{
    const bool hasResources = hasSidecar(from);
    auto status = renameWithoutReplacing(from, to);
    // The other function also takes care of the sidecar, so nothing below may run after it.
    if (status == kFileOtherVolume)
        return moveToOtherVolume(from, to);
    if (status != kFileOk)
        return status;
    removeSidecar(to);  // left over from an earlier file of that name
    // The result is the sidecar's error even when the item could be renamed back.
    if (hasResources && (status = renameWithoutReplacing(sidecarPath(from), sidecarPath(to))) != kFileOk)
        renameWithoutReplacing(to, from);  // a file and its resources stay together
    return status;
}

int32_t CFileUtilRename(const CFileRef& item, const std::string& name)
{
    if (!item.GetPath() || name.empty())
        return kFileBadParameter;
    // A "/" would make the name a path and could move the item out of its folder.
    if (name.find('/') != name.npos)
        return kFileBadName;
    return moveItem(item.GetPath(), filesystem::join(filesystem::parentPath(item.GetPath()), name));
}

int32_t CFileUtilMove(const CFileRef& destination, const CFileRef& source, CFileRef* moved)
{
    if (!source.Exists())
        return kFileNotFound;
    const std::string from(source), place(destination);
    const auto to = destination.IsFolder() ? filesystem::join(place, source.GetFileName()) : place;
    const auto folder = filesystem::parentPath(to);
    if (!CFileRef(folder.c_str()).IsFolder())
        return kFileNoFolder;
    CFileRef overview;
    const bool hasOverview = CFileUtilGetOverviewFile(source, &overview) && overview.IsFile();
    // Without this check, moving an item into the folder it is already in would find its own name
    // taken and fail.
    const bool isThereAlready = destination.IsFolder() && CFileRef(filesystem::parentPath(from).c_str()) == destination;
    if (const auto status = isThereAlready ? int32_t(kFileOk) : moveItem(from, to); status != kFileOk)
        return status;
    // The overview was looked up before the move, while the source was still in place. It keeps
    // its name even if the file gets a new one, and a failure here is not reported.
    if (hasOverview)
        moveItem(std::string(overview), filesystem::join(folder, overview.GetFileName()));
    // Set last, from local strings, so `moved` may be the same object as `source` or
    // `destination`.
    if (moved)
        moved->Set(to.c_str(), isFolderAt(to));
    return kFileOk;
}

int32_t CFileUtilLock(const CFileRef& file)
{
    struct stat entry {};
    // Checked first because openToLock makes no system call for a null path, so errno would hold
    // an unrelated value.
    if (!file.GetPath())
        return kFileBadParameter;
    const auto item = openToLock(file, entry);
    // The mask 07777 strips the file type from the mode and keeps the permission bits: 0100644
    // becomes 0444.
    if (!item.isOpen() || chmod(pathOf(item.get()).c_str(), entry.st_mode & 07777 & ~kWriteModes) != 0)
        return fileStatusFromErrno(errno);
    return kFileOk;
}

bool CFileUtilUnLock(const CFileRef& file)
{
    struct stat entry {};
    const auto item = openToLock(file, entry);
    const bool isLocked = item.isOpen() && !(entry.st_mode & kWriteModes);
    // Only the owner's write bit is restored, as the earlier mode is not recorded: a file that had
    // 0664 goes to 0444 when locked and to 0644 when unlocked.
    return isLocked && chmod(pathOf(item.get()).c_str(), (entry.st_mode & 07777) | S_IWUSR) == 0;
}
