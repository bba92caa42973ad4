// One block of one process level: what its thread works on and works with. All of it belongs to that thread.
#pragma once

#include "frameworks/KxDSP/CDownMixer.h"
#include "kxaudioengine/Engine/EngineParts.h"
#include "kxaudioengine/Engine/Playing/MDProcInfo.h"

inline namespace kxaudioengine {

// Room for a signal that a level makes up, in all channel slots.
class ScratchSignal {
public:
    // False when there was not enough memory.
    bool allocate(Long frames);
    const Channels& channels() const { return m_channels; }
    float* operator[](int slot) const { return m_channels[size_t(slot)]; }

private:
    std::array<SoundBuffer, kNumChannelSlots> m_buffers;
    Channels m_channels {};
};

struct LevelScratch {
    ScratchSignal mix;        // what a stream hears or makes, when it lies in no memory of its own
    ScratchSignal plug;       // what its plug-ins make, then what its delay lines hold back
    ScratchSignal dry;        // what goes past a plug-in
    ScratchSignal pan;        // what the pan plug-in makes
    ScratchSignal converted;  // a signal in the format of whoever gets it
    SoundBuffer silence;      // nobody writes here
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
    Position inputPosition = 0;     // where the block lies in the input streams,
    bool hasInput = false;          // if they have got that far
    double scrubFrom = 0;           // where in its file a track is that is scrubbed,
    double scrubStep = 0;           // and how far it moves with each frame
    const float* tuning = nullptr;  // for each key, in cents; null: as before
};

}  // namespace kxaudioengine

// For the frames of a block.
void copy(const ProcessBlock& block, const Channels& from, const Channels& to, TAudioBusFormat format);
void clear(const ProcessBlock& block, const Channels& channels, TAudioBusFormat format);

// A signal that is no louder than this counts as silence.
constexpr float kSilence = 1.0F / 4096;
