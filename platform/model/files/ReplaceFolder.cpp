#include "platform/model/files/ReplaceFolder.h"

#include <fcntl.h>

#include <QThreadPool>
#include <cerrno>
#include <memory>
#include <utility>

#include "platform/base/CopyFile.h"
#include "platform/base/Descriptor.h"
#include "platform/base/HeldFolder.h"
#include "platform/base/WorkFolder.h"

namespace fs = std::filesystem;

namespace {

void flushFolder(const fs::path& folder)
{
    const Descriptor place(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    ::fsync(place.get());
}

// Deleting an old concert can take a second. The program waits for it before it exits.
void removeInBackground(WorkFolder work)
{
    QThreadPool::globalInstance()->start(
        [owner = std::make_shared<WorkFolder>(std::move(work))]() mutable { owner.reset(); });
}

}  // namespace

std::error_code replaceFolder(const fs::path& path, const std::function<std::error_code(const fs::path&)>& write,
    const MayReplace& mayReplace, const TakeAlong& takeAlong, const std::vector<MovingItem>& rest)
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
    if ((error = write(fresh)) || (error = work.remember(target.name, rest)))
        return error;
    if (former.isOpen())
        copyAttributes(target.path(), fresh);  // such as tags of the file manager
    if (!work.flushDisk())
        return lastError();
    error = work.putInPlace(target.name, former, mayReplace, takeAlong);
    flushFolder(target.folder.path());
    if (!error && former.isOpen())
        removeInBackground(std::move(work));  // with the old one in it
    return error;
}

void recoverReplacedFolders(const fs::path& folder)
{
    WorkFolder::recover(folder);
}
