// One press of a button can start several songs. They begin in the same block, although the engine may play one while
// the press is still being sent:
//
//     const Press press;           // any thread; not for long, as what is sent meanwhile waits for its end
//     send(firstSong, Play, 1);
//     send(secondSong, Play, 1);
#pragma once

#include <cstdint>

class Press {
public:
    Press();
    ~Press();
    Press(const Press&) = delete;
    Press& operator=(const Press&) = delete;

    // ---- For the plug-ins. Real-time safe. Presses are counted.

    // The press to which a value belongs that is being set now. Store it ahead of the value, and read it after that.
    static uint32_t latest();
    // The last press that all plug-ins obey in the block at this position. Call it in each block: the first call decides
    // for all.
    static uint32_t lastWholeOne(int32_t position);
};

// While it exists, the values that this thread sets count from this frame of the engine's block on.
class FrameOfValues {
public:
    explicit FrameOfValues(uint32_t frame);
    ~FrameOfValues();
    FrameOfValues(const FrameOfValues&) = delete;
    FrameOfValues& operator=(const FrameOfValues&) = delete;

    // 0 if there is none.
    static uint32_t current();
};
