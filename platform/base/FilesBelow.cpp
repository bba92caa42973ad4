/*
 * Lists one folder or a whole tree, up to a limit that keeps huge folders from taking too long. An
 * error while reading ends the listing without a report, and the caller gets what was found until
 * then.
 */
#include "platform/base/FilesBelow.h"

#include "platform/base/HangingDisks.h"
#include "platform/base/LargestSizes.h"
#include "platform/base/Log.h"

namespace fs = std::filesystem;

std::vector<fs::directory_entry> itemsIn(const fs::path& folder, size_t most)
{
    std::vector<fs::directory_entry> items;
    std::error_code error;
    fs::directory_iterator item(folder, error);
    for (; most > 0 && !error && item != end(item); item.increment(error)) {
        // Checked before adding, so a folder with exactly as many items as allowed logs nothing.
        if (items.size() == most) {
            logMessage("Only %zu items in %s are looked at.", most, folder.c_str());
            break;
        }
        items.push_back(*item);
    }
    return items;
}

std::vector<fs::directory_entry> visibleItemsIn(const fs::path& folder)
{
    // Hidden items are removed only afterwards, so they count towards the limit.
    auto items = doesDiskAnswer(folder) ? itemsIn(folder, mostItemsOfFolder) : std::vector<fs::directory_entry>();
    std::erase_if(items, [](const auto& item) {
        const auto& path = item.path().native();  // filename() would take as long as listing the folder
        return path[path.rfind('/') + 1] == '.';
    });
    return items;
}

std::vector<fs::path> filesBelow(const fs::path& folder, const FilesWanted& wanted)
{
    std::vector<fs::path> files;
    if (!doesDiskAnswer(folder))
        return files;
    std::error_code error;
    fs::recursive_directory_iterator item(folder, fs::directory_options::skip_permission_denied, error);
    for (size_t count = 0; !error && item != end(item); item.increment(error)) {
        // Folders and files with other extensions count as items too, so the walk ends even if
        // nothing matches.
        if (count++ == wanted.mostItems || files.size() == wanted.mostFiles) {
            logMessage("Only %zu files in %s are listed.", files.size(), folder.c_str());
            break;
        }
        // Items directly in the folder have depth 0. A folder at the limit is not entered.
        if (item.depth() >= largest::nestedFolders)  // each keeps a folder open
            item.disable_recursion_pending();
        // Separate from `error`, so that a file that has just vanished is skipped and does not end
        // the loop.
        std::error_code gone;
        if ((wanted.extension.empty() || item->path().extension() == wanted.extension) && item->is_regular_file(gone))
            files.push_back(item->path());
    }
    return files;
}
