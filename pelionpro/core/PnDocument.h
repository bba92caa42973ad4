// Projects: a concert's strips and song. A project is plain data from which the sound can be made anew at any time.
// Only the active one sounds. Main thread.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "pelionpro/core/PnTypes.h"

// An empty project.
PNDOCUMENT PnDocumentCreate();
// Removes all strips; then Delete frees the project.
void PnDocumentClose(PNDOCUMENT document);
void PnDocumentDelete(PNDOCUMENT document);

// The project that sounds, or null for none. Strips that no longer sound keep their settings.
void PnDocumentSetActiveDocument(PNDOCUMENT document);

// A project as bytes, to be stored with the concert.
std::vector<uint8_t> PnDocumentGetData(PNDOCUMENT document);
// Takes over such bytes; `path` is where the concert lies. 0, or an error that leaves the project as it was.
int32_t PnDocumentOpen(std::span<const uint8_t> data, const std::string& path, PNDOCUMENT document);

// How a concert is saved: in its place, in another one from now on, as a copy, or by itself in case of a crash.
enum PnSaveKind { kPnSave = 0, kPnSaveAs = 1, kPnSaveTo = 2, kPnAutosave = 3 };
struct PnSaveToken {
    PnSaveKind kind = kPnSave;
    std::string path;  // where the concert lay before
};
// Around each save. From the first call on, the bytes of the project name its files as seen from `path`. The second one
// always follows it and tells whether the concert was written. 0, or an error that ends the save.
int32_t PnDocumentPrepareSave(PNDOCUMENT document, PnSaveKind kind, const std::string& path, PnSaveToken& token);
int32_t PnDocumentConcludeSave(PNDOCUMENT document, bool wasWritten, const PnSaveToken& token);

// The program's own object for the project, not owned.
void PnDocumentSetNSDocument(PNDOCUMENT document, void* object);
void* PnDocumentGetNSDocument(PNDOCUMENT document);
// The concert has no file any more.
void PnDocumentResetFileReference(PNDOCUMENT document);

// Kept with the project.
enum PnDocumentFlag {
    kPnIsProject = 0,  // the concert has a folder of its own for its files. Which files are copied there:
    kPnCopiesInstruments = 1,
    kPnCopiesSamples = 2,
    kPnCopiesImpulseResponses = 3,
    kPnCopiesDrumSamples = 4,
    kPnCopiesLoops = 5
};
bool PnDocumentGetFlag(PNDOCUMENT document, PnDocumentFlag flag);
void PnDocumentSetFlag(PNDOCUMENT document, PnDocumentFlag flag, bool value);
