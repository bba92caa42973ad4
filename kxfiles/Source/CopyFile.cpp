/*
 * Copies a file's data and then the sidecar with its resource fork, turning system errors into
 * FileStatus codes. The sidecar step reads the permissions of the file at `to`, so the data has to
 * be in place first.
 */
#include "kxfiles/Source/CopyFile.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <filesystem>

#include "kxfiles/Source/FileStatus.h"
#include "kxfiles/Source/ResourceFork.h"
#include "platform/base/CopyFile.h"
#include "platform/base/Descriptor.h"
#include "platform/base/HeldFolder.h"
#include "platform/base/Permissions.h"

int32_t copyFileData(const std::string& to, const std::string& from, const std::function<void(int)>& progress)
{
    return fileStatusFromErrno(copyFile(from, to, progress).value());
}

int32_t copyFileWithResources(const std::string& to, const std::string& from, const std::function<void(int)>& progress)
{
    const std::filesystem::path target(to);
    const HeldFolder folder(target.parent_path());
    const auto copy = folder.path() / target.filename();
    auto status = folder.isOpen() ? copyFileData(copy, from, progress) : fileStatusFromErrno(errno);
    // The sidecar is tried only once the data has arrived. If it fails, the data file is removed
    // again, and the inner assignment makes the sidecar's error the result.
    if (status == kFileOk && (status = copyResources(copy, from)) != kFileOk)
        unlink(copy.c_str());
    return status;
}

int32_t copyResources(const std::string& to, const std::string& from)
{
    // Without resources to copy this counts as success and returns before the sidecar of `to` is
    // touched.
    if (!hasSidecar(from) || resourceForkSize(from) == 0)
        return kFileOk;
    const auto copy = sidecarPath(to);
    removeSidecar(to);
    CopiedFile sidecar;
    if (const auto error = copyItem(sidecarPath(from), copy, {.isFile = true, .unlocks = true, .copied = &sidecar}))
        return fileStatusFromErrno(error.value());
    if (resourceForkSize(to) == 0)  // somebody has just put another file in its place
        unlink(copy.c_str());
    // Where others can write, somebody may have given a closed file of this user the name of a sidecar.
    const auto limits = HeldFolder(std::filesystem::path(from).parent_path()).limitsIfShared();
    // copyItem() has filled `sidecar` by now. If the permissions of `to` cannot be read, the
    // sidecar keeps those it got while copying.
    if (const auto permissions = Permissions::of(std::filesystem::path(to)))
        permissions->ofCopy(sidecar.original, limits).giveTo(sidecar.copy);
    return kFileOk;
}
