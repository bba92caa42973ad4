// The installed plug-ins of other makers. PnLv2PlugInsScan() lists those that are in the cache at once; new ones follow
// while the program runs. Main thread.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

void PnLv2PlugInsScan();
// Tries all again, including those that failed.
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
// A number that changes whenever the records do.
uint32_t PnLv2PlugInRevision();

// A hidden plug-in leaves the menus. Concerts that use it still load it.
void PnLv2PlugInSetHidden(const std::string& uri, bool hides);
