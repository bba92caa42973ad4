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
    // `time` is in microseconds. True when the tempo has been set.
    bool follow(
        const Performance& performance, PNDOCUMENT project, WsMIDIPortReference port, uint8_t status, uint64_t time);

private:
    ClockTempo m_tempo;
    WsMIDIPortReference m_leader = WsMIDIPortReference::none();
    uint64_t m_lastClock = 0;
    uint64_t m_lastStart = 0;
};

// Sends the pulses of what has been played in this cycle to the external instruments of the current node, each port
// once, and each pulse at its frame.
void sendClock(const Performance* performance, PNDOCUMENT project, const JackCycle& cycle);
