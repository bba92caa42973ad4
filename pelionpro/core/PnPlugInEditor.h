// What a plug-in's window needs beyond PnPlugIn.h. Main thread.
#pragma once

#include <string>
#include <vector>

#include "frameworks/KxDSP/KxDSPEditor.h"
#include "pelionpro/core/PnTypes.h"

// The editor of the plug-in in the slot, which is opened if need be; null while none is loaded. Plug-ins are made anew
// whenever the engine is, so ask each time and do not keep the result. What the user moves with it is reported as a
// PnParameterChange.
KxDSPEditor* PnPlugInEditor(PNDOCUMENT document, int32_t instance, int32_t slot);
void PnPlugInCloseEditor(PNDOCUMENT document, int32_t instance, int32_t slot);

// The program's name for a strip's plug-in windows; empty when it has none.
std::string PnPlugInWindowTitle(PNDOCUMENT document, int32_t instance);

// Where the user's setting of that name belongs, in a folder that is made if need be. Empty for a name that is empty,
// hidden, or would leave that folder.
std::string PnPlugInUserSettingPath(PNDOCUMENT document, int32_t instance, int32_t slot, const std::string& name);

// ---- Samplers

// Whether the slot holds a sampler, to which PnPlugInLoadFile gives instruments.
bool PnPlugInTakesInstruments(PNDOCUMENT document, int32_t instance, int32_t slot);
// The file of the instrument that it plays or waits for, or "".
std::string PnPlugInInstrumentPath(PNDOCUMENT document, int32_t instance, int32_t slot);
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
