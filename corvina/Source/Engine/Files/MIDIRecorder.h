// Keeps what has been played in the last hour, so that a good idea can still be saved.
#pragma once

#include <chrono>
#include <cstdint>
#include <deque>
#include <vector>

#include "platform/midi/MidiMessageQueue.h"
#include "platform/midi/WsMIDIPortReference.h"

struct CEv;

class MIDIRecorder {
public:
    static constexpr uint64_t longestTime = std::chrono::microseconds(std::chrono::minutes(60)).count();
    // Of all that it takes, in bytes.
    static constexpr size_t mostMemory = 32 << 20;

    // The MIDI thread. MIDI clock and the like are left out.
    void add(WsMIDIPortReference port, const CEv& event, uint64_t time);

    // ---- The main thread

    // Several times a second.
    void collect();
    // A Standard MIDI File with a track for each port, from the first message on.
    std::vector<uint8_t> midiFile();
    size_t memory() const { return roomForNew + m_chunks.size() * sizeOfChunk + m_memoryOfLargeChunks; }

private:
    static constexpr size_t roomForNew = 3 << 20;  // takes the longest system exclusive message
    static constexpr size_t sizeOfChunk = 128 << 10;

    // Messages one after the other: the time since the one before, the port's slot and the length, seven bits to a
    // byte, and the bytes.
    struct Chunk {
        uint64_t firstTime = 0;
        uint64_t lastTime = 0;
        std::vector<uint8_t> bytes {};
    };
    void store(const MidiMessageQueue::Message& message);
    void forgetFirst();

    MidiMessageQueue m_new {roomForNew};
    std::deque<Chunk> m_chunks;
    size_t m_memoryOfLargeChunks = 0;  // beyond that of ordinary ones
};
