// Audio interfaces with settings of their own: which one is there, and what concerts keep for it. A concert's settings
// reach an interface once: when the concert is opened, or when the interface comes later. Main thread.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "kxapogeesupport/core/ApogeeProperties.h"
#include "pelionpro/core/PnTypes.h"

// The one that can be set up; None when there is none.
apogee::Model PnApogeeModel();

// Who can set it up. Only it knows what the bytes mean.
struct PnApogeeKeeper {
    std::function<std::vector<uint8_t>()> settings;  // just now; none when it does not watch them
    std::function<void(std::span<const uint8_t> settings)> send;
};
void PnApplicationRegisterApogeeKeeper(PnApogeeKeeper keeper);

// What the project keeps for the interface, and is stored with it.
std::vector<uint8_t> PnDocumentGetApogeeSettings(PNDOCUMENT document);
void PnDocumentSetApogeeSettings(PNDOCUMENT document, std::vector<uint8_t> settings);

namespace pelion {

// What the engine tells of interfaces.
void apogeeDeviceFound(apogee::Model model);
void sendApogeeSettings();
// Another project is the active one, or it has been opened.
void apogeeProjectChanged();
void apogeeIdle();
// Before it is stored.
void keepApogeeSettings(PnProject& project);

}  // namespace pelion
