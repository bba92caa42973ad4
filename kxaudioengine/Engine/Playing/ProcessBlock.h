// The block that a process level is working on, and its scratch buffers. Only used on the level's thread.
#pragma once

#include "frameworks/KxDSP/CDownMixer.h"
#include "kxaudioengine/Engine/EngineParts.h"
#include "kxaudioengine/Engine/Playing/MDProcInfo.h"

inline namespace kxaudioengine {

// Scratch buffers for a signal, one for each channel slot.
class ScratchSignal {
public:
    // Returns false if there is not enough memory.
    bool allocate(Long frames);
    const Channels& channels() const { return m_channels; }
    float* operator[](int slot) const { return m_channels[size_t(slot)]; }

private:
    std::array<SoundBuffer, kNumChannelSlots> m_buffers;
    Channels m_channels {};
};

struct LevelScratch {
    ScratchSignal mix;        // the signal of streams without their own memory
    ScratchSignal plug;       // output of plug-ins, later of delay lines
    ScratchSignal dry;        // dry signal for bypass crossfades
    ScratchSignal pan;        // output of the pan plug-in
    ScratchSignal converted;  // signal converted to the receiver's format
    SoundBuffer silence;      // always zero; never written
    CDownMixer downMixer;

    bool allocate(Long frames);
};

struct ProcessBlock {
    EngineParts& parts;
    const RoutingPlan& plan;
    LevelScratch& scratch;
    eProcessLevel level;
    Position position;  // of the first frame
    Long frames;
    Position inputPosition = 0;     // the block's position in the input streams
    bool hasInput = false;          // whether the input streams have reached that position
    double scrubFrom = 0;           // while scrubbing: the position in a track's file
    double scrubStep = 0;           // while scrubbing: position change per frame
    const float* tuning = nullptr;  // cents for each key; null: unchanged
    // Whether instruments reset their controllers in this block.
    bool resetsControllers = false;
};

}  // namespace kxaudioengine

// Copies the frames of a block.
void copy(const ProcessBlock& block, const Channels& from, const Channels& to, TAudioBusFormat format);
void clear(const ProcessBlock& block, const Channels& channels, TAudioBusFormat format);

// A signal that is no louder than this counts as silence.
constexpr float kSilence = 1.0F / 4096;
