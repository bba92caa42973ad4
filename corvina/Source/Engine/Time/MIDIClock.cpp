#include "corvina/Source/Engine/Time/MIDIClock.h"

#include <algorithm>
#include <cmath>

#include "corvina/Source/Engine/WsChannelEngine.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "pelionpro/core/PnTransport.h"
#include "platform/jack/JackClient.h"
#include "platform/midi/MidiPorts.h"

bool ClockFollower::follow(
    const Performance& performance, PNDOCUMENT project, WsMIDIPortReference port, uint8_t status, uint64_t time)
{
    constexpr uint64_t leaderIsGone = 600'000;  // longer than a clock of the slowest tempo
    // A cable from out to in brings the concert's own start back, which must not start it again and again.
    constexpr uint64_t longestEcho = 100'000;
    constexpr double noticeable = 0.1;

    const bool hasLeader = m_lastClock != 0 && time < m_lastClock + leaderIsGone;
    if (!MIDIInput {performance.clockPort}.includes({port}))
        return false;
    if (hasLeader && port != m_leader && performance.clockPort == WsMIDIPortReference::all())
        return false;
    switch (status) {
    case midi::Start:
        if (time > std::exchange(m_lastStart, time) + longestEcho || !PnTransportIsPlaying(project))
            PnTransportStart(project, true);
        return false;
    case midi::Continue: PnTransportStart(project, false); return false;
    case midi::Stop: PnTransportStop(project); return false;
    case midi::Clock: break;
    default: return false;
    }
    if (std::exchange(m_leader, port) != port || !hasLeader)
        m_tempo = {};
    m_lastClock = time;
    const auto tempo = m_tempo.clock(time);
    return tempo && std::abs(*tempo - PnTransportGetTempo(project)) >= noticeable
        && PnTransportSetTempo(project, *tempo);
}

void sendClock(const Performance* performance, PNDOCUMENT project, const JackCycle& cycle)
{
    auto* ports = WsMIDIPorts();
    while (const auto pulse = PnTransportTakePulse(project)) {
        // Clocks that were played while no server ran would come as a burst.
        const bool isStale = pulse->status == midi::Clock && pulse->framesAgo > cycle.rate / 4;
        if (!performance || !ports || isStale)
            continue;
        const auto frame = uint32_t(std::clamp<int64_t>(cycle.frames - pulse->framesAgo, 0, cycle.frames - 1));
        const auto& channels = performance->clockedChannels;
        for (auto channel = channels.begin(); channel != channels.end(); ++channel) {
            const WsMIDIPortReference port = (*channel)->MIDIOutputPort;
            const auto isThere = [port](const auto& other) { return other->MIDIOutputPort.load() == port; };
            if (port.type == WsMIDIPortReference::Hardware && std::none_of(channels.begin(), channel, isThere))
                ports->send(port.index - 1, {&pulse->status, 1}, cycle.timeOf(frame));
        }
    }
}
