// The plug-ins of other makers that are installed. They are found once PnLv2PlugInsScan has been called: those that are
// known from an earlier time at once, others while the program goes on. Main thread.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

void PnLv2PlugInsScan();
// Tries all anew, also those that failed.
void PnLv2PlugInsScanAgain();
bool PnLv2PlugInsAreScanning();

struct PnLv2PlugInRecord {
    std::string uri;
    std::string name;
    std::string maker;
    enum Kind : uint8_t { Other, Instrument, Effect } kind = Other;
    std::string failure;  // why it cannot be used, or nothing
    bool isHidden = false;
};
// By their names, and a number that changes with them.
std::vector<PnLv2PlugInRecord> PnLv2PlugInRecords();
uint32_t PnLv2PlugInRevision();

// A hidden plug-in leaves the menus. Concerts that use it still load it.
void PnLv2PlugInSetHidden(const std::string& uri, bool hides);
