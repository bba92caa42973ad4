#include "frameworks/KxDSP/Loops/LoopPlugIn.h"

#include <algorithm>
#include <cmath>

#include "platform/base/WrappedPosition.h"

namespace {

using Scale = KxDSPControl::Scale;

constexpr int32_t kStillSounds = 524;
constexpr double kLowestLevel = -60;  // in dB; below is silence

// Maximum delay until the main thread starts the song. A count-in starts this much later, so that its first click is on
// time.
constexpr double kTimeToStartSong = 0.06;

}  // namespace

LoopPlugIn::LoopPlugIn(uint32_t plugInID, std::span<const KxDSPControl> controls)
    : ControlledPlugIn(plugInID, controls)
{
}

KxDSPControl LoopPlugIn::button(std::string name)
{
    return {std::move(name), "", "", Scale::Switch, 1, 0, 1, 0, KxDSPControlFlag::Momentary, false};
}

std::vector<KxDSPControl> LoopPlugIn::sharedControls(size_t count)
{
    std::vector<KxDSPControl> controls(count);
    controls[Play] = {"Play", "", "", Scale::Switch, 1, 0, 1, 0, 0, false};
    controls[ReturnToStart] = button("Return to Start");
    controls[Level] = {"Level", "", "dB", Scale::Linear, 660, kLowestLevel, 6, 0};
    controls[Metronome] = {"Metronome", "", "", Scale::Switch, 1, 0, 1, 0, 0, false};
    controls[CountIn] = {"Count In", "", "", Scale::Switch, 1, 0, 1, 0};
    controls[Sync] = {"Sync", "", "", Scale::Switch, 1, 0, 1, 0};
    return controls;
}

void LoopPlugIn::SetControlValue(int32_t control, int32_t value)
{
    if (GetControlFlags(control) & KxDSPControlFlag::Momentary) {
        if (value > 0)
            m_presses |= 1U << control;
        return;
    }
    const int32_t before = GetControlValue(control);
    ControlledPlugIn::SetControlValue(control, value);
    if (control == Metronome && GetControlValue(control) != before)
        request(value > 0 ? HostRequest::MetronomeOn : HostRequest::MetronomeOff);
    if (control == Sync)
        ++m_view->bufferChanges;  // times are now in another unit
}

int32_t LoopPlugIn::GetInfo(int32_t selector) const
{
    return selector == kStillSounds ? int32_t(m_isRunning) : ControlledPlugIn::GetInfo(selector);
}

void LoopPlugIn::SetSampleRate(float rate)
{
    m_sampleRate = rate;
    m_view->sampleRate = m_sampleRate;
}

// ---- The real-time thread ------------------------------------------------------------------------------------------

bool LoopPlugIn::takePress(int32_t control)
{
    const uint32_t bit = 1U << control;
    return (m_presses & bit) && (m_presses.fetch_and(~bit) & bit);
}

void LoopPlugIn::moveControl(int32_t control, int32_t value)
{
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
    const KxDSPSongClock* clock = host() ? host()->GetSongClock() : nullptr;
    return clock ? clock->songPosition(position) : KxDSPSongPosition {.tempo = m_tempo};
}

double LoopPlugIn::framesPerBar(const KxDSPSongPosition& song, double sampleRate)
{
    return song.beatsPerBar * sampleRate / song.beatsPerSecond();
}

int64_t LoopPlugIn::framesToBar(const KxDSPSongPosition& song, double sampleRate)
{
    const double bars = song.beats / song.beatsPerBar;
    const double frames = (std::ceil(bars) - bars) * framesPerBar(song, sampleRate);
    return std::llround(frames);
}

void LoopPlugIn::beginCountIn(int32_t position)
{
    const auto now = song(position);
    const double bar = framesPerBar(now, m_sampleRate);
    m_halfBeat = std::llround(bar / now.beatsPerBar / 2);
    m_holdsMetronome = true;
    request(HostRequest::HoldMetronome);
    if (now.isPlaying) {
        m_framesOfCountIn = framesToBar(now, m_sampleRate) + std::llround(bar);
        return;
    }
    const auto ahead = int32_t(kTimeToStartSong * m_sampleRate);
    if (KxDSPSongClock* clock = host() ? host()->GetSongClock() : nullptr)
        clock->startSongFrom(advanced(position, ahead));
    request(HostRequest::StartSong);
    m_framesOfCountIn = ahead + std::llround(bar);
}

void LoopPlugIn::endCountIn()
{
    m_framesOfCountIn = std::nullopt;
    letGoOfMetronome();
}

void LoopPlugIn::letGoOfMetronome()
{
    if (std::exchange(m_holdsMetronome, false))
        request(HostRequest::ReleaseMetronome);
}

std::optional<int32_t> LoopPlugIn::countIn(int32_t frames)
{
    if (!m_framesOfCountIn)
        return std::nullopt;
    // After the last click, as the main thread needs time, and the first beat of the next bar is not to click.
    if (*m_framesOfCountIn < m_halfBeat)
        letGoOfMetronome();
    if (*m_framesOfCountIn >= frames) {
        *m_framesOfCountIn -= frames;
        return std::nullopt;
    }
    const auto end = int32_t(*m_framesOfCountIn);
    endCountIn();
    return end;
}

void LoopPlugIn::applyLevel(float* left, float* right, int32_t frames)
{
    if (const uint32_t changes = numChanges(); std::exchange(m_levelChanges, changes) != changes)
        m_wantedLevel = GetControlValue(Level) == 0 ? 0 : float(std::pow(10, quantity(Level) / 20));
    if (m_level == 1 && m_wantedLevel == 1)
        return;
    const float step = float(1 / (4 * kDeclickSeconds * m_sampleRate));
    for (int32_t i = 0; i < frames; ++i) {
        m_level += std::clamp(m_wantedLevel - m_level, -step, step);
        left[i] *= m_level;
        if (right)
            right[i] *= m_level;
    }
}
