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

constexpr int clocksPerQuarter = 24;
// In microseconds.
constexpr uint64_t clockIsGone = 600'000;  // longer than one clock interval at the slowest tempo
constexpr uint64_t longestEcho = 100'000;

bool canBeEchoOfStart(uint64_t time, const SentClock& sent)
{
    return sent.start != 0 && time <= sent.start + longestEcho;
}

}  // namespace

bool ClockFollower::hasLeader(uint64_t time) const { return m_lastClock != 0 && time < m_lastClock + clockIsGone; }

// Of another port than the leader.
bool ClockFollower::canStartSong(uint64_t time) const
{
    return !hasLeader(time) || m_nextClock == unknown || m_song == Song::Stopped;
}

// Of a port that does not lead.
bool ClockFollower::isEcho(
    PNDOCUMENT project, WsMIDIPortReference port, uint8_t status, Moment moment, const SentClock& sent)
{
    const bool isSending = sent.clock != 0 && moment.time <= sent.clock + clockIsGone;
    if (status == midi::Clock)
        return isSending && isEchoOfClock(project, port, moment, sent);
    const bool isOfStart = canBeEchoOfStart(moment.time, sent);
    if (isOfStart)
        m_follower = port;
    // A computer that follows this one also stops and continues to correct its position.
    return isOfStart || (isSending && PnTransportIsPlaying(project) && port == m_follower);
}

// An echo has this program's own tempo, soon after that has changed or started anew. The longer a clock is heard, the
// smaller a difference tells.
bool ClockFollower::isEchoOfClock(PNDOCUMENT project, WsMIDIPortReference port, Moment moment, const SentClock& sent)
{
    constexpr double differenceInBeats = 0.03;
    constexpr int mostBeats = 16;
    const double tempo = PnTransportGetPlayedTempo(project);
    const bool isGone = moment.time > m_suspect.lastClock + clockIsGone;
    const bool isNew = m_suspect.port == WsMIDIPortReference::none() || m_suspect.since < sent.start;
    if (isNew || isGone || m_suspect.ownTempo != tempo)
        m_suspect = {port, tempo, moment.time};
    if (port != m_suspect.port)
        return true;
    m_suspect.lastClock = moment.time;
    if (moment.time < m_suspect.since + longestEcho)
        return true;
    if (!m_suspect.tempo.clock(moment.played))
        return true;
    m_suspect.ahead += m_suspect.tempo.meanOfBeat() / tempo - 1;
    const bool isOther = std::abs(m_suspect.ahead) > differenceInBeats;
    if (isOther || ++m_suspect.numBeats == mostBeats)
        m_suspect = {};
    return !isOther;
}

void ClockFollower::locate(
    const Performance& performance, WsMIDIPortReference port, int32_t sixteenth, uint64_t time, const SentClock& sent)
{
    if (MIDIInput {performance.clockPort}.includes({port})
        && (port == m_leader || (canStartSong(time) && !canBeEchoOfStart(time, sent))))
        m_wantedClock = int64_t(sixteenth) * clocksPerQuarter / 4;
}

bool ClockFollower::follow(const Performance& performance, PNDOCUMENT project, WsMIDIPortReference port, uint8_t status,
    Moment moment, const SentClock& sent)
{
    constexpr double noticeable = 0.1;

    const uint64_t time = moment.time;
    const bool hasLeader = this->hasLeader(time);
    const bool startsSong = status == midi::Start || status == midi::Continue;
    const bool isOfSong = startsSong || status == midi::Clock || status == midi::Stop;
    if (!isOfSong || !MIDIInput {performance.clockPort}.includes({port}))
        return false;
    // A former leader that has stopped may itself follow by now, and send this program's clock back.
    const bool hasStartedSince = PnTransportIsPlaying(project) && m_lastClock < sent.start;
    const bool leads = port == m_leader && (m_song != Song::Stopped || (hasLeader && !hasStartedSince));
    const bool canTakeOver = startsSong ? canStartSong(time) : !hasLeader;
    if (!leads && ((port != m_leader && !canTakeOver) || isEcho(project, port, status, moment, sent)))
        return false;
    m_follower = WsMIDIPortReference::none();
    if (startsSong)
        m_tempo = {};  // its clock can begin anew
    if (status != midi::Stop && std::exchange(m_leader, port) != port) {
        m_tempo = {};
        m_nextClock = unknown;  // until it starts its song
    }
    switch (status) {
    case midi::Start: {
        m_wantedClock.reset();
        // If the output is connected back to the input, the concert receives its own start message. Ignore it.
        const bool isEcho = time <= std::exchange(m_lastStart, time) + longestEcho && PnTransportIsPlaying(project);
        m_nextClock = isEcho ? unknown : 0;
        // The song begins with the next clock. If none has come yet, that can take long.
        m_waitsForClock = !isEcho && hasLeader;
        m_begins = !isEcho;
        m_song = Song::Starting;
        if (!isEcho && !hasLeader)
            PnTransportStart(project, true);
        return false;
    }
    case midi::Continue:
        m_waitsForClock = hasLeader;
        m_begins = true;
        if (const auto wanted = std::exchange(m_wantedClock, {}))
            m_nextClock = *wanted;
        else if (m_nextClock == unknown)
            m_nextClock =
                std::llround(double(std::max<int64_t>(PnSong_SPL(project), 0)) * clocksPerQuarter / kPnTicksPerQuarter);
        m_song = Song::Starting;
        if (!hasLeader)
            PnTransportStart(project, false);
        return false;
    case midi::Stop:
        m_song = Song::Stopped;
        PnTransportStop(project);
        return false;
    default: break;
    }
    if (m_nextClock != unknown && m_song != Song::Stopped) {
        const bool playedOn = std::exchange(m_song, Song::Playing) == Song::Playing;
        if (!playedOn || !hasLeader)
            m_lostClocks = {};
        if (playedOn && !hasLeader) {
            // It has played on while its cable was loose.
            const double clocksPerMicrosecond = PnTransportGetTempo(project) * clocksPerQuarter / 60e6;
            m_nextClock += std::llround(double(time - m_lastClock) * clocksPerMicrosecond) - 1;
        }
        const auto lost = m_lostClocks.clock(time, m_meanTempo);
        m_nextClock += lost.value_or(0);
        // The first clocks may be those of an echo.
        if (lost && (m_waitsForClock || time > m_lastStart + longestEcho)) {
            const bool begins = std::exchange(m_begins, false);
            PnTransportFollow(project, moment.frame, double(m_nextClock) / clocksPerQuarter, begins);
        }
        ++m_nextClock;
    }
    if (!hasLeader)
        m_tempo = {};
    m_lastClock = time;
    const auto beat = m_tempo.clock(moment.played);
    if (!beat)
        return false;
    // USB delays clocks by up to a millisecond, and echoes can click at each change of the tempo. So average beats that
    // are nearly the same, but not the one within which the tempo has changed.
    const bool isSteady = std::abs(*beat / m_meanTempo - 1) < 0.005;
    m_steadyBeats = isSteady ? std::min(m_steadyBeats + 1, 8) : 0;
    m_meanTempo = std::lerp(m_meanTempo, *beat, 1.0 / std::max(m_steadyBeats, 1));
    return std::abs(m_meanTempo - PnTransportGetTempo(project)) >= noticeable
        && PnTransportSetTempoFromOutside(project, m_meanTempo);
}

void ClockSender::send(const Performance* performance, PNDOCUMENT project, const JackCycle& cycle)
{
    const auto meter = PnSong_GetMeter(project);
    const int clocksPerBar = std::max(4 * clocksPerBeat * meter.numerator / meter.denominator, 1);
    if (std::exchange(m_project, project) != project) {
        stopStarted(performance, cycle.timeOf(0));
        m_startClock = m_numClocks - clocksPerBeat;
    }
    while (const auto pulse = PnTransportTakePulse(project)) {
        const auto time =
            cycle.timeOf(uint32_t(std::clamp<int64_t>(cycle.frames - pulse->framesAgo, 0, cycle.frames - 1)));
        if (pulse->status == midi::Clock) {
            ++m_numClocks;
            // Do not send a burst of clocks that were played while no server was running.
            if (pulse->framesAgo > cycle.rate / 4)
                continue;
        } else if (pulse->status == midi::Stop) {
            m_startClock = m_numClocks - clocksPerBeat;
        } else {
            m_lastStart = *pulse;
            if (pulse->status == midi::Start)
                m_numClocks = 0;
            else if (pulse->sixteenth != PnClockPulse::kNoJump)
                m_numClocks = int64_t(pulse->sixteenth) * clocksPerBeat / 4;
            m_startClock = m_numClocks;
        }
        for (size_t i = 0; performance && i < performance->clockedChannels.size(); ++i) {
            const auto before = std::span(performance->clockedChannels).first(i);
            const WsMIDIPortReference port = performance->clockedChannels[i]->MIDIOutputPort;
            const auto isThere = [port](const auto& other) { return other->MIDIOutputPort.load() == port; };
            if (port.type == WsMIDIPortReference::Hardware && std::ranges::none_of(before, isThere))
                sendPulse(port, pulse->status, time, clocksPerBar);
        }
        if (pulse->status == midi::Stop)
            stopStarted(performance, time);
    }
}

void ClockSender::sendToPort(WsMIDIPortReference port, std::span<const uint8_t> message, uint64_t time)
{
    if (auto* ports = WsMIDIPorts())
        ports->send(port.index - 1, message, time);
}

void ClockSender::sendPulse(WsMIDIPortReference port, uint8_t status, uint64_t time, int clocksPerBar)
{
    auto instrument = std::ranges::find(m_instruments, port, &Instrument::port);
    if (instrument == m_instruments.end()) {
        if (m_instruments.size() == mostPorts)
            return;
        instrument = m_instruments.insert(instrument, {port});
    }
    if (status == midi::Stop) {
        instrument->isPlaying = false;
        return sendStatus(port, status, time);
    }
    const bool joins = !instrument->isPlaying && m_numClocks < m_startClock + clocksPerBeat;
    if (status != midi::Clock || joins)
        sendStart(*instrument, time);
    if (status != midi::Clock)
        return;
    if (instrument->isPlaying) {
        if ((m_numClocks - instrument->nextClock) % clocksPerBar != 0)
            return;
        instrument->nextClock = m_numClocks + 1;
    }
    sendStatus(port, status, time);
}

void ClockSender::sendStatus(WsMIDIPortReference port, uint8_t status, uint64_t time)
{
    (status == midi::Clock ? m_sent.clock : m_sent.start) = time;
    m_output(port, {&status, 1}, time);
}

void ClockSender::sendStart(Instrument& instrument, uint64_t time)
{
    constexpr int32_t lastPosition = 0x3FFF;
    const int32_t position = m_lastStart.sixteenth;
    const bool jumps = position != PnClockPulse::kNoJump;
    if (jumps && instrument.isPlaying)
        sendStatus(instrument.port, midi::Stop, time);  // it was unplugged at the last one
    if (jumps && position <= lastPosition) {
        const uint8_t message[] {midi::SongPosition, uint8_t(position & 0x7F), uint8_t(position >> 7)};
        m_output(instrument.port, message, time);
    }
    // One that was never started can stand anywhere in its pattern.
    const uint8_t status = instrument.nextClock == 0 && !jumps ? uint8_t(midi::Start) : m_lastStart.status;
    if (jumps)
        instrument.nextClock = m_startClock + 1;
    else if (status == midi::Start)
        instrument.nextClock = 1;
    instrument.isPlaying = true;
    sendStatus(instrument.port, status, time);
}

void ClockSender::stopStarted(const Performance* performance, uint64_t time)
{
    for (auto& instrument : m_instruments) {
        const auto isIt = [&](const OutsidePort& online) { return online.port == instrument.port; };
        if (performance && std::ranges::none_of(performance->outsidePorts, isIt))
            continue;  // it is unplugged, and will play on with the next clock
        if (std::exchange(instrument.isPlaying, false))
            sendStatus(instrument.port, midi::Stop, time);
    }
}
