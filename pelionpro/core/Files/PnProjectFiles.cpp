/*
 * Keeps a project's paths and its map of copied files in step with the disk while the concert is
 * saved, renamed, consolidated or cleaned up. A save has two halves: PnDocumentPrepareSave()
 * copies files and switches the document to the new path, the caller writes the concert, and
 * PnDocumentConcludeSave() keeps or reverts that switch with the SaveState in the token.
 * Consolidating runs such a save through a callback and deletes originals only after it. Renaming
 * changes the disk first and then the paths in all open projects. Cleaning up first gathers what
 * is in use, and moves nothing to the trash if that is uncertain.
 */
#include "pelionpro/core/Files/PnProjectFiles.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <future>
#include <iterator>
#include <utility>

#include "kxaudioengine/Sampler/Instrument/CSamplerInst.h"
#include "kxfiles/Source/CFileUtil.h"
#include "kxfiles/Source/CFileUtilDesktop.h"
#include "kxfiles/Source/FileStatus.h"
#include "kxfiles/Source/ResourceFork.h"
#include "pelionpro/core/Files/ProjectFile.h"
#include "pelionpro/core/PnAlert.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Project/PnDocument.h"
#include "pelionpro/core/Project/PnProject.h"
#include "platform/base/Clock.h"
#include "platform/base/Descriptor.h"
#include "platform/base/Folders.h"
#include "platform/base/HeldFolder.h"
#include "platform/base/Log.h"
#include "platform/base/MovedFiles.h"
#include "platform/base/ReadFile.h"

namespace fs = std::filesystem;

// What PnDocumentConcludeSave() needs to revert a save: path and copies as they were before, and
// the collector that can remove the files it has copied. The token shares ownership of it.
struct pelion::SaveState {
    std::string path;
    FileCopies copies;
    std::unique_ptr<FileCollector> collector;  // null if there was nothing to copy
};

using namespace pelion;

namespace {

CFileRef reference(const fs::path& path) { return CFileRef(path.c_str()); }

// Chooses what a save copies. An autosave copies nothing, a running consolidation overrides the
// flags of the song, and a concert that is not a project copies nothing either.
FileCollector::Kinds kindsToCopy(const PnProject& project, PnSaveKind kind)
{
    if (kind == kPnAutosave)
        return {};
    if (project.consolidates)
        return *project.consolidates;
    // A flag is the number of a bit, not a mask: flag 3 tests the bit with the value 8.
    const auto has = [&](PnDocumentFlag flag) { return (project.song.flags >> flag & 1) != 0; };
    return has(kPnIsProject) ? FileCollector::Kinds {has(kPnCopiesInstruments), has(kPnCopiesSamples), has(kPnCopiesLoops)}
                             : FileCollector::Kinds();
}

// Copies on a background thread, while the main thread keeps the engine running.
int32_t collect(PnProject& project, FileCollector& collector, const UsedFiles& files)
{
    // The wait doubles as the pace of the idle calls: about 25 a second while the copying lasts.
    constexpr auto idleInterval = std::chrono::milliseconds(40);
    // In microseconds, so progress is reported only after 0.2 seconds, and short copying shows
    // none.
    constexpr uint64_t moment = 200'000;
    const uint64_t start = microsecondsNow();
    // The references stay valid even if an exception leaves the loop, as the future of std::async
    // waits for its thread when it is destroyed.
    auto work = std::async(std::launch::async, [&] { return collector.run(files); });
    while (work.wait_for(idleInterval) != std::future_status::ready) {
        PnApplicationIdle(nullptr);
        if (project.callbacks.progress && microsecondsNow() - start > moment)
            project.callbacks.progress({100 * collector.share(), collector.currentFile()});
    }
    // Also rethrows here, on the main thread, what run() may have thrown on the other one.
    return work.get();
}

// `text` contains "%@" for the names.
void tellOf(const std::string& text, const std::vector<std::string>& files)
{
    // With seven files, the alert names the first five and ends in ", ...".
    constexpr size_t most = 5;
    std::string names;
    for (size_t i = 0; i < std::min(files.size(), most); ++i)
        names += (i > 0 ? ", " : "") + fs::path(files[i]).filename().string();
    if (!files.empty())
        showAlertAtOnce(text, {names + (files.size() > most ? ", ..." : "")});
}

// Tells of each linked folder once: it may be the user's own way to keep samples on another disk.
void tellOfFilesNotCopied(const FileCollector& collector)
{
    // Lasts as long as the program and is shared by all projects. It has no lock, so this must
    // stay on one thread.
    static std::set<std::string> knownLinks;
    std::vector<std::string> links;
    // insert() reports true only for a link that was not yet in the set, so this both filters the
    // links and remembers them.
    std::ranges::copy_if(
        collector.links, std::back_inserter(links), [](const auto& link) { return knownLinks.insert(link).second; });
    tellOf("These files were not found, and are missing from the project: %@", collector.missing);
    tellOf("These files are neither sounds nor sampler instruments, and were not copied into the project: %@",
        collector.unreadable);
    tellOf("These folders of the project are links to other places, so no files were copied into them: %@", links);
}

// Compares the paths only as text, so links are not resolved. "/a/b/c" is within "/a/b", but
// "/a/x" is not, as its relative path is "../x". A folder counts as within itself, on which
// isHomeOrAboveIt() relies. An empty folder contains nothing.
bool isWithin(const fs::path& file, const fs::path& folder)
{
    const auto way = file.lexically_relative(folder);
    return !folder.empty() && !way.empty() && *way.begin() != "..";
}

// A concert that is saved elsewhere takes the files in its own folder along, and uses these copies from then on.
// Includes files that undo may restore.
void takeFilesInConcert(PnProject& project, const fs::path& path)
{
    // Still the old place, as the caller sets the new path only later. It is empty for a concert
    // that was never saved, and then nothing counts as within it.
    const fs::path concert = project.path;
    for (const auto& used : {filesOf(project.data()), project.knownFiles}) {
        for (const auto* files : {&used.instruments, &used.sounds, &used.others}) {
            for (const auto& file : *files) {
                const auto present = project.storedPath(file);
                // Entered under both the path in the song and the present one, so either leads to
                // the new copy. From "/a/S" to "/b/T", the file "/a/S/m/x.wav" gets the copy
                // "/b/T/m/x.wav".
                if (isWithin(present, concert))
                    project.copies[file].path = project.copies[present].path =
                        path / fs::path(present).lexically_relative(concert);
            }
        }
    }
}

}  // namespace

AutosavedSounds& PnDocumentAutosavedSounds(PNDOCUMENT document) { return document->autosavedSounds; }

// ---- Saving --------------------------------------------------------------------------------------------------------

int32_t PnDocumentPrepareSave(PNDOCUMENT document, PnSaveKind kind, const std::string& path, PnSaveToken& token)
{
    if (!document)
        return kParamErr;
    // Must be taken before takeFilesInConcert() changes the copies, or a revert would restore the
    // changed ones.
    auto before = std::make_shared<SaveState>(SaveState {document->path, document->copies, nullptr});
    if (path != document->path)
        takeFilesInConcert(*document, path);
    if (const auto kinds = kindsToCopy(*document, kind); kinds.any()) {
        auto collector = std::make_unique<FileCollector>(ProjectFolder(path), kinds, document->copies);
        const int32_t status = collect(*document, *collector, filesOf(document->data()));
        if (status != kFileOk) {
            // Removes what was already copied, so that a failed save leaves no partial set of
            // files behind. The path of the document has not changed yet.
            collector->takeBack();
            token.failedFile = collector->failedFile;
            return status;
        }
        tellOfFilesNotCopied(*collector);
        document->copies = collector->copies;
        // Kept beyond this call, as the concert itself is still to be written and the copies must
        // go again if that fails.
        before->collector = std::move(collector);
    }
    // From here until the save is concluded, the document already has the new path and copies, so
    // what is written in between can refer to them.
    document->path = path;
    token = {kind, {}, std::move(before)};
    return 0;
}

// Ends a save that PnDocumentPrepareSave() has begun successfully; a token without a saved state
// is refused. If the concert was not written, the new copies are removed and path and copies
// revert. If it was written by an autosave or another kind that does not move the document, the
// files stay on the disk but the document still reverts.
int32_t PnDocumentConcludeSave(PNDOCUMENT document, bool wasWritten, const PnSaveToken& token)
{
    if (!document || !token.before)
        return kParamErr;
    const auto& before = *token.before;
    if (!wasWritten && before.collector)
        before.collector->takeBack();
    const bool hasNewPlace = token.kind == kPnSave || token.kind == kPnSaveAs;
    if (!wasWritten || !hasNewPlace) {
        document->path = before.path;
        document->copies = before.copies;
    } else if (!before.path.empty() && before.path != document->path) {
        noteMovedFile(before.path, document->path);  // in case the user deletes the old concert
    }
    return 0;
}

// ---- Renaming ------------------------------------------------------------------------------------------------------

namespace {

bool isFileName(const std::string& name)
{
    // In bytes, not characters: a name with umlauts or Japanese text reaches it sooner. Of the 255
    // bytes that common file systems allow, 15 remain for the extension.
    constexpr size_t longest = 240;
    // True for an empty name, too.
    const bool isBlank = name.find_first_not_of(" \t\n") == std::string::npos;
    const bool isHidden = name.starts_with('.');  // the Open panel would not show it
    return !isBlank && !isHidden && name.size() <= longest && name.find('/') == std::string::npos
        && name.find('\0') == std::string::npos;
}

// Such folders must never be renamed or deleted, even if they contain a concert.
bool isHomeOrAboveIt(const fs::path& folder) { return isWithin(homeFolder(), folder); }

// Updates paths in all open projects. Only considers this move, as a different file may have been at the old path
// before.
void takeOverMove(const fs::path& from, const fs::path& to)
{
    if (from == to)
        return;
    noteMovedFile(from, to);
    // The exact match is a case of its own, since the relative path would be "." and would leave
    // "/." at the end. With a move from "/a/Old" to "/a/New", "/a/Old/s/x.wav" becomes
    // "/a/New/s/x.wav".
    const auto follow = [&](std::string& path) {
        if (path == from)
            path = to;
        else if (isWithin(path, from))
            path = to / fs::path(path).lexically_relative(from);
    };
    // Includes projects other than the moved one, as their copies may lie in the same folder.
    for (PnProject* project : PnRuntime::shared().projects) {
        follow(project->path);
        for (auto& [original, copy] : project->copies)
            follow(copy.path);
    }
}

// A name that stays the same counts as success without touching the disk, as for the concert when
// only its folder is renamed.
int32_t giveName(const fs::path& from, const fs::path& to) { return from == to ? int32_t(kFileOk) : moveItem(from, to); }

}  // namespace

// Updates paths only, as the move has already happened. If the old folder is gone, the concert is
// taken to have moved together with it, so the copies in it follow, too. If the folder still
// exists, only the concert has moved.
void PnDocumentDidMove(PNDOCUMENT document, const std::string& path)
{
    if (!document)
        return;
    // Must be read before takeOverMove(), which changes the path of the document.
    const auto folder = fs::path(document->path).parent_path();
    takeOverMove(document->path, path);
    std::error_code error;
    if (!fs::exists(folder, error))
        takeOverMove(folder, fs::path(path).parent_path());
}

// Renames the concert inside its old folder first and then the folder, and reverts the first step
// if the second fails. Paths in memory change only when both have succeeded. The sole path of the
// concert that changes is its name; its extension stays.
int32_t PnDocumentRenameProject(PNDOCUMENT document, const std::string& name, int32_t mode)
{
    if (!document || document->path.empty() || mode < kPnRenameBoth || mode > kPnRenameFolder)
        return 0;
    if (!isFileName(name))
        return kFileBadName;
    // A copy, since takeOverMove() changes the path of the document while this is still needed.
    const fs::path concert = document->path;
    const auto folder = concert.parent_path();
    const bool renamesFolder = mode != kPnRenameConcert;
    if (renamesFolder && (!PnDocumentGetFlag(document, kPnIsProject) || isHomeOrAboveIt(folder)))
        return kFileAccessDenied;

    const auto newFolder = renamesFolder ? folder.parent_path() / name : folder;
    // The extension is appended rather than replaced, so that a name such as "Set 1.2" keeps its
    // ".2".
    const auto newName = mode == kPnRenameFolder ? concert.filename() : fs::path(name + concert.extension().string());
    if (const int32_t status = giveName(concert, folder / newName); status != kFileOk)
        return status;
    if (const int32_t status = giveName(folder, newFolder); status != kFileOk) {
        giveName(folder / newName, concert);
        return status;
    }
    // The order matters: this gives the document the new name in the old folder, and the next call
    // then moves that path with the folder. The other way round, the old path of the concert would
    // no longer match.
    takeOverMove(concert, folder / newName);
    takeOverMove(folder, newFolder);
    return 1;
}

// ---- Consolidating -------------------------------------------------------------------------------------------------

namespace {

// Returns the samples to which an instrument file refers.
std::vector<std::string> samplesOf(const std::string& path, bool* isRead = nullptr)
{
    std::vector<std::string> samples;
    CSamplerInst instrument(false);
    const auto folder = reference(ProjectFolder::samplesOf(path));
    const bool isInstrument = instrument.Load(reference(path), folder.IsValid() ? &folder : nullptr) == kFileOk;
    // Without this, an instrument that has no samples would look the same as one that could not be
    // loaded.
    if (isRead)
        *isRead = isInstrument;
    for (CSamplerFile& sample : instrument.all<CSamplerFile>()) {
        if (CFileRef file; sample.embeddedAt == 0 && sample.GetFileRef(file))
            samples.emplace_back(file);
    }
    return samples;
}

// Uses canonical paths, as two projects may refer to a file by different paths.
std::set<fs::path> filesOfOtherProjects(const PnProject& project)
{
    std::set<fs::path> files;
    const auto add = [&](const std::string& path) {
        std::error_code error;
        // A file that does not exist has no canonical path and is left out, as there is nothing to
        // keep.
        if (auto real = fs::canonical(presentPath(path), error); !error)
            files.insert(std::move(real));
    };
    for (const PnProject* other : PnRuntime::shared().projects) {
        // The project being consolidated uses the originals itself, and would otherwise keep each
        // of them from being deleted.
        if (other == &project)
            continue;
        const auto used = filesOf(other->data());
        std::ranges::for_each(used.sounds, add);
        for (const auto& instrument : used.instruments) {
            add(instrument);
            std::ranges::for_each(samplesOf(presentPath(instrument)), add);
        }
    }
    return files;
}

// Whether a concert needs the file: it lies in the concert, or is a copy in its project folder. `extension` is that of
// concerts.
bool isOfConcert(const fs::path& file, const fs::path& extension)
{
    const auto isConcert = [&](const fs::directory_entry& entry) { return entry.path().extension() == extension; };
    // Climbs from the folder of the file towards the root and stops there, as the root has no
    // relative part.
    for (auto folder = file.parent_path(); folder.has_relative_path(); folder = folder.parent_path()) {
        if (folder.extension() == extension)
            return true;
        const auto copies = ProjectFolder(folder / file.filename()).ofCopies();
        std::error_code error;
        // Both are needed: the file lies in a folder for copies, and a concert lies directly
        // beside that folder. A folder that merely has the right name does not count.
        if (std::ranges::any_of(copies, [&](const auto& inside) { return isWithin(file, inside); })
            && std::ranges::any_of(fs::directory_iterator(folder, error), isConcert))
            return true;
    }
    return false;
}

// Copies must be on the disk before the originals are deleted.
bool flush(const fs::path& folder)
{
    const Descriptor place(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    // Writes out the whole file system on which the folder lies, so the copies need not be
    // synchronised one by one. If it fails, the caller deletes nothing.
    return place.isOpen() && ::syncfs(place.get()) == 0;
}

}  // namespace

// Works in three steps: it notes the originals to be moved, has the concert saved with these kinds
// copied, and then deletes those originals that have a copy and that nobody else needs. An
// original that must stay is skipped, and the result is still 1.
int32_t PnDocumentConsolidateProject(
    PNDOCUMENT document, const PnConsolidation& consolidation, const std::function<bool()>& save)
{
    if (!document || document->path.empty())
        return 0;
    // There are no impulse responses and drum samples here, so only two of the options matter.
    const auto takes = [](int32_t mode) { return mode > kPnLeaveFiles; };
    const bool takesInstruments = takes(consolidation.instruments);
    // Read by kindsToCopy() when save() prepares the save. Samples go along with their
    // instruments, as an instrument without them would be silent.
    document->consolidates = {takesInstruments, takesInstruments, takes(consolidation.loops)};
    std::set<std::string> originals;
    const auto used = filesOf(document->data());
    if (consolidation.loops == kPnMoveFiles)
        originals = used.sounds;
    if (consolidation.instruments == kPnMoveFiles) {
        for (const auto& instrument : used.instruments) {
            originals.insert(instrument);
            for (auto& sample : samplesOf(presentPath(instrument)))
                originals.insert(std::move(sample));
        }
    }
    const bool isSaved = save();
    // Reset whether or not the save succeeded, so that later saves go by the flags of the song
    // again.
    document->consolidates.reset();
    if (!isSaved)
        return kFileFailed;

    const ProjectFolder folder(document->path);
    // The save has succeeded by now, so this is a success even if the copies cannot be flushed.
    // The originals then stay.
    if (originals.empty() || !flush(folder.path))
        return 1;
    const auto others = filesOfOtherProjects(*document);
    for (const auto& original : originals) {
        const auto copy = document->copies.find(original);
        const bool hasCopy = copy != document->copies.end() && folder.contains(copy->second.path);
        std::error_code error;
        const auto real = fs::canonical(original, error);
        // The error must be tested first, as exists() overwrites it. The canonical path is
        // compared with the other projects, whose files were gathered in that form, while the
        // copies are looked up by the path that the song uses.
        if (error || !hasCopy || !fs::exists(copy->second.path, error) || folder.contains(original)
            || others.contains(real) || isOfInstallation(original)
            || isOfConcert(real, fs::path(document->path).extension()))
            continue;
        if (const int32_t status = CFileUtilDelete(reference(original)); status != kFileOk) {
            logMessage("%s cannot be removed (%d).", original.c_str(), status);
            continue;
        }
        noteMovedFile(original, copy->second.path);
        const auto parent = fs::path(original).parent_path();
        // A folder directly in the home folder stays even if it is empty: "Samples/Kit" there can
        // go, but "Samples" itself cannot.
        if (consolidation.deletesEmptyFolders && !isHomeOrAboveIt(parent) && parent.parent_path() != homeFolder())
            CFileUtilDeleteDirIfEmpty(reference(parent), false);
    }
    return 1;
}

// ---- Cleaning up ---------------------------------------------------------------------------------------------------

namespace {

// All files that are in use, by canonical path.
class KeptFiles {
public:
    // Returns false if it cannot be determined which files are used.
    bool add(const UsedFiles& files)
    {
        bool isKnown = !files.mayBeMore;
        for (const auto* paths : {&files.sounds, &files.others}) {
            for (const auto& path : *paths)
                add(path);
        }
        // The call comes before isKnown, so that the remaining instruments are still added after
        // one has failed. The other sums of this kind below rely on the same order.
        for (const auto& path : files.instruments)
            isKnown = addInstrument(path) && isKnown;
        return isKnown;
    }
    bool addInstrument(const std::string& path)
    {
        // True even if the instrument could not be read the first time, as that call has already
        // returned false. This also saves loading it again for each project that uses it.
        if (!m_instruments.insert(path).second)
            return true;
        std::error_code error;
        add(path);
        // An instrument that is gone cannot name its samples. It counts as known, or one lost file
        // would prevent any cleaning up.
        if (!fs::exists(presentPath(path), error))
            return true;
        bool isRead = false;
        for (const auto& sample : samplesOf(presentPath(path), &isRead))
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
            // The content decides, not the extension: both types are tried as a strip first and
            // then as a plug-in. If neither fits, nothing is added.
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
        // Missing files are left out, which does no harm, as unusedIn() finds only files that
        // exist. The sidecar is kept together with its file.
        if (const auto file = fs::canonical(presentPath(path), error); !error)
            m_files.insert({file, sidecarPath(file)});
    }

private:
    std::set<fs::path> m_files;
    std::set<std::string> m_instruments;  // instruments whose samples were already added
};

// Returns the files in the folder that are not in use, without their sidecars. Never follows links.
std::vector<fs::path> unusedIn(const fs::path& folder, const KeptFiles& kept)
{
    std::vector<fs::path> unused;
    std::error_code error;
    // Looks at the folder itself and not at the target of a link, so a linked folder yields
    // nothing.
    if (!fs::is_directory(fs::symlink_status(folder, error)))
        return unused;
    for (fs::recursive_directory_iterator entry(folder, error); !error && entry != end(entry); entry.increment(error)) {
        std::error_code ignored;
        // Only the parent is resolved, to match the canonical paths in KeptFiles. Resolving the
        // whole path would replace a link by its target and hide that the entry is a link.
        const auto path = fs::canonical(entry->path().parent_path(), ignored) / entry->path().filename();
        if (!ignored && fs::is_regular_file(entry->symlink_status(ignored)) && !kept.contains(path) && !isSidecar(path))
            unused.push_back(entry->path());
    }
    return unused;
}

}  // namespace

// Also gives nothing if an instrument exists but cannot be read. Both the originals and their
// copies are included, but not files that only undo could restore.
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

// Gathers the files in use from undo, the open projects, the copies, the other stored concerts and
// the settings, and moves the rest of the copies to the trash. Open projects are read from memory,
// so changes that are not saved yet count, too.
int32_t PnDocumentCleanUpProject(PNDOCUMENT document, std::span<const PnStoredProject> others, const fs::path& library,
    std::vector<std::string>* deleted)
{
    if (!document || document->path.empty() || !PnDocumentGetFlag(document, kPnIsProject)
        || PnRuntime::shared().isLive)
        return 0;
    KeptFiles kept;
    bool isSure = kept.add(document->knownFiles);
    for (const PnProject* project : PnRuntime::shared().projects)
        isSure = kept.add(filesOf(project->data())) && isSure;
    for (const auto& [original, copy] : document->copies)
        kept.add(copy.path);  // including all samples of instruments
    for (const auto& [data, path] : others) {
        const auto project = readProject(data, path);
        // A stored concert that cannot be read might use any of the copies, so it makes the result
        // uncertain.
        isSure = project && kept.add(filesOf(*project)) && isSure;
    }
    for (const auto& folder : {library, fs::path(document->path).parent_path()})
        isSure = kept.addSettingsIn(folder) && isSure;
    // Comes before the first change on the disk: one uncertain source is enough to leave the
    // folder as it is.
    if (!isSure)
        return 0;

    int32_t status = 1;
    const ProjectFolder project(document->path);
    const HeldFolder held(project.path);
    for (const auto& folder : project.ofCopies()) {
        // The list is complete before the first file goes, so removing files and folders does not
        // disturb the iteration over the disk.
        for (const auto& file : unusedIn(folder, kept)) {
            const auto place = held.folder(file.parent_path().lexically_relative(project.path));
            if (const int32_t result = CFileUtilMoveToTrash(place, file); result != kFileOk) {
                // One failure does not stop the others. If several files fail, the status of the
                // last is returned.
                status = result;
                continue;
            }
            CFileUtilDeleteDirIfEmpty(reference(file.parent_path()), false);
            if (deleted)
                deleted->push_back(file.filename());
        }
        std::error_code error;
        // Checked again without following links, so that a link in place of the folder is left
        // alone.
        if (fs::is_directory(fs::symlink_status(folder, error)))
            CFileUtilDeleteDirIfEmpty(reference(folder), true);
    }
    return status;
}
