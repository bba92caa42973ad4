// Copies or moves the files that a project uses into its folder.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <optional>

#include "kxfiles/Source/CFileUtil.h"
#include "kxfiles/Source/FileStatus.h"
#include "kxfiles/Source/ResourceFork.h"
#include "pelionpro/core/Files/FileCopies.h"
#include "pelionpro/core/Files/PnProjectFiles.h"
#include "pelionpro/core/Files/ProjectFolder.h"
#include "pelionpro/core/Files/UsedFiles.h"
#include "pelionpro/core/PnAlert.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Project/PnProject.h"
#include "platform/base/Descriptor.h"
#include "platform/base/FileRemoval.h"
#include "platform/base/Folders.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/HeldFolder.h"
#include "platform/base/Links.h"
#include "platform/base/Log.h"
#include "platform/base/MovedFiles.h"
#include "platform/base/OthersAccess.h"

namespace fs = std::filesystem;

using namespace pelion;

namespace {

// Uses canonical paths, as two projects may refer to a file by different paths. Nullopt if the disk of an instrument
// does not answer: nobody knows its samples then.
std::optional<std::set<fs::path>> filesOfOtherProjects(const PnProject& project)
{
    std::set<fs::path> files;
    const auto add = [&](const std::string& path) {
        std::error_code error;
        const auto present = presentPath(path);
        if (auto real = isThere(present) ? fs::canonical(present, error) : fs::path(present); !error)
            files.insert(std::move(real));
    };
    for (const PnProject* other : PnRuntime::shared().projects) {
        if (other == &project)
            continue;
        const auto used = filesOf(other->data());
        std::ranges::for_each(used.sounds, add);
        for (const auto& instrument : used.instruments) {
            add(instrument);
            const auto present = presentPath(instrument);
            if (!doesDiskAnswer(fs::path(present).parent_path()))
                return std::nullopt;
            std::ranges::for_each(samplesOfInstrument(present), add);
        }
    }
    return files;
}

// Whether a concert needs the file: it lies in the concert, or is a copy in its project folder. `extension` is that of
// concerts.
bool isOfConcert(const fs::path& file, const fs::path& extension)
{
    const auto isConcert = [&](const fs::directory_entry& entry) { return entry.path().extension() == extension; };
    for (auto folder = file.parent_path(); folder.has_relative_path(); folder = folder.parent_path()) {
        if (folder.extension() == extension)
            return true;
        const auto copies = ProjectFolder(folder / file.filename()).ofCopies();
        std::error_code error;
        if (std::ranges::any_of(copies, [&](const auto& inside) { return isWithin(file, inside); })
            && std::ranges::any_of(fs::directory_iterator(folder, error), isConcert))
            return true;
    }
    return false;
}

// Deletes an original if its copy is complete. `real` has no links.
bool removeOriginal(const fs::path& real, FileCopy copy, const HeldFolder& folderOfCopy)
{
    const auto original = placeWithoutLinks(real);
    const auto state = original.folder.fileAt(original.name);
    const auto name = fs::path(copy.path).filename();
    copy.path = folderOfCopy.path() / name;
    // Somebody may have changed one of them since the save: a mate, or a program that synchronises folders.
    if (!state || !folderOfCopy.fileAt(name) || !hasContentsOf(original.path(), copy)
        || original.folder.fileAt(original.name) != state) {
        logMessage("%s stays, as its copy is another one.", real.c_str());
        return false;
    }
    if (!FileRemoval(original.folder).remove(original.name, *state)) {
        logMessage("%s cannot be removed (%s).", real.c_str(), lastError().message().c_str());
        return false;
    }
    removeSidecar(original.path());
    return true;
}

// Copies must be on the disk before the originals are deleted.
bool flush(const fs::path& folder)
{
    const Descriptor place(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    return place.isOpen() && ::syncfs(place.get()) == 0;
}

// Otherwise Playbacks would keep the deleted originals open, and not follow copies that the user renames.
void openSongsAgain(const PnProject& project)
{
    for (const auto& [instance, strip] : project.strips()) {
        for (const auto& slot : strip->plugInSlots) {
            std::vector<CFileRef> songs;
            if (slot && slot->takesAudioFiles())
                slot->plugIn()->GetUsedFiles(songs);
            if (!songs.empty())
                slot->plugIn()->SetUsedFiles(songs);
        }
    }
}

}  // namespace

int32_t PnDocumentConsolidateProject(
    PNDOCUMENT document, const PnConsolidation& consolidation, const std::function<bool()>& save)
{
    if (!document || document->path.empty())
        return 0;
    // There are no impulse responses and drum samples here, so only two of the options matter.
    const auto takes = [](int32_t mode) { return mode > kPnLeaveFiles; };
    const bool takesInstruments = takes(consolidation.instruments);
    document->consolidates = {takesInstruments, takesInstruments, takes(consolidation.loops)};
    std::set<std::string> originals;
    auto chosen = document->chosenFiles;
    const auto used = filesOf(document->data());
    if (consolidation.loops == kPnMoveFiles)
        originals = used.sounds;
    if (consolidation.instruments == kPnMoveFiles) {
        for (const auto& instrument : used.instruments) {
            const auto present = presentPath(instrument);
            if (!isThere(present))
                continue;
            originals.insert(instrument);
            const auto folders = chosen.contains(instrument) ? foldersChosenWith(present) : std::vector<fs::path>();
            for (auto& sample : samplesOfInstrument(present)) {
                if (isInAny(folders, sample))
                    chosen.insert(sample);
                originals.insert(std::move(sample));
            }
        }
    }
    const bool isSaved = save();
    document->consolidates.reset();
    if (!isSaved)
        return kFileFailed;

    const ProjectFolder folder(document->path);
    if (originals.empty() || !doesDiskAnswer(folder.path) || !flush(folder.path))
        return 1;
    const auto others = filesOfOtherProjects(*document);
    if (!others) {
        logMessage("The originals stay, as other concerts may need them: a disk does not answer.");
        return 1;
    }
    std::vector<std::string> kept;
    for (const auto& original : originals) {
        if (!isThere(original))
            continue;
        const auto copy = document->copies.find(original);
        const bool hasCopy = copy != document->copies.end() && folder.contains(copy->second.path);
        // A link stays, as does the file behind it, which the user may have in a library for several purposes.
        const fs::path name = fs::path(original).filename();
        const HeldFolder place(fs::path(original).parent_path());
        const auto real = place.place() / name;
        if (!place.fileAt(name) || isLinkedFile(real) || !hasCopy || folder.contains(original) || others->contains(real)
            || isOfInstallation(original) || isOfConcert(real, fs::path(document->path).extension()))
            continue;
        // Somebody else may have named a private file of the user in the concert, or in an instrument.
        const auto folderOfCopy =
            HeldFolder(folder.path).folder(fs::path(copy->second.path).parent_path().lexically_relative(folder.path));
        const HeldPlace held {place.folder({}), name};
        if (!chosen.contains(original)
            && (!canAllRead(readersIn(folderOfCopy), held) || canMoreDelete(held, folderOfCopy))) {
            kept.push_back(original);
            continue;
        }
        // On another thread, as comparing large files takes a while.
        bool isRemoved = false;
        const auto remove = [&] { isRemoved = removeOriginal(real, copy->second, folderOfCopy); };
        runToTheEnd({remove, [] { PnApplicationIdle(nullptr); }});
        if (!isRemoved)
            continue;
        rememberMovedFile(original, copy->second.path);
        const auto parent = fs::path(original).parent_path();
        if (consolidation.deletesEmptyFolders && !isHomeOrAboveIt(parent) && parent.parent_path() != homeFolder()
            && std::ranges::find(consolidation.keptFolders, parent) == consolidation.keptFolders.end())
            CFileUtilDeleteDirIfEmpty(CFileRef(parent.c_str()), false);
    }
    openSongsAgain(*document);
    if (!kept.empty())
        showAlertAtOnce(
            "Others cannot read or delete these files where they are. So they were copied into the project, "
            "and not moved: %@",
            {shortListOf(kept)});
    return 1;
}
