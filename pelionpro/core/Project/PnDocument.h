// Projects: a concert's strips and song. A project is plain data from which the sound can be made anew at any time.
// Only the active one sounds. Main thread.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "pelionpro/core/PnTypes.h"

namespace pelion {
struct SaveState;
}

// An empty project.
PNDOCUMENT PnDocumentCreate();
// Removes all strips; then Delete frees the project.
void PnDocumentClose(PNDOCUMENT document);
void PnDocumentDelete(PNDOCUMENT document);

// The project that sounds, or null for none. Strips that no longer sound keep their settings.
void PnDocumentSetActiveDocument(PNDOCUMENT document);
PNDOCUMENT PnDocumentGetActiveDocument();

// A project as bytes, to be stored with the concert.
std::vector<uint8_t> PnDocumentGetData(PNDOCUMENT document);
// Takes over such bytes; `path` is where the concert lies. 0, or an error that leaves the project as it was.
int32_t PnDocumentOpen(std::span<const uint8_t> data, const std::string& path, PNDOCUMENT document);

// How a concert is saved: in its place, in another one from now on, as a copy, or by itself in case of a crash.
enum PnSaveKind { kPnSave = 0, kPnSaveAs = 1, kPnSaveTo = 2, kPnAutosave = 3 };
struct PnSaveToken {
    PnSaveKind kind = kPnSave;
    std::string failedFile;  // the name of one that could not be copied
    std::shared_ptr<pelion::SaveState> before;
};
// Around each save. The first call copies the files of a project into its folder, which lasts as long as the disk takes;
// the engine plays on, and the progress callback hears of it. From then on the bytes of the project name its files as
// seen from `path`. The second call follows a successful first one, and tells whether the concert was written; if not,
// the copies go again. 0, or a FileStatus that ends the save with nothing changed.
int32_t PnDocumentPrepareSave(PNDOCUMENT document, PnSaveKind kind, const std::string& path, PnSaveToken& token);
int32_t PnDocumentConcludeSave(PNDOCUMENT document, bool wasWritten, const PnSaveToken& token);

// The program's own object for the project, not owned.
void PnDocumentSetNSDocument(PNDOCUMENT document, void* object);
// Where the concert lies, or "".
std::string PnDocumentGetPath(PNDOCUMENT document);
// The concert has no file any more.
void PnDocumentResetFileReference(PNDOCUMENT document);

// Kept with the project.
enum PnDocumentFlag {
    kPnIsProject = 0,  // the concert has a folder of its own for its files, see ProjectFolder. What is copied there:
    kPnCopiesInstruments = 1,
    kPnCopiesSamples = 2,
    kPnCopiesImpulseResponses = 3,
    kPnCopiesDrumSamples = 4,
    kPnCopiesLoops = 5
};
bool PnDocumentGetFlag(PNDOCUMENT document, PnDocumentFlag flag);
void PnDocumentSetFlag(PNDOCUMENT document, PnDocumentFlag flag, bool value);
