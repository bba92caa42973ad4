// The table of MIDI ports as the MIDI layer sees them: for each slot the parser of its bytes, whether its input is
// suspended, and the guard against feedback loops. Slot 0 stands for no particular port; port n has slot n + 1. Slots
// are only added, never removed.
#pragma once

#include <atomic>
#include <bitset>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Engine/LoopWatch.h"
#include "platform/base/Published.h"
#include "platform/midi/MidiMessage.h"
#include "platform/midi/WsMIDIPortReference.h"

class ScriptRoute;

struct MidiInput {
    std::atomic<bool> isSuspended = false;
    std::atomic<bool> isLoopUnreported = false;
    std::atomic<bool> hasEnded = false;  // the MIDI thread must release what is held here
    std::atomic<bool> isOnline = false;
    std::atomic<uint64_t> wentAt = 0;           // when it last went offline, in microseconds
    std::atomic<bool> wentWithServer = false;   // together with the JACK server
    std::atomic<bool> mayReplace = false;       // a device that has just come, until it plays its first key
    std::atomic<MIDIInputUse> use = MIDIInputUse::None;
    std::atomic<ScriptRoute*> route = nullptr;  // leads through the port's script; null without a script
    MidiParser parser;

    // MIDI thread, with each channel message. Pads send notes, too: a keyboard has played more keys than these are.
    void noteUse(const CEv& event);

    // MIDI thread, with each message. True if more packets arrive than a MIDI cable can carry, as in a feedback loop. A
    // USB device sends a packet for all its fingers or sensors, whose messages arrive together. In a loop, each message
    // goes out again: numSent is the number of messages that were sent on so far.
    // The time is that of the played sound: when JACK runs freely, a song arrives many times faster than it sounds.
    bool didReceive(uint64_t time, uint32_t numSent);
    LoopWatch::Returns returns;  // MIDI thread only

    // MIDI thread only. For devices that keep saying that they are there ("active sensing"): when the last message
    // came, in the time of the played sound.
    std::optional<uint64_t> heardAt;

private:
    std::bitset<midi::keyCount> m_played;
    int m_packets = 0;
    uint64_t m_firstPacket = 0;
    std::optional<uint64_t> m_lastPacket;
    uint32_t m_numSent = 0;  // at the last packet
};

class MidiInputs {
public:
    using Slots = std::vector<std::shared_ptr<MidiInput>>;

    explicit MidiInputs(GracePeriod& events) : m_published(events) {}

    static WsMIDIPortReference portInSlot(int32_t slot);

    // MIDI thread, inside a pass. Null before the first ports, and for a slot that does not exist.
    const Slots* played() const { return m_published.get(); }
    MidiInput* played(int32_t slot) const;

    // Not real-time safe. Null for a slot that does not exist.
    std::shared_ptr<MidiInput> at(int32_t slot) const;
    // Ensures that there are slots for at least this many ports.
    void addPorts(size_t ports);
    void liftSuspensions();

private:
    mutable std::mutex m_lock;
    Slots m_slots;
    Published<Slots> m_published;  // the same, for the MIDI thread
};
