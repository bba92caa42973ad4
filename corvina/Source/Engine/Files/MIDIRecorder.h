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
    // Memory limit in bytes.
    static constexpr size_t mostMemory = 32 << 20;

    // MIDI thread. Ignores MIDI clock and similar messages.
    void add(WsMIDIPortReference port, const CEv& event, uint64_t time);

    // ---- The main thread

    // Call at least once a second.
    void collect();
    // Returns a Standard MIDI File with a track for each port. It starts at the first message.
    std::vector<uint8_t> midiFile();
    size_t memory() const { return roomForNew + m_chunks.size() * sizeOfChunk + m_memoryOfLargeChunks; }

private:
    static constexpr size_t roomForNew = 3 << 20;  // takes the longest system exclusive message
    static constexpr size_t sizeOfChunk = 128 << 10;

    // A sequence of messages. Each has the time since the previous one, the port's slot and the length, all as 7-bit
    // groups, followed by its bytes.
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
