// A project's tuner. It does not belong to a strip and is not saved.
#pragma once

#include <cstdint>

#include "pelionpro/core/Strips/PnStrip.h"

// Connects the tuner to a bus or device input, like a strip with `numChannels` channels. Main thread only.
void PnTunerSet(PNDOCUMENT document, bool isOn, int32_t numChannels, const PnStripInput& input);
// The detected frequency in Hz, or 0. Thread-safe.
float PnTunerRead(PNDOCUMENT document);
