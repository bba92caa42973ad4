/*
 * Replaces the reference to a missing file by one to an existing file of the same name.
 * ResolveFile() tries the remembered folder, then the folders that StandardFolder() finds, and
 * takes the first match. TrySpotlight() instead collects up to 1000 files through filesNamed() and
 * lets closestTo() choose among them by the folders above. The remembered folder is shared by all
 * callers of ResolveFile(); TrySpotlight() neither reads nor sets it.
 */
#include "kxfiles/Offered/Search/LocateFile.h"

#include <algorithm>
#include <filesystem>
#include <mutex>
#include <vector>

#include "kxfiles/Offered/Search/SearchEngine.h"
#include "kxfiles/Source/FileStatus.h"
#include "platform/base/Log.h"

namespace fs = std::filesystem;

namespace {

// The folder in which the last missing file was found: where one was, there are often more.
class RememberedFolder {
public:
    // Returns a copy, so that the caller can use it after the lock is released, while another
    // thread sets a new path.
    std::string get()
    {
        const std::lock_guard lock(m_mutex);
        return m_path;
    }
    void set(std::string path)
    {
        const std::lock_guard lock(m_mutex);
        m_path = std::move(path);
    }

private:
    std::mutex m_mutex;
    std::string m_path;
} rememberedFolder;

fs::path standardFolder(Domain domain, uint32_t type)
{
    switch (type) {
    case kApplicationSupportFolder: return applicationSupportFolder(domain);
    case kCurrentUserFolder: return domain == Domain::User ? homeFolder() : fs::path();
    default: return {};
    }
}

std::vector<std::string> filesNamed(const std::string& name, double seconds)
{
    std::vector<CFileRef> found(1000);
    auto count = CFileUtilSpotlightSearch(name, found, nullptr, false, seconds);
    if (count == 0) {
        // The search above leaves out the trash. This one gets the full time again, so both
        // together can take twice the given seconds.
        const std::vector<std::string> trash {applicationSupportFolder(Domain::User) / "Trash/files"};
        count = CFileUtilSpotlightSearch(name, found, &trash, false, seconds);
        if (count > 0)
            logMessage("%s was only found in the trash.", name.c_str());
    }
    std::vector<std::string> paths;
    for (const auto& file : std::span(found).first(size_t(count)))
        paths.emplace_back(file);
    return paths;
}

// The folders above the file, the nearest first.
std::vector<std::string> foldersAbove(const fs::path& file)
{
    std::vector<std::string> names;
    // Ends at the root: /a/b/c.wav gives b, then a.
    for (auto folder = file.parent_path(); folder.has_relative_path(); folder = folder.parent_path())
        names.push_back(folder.filename());
    return names;
}

// Leaves out, folder by folder from the file upwards, the candidates whose folder does not have the wanted one's name
// in its own, but never the last candidate.
std::string closestTo(const std::string& wanted, std::vector<std::string> candidates)
{
    const auto folders = foldersAbove(wanted);
    for (size_t level = 0; level < folders.size(); ++level) {
        // For /Songs/Drums/kick.wav, the first level drops /c/Bass/kick.wav but keeps
        // /a/Drums/kick.wav and /b/Songs/Drums 2/kick.wav, whose folders contain "Drums". The
        // second level looks for "Songs" and drops the one in /a. If no candidate fits, the last
        // in the list remains.
        for (size_t i = 0; i < candidates.size() && candidates.size() > 1;) {
            const auto names = foldersAbove(candidates[i]);
            if (level < names.size() && names[level].find(folders[level]) != std::string::npos)
                ++i;
            else
                candidates.erase(candidates.begin() + std::ptrdiff_t(i));
        }
    }
    // Needs at least one candidate on entry, which TrySpotlight() checks. If several are left, the
    // one found first wins.
    return candidates.front();
}

}  // namespace

int32_t StandardFolder(Domain domain, const std::string& name, CFileRef* folder, uint32_t folderType)
{
    const auto place = standardFolder(domain, folderType);
    if (!folder)
        return kFileBadParameter;
    if (place.empty()) {
        folder->Invalidate();
        return kFileNotFound;
    }
    for (const std::string family : {"", "Korvan/", "Pelion/", "Quillon/"}) {
        // The empty entry stands for the place itself.
        if (family.empty() && folderType == kApplicationSupportFolder)
            continue;
        if (CFileRef candidate((place / (family + name)).c_str(), true); candidate.Exists()) {
            *folder = std::move(candidate);
            return kFileOk;
        }
    }
    // The reference is left as it was here, so callers have to go by the result.
    return kFileNotFound;
}

bool ResolveFile(CFileRef* file, const std::string& folderName, uint32_t folderType)
{
    if (!file)
        return false;
    if (file->IsFile())
        return true;
    const auto name = file->GetFileName();
    if (name.empty())
        return false;
    if (const auto folder = rememberedFolder.get(); !folder.empty()) {
        // The folder may have changed since it was remembered. If the file is not there, the full
        // search follows.
        if (CFileRef candidate(folder.c_str(), name.c_str()); candidate.IsFile()) {
            *file = std::move(candidate);
            return true;
        }
    }
    for (const auto domain : {Domain::Machine, Domain::User}) {
        CFileRef folder, found;
        if (StandardFolder(domain, folderName, &folder, folderType) == kFileOk
            && SearchSubfoldersOfFS(name, folder, &found, kFileSearchSeconds, true) && found.IsFile()) {
            // Has to read the path before the next line moves the reference away.
            rememberedFolder.set(filesystem::parentPath(std::string(found)));
            *file = std::move(found);
            return true;
        }
    }
    return false;
}

bool TrySpotlight(CFileRef* file, const std::string& name, double seconds)
{
    if (!file)
        return false;
    // A name without a path has no folders to compare, so closestTo() then returns the first
    // candidate.
    const auto wanted = file->GetPath() ? std::string(*file) : name;
    const auto wantedName = name.empty() ? filesystem::lastComponent(wanted) : name;
    if (wantedName.empty())
        return false;
    const auto candidates = filesNamed(wantedName, seconds);
    return !candidates.empty() && file->Set(closestTo(wanted, candidates).c_str());
}
