#include "corvina/Source/Engine/Time/MIDIClock.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>

#include "corvina/Source/Engine/WsChannelEngine.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "pelionpro/core/Time/PnSong.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "platform/jack/JackClient.h"
#include "platform/midi/MidiPorts.h"

namespace {

void sendStatus(WsMIDIPortReference port, uint8_t status, uint64_t time)
{
    if (auto* ports = WsMIDIPorts())
        ports->send(port.index - 1, {&status, 1}, time);
}

}  // namespace

bool ClockFollower::follow(
    const Performance& performance, PNDOCUMENT project, WsMIDIPortReference port, uint8_t status, Moment moment)
{
    constexpr uint64_t leaderIsGone = 600'000;  // longer than one clock interval at the slowest tempo
    // If the output is connected back to the input, the concert receives its own start message. Ignore it.
    constexpr uint64_t longestEcho = 100'000;
    constexpr double noticeable = 0.1;

    const uint64_t time = moment.time;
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
    const auto tempo = m_tempo.clock(moment.played);
    return tempo && std::abs(*tempo - PnTransportGetTempo(project)) >= noticeable
        && PnTransportSetTempo(project, *tempo);
}

void ClockSender::send(const Performance* performance, PNDOCUMENT project, const JackCycle& cycle)
{
    const auto meter = PnSong_GetMeter(project);
    const int clocksPerBar = std::max(4 * clocksPerBeat * meter.numerator / meter.denominator, 1);
    if (std::exchange(m_project, project) != project) {
        stopStarted(cycle.timeOf(0));
        m_numClocks = clocksPerBeat;
    }
    while (const auto pulse = PnTransportTakePulse(project)) {
        // Do not send a burst of clocks that were played while no server was running.
        if (pulse->status == midi::Clock && pulse->framesAgo > cycle.rate / 4)
            continue;
        const auto time =
            cycle.timeOf(uint32_t(std::clamp<int64_t>(cycle.frames - pulse->framesAgo, 0, cycle.frames - 1)));
        if (pulse->status == midi::Clock) {
            ++m_numClocks;
        } else if (pulse->status != midi::Stop) {
            m_lastStart = pulse->status;
            m_numClocks = 0;
            for (auto& started : m_started)
                started.nextClock = 1;
        }
        for (size_t i = 0; performance && i < performance->clockedChannels.size(); ++i) {
            const auto before = std::span(performance->clockedChannels).first(i);
            const WsMIDIPortReference port = performance->clockedChannels[i]->MIDIOutputPort;
            const auto isThere = [port](const auto& other) { return other->MIDIOutputPort.load() == port; };
            if (port.type == WsMIDIPortReference::Hardware && std::ranges::none_of(before, isThere))
                sendPulse(port, pulse->status, time, clocksPerBar);
        }
        if (pulse->status == midi::Stop)
            stopStarted(time);
    }
}

void ClockSender::sendPulse(WsMIDIPortReference port, uint8_t status, uint64_t time, int clocksPerBar)
{
    const auto started = std::ranges::find(m_started, port, &Started::port);
    if (status == midi::Stop) {
        std::erase_if(m_started, [port](const Started& each) { return each.port == port; });
    } else if (started == m_started.end() && m_numClocks < clocksPerBeat && m_started.size() < mostPorts) {
        m_started.push_back({port, m_numClocks + 1});
        if (status == midi::Clock)
            sendStatus(port, m_lastStart, time);
    } else if (started != m_started.end() && status == midi::Clock) {
        if ((m_numClocks - started->nextClock) % clocksPerBar != 0)
            return;
        started->nextClock = m_numClocks + 1;
    }
    sendStatus(port, status, time);
}

void ClockSender::stopStarted(uint64_t time)
{
    for (const auto& [port, nextClock] : m_started)
        sendStatus(port, midi::Stop, time);
    m_started.clear();
}
