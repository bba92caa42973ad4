// Audio interfaces with device-specific settings, which concerts store. A concert's settings are sent to the interface
// once: when the concert is opened or, if the interface is connected later, at that time. Main thread only.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "kxapogeesupport/core/ApogeeProperties.h"
#include "pelionpro/core/PnTypes.h"

// The connected interface; None if there is none.
apogee::Model PnApogeeModel();

// Implemented by the setup panel, which alone knows the format of the settings.
struct PnApogeeKeeper {
    std::function<std::vector<uint8_t>()> settings;  // current settings; empty if the panel does not monitor them
    std::function<void(std::span<const uint8_t> settings)> send;
};
void PnApplicationRegisterApogeeKeeper(PnApogeeKeeper keeper);

// The interface settings that the project stores.
std::vector<uint8_t> PnDocumentGetApogeeSettings(PNDOCUMENT document);
void PnDocumentSetApogeeSettings(PNDOCUMENT document, std::vector<uint8_t> settings);

namespace pelion {

// Called when the engine has found an interface.
void apogeeDeviceFound(apogee::Model model);
void sendApogeeSettings();
// Call it when the active project has changed or was opened.
void apogeeProjectChanged();
void apogeeIdle();
// Call it before the project is saved.
void keepApogeeSettings(PnProject& project);

}  // namespace pelion
