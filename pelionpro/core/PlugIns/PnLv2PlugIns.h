// The installed LV2 plug-ins. PnLv2PlugInsScan() lists cached plug-ins at once; new ones are scanned in the background.
// Main thread only.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

void PnLv2PlugInsScan();
// Rescans all plug-ins, including those that failed.
void PnLv2PlugInsScanAgain();
bool PnLv2PlugInsAreScanning();

struct PnLv2PlugInRecord {
    std::string uri;
    std::string name;
    std::string maker;
    enum Kind : uint8_t { Other, Instrument, Effect } kind = Other;
    std::string failure;  // why it cannot be used, or ""
    bool isHidden = false;
};
// Sorted by name.
std::vector<PnLv2PlugInRecord> PnLv2PlugInRecords();
// Changes whenever the records change.
uint32_t PnLv2PlugInRevision();

// True for a reverb or delay that returns none of the sound that goes in, as it is meant for sends.
bool PnLv2PlugInIsForSends(int32_t catalogueIndex);

// Names a control for what is stored, as its number and range can be others in the next version of the plug-in. Empty
// for our own plug-ins, and if there is no such control.
std::string PnLv2ControlName(int32_t catalogueIndex, int32_t control);

struct PnLv2Control {
    int32_t number = 0;
    std::string name;  // another one if its range has changed, so that stored values mean something else
};
// The control of that name in the installed version; `number` is its former one. If this version lacks it, its number
// is one that no control has. Nullopt if the plug-in is missing, or the name is empty.
std::optional<PnLv2Control> PnLv2ControlOf(const std::string& name, int32_t number);

// Hidden plug-ins are not listed in menus. Concerts that use them still load them.
void PnLv2PlugInSetHidden(const std::string& uri, bool hides);
