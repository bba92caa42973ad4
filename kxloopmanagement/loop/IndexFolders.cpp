/*
 * Supplies the standard places of index files and recognises the folder of factory loops.
 */
#include "kxloopmanagement/loop/IndexFolders.h"

#include "platform/base/Folders.h"
#include "platform/base/Settings.h"

namespace loop {

IndexFolders& IndexFolders::current()
{
    // Created by the first call and returned by reference, so changes by callers last until the
    // process ends.
    static IndexFolders folders {
        .index = applicationSupportFolder(Domain::Machine) / "Audio/Korvan Loops Index",
        .oldIndex = applicationSupportFolder(Domain::Machine) / "Brimble/Korvan Loops Index",
        .userIndex = applicationSupportFolder(Domain::User) / "Audio/Korvan Loops Index",
    };
    return folders;
}

bool isFactoryLoopFolder(const std::string& path)
{
    std::filesystem::path loops = settings::value("DfPrefs_NewKorvanLoopFolder").toString();
    if (loops.empty())
        loops = applicationSupportFolder(Domain::Machine) / "Audio/Korvan Loops";
    const std::string factory = loops / "Korvan";
    // Compares text only: other spellings of the path, such as through a link, don't match.
    return path == factory || path == factory + "/";
}

}  // namespace loop
