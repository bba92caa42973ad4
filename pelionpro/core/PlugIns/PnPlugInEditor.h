// Further functions for plug-in windows, in addition to PnPlugIn.h. Main thread only.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "frameworks/KxDSP/KxDSPEditor.h"
#include "pelionpro/core/PnTypes.h"

// Returns the editor of the slot's plug-in, opening it if necessary; null if no plug-in is loaded. Do not store the
// result: plug-ins are recreated whenever the engine restarts. Changes by the user are reported as a PnParameterChange.
KxDSPEditor* PnPlugInEditor(PNDOCUMENT document, int32_t instance, int32_t slot);
void PnPlugInCloseEditor(PNDOCUMENT document, int32_t instance, int32_t slot);

// ---- LV2 plug-ins

// Whether the plug-in hangs. It is then bypassed, and its own window does not respond.
bool PnPlugInIsStuck(PNDOCUMENT document, int32_t instance, int32_t slot);

// Whether the plug-in has its own window that can be embedded.
bool PnPlugInHasOwnWindow(PNDOCUMENT document, int32_t instance, int32_t slot);
// Opens the plug-in's window inside an X window. Returns false on failure. `resize` is called with the requested size.
bool PnPlugInOpenOwnWindow(PNDOCUMENT document, int32_t instance, int32_t slot, uintptr_t parent,
    std::function<void(int width, int height)> resize);
// Call it 30 times a second while the window is visible. Returns false if the window was closed with its plug-in, or if
// the plug-in hangs. `runsWithProgram`: see lv2::OwnWindow::idle().
bool PnPlugInIdleOwnWindow(PNDOCUMENT document, int32_t instance, int32_t slot, bool runsWithProgram);
// Has the user's edits reported at once, instead of at the next PnApplicationIdle(): what is typed is often taken just
// before the concert is saved or closed.
void PnPlugInReportEdits(PNDOCUMENT document);
// Closes the window. If settings were changed that no parameter reflects, posts plugInChangedInWindowNotification.
void PnPlugInCloseOwnWindow(PNDOCUMENT document, int32_t instance, int32_t slot);
// Posts the same for the windows that are open. Call it before asking whether the concert has changed.
void PnPlugInCheckOwnWindows(PNDOCUMENT document);

// The files that the user can choose for the plug-in, such as a sample.
struct PnPlugInFile {
    std::string name;           // its purpose, for display
    std::string path;           // empty: none
    bool isPlayedBack = false;  // played by the built-in Playback plug-in
};
std::vector<PnPlugInFile> PnPlugInFiles(PNDOCUMENT document, int32_t instance, int32_t slot);
bool PnPlugInSetFile(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index, const std::string& path);

// ----

// The title of a strip's plug-in windows, from the program's callback; may be empty.
std::string PnPlugInWindowTitle(PNDOCUMENT document, int32_t instance);

// The folder for settings of a plug-in, of the user or for all users. It may not exist. The setting files have the
// extension below, without the dot.
std::string PnPlugInSettingFolder(int32_t plugIn, bool isUsers);
std::string PnPlugInSettingExtension(int32_t plugIn);

// The path for saving a user setting of that name. Creates the folder if necessary. Returns "" if the name is empty,
// starts with a dot or would lead outside the folder.
std::string PnPlugInUserSettingPath(PNDOCUMENT document, int32_t instance, int32_t slot, const std::string& name);

// ---- Samplers

// Whether the slot holds a sampler, to which PnPlugInLoadFile gives instruments.
bool PnPlugInTakesInstruments(PNDOCUMENT document, int32_t instance, int32_t slot);
// The path of the instrument that is loaded or loading, or "".
std::string PnPlugInInstrumentPath(PNDOCUMENT document, int32_t instance, int32_t slot);
// Where a step to the next setting begins: at the one that was chosen last, even if its instrument is still loading or
// is damaged.
std::string PnPlugInTriedPath(PNDOCUMENT document, int32_t instance, int32_t slot);
// For observers of plugInSettingLoadedNotification: true if the instrument had been chosen earlier and has only now
// finished loading.
bool PnSamplerInstrumentsAreArriving();
// The instruments for this sampler in the "Sampler Instruments" folders, sorted by name. Samplers for one kind of
// instrument only list subfolders with their name. With a project, also the instruments in its folder that have other
// names: on another computer, the project's copies are all there is of the user's own.
std::vector<std::string> PnSamplerInstrumentPaths(int32_t plugIn, PNDOCUMENT document = nullptr);

struct PnNewInstrument {
    std::string path;  // empty if the instrument could not be saved
    std::vector<std::string> unreadableFiles;
    bool isCancelled = false;
};
// Creates and saves a user instrument with one zone for each readable file. Key ranges meet halfway between root keys;
// files without a root key, such as drum hits, get one key each, from note 36. Files of one root key share its
// velocities. If the name is taken, a number is appended. `lowestOctave` is that of note 0 in the files' names: -2 if
// middle C is called C3. Compressed files of hours take a fifth of a second each: `goesOn` is called before each file,
// and cancels by returning false. If `present`, or for several files the instrument that would have had the new one's
// name, has just these sounds, but they lay elsewhere, it takes their new places instead.
PnNewInstrument PnSamplerMakeInstrument(int32_t plugIn, const std::vector<std::string>& audioFiles,
    int lowestOctave = -2, const std::function<bool(size_t done)>& goesOn = {}, const std::string& present = {});
