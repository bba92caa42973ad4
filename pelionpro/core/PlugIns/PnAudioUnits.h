// The plug-ins of other makers that are installed. They are found once PnAudioUnitsScan has been called: those that are
// known from an earlier time at once, others while the program goes on. Main thread.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

void PnAudioUnitsScan();
// Tries all anew, also those that failed.
void PnAudioUnitsScanAgain();
bool PnAudioUnitsAreScanning();

struct PnAudioUnitRecord {
    std::string uri;
    std::string name;
    std::string maker;
    enum Kind : uint8_t { Other, Instrument, Effect } kind = Other;
    std::string failure;  // why it cannot be used, or nothing
    bool isHidden = false;
};
// By their names, and a number that changes with them.
std::vector<PnAudioUnitRecord> PnAudioUnitRecords();
uint32_t PnAudioUnitRevision();

// A hidden plug-in leaves the menus. Concerts that use it still load it.
void PnAudioUnitSetHidden(const std::string& uri, bool hides);
