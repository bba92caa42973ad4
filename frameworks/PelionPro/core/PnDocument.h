// Projects: a concert's strips and song. A project is plain data from which the sound can be made anew at any time.
// Only the active one sounds. Main thread.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "frameworks/PelionPro/core/PnTypes.h"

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
