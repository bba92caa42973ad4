// What a plug-in's window needs beyond PnPlugIn.h. Main thread.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "frameworks/KxDSP/KxDSPEditor.h"
#include "pelionpro/core/PnTypes.h"

// The editor of the plug-in in the slot, which is opened if need be; null while none is loaded. Plug-ins are made anew
// whenever the engine is, so ask each time and do not keep the result. What the user moves with it is reported as a
// PnParameterChange.
KxDSPEditor* PnPlugInEditor(PNDOCUMENT document, int32_t instance, int32_t slot);
void PnPlugInCloseEditor(PNDOCUMENT document, int32_t instance, int32_t slot);

// ---- Plug-ins of other makers

// Whether the plug-in hangs. It is played no more, and its own window is dead.
bool PnPlugInIsStuck(PNDOCUMENT document, int32_t instance, int32_t slot);

// Whether the plug-in brings a window of its own, which can be embedded.
bool PnPlugInHasOwnWindow(PNDOCUMENT document, int32_t instance, int32_t slot);
// Opens it inside a window of the X server. False when that fails. `resize` tells what size it wants.
bool PnPlugInOpenOwnWindow(PNDOCUMENT document, int32_t instance, int32_t slot, uintptr_t parent,
    std::function<void(int width, int height)> resize);
// To be called 30 times a second while it is seen. False when it has gone with its plug-in, or that hangs.
bool PnPlugInIdleOwnWindow(PNDOCUMENT document, int32_t instance, int32_t slot);
// A change of the settings that no control has shown is announced as another setting.
void PnPlugInCloseOwnWindow(PNDOCUMENT document, int32_t instance, int32_t slot);

// The files that the user can choose for the plug-in, such as a sample.
struct PnPlugInFile {
    std::string name;           // what it is for
    std::string path;           // empty for none
    bool isPlayedBack = false;  // by the engine's own plug-in for audio files
};
std::vector<PnPlugInFile> PnPlugInFiles(PNDOCUMENT document, int32_t instance, int32_t slot);
bool PnPlugInSetFile(PNDOCUMENT document, int32_t instance, int32_t slot, int32_t index, const std::string& path);

// ----

// The program's name for a strip's plug-in windows; empty when it has none.
std::string PnPlugInWindowTitle(PNDOCUMENT document, int32_t instance);

// The folder of the settings for a plug-in of the catalogue, whether it exists or not: the user's own, or that for all
// users. The files in there have this extension, without the point.
std::string PnPlugInSettingFolder(int32_t plugIn, bool isUsers);
std::string PnPlugInSettingExtension(int32_t plugIn);

// Where the user's setting of that name belongs, in a folder that is made if need be. Empty for a name that is empty,
// hidden, or would leave that folder.
std::string PnPlugInUserSettingPath(PNDOCUMENT document, int32_t instance, int32_t slot, const std::string& name);

// ---- Samplers

// Whether the slot holds a sampler, to which PnPlugInLoadFile gives instruments.
bool PnPlugInTakesInstruments(PNDOCUMENT document, int32_t instance, int32_t slot);
// The file of the instrument that it plays or waits for, or "".
std::string PnPlugInInstrumentPath(PNDOCUMENT document, int32_t instance, int32_t slot);
// Whether a sampler's new instrument, while that is announced, is one that was chosen earlier and has been loaded now.
bool PnSamplerInstrumentsAreArriving();
// The instruments in the "Sampler Instruments" folders for that plug-in of the catalogue, in the order of their names.
// A sampler for one kind of instruments has those in the subfolders of its name.
std::vector<std::string> PnSamplerInstrumentPaths(int32_t plugIn);

struct PnNewInstrument {
    std::string path;  // empty when none could be saved
    std::vector<std::string> unreadableFiles;
};
// Saves a new instrument among the user's for that plug-in, with one zone for each file that can be read. Key ranges
// meet halfway between root keys. A name that is taken gets a number.
PnNewInstrument PnSamplerMakeInstrument(int32_t plugIn, const std::vector<std::string>& audioFiles);
