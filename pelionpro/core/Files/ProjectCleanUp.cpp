// Deletes the copies in a project's folder that nothing uses.
#include <atomic>
#include <memory>
#include <utility>

#include "kxaudioengine/Engine/PlugIns/PlugInSoundFiles.h"
#include "kxfiles/Source/CFileUtilDesktop.h"
#include "kxfiles/Source/FileStatus.h"
#include "kxfiles/Source/ResourceFork.h"
#include "pelionpro/core/Files/PnProjectFiles.h"
#include "pelionpro/core/Files/ProjectFile.h"
#include "pelionpro/core/Files/ProjectFolder.h"
#include "pelionpro/core/Files/UsedFiles.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Project/PnDocument.h"
#include "pelionpro/core/Project/PnProject.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/HeldFolder.h"
#include "platform/base/LargestSizes.h"
#include "platform/base/MovedFiles.h"
#include "platform/base/OthersAccess.h"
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
    bool addSettingsIn(const fs::path& folder, const PlugInCatalogue& catalogue)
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
                files = filesOf({.strips = {std::move(strip->strip)}}, catalogue);
            else if (const auto plugIn = readPlugInSetting(*data))
                addFilesOf(*plugIn, catalogue, files);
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

// The files of the open concerts. Only the main thread knows them.
struct FilesOfOpenConcerts {
    explicit FilesOfOpenConcerts(const PnProject& project) : used {project.knownFiles}
    {
        for (const PnProject* open : PnRuntime::shared().projects)
            used.push_back(filesOf(open->data()));
        for (const auto& [original, copy] : project.copies)
            copies.push_back(copy.path);  // including all samples of instruments
    }

    std::vector<UsedFiles> used;
    std::vector<std::string> copies;
};

// Does all for which the disk is needed, on another thread: somebody may have put any number of files into the folder.
// Owns what it uses, as it goes on for a while if nobody waits for it any longer.
class CleanUp {
public:
    CleanUp(const PnProject& project, std::function<std::vector<PnStoredProject>()> findOthers, fs::path library)
        : m_project(project.path),
          m_findOthers(std::move(findOthers)),
          m_library(std::move(library)),
          m_catalogue(PnRuntime::shared().catalogue)
    {
    }

    // Looks for copies that are not in use. If there are none, only removes empty folders.
    void find(const FilesOfOpenConcerts& open)
    {
        if (!findKept(open))
            return;
        m_readers = readersIn(m_folder);
        for (const auto& copies : m_project.ofCopies())
            addUnused(m_folder, copies.filename(), copies == m_project.samples() ? 1 : 0);
        if (m_unused.empty())
            m_project.removeEmptyFolders(m_folder);
    }
    // Moves those to the trash that are still the same, and still not in use.
    void remove(const FilesOfOpenConcerts& open)
    {
        if (!findKept(open))
            return;
        for (const auto& copy : m_unused) {
            const auto place = m_folder.folder(copy.path.parent_path());
            const auto name = copy.path.filename();
            if (m_isLeft)
                return;
            if (place.fileAt(name) != copy.state || m_kept.contains(place.place() / name))
                continue;
            if (const int32_t result = CFileUtilMoveToTrash(place, m_project.path / copy.path); result != kFileOk)
                m_status = result;
        }
        m_project.removeEmptyFolders(m_folder);
    }
    // Call it if nobody waits any longer. Thread-safe.
    void leave() { m_isLeft = true; }

    int32_t status() const { return m_status; }
    std::vector<std::string> namesOfUnused() const
    {
        std::vector<std::string> names;
        for (const auto& copy : m_unused)
            names.push_back(copy.path);
        return names;
    }

private:
    // Returns false, with the status set, if it cannot be determined what the open concerts, the others and all
    // settings use, or if somebody is just saving: the copies come first, and the concert that uses them last.
    bool findKept(const FilesOfOpenConcerts& open)
    {
        if (!m_folder.isOpen())
            m_folder = HeldFolder(m_project.path);
        m_kept = {};
        m_status = WorkFolder::isUsedByOthers(m_folder) ? int32_t(kFileBusy) : 1;
        if (m_status != 1)
            return false;
        bool isSure = true;
        for (const auto& files : open.used)
            isSure = m_kept.add(files) && isSure;
        for (const auto& copy : open.copies)
            m_kept.add(copy);
        for (const auto& [data, path] : m_findOthers()) {
            const auto other = readProject(data, path);
            isSure = other && m_kept.add(filesOf(*other, m_catalogue)) && isSure;
        }
        for (const auto& settings : {m_library, m_folder.place()})
            isSure = m_kept.addSettingsIn(settings, m_catalogue) && isSure;
        m_status = isSure ? 1 : 0;
        return isSure;
    }

    // Adds the copies in that folder that are not in use, without their sidecars. Follows no links. The program makes
    // no folders below `levels`.
    void addUnused(const HeldFolder& above, const fs::path& path, int levels)
    {
        std::error_code error;
        const auto folder = above.folder(path.filename());
        if (!isForAll(folder.item(".")))
            return;
        const auto place = folder.place();
        for (const auto& name : folder.members(error)) {
            if (m_isLeft)
                return;
            const auto state = folder.fileAt(name);
            const auto file = folder.path() / name;
            if (!state && levels > 0)
                addUnused(folder, path / name, levels - 1);
            else if (state && !m_kept.contains(place / name) && !isSidecar(file) && isForAll(folder.item(name))
                && canBeCopy(file))
                m_unused.push_back({path / name, *state});
        }
    }

    // Copies are for all who can read the project. Something more closed may be the user's own: whoever shares the
    // folder with him can have moved it there.
    bool isForAll(const Descriptor& item) const
    {
        const auto permissions = Permissions::of(item);
        return permissions && m_readers.asClosedAs(*permissions) == m_readers;
    }

    const ProjectFolder m_project;
    const std::function<std::vector<PnStoredProject>()> m_findOthers;
    const fs::path m_library;
    const PlugInCatalogue m_catalogue;
    HeldFolder m_folder;
    Permissions m_readers;  // others who can read the project
    KeptFiles m_kept;
    std::vector<UnusedCopy> m_unused;
    int32_t m_status = 1;
    std::atomic<bool> m_isLeft = false;
};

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
    const fs::path& library, const std::function<bool(const std::vector<std::string>& names)>& isAllowed,
    const std::function<bool(const PnCopying& cleaning)>& run)
{
    if (!document || document->path.empty() || !PnDocumentGetFlag(document, kPnIsProject) || PnRuntime::shared().isLive)
        return 0;
    if (isHomeOrAboveIt(ProjectFolder(document->path).path))
        return kFileAccessDenied;
    const auto cleanUp = std::make_shared<CleanUp>(*document, findOthers, library);
    const auto runs = [&](void (CleanUp::*step)(const FilesOfOpenConcerts&)) {
        const auto work = [=, open = FilesOfOpenConcerts(*document)] { ((*cleanUp).*step)(open); };
        const bool hasEnded = run({work, [] { PnApplicationIdle(nullptr); }});
        if (!hasEnded)
            cleanUp->leave();
        return hasEnded;
    };
    if (!runs(&CleanUp::find))
        return 1;
    const auto names = cleanUp->namesOfUnused();
    if (cleanUp->status() != 1 || names.empty() || (isAllowed && !isAllowed(names)))
        return cleanUp->status();
    // Somebody may have saved a concert while the user was asked.
    return runs(&CleanUp::remove) ? cleanUp->status() : 1;
}
