// Deletes the copies in a project's folder that nothing uses.
#include "kxaudioengine/Engine/PlugIns/PlugInSoundFiles.h"
#include "kxfiles/Source/CFileUtil.h"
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
#include "platform/base/MovedFiles.h"
#include "platform/base/ReadFile.h"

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
    // damaged are ignored, as nobody can load them.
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

// Returns the copies in the folder that are not in use, without their sidecars. Never follows links.
std::vector<fs::path> unusedIn(const fs::path& folder, const KeptFiles& kept)
{
    std::vector<fs::path> unused;
    std::error_code error;
    if (!fs::is_directory(fs::symlink_status(folder, error)))
        return unused;
    for (fs::recursive_directory_iterator entry(folder, error); !error && entry != end(entry); entry.increment(error)) {
        std::error_code ignored;
        const auto path = fs::canonical(entry->path().parent_path(), ignored) / entry->path().filename();
        if (!ignored && fs::is_regular_file(entry->symlink_status(ignored)) && !kept.contains(path) && !isSidecar(path)
            && canBeCopy(path))
            unused.push_back(entry->path());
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

int32_t PnDocumentCleanUpProject(PNDOCUMENT document, std::span<const PnStoredProject> others, const fs::path& library,
    const std::function<bool(const std::vector<std::string>& names)>& isAllowed)
{
    if (!document || document->path.empty() || !PnDocumentGetFlag(document, kPnIsProject) || PnRuntime::shared().isLive)
        return 0;
    const ProjectFolder own(document->path);
    if (isHomeOrAboveIt(own.path))
        return kFileAccessDenied;
    KeptFiles kept;
    bool isSure = kept.add(document->knownFiles);
    for (const PnProject* project : PnRuntime::shared().projects)
        isSure = kept.add(filesOf(project->data())) && isSure;
    for (const auto& [original, copy] : document->copies)
        kept.add(copy.path);  // including all samples of instruments
    for (const auto& [data, path] : others) {
        const auto project = readProject(data, path);
        isSure = project && kept.add(filesOf(*project)) && isSure;
    }
    for (const auto& folder : {library, own.path})
        isSure = kept.addSettingsIn(folder) && isSure;
    if (!isSure)
        return 0;

    std::vector<fs::path> unused;
    std::vector<std::string> names;
    for (const auto& folder : own.ofCopies()) {
        for (auto& file : unusedIn(folder, kept)) {
            names.push_back(file.lexically_relative(own.path));
            unused.push_back(std::move(file));
        }
    }
    if (isAllowed && !names.empty() && !isAllowed(names))
        return 1;

    int32_t status = 1;
    const HeldFolder held(own.path);
    for (const auto& file : unused) {
        const auto place = held.folder(file.parent_path().lexically_relative(own.path));
        if (const int32_t result = CFileUtilMoveToTrash(place, file); result != kFileOk)
            status = result;
        else
            CFileUtilDeleteDirIfEmpty(CFileRef(file.parent_path().c_str()), false);
    }
    for (const auto& folder : own.ofCopies()) {
        std::error_code error;
        if (fs::is_directory(fs::symlink_status(folder, error)))
            CFileUtilDeleteDirIfEmpty(CFileRef(folder.c_str()), true);
    }
    return status;
}
