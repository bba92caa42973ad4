// A project's tuner. It has no strip, and is not stored.
#pragma once

#include <cstdint>

#include "pelionpro/core/Strips/PnStrip.h"

// Has the tuner hear an input, as a strip with so many channels would: a bus, or inputs of the device. Main thread.
void PnTunerSet(PNDOCUMENT document, bool isOn, int32_t numChannels, const PnStripInput& input);
// The frequency of the tone that it hears, or 0. Any thread.
float PnTunerRead(PNDOCUMENT document);
