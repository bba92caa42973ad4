// A strip as the main thread knows it.
#pragma once

#include <algorithm>
#include <array>
#include <memory>
#include <vector>

#include "pelionpro/core/Project/ProjectData.h"
#include "pelionpro/core/Strips/LiveStrip.h"
#include "pelionpro/core/Strips/MeterFall.h"
#include "pelionpro/core/Strips/PlugInSlot.h"

namespace pelion {

struct Strip {
    Strip(int32_t number, LiveStrip& values) : instance(number), live(values) {}

    const int32_t instance;
    int32_t type() const { return PnTypeOfInstance(instance); }
    int32_t index() const { return PnIndexOfInstance(instance); }
    // Those that take a signal on, and can be left out by a solo elsewhere.
    bool isSource() const { return isInstrument() || hearsSource(); }
    bool isInstrument() const { return type() == kPnInstStrip; }
    bool hearsSource() const
    {
        return type() == kPnAudioStrip || type() == kPnTunerStrip || type() == kPnAuxStrip || type() == kPnExtInstStrip;
    }
    bool isInput() const { return type() == kPnInputStrip || type() == kPnOtherInputStrip; }

    // The device's own streams keep their number of channels.
    bool mayWiden() const { return !isInput() && type() != kPnOutputStrip; }

    StripSettings settings;
    // What the program does with it, so that it is not stored.
    bool isInputCut = false;
    bool isFeedbackProtected = false;
    bool hasFeedback = false;  // of an input
    LiveStrip& live;
    std::array<std::unique_ptr<PlugInSlot>, kPnNumSlots> slots;
    // Null for an empty slot, and one whose plug-in is not loaded.
    CPlugIn* plugIn(size_t slot) const { return slots[slot] ? slots[slot]->plugIn() : nullptr; }
    bool isBypassed(size_t slot) const { return live.values().bypassed >> slot & 1; }
    // How many channels reach the slot.
    int32_t channelsAt(size_t slot) const
    {
        while (slot-- > 0) {
            if (plugIn(slot))
                return slots[slot]->outputChannels();
        }
        return std::min(settings.numChannels, 2);
    }
    int32_t reportedDelay = 0;  // frames
    std::vector<UnknownChunk> unknown;

    // While the strip is compared with another sound: its own, which is what counts for all that is stored.
    struct OwnSound {
        StripData data;
        std::shared_ptr<void> instruments;
    };
    std::unique_ptr<OwnSound> own;

    // Patches.
    uint64_t fallsAsleepAt = 0;  // microseconds; 0: it is not to
    bool mustResume = false;     // the engine has not got all that the player holds

    std::array<std::array<MeterFall, 8>, 2> meters;  // by PnMeterPoint
};

}  // namespace pelion
