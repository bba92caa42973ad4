/*
 * Looks for files by name by walking through folders, or by trying a known path on other volumes.
 * The searches by name go through walk(), which tidies the list of roots, lets them share one
 * deadline, and hands each visible item to a callback that collects matches and returns false to
 * stop. CFileUtilFindPathOnOtherVolumes() does not walk: it takes the volume's part off the path
 * and tests the rest on the mounted local volumes.
 */
#include "kxfiles/Offered/Search/CFileUtilSearch.h"

#include <algorithm>
#include <functional>
#include <set>

#include "kxfiles/Offered/Search/FolderWalk.h"
#include "platform/base/Folders.h"
#include "platform/base/TextEncoding.h"

namespace {

// Mac Roman is not in this list because its decoding is kept apart and takes precedence.
constexpr const char* kOtherEncodings[] = {"UTF-8", "MAC-CENTRALEUROPE", "MAC-CYRILLIC", "MAC-IS", "MAC-UK",
    "SHIFT_JIS", "EUC-JP", "BIG5", "GB18030", "EUC-KR", "TIS-620", "CP1250", "CP1251", "CP1252", "CP1253", "CP1254",
    "CP1255", "CP1256", "CP1257", "CP1258", "ISO-8859-2", "ISO-8859-5", "ISO-8859-7", "ISO-8859-15", "KOI8-R", "IBM437",
    "IBM850", "IBM852", "IBM866"};

// The likeliest place comes first, since the time may not reach for all.
std::vector<std::string> everywhere()
{
    auto roots = otherVolumeRoots("/");
    roots.insert(roots.begin(), {homeFolder(), applicationSupportFolder(Domain::User)});
    roots.emplace_back("/");
    return roots;
}

// Shows `visit` each item below the roots once, while it returns true.
void walk(
    const std::vector<std::string>& roots, double seconds, const std::function<bool(const FolderWalk::Item&)>& visit)
{
    const auto deadline = FolderWalk::deadlineIn(seconds);
    std::vector<std::string> folders;
    // Real paths make a root that is given through a link comparable with the others. A root that
    // has none, or that occurs twice, is dropped.
    for (const auto& root : roots)
        if (const auto path = filesystem::realPath(root); path && std::ranges::find(folders, *path) == folders.end())
            folders.push_back(*path);
    // No walk enters another root, so the home folder is not gone through again as a part of "/".
    // A walk's own root is in the list too, but FolderWalk tests only what lies below it; for the
    // same reason a search can start inside the trash.
    auto leftOut = folders;
    if (const auto trash = filesystem::realPath(applicationSupportFolder(Domain::User) / "Trash"))
        leftOut.push_back(*trash);
    for (const auto& folder : folders) {
        for (FolderWalk items(folder, deadline, leftOut); const auto item = items.next();) {
            if (item->isHidden())
                items.skipContents();
            else if (!visit(*item))
                return;
        }
    }
}

// What the path may be below its volume's root. Of a volume that is not mounted only the path tells: its name follows
// the folder of the volumes, or a user's name in there.
std::vector<std::string> pathsBelowVolume(const std::string& path)
{
    // With the root /mnt/Disk, /mnt/Disk/a.wav gives a.wav. The root itself has nothing below it
    // and gives an empty list.
    if (const auto root = filesystem::volumeOfPath(path).root; root != "/")
        return path.size() > root.size() ? std::vector {path.substr(root.size() + 1)} : std::vector<std::string>();
    const std::filesystem::path whole(path);
    // Skips the leading slash, which is a component of its own, so that the counts below start at
    // the first folder.
    const std::vector<std::filesystem::path> components(++whole.begin(), whole.end());
    const auto after = [&components](std::initializer_list<size_t> counts) {
        std::vector<std::string> paths;
        for (const auto count : counts) {
            std::filesystem::path rest;
            for (size_t i = count; i < components.size(); ++i)
                rest /= components[i];
            if (!rest.empty())
                paths.push_back(rest);
        }
        return paths;
    };
    if (path.starts_with("/Volumes/") || path.starts_with("/mnt/"))
        return after({2});
    // Both layouts are possible: /media/user/Disk/a.wav gives Disk/a.wav for a count of 2, and
    // a.wav for 3.
    if (path.starts_with("/media/"))
        return after({2, 3});
    return after({path.starts_with("/run/media/") ? size_t(4) : 0});
}

}  // namespace

int32_t CFileUtilGetSpotlightStatus(const CFileRef&) { return -1; }

int32_t CFileUtilSpotlightSearch(
    const std::string& name, std::span<CFileRef> results, const std::vector<std::string>* scopes, bool allowFolders,
    double seconds)
{
    size_t hits = 0, stored = 0;
    if (results.empty())
        return 0;
    walk(scopes ? *scopes : everywhere(), seconds, [&](const auto& item) {
        if (item.name != name)
            return true;
        if (item.isFile())
            results[stored++].Set(item.path.c_str());
        // Since hits are never fewer than stored files, stopping at the size of the results also
        // keeps the index above in range. With room for two, a folder and a file end the search
        // with one stored file.
        hits += item.isFile() || (allowFolders && item.isFolder());
        return hits < results.size();
    });
    return int32_t(stored);
}

int32_t CFileUtilSpotlightSearch(const std::string& name, std::span<CFileRef> results, const CFileRef& folder)
{
    const std::vector scopes {std::string(folder)};
    return folder.IsFolder() ? CFileUtilSpotlightSearch(name, results, &scopes) : 0;
}

int32_t CFileUtilSpotlightSearchForHFSFileName(std::string_view name, std::span<CFileRef> results, double seconds)
{
    constexpr size_t kMostOfOneName = 50;
    if (results.empty())
        return 0;
    // Without a value when the name cannot be decoded; it then equals no item's name.
    const auto romanName = decodeText(name, "MACINTOSH");
    std::set<std::string> otherNames;
    for (const auto* encoding : kOtherEncodings)
        if (auto decoded = decodeText(name, encoding))
            otherNames.insert(std::move(*decoded));

    std::vector<std::string> roman, others;
    walk(everywhere(), seconds, [&](const auto& item) {
        if (item.isFile() && item.name == romanName)
            roman.push_back(item.path);
        else if (item.isFile() && others.size() < results.size() && otherNames.contains(item.name))
            others.push_back(item.path);
        // Only Roman matches end the walk early. When the others have filled their list it goes
        // on, because a Roman match found later still replaces them all. Neither list can outgrow
        // the results.
        return roman.size() < std::min(results.size(), kMostOfOneName);
    });
    const auto& found = roman.empty() ? others : roman;
    std::ranges::transform(found, results.begin(), [](auto& path) { return CFileRef(path.c_str()); });
    return int32_t(found.size());
}

CFileRef CFileUtilFindPathOnOtherVolumes(const CFileRef& item)
{
    if (item.Exists())
        return item;
    if (!item.GetPath())
        return {};
    for (const auto& path : pathsBelowVolume(item.GetPath())) {
        for (const auto& volume : filesystem::mountedVolumes()) {
            if (volume.isNetwork)
                continue;
            if (CFileRef candidate(filesystem::join(volume.root, path).c_str()); candidate.Exists())
                return candidate;
        }
    }
    return {};
}
