// The installed LV2 plug-ins. PnLv2PlugInsScan() lists cached plug-ins at once; new ones are scanned in the background.
// Main thread only.
#pragma once

#include <cstdint>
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

// Hidden plug-ins are not listed in menus. Concerts that use them still load them.
void PnLv2PlugInSetHidden(const std::string& uri, bool hides);
