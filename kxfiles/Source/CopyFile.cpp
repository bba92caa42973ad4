#include "kxfiles/Source/CopyFile.h"

#include "kxfiles/Source/FileStatus.h"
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
