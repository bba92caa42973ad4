// Finds inputs that send back the notes that were just sent to an instrument outside, as through a cable from an output
// to an input. One such note sounds on for ever, at a rate that a busy keyboard may have, too. So it is only looked for
// after a panic.
//
// Times are in microseconds of played sound.
//
// Program changes that come back are always found, so that patches do not select each other for ever: see SentPrograms.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>

#include "platform/midi/MidiMessage.h"

class LoopWatch {
public:
    // Notes that have come back to one input since the last panic.
    struct Returns {
        uint32_t panic = 0;
        int notes = 0;
    };

    // Call after a panic. Any thread.
    void start() { m_hasPanicked = true; }

    // ---- MIDI thread

    void didSend(const CEv& event, uint64_t time)
    {
        ++m_numSent;
        if (event.isNoteOn())
            m_sent[event.data1 & 127] = {.status = event.status, .velocity = event.value7(), .time = time};
    }
    // All messages, of whatever kind.
    uint32_t numSent() const { return m_numSent; }
    // Call with each event of an input. True if it can only be a loop. `period` is the length of a JACK period.
    bool didReceive(Returns& returns, const CEv& event, uint64_t time, uint64_t period)
    {
        constexpr uint64_t second = 1'000'000;
        constexpr uint64_t timeOfCable = 10'000;  // from the buffer of the output into that of the input
        constexpr int notesOfLoop = 6;
        if (m_hasPanicked.load() && m_hasPanicked.exchange(false)) {
            m_end = time + second;
            ++m_panic;
        }
        if (time >= m_end || !event.isNoteOn())
            return false;
        const Sent& sent = m_sent[event.data1 & 127];
        const bool isSame = sent.status == event.status && sent.velocity == event.value7();
        if (!isSame || time > sent.time + 2 * period + timeOfCable)
            return false;
        if (returns.panic != m_panic)
            returns = {.panic = m_panic};
        return ++returns.notes >= notesOfLoop;
    }

private:
    struct Sent {
        uint8_t status = 0;
        uint8_t velocity = 0;
        uint64_t time = 0;
    };
    std::array<Sent, 128> m_sent {};  // the last note-on of each key
    uint32_t m_numSent = 0;
    std::atomic<bool> m_hasPanicked = false;
    uint32_t m_panic = 0;
    uint64_t m_end = 0;
};

// Recognizes program changes that the program itself has just sent, for an outside instrument of a new patch. They come
// back through a cable, through the system's port "Midi Through", and from synthesizers that report their program.
// Thread-safe. Times are those of microsecondsNow().
class SentPrograms {
public:
    void didSend(const CEv& event, uint64_t time)
    {
        if (event.kind() == midi::ProgramChange)
            m_times[placeOf(event)] = time;
    }
    bool isReturned(const CEv& event, uint64_t time) const
    {
        constexpr uint64_t longestWay = 100'000;
        if (event.kind() != midi::ProgramChange)
            return false;
        const uint64_t sentAt = m_times[placeOf(event)];
        return sentAt != 0 && time < sentAt + longestWay;
    }

private:
    static size_t placeOf(const CEv& event) { return size_t(event.channel() - 1) * midi::keyCount + event.value7(); }

    std::array<std::atomic<uint64_t>, size_t(midi::channelCount) * midi::keyCount> m_times {};  // 0: not sent yet
};
