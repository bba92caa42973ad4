/*
 * Wraps a Rubber Band stretcher so that sound is pulled through it in small pieces. fill() asks
 * the source for frames until the stretcher has output, and retrieve() hands that out; Render()
 * alternates the two until its block is full. Begin() does the same but discards the stretcher's
 * initial delay. Meanwhile process() records which source position the output belongs to, from
 * which Follow() derives small changes of speed.
 */
#include "frameworks/KxDSP/CElasticAudio.h"

#include <rubberband/RubberBandStretcher.h>

#include <algorithm>
#include <cmath>
#include <optional>

using RubberBand::RubberBandStretcher;

namespace {

// Nothing for numbers outside the enum. The 0 for chords is a valid result, so callers must test
// for presence, not for the value.
std::optional<int> optionsFor(eElasticAudioType type)
{
    switch (type) {
    case eElasticAudioType::Slices:
    case eElasticAudioType::Rhythm:
    case eElasticAudioType::Drums: return RubberBandStretcher::OptionWindowShort;
    case eElasticAudioType::Chords: return 0;
    case eElasticAudioType::Solo:
    case eElasticAudioType::Voice:
    case eElasticAudioType::TunedVoice: return RubberBandStretcher::OptionFormantPreserved;
    }
    return std::nullopt;
}

}  // namespace

std::unique_ptr<CElasticAudio> CElasticAudio::CreateElasticAudioObject(
    eElasticAudioType type, double sampleRate, int32_t channels)
{
    const auto options = optionsFor(type);
    if (!options || sampleRate <= 0 || channels < 1 || channels > 2)
        return nullptr;
    return std::unique_ptr<CElasticAudio>(new CElasticAudio(*options, sampleRate, channels));
}

// Only the stretcher's finer engine can change the speed without allocating memory.
CElasticAudio::CElasticAudio(int options, double sampleRate, int32_t channels)
    : m_channels(channels),
      m_sampleRate(sampleRate),
      m_stretcher(std::make_unique<RubberBandStretcher>(size_t(sampleRate), size_t(channels),
          options | RubberBandStretcher::OptionProcessRealTime | RubberBandStretcher::OptionEngineFiner)),
      m_memory(size_t(channels) * kMostWanted)
{
    // The channels lie one after the other in m_memory, 512 frames each. For mono, the second
    // pointer stays null.
    for (size_t channel = 0; channel < size_t(channels); ++channel)
        m_inputs[channel] = m_memory.data() + channel * kMostWanted;
    m_stretcher->setDebugLevel(-1);
    m_stretcher->setMaxProcessSize(kMostWanted);
    m_latency = int32_t(m_stretcher->getStartDelay());
}

CElasticAudio::~CElasticAudio() = default;

void CElasticAudio::SetSpeed(double speed)
{
    // The ratio is output length to source length, hence the inverse: speed 2 gives 0.5.
    m_speed = std::clamp(speed, kSlowest, kFastest);
    m_stretcher->setTimeRatio(1 / m_speed);
}

void CElasticAudio::SetPitch(double semitones)
{
    const double scale = std::exp2(std::clamp(semitones, -24.0, 24.0) / 12);
    m_stretcher->setPitchScale(scale);
    // An octave up has scale 2, so each window frame covers 2 source frames; for lower pitches the
    // factor stays 1.
    m_windowScale = std::max(scale, 1.0);
    m_latency = int32_t(m_stretcher->getStartDelay());
}

// The stretcher rounds lengths, so calculate the actual position from the frames that it has produced.
void CElasticAudio::Follow(double position, double speed)
{
    constexpr double kSeconds = 0.1;
    constexpr double kTolerance = 0.0005;    // in seconds
    constexpr double kMostCorrected = 0.25;  // as a fraction of the speed
    // m_made less what is still available is the number of frames already handed out. This must
    // use the old m_speed, so it comes before SetSpeed().
    const double now = m_position + m_speed * (m_made - m_stretcher->available());
    const double tolerated = kTolerance * m_sampleRate;
    const double late = position - now;
    // At 48 kHz, 24 frames are tolerated. If the source is 504 frames late, 480 remain, and 480 /
    // 4800 adds 0.1 to the speed. Subtracting the tolerance lets the correction grow from 0
    // instead of jumping at the limit.
    const double correction = (late - std::clamp(late, -tolerated, tolerated)) / (kSeconds * m_sampleRate);
    SetSpeed(speed + std::clamp(correction, -kMostCorrected * speed, kMostCorrected * speed));
}

// Feeds silence before the sound, so that its first frame is not attenuated.
void CElasticAudio::restart()
{
    m_stretcher->reset();
    // Right after the reset the stretcher holds nothing, so what it requires now is the whole
    // window.
    m_window = int32_t(m_stretcher->getSamplesRequired());
    m_taken = 0;
    m_toDrop = m_latency;
    std::ranges::fill(m_memory, 0.0F);
    // A pad of 1200 frames is fed as 512, 512 and 176. m_taken counts this silence too.
    for (auto left = int32_t(m_stretcher->getPreferredStartPad()); left > 0; left -= kMostWanted)
        process(std::min(left, kMostWanted));
}

int32_t CElasticAudio::numWanted() const
{
    if (m_stretcher->available() > 0)
        return 0;
    // At least 1: with 0, fill() would end without any output, and Render() would loop forever. At
    // most what m_inputs can hold.
    return std::clamp(int32_t(m_stretcher->getSamplesRequired()), 1, kMostWanted);
}

void CElasticAudio::process(int32_t frames)
{
    // Must precede the call below, which changes how much the stretcher requires. The window less
    // that amount is what it still holds. While output is left, the position recorded for it stays
    // valid.
    if (m_stretcher->available() == 0)
        m_position = double(m_taken) - m_windowScale * (m_window - int32_t(m_stretcher->getSamplesRequired()));
    m_stretcher->process(m_inputs.data(), size_t(frames), false);
    m_taken += frames;
    m_made = m_stretcher->available();
}

// Both channels go to the same buffer, as nobody hears them. Can end with m_toDrop above 0 when
// the output runs out; Begin() then fills again.
void CElasticAudio::drop()
{
    std::array<float, 256> sound;
    const std::array<float*, 2> nowhere {sound.data(), sound.data()};
    while (m_toDrop > 0 && m_stretcher->available() > 0)
        m_toDrop -= retrieve(nowhere.data(), 0, std::min<int32_t>(m_toDrop, sound.size()));
}

// Returns how many frames it has written from `offset` on, which can be fewer than requested.
int32_t CElasticAudio::retrieve(float* const* outputs, int32_t offset, int32_t frames)
{
    std::array<float*, 2> to {};
    for (size_t channel = 0; channel < size_t(m_channels); ++channel)
        to[channel] = outputs[channel] + offset;
    const int32_t there = std::min(frames, m_stretcher->available());
    return int32_t(m_stretcher->retrieve(to.data(), size_t(there)));
}
