// Projects: a concert's strips and song. A project is plain data; only the active one is played by the engine. Main
// thread only.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "pelionpro/core/PnTypes.h"

namespace pelion {
struct SaveState;
}

// Creates an empty project.
PNDOCUMENT PnDocumentCreate();
// Close removes all strips; then Delete frees the project.
void PnDocumentClose(PNDOCUMENT document);
void PnDocumentDelete(PNDOCUMENT document);

// Selects the project to play, or null for none. Strips of the previous one keep their settings.
void PnDocumentSetActiveDocument(PNDOCUMENT document);
PNDOCUMENT PnDocumentGetActiveDocument();

// Serialises a project, to be saved with the concert. A backup copy has the values that are heard, also where strips
// have lent them: see PnStripLend().
std::vector<uint8_t> PnDocumentGetData(PNDOCUMENT document, bool isBackup = false);
// Loads serialised data; `path` is the concert's path. Returns 0, or an error code; then the project is unchanged.
// Thousands of plug-ins take minutes, so `isCancelled` is called before each strip. If it returns true, the project is
// empty, and the result is kFileUserCancelled.
int32_t PnDocumentOpen(std::span<const uint8_t> data, const std::string& path, PNDOCUMENT document,
    const std::function<bool()>& isCancelled = {});
// Shows an alert about the plug-ins of these strips that are not installed here, as PnDocumentOpen does for all strips.
void PnDocumentTellOfMissingPlugIns(PNDOCUMENT document, std::span<const int32_t> instances);

// How a concert is saved: Save, Save As, saving a copy elsewhere, or autosave.
enum PnSaveKind { kPnSave = 0, kPnSaveAs = 1, kPnSaveTo = 2, kPnAutosave = 3 };
struct PnSaveToken {
    PnSaveKind kind = kPnSave;
    std::string failedFile;  // name of the file that could not be copied
    std::shared_ptr<pelion::SaveState> before;
};
// Call these before and after each save. PrepareSave copies the project's files into its folder and blocks until that
// is done; the engine keeps playing, and the progress callback is called. From then on, the project's data refer to its
// files relative to `path`. After a successful PrepareSave, call ConcludeSave with whether the concert was written; if
// not, the concert stays where it was. Both return 0, or a FileStatus; the save must then be aborted. Copies that no
// concert uses then are left to PnDocumentCleanUpProject().
int32_t PnDocumentPrepareSave(PNDOCUMENT document, PnSaveKind kind, const std::string& path, PnSaveToken& token);
int32_t PnDocumentConcludeSave(PNDOCUMENT document, bool wasWritten, const PnSaveToken& token);
// Exists while the project is saved. Tells whether a recorded loop could not be stored; no message does so meanwhile.
// Main thread only.
class PnLoopsOfSave {
public:
    PnLoopsOfSave();
    ~PnLoopsOfSave();
    PnLoopsOfSave(const PnLoopsOfSave&) = delete;
    PnLoopsOfSave& operator=(const PnLoopsOfSave&) = delete;

    bool areLost() const { return m_areLost; }
    // For the engine's messages.
    void setLost() { m_areLost = true; }

private:
    bool m_areLost = false;
    PnLoopsOfSave* const m_outer;  // saves can be nested
};

// User pointer to the program's own document object; not owned.
void PnDocumentSetNSDocument(PNDOCUMENT document, void* object);
// The concert's path, or "".
std::string PnDocumentGetPath(PNDOCUMENT document);
// Call it when the concert no longer has a file.
void PnDocumentResetFileReference(PNDOCUMENT document);

// Flags saved with the project.
enum PnDocumentFlag {
    // the concert has its own project folder, see ProjectFolder. The next flags select what is copied there
    kPnIsProject = 0,
    kPnCopiesInstruments = 1,
    kPnCopiesSamples = 2,
    kPnCopiesImpulseResponses = 3,
    kPnCopiesDrumSamples = 4,
    kPnCopiesLoops = 5
};
bool PnDocumentGetFlag(PNDOCUMENT document, PnDocumentFlag flag);
void PnDocumentSetFlag(PNDOCUMENT document, PnDocumentFlag flag, bool value);
