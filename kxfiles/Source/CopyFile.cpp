#include "kxfiles/Source/CopyFile.h"

#include <unistd.h>

#include "kxfiles/Source/FileStatus.h"
#include "kxfiles/Source/ResourceFork.h"
#include "platform/base/CopyFile.h"

int32_t copyFileData(const std::string& to, const std::string& from, const std::function<void(int)>& progress)
{
    if (const auto error = copyFile(from, to, progress))
        return fileStatusFromErrno(error.value());
    // The copy of a locked file is not locked.
    std::error_code ignored;
    std::filesystem::permissions(
        to, std::filesystem::perms::owner_write, std::filesystem::perm_options::add, ignored);
    return kFileOk;
}

int32_t copyFileWithResources(const std::string& to, const std::string& from, const std::function<void(int)>& progress)
{
    auto status = copyFileData(to, from, progress);
    if (status == kFileOk && (status = copyResources(to, from)) != kFileOk)
        unlink(to.c_str());
    return status;
}

int32_t copyResources(const std::string& to, const std::string& from)
{
    if (resourceForkSize(from) == 0)
        return kFileOk;
    unlink(sidecarPath(to).c_str());
    return fileStatusFromErrno(copyItem(sidecarPath(from), sidecarPath(to), {.unlocks = true}).value());
}
