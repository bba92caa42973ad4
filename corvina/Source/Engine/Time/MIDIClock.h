// MIDI clock in and out of a concert. On the MIDI thread.
#pragma once

#include "corvina/Source/Engine/Performance.h"
#include "corvina/Source/Engine/Time/TempoMeasures.h"
#include "pelionpro/core/PnTypes.h"

struct JackCycle;

// Has the transport follow the clock, start, continue and stop that come in at the concert's clock port. Of all ports,
// the one whose clock was there first counts, until it stops.
class ClockFollower {
public:
    // When a message has come in, in microseconds: by the clock, and by the sound that has been played until then. They
    // drift apart where the sound is interrupted, and the transport goes by the second.
    struct Moment {
        uint64_t time = 0;
        uint64_t played = 0;
    };
    // True when the tempo has been set.
    bool follow(
        const Performance& performance, PNDOCUMENT project, WsMIDIPortReference port, uint8_t status, Moment moment);

private:
    ClockTempo m_tempo;
    WsMIDIPortReference m_leader = WsMIDIPortReference::none();
    uint64_t m_lastClock = 0;
    uint64_t m_lastStart = 0;
};

// Sends the pulses of what has been played to the external instruments of the current node, each port once, and each
// pulse at its frame.
//
// Nodes change apart from the transport. So an instrument that has been started is stopped with the transport whatever
// node is current by then, and one that comes within a beat of the start is started, too.
class ClockSender {
public:
    ClockSender() { m_started.reserve(mostPorts); }
    // Once in each cycle. Both may be null; another project, or none, stops what the one before has started.
    void send(const Performance* performance, PNDOCUMENT project, const JackCycle& cycle);

private:
    static constexpr size_t mostPorts = 256;
    static constexpr int clocksPerBeat = 24;

    void sendPulse(WsMIDIPortReference port, uint8_t status, uint64_t time);
    void stopStarted(uint64_t time);

    PNDOCUMENT m_project = nullptr;              // only compared
    std::vector<WsMIDIPortReference> m_started;  // never grows
    uint8_t m_lastStart = 0;                     // or continue
    int m_clocksSinceStart = clocksPerBeat;      // counted no further
};
