// A project's folder on the disk (see ProjectFolder): what is done to it besides saving. Each returns 1 when it has
// done what it is for, and else why not: a FileStatus, or 0 where there is nothing that it may do. Main thread.
#pragma once

#include <functional>
#include <span>
#include <string>
#include <vector>

#include "pelionpro/core/PnTypes.h"

inline namespace kxaudioengine {
class AutosavedSounds;
}

// The loops that only the concert's copies name which are kept in case of a crash.
AutosavedSounds& PnDocumentAutosavedSounds(PNDOCUMENT document);

// Gives the concert on the disk another name, its folder, or both. Whatever plays goes on.
enum PnRenameMode : int32_t { kPnRenameBoth = 1, kPnRenameConcert = 2, kPnRenameFolder = 3 };
int32_t PnDocumentRenameProject(PNDOCUMENT document, const std::string& name, int32_t mode);

// What becomes of files outside the folder.
enum PnConsolidationMode : int32_t { kPnLeaveFiles = 0, kPnMoveFiles = 1, kPnCopyFiles = 2 };
struct PnConsolidation {
    int32_t instruments = kPnLeaveFiles;  // with their samples
    int32_t impulseResponses = kPnLeaveFiles;
    int32_t drumSamples = kPnLeaveFiles;
    int32_t loops = kPnLeaveFiles;
    bool deletesEmptyFolders = false;  // that files have been moved out of
};
// Takes these files into the project's folder. `save` saves the concert, which then names the copies, and returns whether
// that went well; only then are the originals of moved files removed. What comes with the program, what other open
// concerts play, and what lies in another project's folder, stays where it is.
int32_t PnDocumentConsolidateProject(
    PNDOCUMENT document, const PnConsolidation& consolidation, const std::function<bool()>& save);

// Another concert that may use files of this one's folder, as it is stored.
struct PnStoredProject {
    std::vector<uint8_t> data;
    std::string path;
};
// Throws away the copies in the project's folder that no concert uses and no undo can bring back. 0 in live mode, and
// when it cannot be told what is used.
int32_t PnDocumentCleanUpProject(PNDOCUMENT document, std::span<const PnStoredProject> others);
