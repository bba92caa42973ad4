#include "pelionpro/core/Time/Transport.h"

#include <algorithm>
#include <cmath>

#include "platform/base/WrappedPosition.h"
#include "platform/midi/Midi.h"

namespace pelion {

namespace {

constexpr int64_t kTicksPerClock = kPnTicksPerQuarter / 24;
constexpr int64_t kTicksPerSixteenth = kPnTicksPerQuarter / 4;
// All MIDI clocks, and all beats of any meter, coincide with a step.
constexpr int64_t kTicksPerStep = 20;
static_assert(kTicksPerClock % kTicksPerStep == 0 && ticksPerBeat({1, kPnShortestBeat}) % kTicksPerStep == 0);

// In seconds.
constexpr double kInaudible = 0.003;    // smaller corrections move the clock without a jump
constexpr double kAudible = 0.01;       // songs and loops follow larger ones
constexpr double kAudiblyLate = 0.005;  // later clicks are dropped
constexpr double kOutsideIsGone = 0.6;  // longer than one clock interval at the slowest tempo
constexpr double kLatestRequest = 2;    // later ones come from before a break

constexpr double kSameTempo = 0.005;  // as in Loopback
constexpr double kRounding = 1e-5;    // of tempos, by the engine

}  // namespace

// ---- Any thread

void Transport::start(bool rewinds)
{
    // Loops that sound get their clock back, such as after editing the layout.
    if (rewinds || !isPlaying())
        m_isOfLoops = !rewinds && !m_leader && m_numSoundingLoops > 0;
    uint32_t wish = m_wish;
    while (!m_wish.compare_exchange_weak(wish, (wish | kPlays) + (rewinds ? kRewind : 0))) {}
}

void Transport::stop()
{
    m_isOfLoops = false;
    m_wish &= ~kPlays;
}

int64_t Transport::position() const
{
    return m_wish / kRewind == m_followedWish / kRewind ? int64_t(std::floor(m_ticks)) : 0;
}

void Transport::setTempoAfterSong(double bpm)
{
    if (hasSong())
        m_tempoAfterSong = bpm;
    else
        setTempo(bpm);
}

void Transport::setTempoByHand(double bpm)
{
    if (playsWithLoops())
        m_tempoAfterSong = bpm;
    else
        setTempoAfterSong(bpm);
}

bool Transport::setTempoFromOutside(double bpm)
{
    if (m_isOfLoops)
        return false;
    setTempoAfterSong(bpm);
    return true;
}

void Transport::setTempo(double bpm)
{
    m_tempoAfterSong = 0;
    tempo = bpm;
}

bool Transport::waitsForSong(const void* patch, bool isNew)
{
    const void* before = std::exchange(m_patch, patch);
    if (m_tempoAfterSong == 0 && m_meterAfterSong.load() == kNoMeter)  // otherwise the song has begun earlier
        m_patchOfSong = before;
    return isNew || patch != m_patchOfSong;
}

void Transport::setTempoOfPatch(const void* patch, double bpm, bool isNew)
{
    const bool waits = waitsForSong(patch, isNew);
    // A patch without a tempo of its own asks for the one that was tapped.
    if (playsWithLoops() && std::abs(m_tempoAfterSong / bpm - 1) < kRounding)
        return;
    if (waits)
        setTempoAfterSong(bpm);
    else
        setTempo(bpm);
}

void Transport::setMeterOfPatch(const void* patch, PnMeter bar, bool isNew)
{
    const bool waits = waitsForSong(patch, isNew) && hasSong();
    m_meterAfterSong = waits ? bar : kNoMeter;
    if (!waits)
        meter = bar;
}

void Transport::returnToTempoOfPatch()
{
    if (const double bpm = tempoOfSongs; bpm > 0 && !m_followsOutside)
        setTempoAfterSong(bpm);
}

double Transport::tempoInSong(double bpm) const
{
    const double ofLoops = m_tempoOfLoops;
    return ofLoops > 0 && bpm == m_tempoBeforeLoops ? ofLoops : bpm;
}

double Transport::latestTempo() const
{
    const double later = m_tempoAfterSong;
    return later > 0 ? later : tempo.load();
}

PnMeter Transport::latestMeter() const
{
    const PnMeter later = m_meterAfterSong;
    return later == kNoMeter ? meter.load() : later;
}

// ---- For plug-ins

void Transport::ask(Request::Kind kind, const void* leader, int32_t position, double beats, bool isInNextBlock)
{
    if (m_requests.tryAdd({kind, leader, position, beats, isInNextBlock, latestTempo(), latestMeter()}))
        ++m_numRequests;
}

void Transport::lead(const void* leader, int32_t position, double beats)
{
    ask(Request::Lead, leader, position, beats);
}

void Transport::leadNext(const void* leader)
{
    // Ahead of what ends in the same block: one press may replace a loop by another one.
    ask(Request::LeadNext, leader, -1, 0, true);
}

void Transport::endLead(const void* leader, std::optional<int32_t> position)
{
    ask(Request::EndLead, leader, position.value_or(0), 0, !position);
}

void Transport::countIn(const void* leader, int32_t position) { ask(Request::CountIn, leader, position, 0); }

void Transport::changeLoop(Loop before, Loop now)
{
    m_numSoundingLoops += int(now == Loop::Sounding) - int(before == Loop::Sounding);
    m_numLoops += int(now != Loop::Gone) - int(before != Loop::Gone);
    if (m_numLoops == 0)
        m_tempoOfLoops = 0;
}

void Transport::startWithLoop(int32_t position, double bpm)
{
    m_tempoBeforeLoops = tempoOfSongs > 0 ? tempoOfSongs.load() : latestTempo();
    m_tempoOfLoops = bpm;
    setTempo(bpm);
    lead(nullptr, position, 0);
}

// Each loop only knows the time in its own length, so one that goes on longer than the others has to be found again.
// The first one in each block decides, as others may have returned to their start.
void Transport::loopWasHeard(int32_t end, double quarters, double length, double bpm)
{
    const auto [endBefore, before] = m_heardLoop.load();
    if (endBefore == end)
        return;
    m_tempoOfHeardLoop = bpm;
    m_heardLoop = {end, float(quarters + std::round((before - quarters) / length) * length)};
}

std::optional<double> Transport::timeOfLoops(int32_t position) const
{
    constexpr int32_t longestBlock = 1 << 16;
    const auto [end, quarters] = m_heardLoop.load();
    const int32_t ahead = framesBetween(position, end);
    if (m_numSoundingLoops == 0 || ahead < 0 || ahead > longestBlock)
        return std::nullopt;
    return double(quarters) - ahead * m_tempoOfHeardLoop / (60 * m_rate);
}

std::optional<double> Transport::timeToBegin(int32_t position, int32_t end, double quarters)
{
    const auto [begin, earliest] = m_nextLoop.load();
    if (begin == position)
        return earliest;
    m_nextLoop = {end, begin == end ? std::min(earliest, float(quarters)) : float(quarters)};
    return std::nullopt;
}

bool Transport::returnsToOutside()
{
    if (m_showsOutside || m_frames > m_outsideEnds)
        return false;
    if (!isPlaying())
        start(false);
    return true;
}

void Transport::followOutside(int32_t frame, double quarters, bool begins)
{
    m_outsideEnds = m_frames + int64_t(kOutsideIsGone * m_rate);
    ask(begins ? Request::StartOutside : Request::Follow, nullptr, frame, quarters, true);
}

KxDSPSongPosition Transport::songPosition(int32_t position) const
{
    constexpr int mostTries = 8;  // the writing thread may have been interrupted
    int32_t from = 0;
    double ticks = 0;
    double perFrame = 0;
    double bpm = 0;
    PnMeter bar;
    bool followsOutside = false;
    uint32_t jumps = 0;
    int64_t endOfCountIn = 0;
    for (int tries = 0; tries < mostTries; ++tries) {
        const uint32_t before = m_shown;
        from = m_shownPosition;
        ticks = m_shownTicks;
        perFrame = m_shownTicksPerFrame;
        bpm = m_shownTempo;
        bar = m_shownMeter;
        followsOutside = m_showsOutside;
        jumps = m_shownJumps;
        endOfCountIn = m_shownEndOfCountIn;
        if (before % 2 == 0 && before == m_shown)
            break;
    }
    if (perFrame == 0) {
        bpm = tempo;
        bar = meter;
    }
    const PnMeter next = latestMeter();
    ticks += double(framesBetween(from, position)) * perFrame;
    return {perFrame > 0, bpm, ticks / double(ticksPerBeat(bar)), bar.numerator, bar.denominator, m_leader,
        followsOutside, jumps, latestTempo(), next.numerator, next.denominator, ticks < double(endOfCountIn)};
}

void Transport::show(int32_t position)
{
    ++m_shown;
    m_shownPosition = position;
    m_shownTicks = m_ticks.load();
    m_shownTicksPerFrame = m_followedWish & kPlays ? ticksPerFrame() : 0;
    m_shownTempo = tempo.load();
    m_shownMeter = meter.load();
    m_showsOutside = m_followsOutside.load();
    m_shownJumps = m_jumps.load();
    m_shownEndOfCountIn = m_endOfCountIn;
    ++m_shown;
}

// ---- Requests, in advance()

void Transport::collectRequests(int32_t position)
{
    while (auto request = m_requests.take()) {
        if (request->isInNextBlock)
            request->position = advanced(position, request->position);
        if (m_numWaiting < m_waiting.size())
            m_waiting[m_numWaiting++] = *request;
        else
            ++m_numDone;
    }
}

// Drops `count` requests from `first` on that belong to the leader, or to anybody if it is null.
void Transport::dropRequests(size_t first, size_t count, const void* leader)
{
    const auto begin = m_waiting.begin() + std::ptrdiff_t(first);
    const auto end = begin + std::ptrdiff_t(count);
    const auto left = std::remove_if(begin, end, [&](const auto& each) { return !leader || each.leader == leader; });
    std::copy(end, m_waiting.begin() + std::ptrdiff_t(m_numWaiting), left);
    m_numWaiting -= size_t(end - left);
    m_numDone += uint32_t(end - left);
}

void Transport::forgetRequests()
{
    collectRequests(0);
    dropRequests(0, m_numWaiting, nullptr);
    m_stop.reset();
}

void Transport::replaceLeader(const void* before, const void* now)
{
    if (!now)
        endLead(before, {});
    else if (m_leader == before)
        m_leader = now;
    for (auto& song : m_overtaken)
        if (song.leader == before)
            song.leader = now;
}

void Transport::forgetOvertaken(const void* leader)
{
    size_t kept = 0;
    for (auto& song : m_overtaken) {
        const void* each = song.leader.exchange(nullptr);
        if (!each || each == leader)
            continue;
        m_overtaken[kept].tempo = song.tempo;
        m_overtaken[kept].meter = song.meter;
        m_overtaken[kept++].leader = each;
    }
}

void Transport::overtake(const void* leader)
{
    if (m_overtaken.back().leader)
        forgetOvertaken(m_overtaken.front().leader);
    auto* place = std::ranges::find_if(m_overtaken, [](const auto& song) { return !song.leader; });
    place->tempo = tempo;
    place->meter = meter;
    place->leader = leader;
}

bool Transport::returnToOvertaken()
{
    const auto last =
        std::find_if(m_overtaken.rbegin(), m_overtaken.rend(), [](const auto& song) { return song.leader.load(); });
    if (last == m_overtaken.rend())
        return false;
    takeTimeOfSong(last->tempo, last->meter);
    m_leader = last->leader.exchange(nullptr);
    return true;
}

bool Transport::isOvertaken(const void* leader) const
{
    return std::ranges::any_of(m_overtaken, [&](const auto& song) { return song.leader == leader; });
}

bool Transport::hasSong() const
{
    return m_leader || std::ranges::any_of(m_overtaken, [](const auto& song) { return song.leader.load(); });
}

bool Transport::hasTempoOfLoops() const { return std::abs(m_tempoOfHeardLoop / tempo - 1) < kSameTempo; }

bool Transport::playsWithLoops() const { return isPlaying() && m_isLoopHeard && hasTempoOfLoops(); }

void Transport::stopAfterLoops()
{
    if (!m_isOfLoops || m_numLoops > 0 || m_isMetronomeOn)
        return;
    m_isOfLoops = false;
    if (returnToOvertaken())
        return;
    setPlaying(false);
    stopOutside(0);
}

// In a patch with another tempo or meter, the loops play on in their own. When that returns, so does their beat.
void Transport::returnToLoops(int32_t position)
{
    const auto time = timeOfLoops(position);
    if (!time || !isPlaying() || hasSong() || m_followsOutside)
        m_meterOfLoops = meter;
    const bool isOther = !hasTempoOfLoops() || meter.load() != m_meterOfLoops;
    if (!time || m_followsOutside)
        m_hasLeftLoops = false;
    else if (isOther)
        m_hasLeftLoops = true;
    else if (isPlaying() && !hasSong() && std::exchange(m_hasLeftLoops, false))
        moveTo(withBeatOfLoops(m_ticks, *time), 0, 0, kInaudible * m_rate * ticksPerFrame());
}

// The nearest place in the bar that the loops have at this time.
double Transport::withBeatOfLoops(double ticks, double quarters) const
{
    return ticks + std::remainder(quarters * kPnTicksPerQuarter - ticks, double(ticksPerBar(meter)));
}

// Does what is due at the next frame that is played. `late`: how many frames ago it was due.
void Transport::obey(const Request& request, int32_t frame, int32_t late)
{
    const bool plays = m_followedWish & kPlays;
    late = late < kLatestRequest * m_rate ? late : 0;
    switch (request.kind) {
    case Request::Lead:
        if (m_followsOutside)
            break;
        m_isOfLoops = !request.leader;
        if (const void* before = m_leader.exchange(request.leader); before != request.leader) {
            forgetOvertaken(request.leader);
            if (before)
                overtake(before);
            takeTimeOfSong(request.tempo, request.meter);
        }
        moveTo(request.beats * double(ticksPerBeat(meter)), late, frame, kInaudible * m_rate * ticksPerFrame());
        break;
    case Request::LeadNext:
        if (m_leader != request.leader && !isOvertaken(request.leader))
            overtake(request.leader);
        break;
    case Request::EndLead:
        if (m_countedIn == request.leader)
            m_endOfCountIn = kNoCountIn;
        forgetOvertaken(request.leader);
        if (m_leader != request.leader || returnToOvertaken())
            break;
        m_leader = nullptr;
        takeTimeAfterSong();
        m_isOfLoops = isPlaying() && m_numSoundingLoops > 0;
        if (m_isOfLoops)
            break;
        setPlaying(false);
        stopOutside(frame);
        break;
    case Request::CountIn:
        m_countedIn = request.leader;
        m_endOfCountIn =
            std::llround((m_ticks - late * ticksPerFrame()) / kTicksPerStep) * kTicksPerStep + ticksPerBar(meter);
        if (m_owesStart)
            stopOutside(frame);
        break;
    case Request::Follow:
    case Request::StartOutside:
        if (const bool begins = request.kind == Request::StartOutside; plays || begins)
            follow(request.beats * double(kPnTicksPerQuarter), frame, begins);
        break;
    }
}

// Messages of outside clocks arrive with some jitter, which is smoothed.
void Transport::follow(double ticks, int32_t frame, bool begins)
{
    constexpr double jitter = 0.005;  // in seconds
    constexpr double share = 0.125;
    constexpr double small = double(kPnTicksPerQuarter) / 4;
    const bool plays = m_followedWish & kPlays;
    if (begins && (ticks == 0 || std::abs(ticks + double(m_aheadOfOutside) - m_ticks) > small))
        m_aheadOfOutside = 0;
    ticks += double(m_aheadOfOutside);
    m_followsOutside = true;
    m_isOfLoops = false;
    m_leader = nullptr;
    for (auto& song : m_overtaken)
        song.leader = nullptr;
    const double off = ticks - m_ticks;
    const bool isClose = plays && std::abs(off) < jitter * m_rate * ticksPerFrame();
    if (begins && !isClose && std::abs(off) <= small && m_nextStep > 0)
        goOnAt(ticks, frame);
    else
        moveTo(isClose ? m_ticks + share * off : ticks, 0, frame, small);
}

// What was set meanwhile waits until the song has ended.
void Transport::takeTimeOfSong(double bpm, PnMeter bar)
{
    const double nextTempo = latestTempo();
    m_tempoAfterSong = nextTempo == bpm ? 0 : nextTempo;
    tempo = bpm;
    const PnMeter nextMeter = latestMeter();
    m_meterAfterSong = nextMeter == bar ? kNoMeter : nextMeter;
    meter = bar;
}

void Transport::takeTimeAfterSong()
{
    if (const double next = m_tempoAfterSong.exchange(0); next > 0)
        tempo = next;
    if (const PnMeter next = m_meterAfterSong.exchange(kNoMeter); next != kNoMeter)
        meter = next;
}

// Another meter begins with a bar: with the present one if that has just begun, otherwise with the next one. What plays
// runs on, only its beats are counted anew. A song counts them from its own beginning.
void Transport::beginBarOfNewMeter()
{
    const PnMeter now = meter;
    const PnMeter before = std::exchange(m_meterOfBars, now);
    if (now == before || m_leader || !(m_followedWish & kPlays))
        return;
    const auto bar = double(ticksPerBar(before));
    const auto justBegun = double(ticksPerBeat(before)) / 2;
    const int64_t first = std::llround(std::ceil((m_ticks - justBegun) / bar) * bar);
    const int64_t way = (ticksPerBar(now) - first % ticksPerBar(now)) % ticksPerBar(now);
    m_ticks = m_ticks + double(way);
    m_nextStep += way;
    m_aheadOfOutside += way;
    if (m_endOfCountIn != kNoCountIn)
        m_endOfCountIn += way;
}

void Transport::setPlaying(bool plays)
{
    uint32_t wish = m_wish;
    uint32_t next = 0;
    do {
        next = plays ? wish | kPlays : wish & ~kPlays;
    } while (!m_wish.compare_exchange_weak(wish, next));
    m_followedWish = next;
}

// ---- Time

// Goes on where it has stopped, or was started a little too early.
void Transport::goOnAt(double ticks, int32_t frame)
{
    setPlaying(true);
    m_ticks = ticks;
    ++m_jumps;
    continueOutside(frame);
}

// Plays from `ticks` on. A correction of up to `small` ticks repeats and skips no click or clock.
void Transport::moveTo(double ticks, int32_t late, int32_t frame, double small)
{
    const double now = ticks + late * ticksPerFrame();
    if ((m_followedWish & kPlays) && std::abs(now - m_ticks) <= small) {
        if (std::abs(now - m_ticks) > kAudible * m_rate * ticksPerFrame())
            ++m_jumps;
        m_ticks = now;
        return;
    }
    setPlaying(true);
    const double first = ticks - kInaudible * m_rate * ticksPerFrame();
    m_nextStep = int64_t(std::ceil(first / kTicksPerStep)) * kTicksPerStep;
    m_ticks = now;
    m_endOfCountIn = kNoCountIn;
    // What plays already begins anew with Start alone.
    if (m_nextStep != 0)
        stopOutside(frame);
    m_owesStart = true;
    ++m_jumps;
}

void Transport::stopOutside(int32_t frame)
{
    if (std::exchange(m_hasStarted, false))
        pulse(midi::Stop, frame);
}

// If the clock has jumped since they were stopped, they get its new place at the next sixteenth instead.
void Transport::continueOutside(int32_t frame)
{
    if (!m_owesStart && !std::exchange(m_hasStarted, true))
        pulse(midi::Continue, frame);
}

void Transport::followWish(int32_t position)
{
    const uint32_t wish = m_wish;
    const uint32_t before = m_followedWish;
    if (wish == before)
        return;
    ++m_jumps;
    m_followedWish = wish;
    const bool rewinds = wish / kRewind != before / kRewind;
    const auto timeOfHeard = m_isOfLoops ? timeOfLoops(position) : std::nullopt;
    if (rewinds) {
        m_ticks = 0;
        m_nextStep = 0;
        m_aheadOfOutside = 0;
        m_endOfCountIn = kNoCountIn;
        m_hasLeftLoops = false;
    }
    if (!(wish & kPlays)) {
        stopOutside(0);
        m_followsOutside = false;
        m_outsideEnds = -1;
        m_stop = position;
    } else if (timeOfHeard || ((m_isOfLoops || m_leader) && m_stop)) {
        // The loops or the song have played on meanwhile. Loops can also have begun on another beat.
        double ticks = m_ticks + framesBetween(m_stop.value_or(position), position) * ticksPerFrame();
        if (timeOfHeard)
            ticks = withBeatOfLoops(ticks, *timeOfHeard);
        moveTo(ticks, 0, 0, 0);
    } else if (m_nextStep <= 0) {
        m_ticks = 0;  // a count-in that was broken off does not go on
        m_nextStep = 0;
        m_owesStart = true;
    } else {
        continueOutside(0);
    }
}

// Plays the frames from `from` to `to` of the block. Steps are rounded up, and count-ins down: a click that came one
// block before its song would find the song's metronome still off.
void Transport::run(int32_t from, int32_t to, std::optional<Beat>& beat)
{
    if (!(m_followedWish & kPlays) || from >= to)
        return;
    const PnMeter bar = meter;
    const double perFrame = ticksPerFrame();
    const double begin = m_ticks;
    const double end = begin + (to - from) * perFrame;
    const double earliestClick = begin - kAudiblyLate * m_rate * perFrame;
    constexpr double up = 0.999;  // a step that is on a frame but for rounding stays there
    for (; double(m_nextStep) < end - up * perFrame; m_nextStep += kTicksPerStep) {
        const int32_t frame = from + std::max(int32_t((double(m_nextStep) - begin) / perFrame + up), 0);
        const bool isCountIn = m_nextStep < m_endOfCountIn;
        if (m_owesStart && !isCountIn && m_nextStep >= 0 && m_nextStep % kTicksPerSixteenth == 0) {
            m_owesStart = false;
            m_hasStarted = true;
            if (m_nextStep == 0)
                pulse(midi::Start, frame);
            else
                pulse(midi::Continue, frame, int32_t(m_nextStep / kTicksPerSixteenth));
        }
        if (m_nextStep % kTicksPerClock == 0)
            pulse(midi::Clock, frame);
        if (m_nextStep % ticksPerBeat(bar) == 0 && double(m_nextStep) >= earliestClick)
            beat = {frame, m_nextStep / ticksPerBeat(bar) % bar.numerator == 0, isCountIn};
    }
    m_ticks = end;
}

std::optional<Transport::Beat> Transport::advance(int32_t frames, double rate, int32_t position)
{
    m_rate = rate;
    m_numPlayingLoops = m_numSoundingLoops.load();
    m_isLoopHeard = timeOfLoops(position).has_value();
    if (!hasSong() && !playsWithLoops())
        takeTimeAfterSong();
    beginBarOfNewMeter();
    if (m_followsOutside && m_frames > m_outsideEnds)
        m_followsOutside = false;
    followWish(position);
    stopAfterLoops();
    returnToLoops(position);
    collectRequests(position);
    std::optional<Beat> beat;
    int32_t done = 0;
    while (true) {
        size_t next = m_numWaiting;
        int32_t due = frames;
        for (size_t i = 0; i < m_numWaiting; ++i) {
            const int32_t offset = framesBetween(position, m_waiting[i].position);
            if (offset < due) {
                due = offset;
                next = i;
            }
        }
        if (next == m_numWaiting)
            break;
        const int32_t frame = std::max(due, done);
        run(done, frame, beat);
        done = frame;
        const Request request = m_waiting[next];
        dropRequests(next, 1, nullptr);
        if (request.kind == Request::EndLead && request.leader)
            dropRequests(0, next, request.leader);
        obey(request, frame, frame - due);
    }
    run(done, frames, beat);
    show(advanced(position, frames));
    m_frames += frames;
    return beat;
}

std::optional<PnClockPulse> Transport::takePulse()
{
    const auto pulse = m_pulses.take();
    return pulse ? std::optional(PnClockPulse {pulse->status, m_frames - pulse->frame, pulse->sixteenth})
                 : std::nullopt;
}

}  // namespace pelion
