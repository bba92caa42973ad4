// Operations on a project's folder (see ProjectFolder) besides saving. They return 1 on success, a FileStatus on
// failure, or 0 if there was nothing to do or it is not allowed now. Main thread only.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "pelionpro/core/Project/PnDocument.h"
#include "platform/base/Permissions.h"

inline namespace kxaudioengine {
class AutosavedSounds;
}

// Recordings that only autosaved copies of the concert refer to.
AutosavedSounds& PnDocumentAutosavedSounds(PNDOCUMENT document);

// Call it when the user himself has chosen a file, in a menu, in a dialog or by dropping it. Only then does a project
// share a closed one without a question. Not for what a mapping has loaded, or a step to the next setting: somebody
// else can have put the mapping into the concert, or the file into the folder.
void PnDocumentDidChooseFile(PNDOCUMENT document, const std::string& path);

// The copying or cleaning up of a project's files, which can wait for a disk without end.
struct PnCopying {
    std::function<void()> work;  // run it on another thread; it owns all that it uses
    std::function<void()> idle;  // call it often meanwhile: it keeps the engine running and reports the progress
    std::function<std::vector<std::filesystem::path>()> places = {};  // what is being read and written
};
// Runs the work on another thread, and idles until it has ended. Returns true.
bool runToTheEnd(const PnCopying& copying);
// Like the other PnDocumentPrepareSave(), but the user need not wait for a disk that stops to answer. `run` returns
// whether the work has ended. If not, the work is left to end by itself, and the status is kFileUserCancelled. `limits`
// are those of the project's folder and of all above it as the user knows them: see FileCollector::limits.
int32_t PnDocumentPrepareSave(PNDOCUMENT document, PnSaveKind kind, const std::string& path, PnSaveToken& token,
    const std::function<bool(const PnCopying& copying)>& run, const std::vector<Permissions>& limits = {});
// Whether this save left out files that were missing or too large for the disk. A later one can copy them.
bool PnSaveLacksFiles(const PnSaveToken& token);

// Finds out whether files have changed that a project has copied, such as a song of which there is a new mix. Until it
// is opened again, the project plays the originals, so save it to hear the same next time.
struct PnFileCheck {
    std::function<void()> work;  // run it on another thread, as disks can hang; null if there is nothing to compare
    // Call it when the work has ended, or if it takes too long. Returns true once for each change.
    std::function<bool(PNDOCUMENT document)> hasFoundChange;
};
PnFileCheck PnDocumentCheckFiles(PNDOCUMENT document);
// Looks where sounds are that the user may have renamed or moved, and returns whether any is in another place than the
// last time. The next save stores the new places. May wait for disks.
bool PnDocumentFindMovedFiles(PNDOCUMENT document);

// Renames the concert on disk, its folder, or both, without interrupting the sound.
enum PnRenameMode : int32_t { kPnRenameBoth = 1, kPnRenameConcert = 2, kPnRenameFolder = 3 };
int32_t PnDocumentRenameProject(PNDOCUMENT document, const std::string& name, int32_t mode);

// Call it when the user has renamed or moved the concert in a file manager, alone or with its folder.
void PnDocumentDidMove(PNDOCUMENT document, const std::string& path);

// What to do with files outside the folder.
enum PnConsolidationMode : int32_t { kPnLeaveFiles = 0, kPnMoveFiles = 1, kPnCopyFiles = 2 };
struct PnConsolidation {
    int32_t instruments = kPnLeaveFiles;  // including their samples
    int32_t impulseResponses = kPnLeaveFiles;
    int32_t drumSamples = kPnLeaveFiles;
    int32_t loops = kPnLeaveFiles;
    bool deletesEmptyFolders = false;  // delete folders that are empty after moving files, except:
    std::vector<std::filesystem::path> keptFolders = {};
};
// Copies or moves these files into the project's folder. `save` must save the concert, which then refers to the copies,
// and return whether it succeeded; only then are the originals of moved files deleted. Files that belong to the
// program, to another concert, to its project's folder or to other open concerts stay where they are. So do those that
// others cannot read or delete as they can the copies, unless the user has chosen them since the concert was opened.
int32_t PnDocumentConsolidateProject(
    PNDOCUMENT document, const PnConsolidation& consolidation, const std::function<bool()>& save);

// The files that the project uses and their sidecars, as the disk knows them. Empty if a plug-in cannot say which it
// uses.
std::optional<std::set<std::filesystem::path>> PnDocumentUsedFiles(PNDOCUMENT document);

// The stored data of another concert that may use files in this one's folder.
struct PnStoredProject {
    std::vector<uint8_t> data;
    std::string path;
};
// Moves copies in the project's folder to the trash that no concert uses and no undo step can restore. Patch files and
// settings in `library` and in the project's folder keep what they use, too. Sounds and instruments that the user has
// put into these folders cannot be told from copies, so `isAllowed` gets the names first, unless there are none; null
// allows all. `findOthers` is called on another thread, and again after that, as others may save meanwhile. It must own
// all that it uses if `run` can return false, which means that the user does not wait any longer: then the rest stays,
// and the result is 1. Returns 0 in live mode, and if it cannot be determined which files are used.
int32_t PnDocumentCleanUpProject(
    PNDOCUMENT document,
    const std::function<std::vector<PnStoredProject>()>& findOthers = [] { return std::vector<PnStoredProject>(); },
    const std::filesystem::path& library = {},
    const std::function<bool(const std::vector<std::string>& names)>& isAllowed = nullptr,
    const std::function<bool(const PnCopying& cleaning)>& run = runToTheEnd);
