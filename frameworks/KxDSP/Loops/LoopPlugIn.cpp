/*
 * Gives plug-ins that play loops their shared controls, and the arithmetic that keeps a loop in
 * time with the song. Buttons set bits in m_presses, which takePress() collects while processing;
 * other controls keep their values in the base class. beginBlock() has to come first in each
 * block, as it sets the position that later calls use. Count-ins are a number of remaining frames,
 * set by beginCountIn() or waitForBar() and used up by countIn(). Corrections are returned as a
 * way in frames, positive for forwards, and it is up to the caller to jump.
 */
#include "frameworks/KxDSP/Loops/LoopPlugIn.h"

#include <algorithm>
#include <cmath>

#include "frameworks/KxDSP/Loops/Press.h"
#include "frameworks/KxDSP/PlugInfo.h"
#include "platform/base/Clock.h"
#include "platform/base/WrappedPosition.h"

namespace {

using Scale = KxDSPControl::Scale;

constexpr double kLowestLevel = -60;  // in dB; below is silence
constexpr double kInaudible = 0.003;  // in seconds; by so little a sound can be out of time

}  // namespace

LoopPlugIn::LoopPlugIn(uint32_t plugInID, std::span<const KxDSPControl> controls)
    : ControlledPlugIn(plugInID, controls)
{
}

KxDSPControl LoopPlugIn::button(std::string name)
{
    return {std::move(name), "", "", Scale::Switch, 1, 0, 1, 0, ControlFlag::Momentary, false};
}

// The count must exceed the highest shared control number. Entries that are not filled here stay
// unused, with a limit of 0, until a derived class describes them.
std::vector<KxDSPControl> LoopPlugIn::sharedControls(size_t count)
{
    std::vector<KxDSPControl> controls(count);
    controls[Play] = {"Play", "", "", Scale::Switch, 1, 0, 1, 0, 0, false};
    controls[ReturnToStart] = button("Return to Start");
    // 660 steps for 66 dB make 0.1 dB each, so the default of 0 dB is the value 600.
    controls[Level] = {"Level", "", "dB", Scale::Linear, 660, kLowestLevel, 6, 0};
    controls[Metronome] = {"Metronome", "", "", Scale::Switch, 1, 0, 1, 0, 0, false};
    controls[CountIn] = {"Count In", "", "", Scale::Switch, 1, 0, 1, 0};
    controls[Sync] = {"Sync", "", "", Scale::Switch, 1, 0, 1, 0};
    return controls;
}

void LoopPlugIn::SetControlValue(int32_t control, int32_t value)
{
    m_press = Press::latest();
    if (control == Play && value > 0)
        m_startTime = microsecondsNow();
    if (GetControlFlags(control) & ControlFlag::Momentary) {
        // The value of a button is never stored and stays 0. Its number must be below 32 to have a
        // bit, and presses that follow each other before takePress() count as one.
        if (value > 0)
            m_presses |= 1U << control;
        return;
    }
    const int32_t before = GetControlValue(control);
    ControlledPlugIn::SetControlValue(control, value);
    // Where the setting is stored, the plug-in obeys it while it plays.
    const bool isStored = !(GetControlFlags(control) & ControlFlag::NotSaved);
    // Compares with the value before, so that setting the same value again sends no second
    // request.
    if (control == Metronome && !isStored && GetControlValue(control) != before)
        request(value > 0 ? HostRequest::MetronomeOn : HostRequest::MetronomeOff);
    if (control == Sync)
        ++m_view->bufferChanges;  // times are now in another unit
}

int32_t LoopPlugIn::GetInfo(int32_t selector) const
{
    return selector == kInfoStillSounds ? int32_t(m_isRunning) : ControlledPlugIn::GetInfo(selector);
}

void LoopPlugIn::SetSampleRate(float rate)
{
    m_sampleRate = rate;
    m_view->sampleRate = m_sampleRate;
}

// ---- The real-time thread ------------------------------------------------------------------------------------------

void LoopPlugIn::beginBlock(const KxDSPProcessRecord& block)
{
    // It was bypassed, or the machine was overloaded. Only now does the song show where it has gone on.
    if (std::exchange(m_hasPaused, block.position != m_endOfBlock))
        m_jumpsOfSong.reset();
    m_now = block.position;
    m_endOfBlock = advanced(block.position, block.frames);
    m_lastWholePress = Press::lastWholeOne(block.position);
}

bool LoopPlugIn::takePress(int32_t control)
{
    const uint32_t bit = 1U << control;
    // The bit stays set until the press is whole. Clearing it atomically returns whether it was
    // still set, so a press is taken once, and those of other buttons are kept.
    return (m_presses & bit) && isPressWhole() && (m_presses.fetch_and(~bit) & bit);
}

void LoopPlugIn::moveControl(int32_t control, int32_t value)
{
    // Bypasses the override above, which would take this for a press by the user and might send a
    // request to the host.
    ControlledPlugIn::SetControlValue(control, value);
    if (host())
        host()->AutomationEvent(control, AutomationHint::PlugInMoved);
}

void LoopPlugIn::request(int32_t what) const
{
    if (host())
        host()->AutomationEvent(what, AutomationHint::PlugInMoved);
}

KxDSPSongPosition LoopPlugIn::song(int32_t position) const
{
    const KxDSPSongClock* clock = songClock();
    return clock ? clock->songPosition(position) : KxDSPSongPosition {.tempo = m_tempo, .nextTempo = m_tempo};
}

// While another one leads, the tempo and metre that would apply under this plug-in's lead are the
// next ones.
KxDSPSongPosition LoopPlugIn::asLeader(KxDSPSongPosition song) const
{
    if (song.leader != host()) {
        song.tempo = song.nextTempo;
        song.beatsPerBar = song.nextBeatsPerBar;
        song.beatUnit = song.nextBeatUnit;
    }
    return song;
}

// Four beats per bar at two beats per second and 48000 Hz give 96000 frames.
double LoopPlugIn::framesPerBar(const KxDSPSongPosition& song, double sampleRate)
{
    return song.beatsPerBar * sampleRate / song.beatsPerSecond();
}

bool LoopPlugIn::areWholeBars(int64_t frames, const KxDSPSongPosition& song) const
{
    // The remainder is the signed distance to the nearest multiple, so slightly too short counts
    // like slightly too long. At 48000 Hz, 144 frames are tolerated.
    return std::abs(std::remainder(double(frames), framesPerBar(song, m_sampleRate))) <= kInaudible * m_sampleRate;
}

int64_t LoopPlugIn::framesToBar(const KxDSPSongPosition& song, double sampleRate)
{
    const double bars = song.beats / song.beatsPerBar;
    const double next = std::ceil(bars - 1e-6);  // a position that is a bar but for rounding counts as that bar
    // With four beats per bar, beat 5 is bar 1.25, so 0.75 bars are left. Just after a bar, the
    // tolerance makes the difference negative, hence the maximum with 0.
    return std::max(std::llround((next - bars) * framesPerBar(song, sampleRate)), 0LL);
}

// Returns the frame nearest to the given one that would put frame 0 on a grid line of the song.
// With a step of 96000 and the song 24000 past a line, frame 100000 gives 120000. The result can
// be negative.
int64_t LoopPlugIn::placeOnGrid(int64_t frame, const KxDSPSongPosition& song, double beats) const
{
    const double step = beats * m_sampleRate / song.beatsPerSecond();
    const double sinceStep = std::fmod(song.beats, beats) / beats * step;
    return std::llround(std::round((double(frame) - sinceStep) / step) * step + sinceStep);
}

// Such that a loop begins anew on a bar of the song: on a beat, if it has no whole bars. One that has no whole beats
// either is not in the song's tempo, and left alone.
int64_t LoopPlugIn::wayBeforeSeam(int64_t toSeam, int64_t length, const KxDSPSongPosition& song) const
{
    constexpr double nearSeam = 0.2;      // in seconds
    constexpr double tempoError = 0.005;  // the tempo of an outside clock is measured
    const double beatsOfLoop = double(length) / m_sampleRate * song.beatsPerSecond();
    const auto hasWhole = [&](double beats) {
        const double times = beatsOfLoop / beats;
        return std::round(times) > 0 && std::abs(times - std::round(times)) < tempoError * times;
    };
    if (!hasWhole(1))
        return 0;
    // Counts frames from the seam, so that the seam lands on the grid. With bars of 96000 frames,
    // 5000 frames before the seam and 7000 before the bar, the nearest place is -7000, and the way
    // is -2000: back by 2000, and both come together.
    const int64_t way = placeOnGrid(-toSeam, song, hasWhole(song.beatsPerBar) ? song.beatsPerBar : 1) + toSeam;
    // Corrects only shortly before the seam. A way forwards brings the seam closer, so it is
    // subtracted first; a way back is not.
    return double(toSeam - std::max<int64_t>(way, 0)) < nearSeam * m_sampleRate ? way : 0;
}

int64_t LoopPlugIn::wayToSong(
    int64_t frame, int64_t lengthOfLoop, bool hasJumped, const KxDSPSongPosition& song) const
{
    int64_t way = 0;
    if (hasJumped)
        way = placeInSong(frame, song) - frame;
    else if (lengthOfLoop > 0)
        way = wayBeforeSeam(lengthOfLoop - frame, lengthOfLoop, song);
    // Smaller deviations are left alone, as a jump would gain nothing audible.
    return double(std::abs(way)) > kInaudible * m_sampleRate ? way : 0;
}

void LoopPlugIn::beginCountIn(int32_t position, bool leads, double beats)
{
    auto now = song(position);
    m_waitsForSong = now.isPlaying;
    // The wait runs in the current tempo, so it is computed before asLeader() may replace that
    // with the next one for the bar of the count-in.
    const int64_t wait = now.isPlaying ? framesToBar(now, m_sampleRate) : 0;
    const int32_t begin = advanced(position, int32_t(wait));
    leads = leads || !now.isPlaying;
    if (leads)
        now = asLeader(now);
    m_framesOfCountIn = wait + int64_t(framesPerBar(now, m_sampleRate));
    KxDSPSongClock* clock = songClock();
    // The lead begins one bar early, so that the song reaches the given beats when the count-in
    // ends.
    if (clock && leads)
        clock->lead(host(), begin, beats - now.beatsPerBar);
    if (clock)
        clock->countIn(host(), begin);
}

void LoopPlugIn::waitForBar(int32_t position)
{
    // In seconds. Another machine can send its Start a moment before the message that starts the song.
    constexpr double justBegun = 0.05;
    const auto now = song(position);
    const int64_t wait = framesToBar(now, m_sampleRate);
    // A running count-in is kept if it ends whole bars away from the next bar, and thus on a bar
    // itself.
    if (m_framesOfCountIn && areWholeBars(*m_framesOfCountIn - wait, now))
        return;  // it waits for one already
    // At 48000 Hz, a bar that began less than 2400 frames ago still counts, and playing starts at
    // once.
    const bool isLate = !isOn(CountIn) && framesPerBar(now, m_sampleRate) - double(wait) < justBegun * m_sampleRate;
    m_framesOfCountIn = isLate ? 0 : wait;
}

void LoopPlugIn::cancelCountIn()
{
    // Ends the lead only if a count-in was running, so calling this without one does nothing.
    if (std::exchange(m_framesOfCountIn, std::nullopt) && songClock())
        songClock()->endLead(host(), m_now);
}

bool LoopPlugIn::waitsForEndedSong() const { return isCountingIn() && m_waitsForSong && !song(m_now).isPlaying; }

bool LoopPlugIn::hasLostCountIn() const
{
    const auto now = song(m_now);
    return isCountingIn() && !m_waitsForSong && now.isPlaying && !now.leader && !now.followsOutside;
}

// Call it once per block. Returns the frame in this block at which the count-in ends: with 700
// frames left and blocks of 512, first nothing, then 188. If it ends exactly with the block, the
// next call returns 0.
std::optional<int32_t> LoopPlugIn::countIn(int32_t frames)
{
    if (!m_framesOfCountIn)
        return std::nullopt;
    if (*m_framesOfCountIn >= frames) {
        *m_framesOfCountIn -= frames;
        return std::nullopt;
    }
    return int32_t(*std::exchange(m_framesOfCountIn, std::nullopt));
}

void LoopPlugIn::applyLevel(float* left, float* right, int32_t frames)
{
    // The count is read before the value, so a change in between is noticed in the next block. The
    // lowest value is silence rather than -60 dB.
    if (const uint32_t changes = numChanges(); std::exchange(m_levelChanges, changes) != changes)
        m_wantedLevel = GetControlValue(Level) == 0 ? 0 : float(std::pow(10, quantity(Level) / 20));
    if (m_level == 1 && m_wantedLevel == 1)
        return;
    const float step = float(1 / (4 * kDeclickSeconds * m_sampleRate));
    for (int32_t i = 0; i < frames; ++i) {
        // The clamp reaches the wanted level exactly, which the comparison with 1 above relies on.
        // From silence to 0 dB takes four times kDeclickSeconds.
        m_level += std::clamp(m_wantedLevel - m_level, -step, step);
        left[i] *= m_level;
        if (right)
            right[i] *= m_level;
    }
}
