// Deletes the copies in a project's folder that nothing uses.
#include "kxaudioengine/Engine/PlugIns/PlugInSoundFiles.h"
#include "kxfiles/Source/CFileUtilDesktop.h"
#include "kxfiles/Source/FileStatus.h"
#include "kxfiles/Source/ResourceFork.h"
#include "pelionpro/core/Files/PnProjectFiles.h"
#include "pelionpro/core/Files/ProjectFile.h"
#include "pelionpro/core/Files/ProjectFolder.h"
#include "pelionpro/core/Files/UsedFiles.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Project/PnDocument.h"
#include "pelionpro/core/Project/PnProject.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/HeldFolder.h"
#include "platform/base/LargestSizes.h"
#include "platform/base/MovedFiles.h"
#include "platform/base/ReadFile.h"
#include "platform/base/WorkFolder.h"

namespace fs = std::filesystem;

using namespace pelion;

namespace {

// All files that are in use, by canonical path.
class KeptFiles {
public:
    // Returns false if it cannot be determined which files are used.
    bool add(const UsedFiles& files)
    {
        bool isKnown = !files.mayBeMore;
        for (const auto& path : files.sounds)
            add(path);
        for (const auto& path : files.instruments)
            isKnown = addInstrument(path) && isKnown;
        for (const auto& path : files.others)
            addInstrument(path);  // the setting of a sampler is one
        return isKnown;
    }
    bool addInstrument(const std::string& path)
    {
        if (!m_instruments.insert(path).second)
            return true;
        std::error_code error;
        add(path);
        if (!isThere(presentPath(path)))
            return true;
        bool isRead = false;
        for (const auto& sample : samplesOfInstrument(presentPath(path), &isRead))
            add(sample);
        return isRead;
    }
    // Adds what the stored strips and plug-ins in the folder use. Those in patch files are among them. Files that are
    // damaged are ignored, as nobody can load them. False also if there are more than anybody can have.
    bool addSettingsIn(const fs::path& folder)
    {
        bool isKnown = true;
        std::error_code error;
        for (fs::recursive_directory_iterator entry(folder, error); !error && entry != end(entry);
             entry.increment(error)) {
            const auto type = entry->path().extension();
            const auto data = type == ".cst" || type == ".pst" ? readFile(entry->path()) : std::nullopt;
            if (!data)
                continue;
            if (data->size() > m_room)
                return false;
            m_room -= data->size();
            UsedFiles files;
            if (auto strip = readStripSetting(*data))
                files = filesOf({.strips = {std::move(strip->strip)}});
            else if (const auto plugIn = readPlugInSetting(*data))
                addFilesOf(*plugIn, files);
            isKnown = add(files) && isKnown;
        }
        return isKnown;
    }
    bool contains(const fs::path& file) const { return m_files.contains(file); }
    const std::set<fs::path>& files() const { return m_files; }

    void add(const std::string& path)
    {
        std::error_code error;
        const fs::path present = presentPath(path);
        if (const auto file = isThere(present) ? fs::canonical(present, error) : present; !error)
            m_files.insert({file, sidecarPath(file)});
    }

private:
    size_t m_room = largest::expanded;  // for settings: their total size
    std::set<fs::path> m_files;
    std::set<std::string> m_instruments;  // instruments whose samples were already added
};

// Whether the file could be a copy that the program has made: it copies only what it can read.
bool canBeCopy(const fs::path& file)
{
    if (isSoundFile(file))
        return true;
    bool isInstrument = false;
    samplesOfInstrument(file, &isInstrument);
    return isInstrument;
}

// A copy, by its path in the project's folder.
struct UnusedCopy {
    fs::path path;
    FileState state;
};

// Adds the copies in the folder that are not in use, without their sidecars. Follows no links.
void addUnused(const HeldFolder& folder, const fs::path& path, const KeptFiles& kept, std::vector<UnusedCopy>& unused,
    int depth = 0)
{
    std::error_code error;
    const auto place = folder.place();
    for (const auto& name : folder.members(error)) {
        if (const auto inner = folder.folder(name); inner.isOpen()) {
            if (depth < deepestFolder)
                addUnused(inner, path / name, kept, unused, depth + 1);
            continue;
        }
        const auto state = folder.fileAt(name);
        const auto file = folder.path() / name;
        if (state && !kept.contains(place / name) && !isSidecar(file) && canBeCopy(file))
            unused.push_back({path / name, *state});
    }
}

// What the open concerts, the `others` and all settings use. Nullopt if it cannot be determined.
std::optional<KeptFiles> findKept(const PnProject& project, const HeldFolder& folder,
    const std::vector<PnStoredProject>& others, const fs::path& library)
{
    KeptFiles kept;
    bool isSure = kept.add(project.knownFiles);
    for (const PnProject* open : PnRuntime::shared().projects)
        isSure = kept.add(filesOf(open->data())) && isSure;
    for (const auto& [original, copy] : project.copies)
        kept.add(copy.path);  // including all samples of instruments
    for (const auto& [data, path] : others) {
        const auto other = readProject(data, path);
        isSure = other && kept.add(filesOf(*other)) && isSure;
    }
    for (const auto& settings : {library, folder.place()})
        isSure = kept.addSettingsIn(settings) && isSure;
    return isSure ? std::optional(std::move(kept)) : std::nullopt;
}

std::vector<UnusedCopy> findUnused(const PnProject& project, const HeldFolder& folder, const KeptFiles& kept)
{
    std::vector<UnusedCopy> unused;
    for (const auto& copies : ProjectFolder(project.path).ofCopies()) {
        const auto name = copies.filename();
        if (const auto inner = folder.folder(name); inner.isOpen())
            addUnused(inner, name, kept, unused);
    }
    return unused;
}

}  // namespace

std::optional<std::set<fs::path>> PnDocumentUsedFiles(PNDOCUMENT document)
{
    KeptFiles used;
    if (!document || !used.add(filesOf(document->data())))
        return std::nullopt;
    for (const auto& [original, copy] : document->copies) {
        used.add(original);
        used.add(copy.path);
    }
    return used.files();
}

int32_t PnDocumentCleanUpProject(PNDOCUMENT document, const std::function<std::vector<PnStoredProject>()>& findOthers,
    const fs::path& library, const std::function<bool(const std::vector<std::string>& names)>& isAllowed)
{
    if (!document || document->path.empty() || !PnDocumentGetFlag(document, kPnIsProject) || PnRuntime::shared().isLive)
        return 0;
    const ProjectFolder own(document->path);
    if (isHomeOrAboveIt(own.path))
        return kFileAccessDenied;
    const HeldFolder folder(own.path);
    // The copies come first, and the concert that uses them last.
    const auto isSaving = [&] { return WorkFolder::isUsedByOthers(folder); };
    if (isSaving())
        return kFileBusy;
    auto kept = findKept(*document, folder, findOthers(), library);
    if (!kept)
        return 0;
    const auto unused = findUnused(*document, folder, *kept);
    std::vector<std::string> names;
    for (const auto& copy : unused)
        names.push_back(copy.path);
    if (isAllowed && !names.empty()) {
        if (!isAllowed(names))
            return 1;
        // Somebody may have saved a concert while the user was asked.
        if (isSaving())
            return kFileBusy;
        kept = findKept(*document, folder, findOthers(), library);
        if (!kept)
            return 0;
    }

    int32_t status = 1;
    for (const auto& copy : unused) {
        const auto place = folder.folder(copy.path.parent_path());
        const auto name = copy.path.filename();
        if (place.fileAt(name) != copy.state || kept->contains(place.place() / name))
            continue;
        if (const int32_t result = CFileUtilMoveToTrash(place, own.path / copy.path); result != kFileOk)
            status = result;
    }
    own.removeEmptyFolders(folder);
    return status;
}
