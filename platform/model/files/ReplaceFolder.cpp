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

// Deleting an old concert can take a second, and the trash can be on another disk. The program waits for it before it
// exits.
void removeInBackground(WorkFolder work, const fs::path& name, const ThrowAway& throwAway)
{
    QThreadPool::globalInstance()->start(
        [owner = std::make_shared<WorkFolder>(std::move(work)), name, throwAway]() mutable {
            if (throwAway)
                throwAway(owner->replaced(), name);
            owner.reset();  // deletes or keeps what is still there
        });
}

}  // namespace

std::error_code replaceFolder(const HeldPlace& target, const Descriptor& former, const WriteFolder& write,
    const MayReplace& mayReplace, const ThrowAway& throwAway, fs::path* failed)
{
    WorkFolder work(target.folder.path());
    if (!work.isOpen())
        return lastError();
    const auto fresh = work.newPath(target.name);
    FormerItems items;
    auto error = write(fresh, items);
    if (error)
        return error;
    if (former.isOpen()) {
        copyAttributes(target.path(), fresh);  // such as tags of the file manager
        if (throwAway)
            items.deleted.clear();  // what cannot be thrown away is kept beside the new folder
        else
            items.deleted.insert(ItemNumber(former));
        if ((error = work.remember(target.name, std::move(items))))
            return error;
    }
    if (!work.flushDisk())
        return lastError();
    error = work.putInPlace(target.name, former, mayReplace, failed);
    flushFolder(target.folder.path());
    if (!error && former.isOpen())
        removeInBackground(std::move(work), target.name, throwAway);
    return error;
}

void recoverReplacedFolders(const fs::path& folder)
{
    WorkFolder::recover(folder);
}
