#include "corvina/Source/Engine/Time/MIDIClock.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>

#include "corvina/Source/Engine/WsChannelEngine.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "pelionpro/core/Time/PnSong.h"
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
    constexpr int clocksPerQuarter = 24;

    const uint64_t time = moment.time;
    const bool hasLeader = m_lastClock != 0 && time < m_lastClock + leaderIsGone;
    if (!MIDIInput {performance.clockPort}.includes({port}))
        return false;
    if (hasLeader && port != m_leader && performance.clockPort == WsMIDIPortReference::all())
        return false;
    switch (status) {
    case midi::Start: {
        const bool isEcho = time <= std::exchange(m_lastStart, time) + longestEcho && PnTransportIsPlaying(project);
        m_nextClock = isEcho ? unknown : 0;
        // The song begins with the next clock. If none has come yet, that can take long.
        m_startsAtClock = !isEcho && hasLeader;
        m_song = Song::Starting;
        if (!isEcho && !hasLeader)
            PnTransportStart(project, true);
        return false;
    }
    case midi::Continue:
        if (m_nextClock == unknown)
            m_nextClock = std::llround(double(PnSong_SPL(project)) * clocksPerQuarter / kPnTicksPerQuarter);
        m_song = Song::Starting;
        PnTransportStart(project, false);
        return false;
    case midi::Stop:
        m_startsAtClock = false;
        m_song = Song::Stopped;
        PnTransportStop(project);
        return false;
    case midi::Clock: break;
    default: return false;
    }
    if (m_nextClock != unknown && m_song != Song::Stopped) {
        if (std::exchange(m_song, Song::Playing) == Song::Playing && !hasLeader) {
            // It has played on while its cable was loose.
            const double clocksPerMicrosecond = PnTransportGetTempo(project) * clocksPerQuarter / 60e6;
            m_nextClock += std::llround(double(time - m_lastClock) * clocksPerMicrosecond) - 1;
        }
        const bool starts = std::exchange(m_startsAtClock, false);
        // The first clocks may be those of an echo.
        if (starts || time > m_lastStart + longestEcho)
            PnTransportFollow(project, moment.frame, double(m_nextClock) / clocksPerQuarter, starts);
        ++m_nextClock;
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
        } else if (pulse->status == midi::Stop) {
            m_numClocks = clocksPerBeat;
        } else {
            m_lastStart = *pulse;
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
            sendStart(port, time);
    } else if (started != m_started.end() && status == midi::Clock) {
        if ((m_numClocks - started->nextClock) % clocksPerBar != 0)
            return;
        started->nextClock = m_numClocks + 1;
    }
    if (status == midi::Start || status == midi::Continue)
        sendStart(port, time);
    else
        sendStatus(port, status, time);
}

void ClockSender::sendStart(WsMIDIPortReference port, uint64_t time) const
{
    constexpr int32_t lastPosition = 0x3FFF;
    const int32_t position = m_lastStart.sixteenth;
    if (auto* ports = WsMIDIPorts(); ports && position != PnClockPulse::kNoJump && position <= lastPosition) {
        const uint8_t message[] {midi::SongPosition, uint8_t(position & 0x7F), uint8_t(position >> 7)};
        ports->send(port.index - 1, message, time);
    }
    sendStatus(port, m_lastStart.status, time);
}

void ClockSender::stopStarted(uint64_t time)
{
    for (const auto& [port, nextClock] : m_started)
        sendStatus(port, midi::Stop, time);
    m_started.clear();
}
