#include "platform/model/files/ReplaceFolder.h"

#include <fcntl.h>

#include <cerrno>
#include <utility>

#include "platform/base/CopyFile.h"
#include "platform/base/Descriptor.h"
#include "platform/base/HeldFolder.h"
#include "platform/model/files/WorkFolder.h"

namespace fs = std::filesystem;

namespace {

void flushFolder(const fs::path& folder)
{
    const Descriptor place(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    ::fsync(place.get());
}

}  // namespace

std::error_code replaceFolder(
    const fs::path& path, const std::function<std::error_code(const fs::path&)>& write, const MayReplace& mayReplace)
{
    std::error_code error;
    const auto target = behindLinks(path, error);
    if (error)
        return error;

    WorkFolder work(target.folder.path());
    if (!work.isOpen())
        return lastError();
    const auto former = target.folder.item(target.name);
    const auto fresh = work.newPath(target.name);
    if ((error = write(fresh)))
        return error;
    if (former.isOpen())
        copyAttributes(target.path(), fresh);  // such as tags of the file manager
    if (!work.flushDisk())
        return lastError();
    if (mayReplace && !mayReplace(target.folder.folder(target.name)))
        return std::make_error_code(std::errc::operation_canceled);
    error = work.putInPlace(target.name, former, mayReplace);
    flushFolder(target.folder.path());
    if (!error && former.isOpen())
        WorkFolder::removeInBackground(std::move(work));  // with the old one in it
    return error;
}

void recoverReplacedFolders(const fs::path& folder)
{
    WorkFolder::recover(folder);
}
