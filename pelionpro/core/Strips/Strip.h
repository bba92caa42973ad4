// The main thread's part of a strip; LiveStrip is the thread-safe part.
#pragma once

#include <algorithm>
#include <array>
#include <map>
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
    // Strips that bring a signal into the mixer, and can be silenced by solo of other strips.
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
    // Set temporarily by the program, so it is not saved.
    bool isInputCut = false;
    bool isFeedbackProtected = false;
    uint32_t feedback = 0;  // of an input strip: a bit for each channel on which it was detected
    LiveStrip& live;
    std::array<std::unique_ptr<PlugInSlot>, kPnNumSlots> plugInSlots;
    // Null if the slot is empty or its plug-in is not loaded.
    CPlugIn* plugIn(size_t slot) const { return plugInSlots[slot] ? plugInSlots[slot]->plugIn() : nullptr; }
    bool isPlaying() const
    {
        return std::ranges::any_of(plugInSlots, [](const auto& slot) { return slot && slot->isPlaying(); });
    }
    bool isBypassed(size_t slot) const { return live.values().bypassed >> slot & 1; }
    // The number of channels at the slot's input.
    int32_t channelsAt(size_t slot) const
    {
        while (slot-- > 0) {
            if (plugIn(slot))
                return plugInSlots[slot]->outputChannels();
        }
        return std::min(settings.numChannels, 2);
    }
    int32_t reportedDelay = 0;  // in frames
    std::vector<UnknownChunk> unknown;

    // While another sound is being compared: the strip's own settings, which are the ones to save. What the user moves
    // meanwhile is moved in both.
    struct OwnSound {
        StripData data;
        std::shared_ptr<void> instruments;
        StripValues valuesToCompare;                                 // of the other sound, before any was moved
        std::map<std::pair<int32_t, int32_t>, int32_t> movedParams;  // by slot and parameter
    };
    std::unique_ptr<OwnSound> own;
    // Whether both sounds have the same plug-in in that slot.
    bool comparesPlugIn(size_t slot) const
    {
        const auto& plugIn = own->data.plugInSlots[slot];
        return plugIn && plugInSlots[slot] && plugInSlots[slot]->identity().isSamePlugIn(*plugIn);
    }

    // Patches.
    uint64_t fallsAsleepAt = 0;  // time in microseconds; 0: never
    uint64_t ringsOutFor = 0;    // after its patch, or the last note that this holds
    uint64_t howlsSince = 0;     // in a feedback loop; 0: it does not howl
    bool mustResume = false;     // held notes still have to be sent to the engine

    std::array<std::array<MeterFall, 8>, 2> meters;  // by PnMeterPoint
};

}  // namespace pelion
