/*
 * Renders one stretch of output for all sounding voices. render() moves the shared LFOs, then
 * passes each occupied bank of eight voices to renderBank(), which resamples, filters, shapes and
 * mixes them, and at last adds up the mix buffers into the outputs. The modulation matrix in the
 * sampler state is shared and is refilled for one voice after another, so whatever reads it for a
 * voice has to run before the next voice's readModulation(). Gains, cutoff and similar values are
 * remembered in the voice and ramped or limited from stretch to stretch, to avoid jumps. m_mixed
 * and m_summed record, per output bit, what has been written in the current stretch.
 */
#include "kxaudioengine/Sampler/Playing/VoiceRenderer.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "kxaudioengine/Sampler/Controls/SamplerCurves.h"
#include "kxaudioengine/Sampler/Instrument/CSamplerInst.h"
#include "kxaudioengine/Sampler/Playing/VoiceLoops.h"

namespace {

constexpr Long kMostSource = 127;
constexpr Long kFramesAround = 3;  // needed around a frame for interpolation
// 2^32, which turns a number of frames into 32.32 fixed point.
constexpr double kFixedPoint = 4294967296.0;
// As fixed point this is 2^44, so a step times a number of frames fits into 64 bits for stretches
// of fewer than 2^19 frames.
constexpr double kHighestStep = 4096;  // maximum number of source frames per output frame

// Moves a value towards a target, by at most `most`.
float slewed(float from, float to, float most) { return from + std::clamp(to - from, -most, most); }

}  // namespace

// Allocates the buffers for the longest stretch once, so that rendering needn't resize them.
// render() must therefore not be given a longer stretch.
VoiceRenderer::VoiceRenderer(SamplerState& state, SamplerVoices& voices, Long longestStretch)
    : m_state(state), m_voices(voices), m_scratch(std::make_unique<StreamScratch>()), m_left(size_t(longestStretch)),
      m_right(size_t(longestStretch)), m_secondsPerFrame(1 / state.sampleRate)
{
    for (auto* channel : { &m_leftVoices, &m_rightVoices }) {
        for (auto& voice : *channel)
            voice.resize(size_t(longestStretch));
    }
    for (int channel = 0; channel < std::min(state.numOutputs, SamplerOutputs::kMost); ++channel)
        m_mix[size_t(channel)].resize(size_t(longestStretch));
}

void VoiceRenderer::reset()
{
    m_lfo2 = {};
    m_lfo3 = {};
}

// Returns the number of voices rendered, and adds the outputs that received sound to soundMask
// without clearing bits already set there.
Long VoiceRenderer::render(const Stretch& stretch, const SamplerOutputs& outputs, uint64_t& soundMask)
{
    // Runs before the banks, as these LFOs are shared: all voices of the stretch see the same
    // values.
    moveLFOs(stretch.frames);
    m_mixed = m_summed = 0;
    std::array<uint8_t, SamplerVoices::kNumBanks> lanes {};
    // A place numbers the lanes of all banks in a row: place 11 is bank 1, lane 3, and sets bit 3
    // in lanes[1].
    for (const auto* voice : m_voices.active())
        lanes[size_t(voice->place / kNumLanes)] |= uint8_t(1U << voice->place % kNumLanes);
    // True if exactly one bank has active voices. Only then may a bank write straight to the
    // outputs, as a second one would overwrite it.
    m_isAlone = std::ranges::count(lanes, 0) == SamplerVoices::kNumBanks - 1;
    Long numRendered = 0;
    for (int bank = 0; bank < SamplerVoices::kNumBanks; ++bank) {
        if (lanes[size_t(bank)])
            numRendered += renderBank(bank, lanes[size_t(bank)], stretch, outputs);
    }

    // An output in m_summed already has its final samples. One with a mix gets the sum of the
    // eight lanes, and one without sound is silenced only if clearMask asks for it; otherwise its
    // contents stay as they are.
    for (int channel = 0; channel < m_state.numOutputs; ++channel) {
        float* output = outputs.channels[size_t(channel)];
        const auto bit = uint64_t(1) << channel;
        if (m_summed & bit)
            continue;
        if (output && (m_mixed & bit))
            sumVoices(output + stretch.offset, m_mix[size_t(channel)].data(), stretch.frames);
        else if (output && (outputs.clearMask & bit))
            std::fill_n(output + stretch.offset, stretch.frames, 0.0F);
    }
    soundMask |= m_mixed;
    return numRendered;
}

// The index into lfo starts at zero, so lfo[1] belongs to LFO 2. LFO 2 is stored in the matrix
// before the period of LFO 3 is calculated, so that period is based on the current LFO 2, while
// LFO 2's own period was calculated with the previous LFO 3.
void VoiceRenderer::moveLFOs(Long frames)
{
    auto& modulation = m_state.modulation;
    const auto& lfo = m_state.controls.lfo;
    const auto period = [&](int index, eModDest speed) {
        return modulatedPeriod(lfo[index].period, Long(modulation.sum(speed) / kMostSource));
    };
    modulation.set(ModulationMatrix::kInputLFO2,
                   m_lfo2.stepSource(period(1, kDestLFO2Speed), lfo[1].waveform, frames, m_state.random));
    modulation.set(ModulationMatrix::kInputLFO3,
                   m_lfo3.stepSource(period(2, kDestLFO3Speed), lfo[2].waveform, frames, m_state.random));
    // The gain is recalculated only when the whole-number volume changes.
    if (const auto volume = Long(modulation.sum(kDestRelativeVolume) / kMostSource); volume != m_relativeVolume) {
        m_relativeVolume = volume;
        m_state.relativeVolumeGain = float(decibelGain(volume));
    }
}

Long VoiceRenderer::renderBank(int place, unsigned lanes, const Stretch& stretch, const SamplerOutputs& outputs)
{
    // perFrame turns a gain difference into a step, so the stretch must not be empty.
    Bank bank { .frames = stretch.frames, .perFrame = 1 / float(stretch.frames) };
    Long numVoices = 0;
    // Takes the lanes from the lowest bit up, clearing each one: 0b1010 gives lane 1, then lane 3.
    for (; lanes != 0; lanes &= lanes - 1) {
        const auto lane = size_t(std::countr_zero(lanes));
        auto& voice = m_voices.bank(place)[lane];
        // Skip voices that start later or, in mono modes, are waiting for their key.
        if (voice.isOver() || voice.startTime >= stretch.time + stretch.frames)
            continue;
        bank.voices[lane] = &voice;
        bank.isStereo = bank.isStereo || voice.stream.isStereo;
        // startTime is on the same clock as stretch.time, whereas endTime counts the voice's own
        // frames. A voice that starts at 1040 in a stretch from 1000 begins at frame 40. One with
        // endTime 500 that has rendered 480 frames gets 20 more.
        bank.from[lane] = Long(std::max<int64_t>(voice.startTime - stretch.time, 0));
        bank.to[lane] = std::min(stretch.frames, bank.from[lane] + voice.endTime - voice.framesRendered);
        ++numVoices;
    }
    if (numVoices == 0)
        return 0;

    auto& filter = m_voices.filterOfBank(place);
    const bool isFilterOn = m_state.values[kControlFilter]
        || std::ranges::any_of(bank.voices, [](const auto* voice) { return voice && voice->dry < 1; });
    // setFilter() passes on the dry share before moving it, so the filter is needed for one
    // stretch after all voices have become dry. If a voice is at 0.9, the filter gets 0.9 and the
    // voice moves to 1; the next stretch passes the 1, and then the filter can be left out.
    const bool isFiltered = isFilterOn || m_wasFiltered[size_t(place)];
    // One stereo voice makes the whole bank stereo. The filter is told when that begins, not in
    // every stretch.
    if (bank.isStereo && !m_wasStereo[size_t(place)])
        filter.beginStereo();
    m_wasStereo[size_t(place)] = bank.isStereo;
    for (int lane = 0; lane < kNumLanes; ++lane) {
        auto* voice = bank.voices[size_t(lane)];
        if (!voice)
            continue;
        // The order matters. readModulation() sets the matrix for this voice, which the other
        // steps read. readSamples() can shorten the voice's range and mark it as late, and both
        // the skip of the filter envelope and setGains() depend on that.
        readModulation(*voice, stretch.frames);
        readSamples(bank, lane);
        moveEnvelopes(*voice);
        voice->filter.skip(bank.to[size_t(lane)] - bank.from[size_t(lane)]);
        setGains(bank, lane);
        // When the filter comes on for a bank that did without it, each voice's lane is reset
        // before it gets new settings.
        if (isFiltered && !m_wasFiltered[size_t(place)])
            filter.Reset(lane);
        if (isFiltered)
            setFilter(bank, lane);
    }
    // Stores isFilterOn, not isFiltered. As isFiltered includes the previous value, storing it
    // would keep the filter running forever.
    m_wasFiltered[size_t(place)] = isFilterOn;
    // All eight buffers are interleaved, including those of lanes without a voice, which hold
    // whatever was rendered there last. Only a gain of zero keeps such a lane silent.
    const auto sideBySide = [&](std::vector<Eight>& sound, const Channel& voices) {
        std::array<const float*, kNumLanes> samples;
        std::ranges::transform(voices, samples.begin(), [](const auto& voice) { return voice.data(); });
        interleave(sound.data(), samples, stretch.frames);
    };
    sideBySide(m_left, m_leftVoices);
    if (bank.isStereo)
        sideBySide(m_right, m_rightVoices);
    if (isFiltered)
        filter.Process(m_left.data(), stretch.frames, bank.isStereo ? m_right.data() : nullptr, bank.filter);
    // Comes after the filter, so the envelope also fades what the filter still gives out after the
    // sample has ended.
    applyAmplitudes(bank);
    if (!m_isAlone || !mixAlone(bank, stretch, outputs))
        mix(bank);
    return numVoices;
}

void VoiceRenderer::readModulation(CSamplerVoice& voice, Long frames)
{
    auto& modulation = m_state.modulation;
    modulation.set(ModulationMatrix::kInputKey, voice.key);
    modulation.set(ModulationMatrix::kInputVelocity, voice.velocity);
    // Envelope levels are scaled to the range of the other sources, so a level of 0.5 becomes 63.
    modulation.set(ModulationMatrix::kInputEnv1, Long(voice.filter.level() * kMostSource));
    modulation.set(ModulationMatrix::kInputEnv2, Long(voice.amplitude.level() * kMostSource));
    // Needs the inputs set above, as the value that selects samples can be modulated by them.
    crossfade(voice);
    if (!modulation.hasInput(ModulationMatrix::kInputLFO1))
        return;

    const auto& lfo = m_state.controls.lfo[0];
    const Long period = modulatedPeriod(lfo.period, Long(modulation.sum(kDestLFO1Speed) / kMostSource));
    // A positive value fades the LFO in over that many frames, a negative one fades it out. With
    // -100 and position 25 the depth is (-100 + 25) / -100 = 0.75, and from position 100 on it is
    // 0. With 0 neither branch divides, and the depth stays 1.
    const double fade = m_state.controls.lfo1DelayFrames + voice.lfoDelayMod;
    const double position = voice.amplitude.position();
    double depth = 1;
    if (fade < 0)
        depth = position < -fade ? (fade + position) / fade : 0;
    else if (position < fade)
        depth = position / fade;
    // The LFO is stepped even at depth 0, so its phase doesn't depend on the fade. The squared
    // depth makes the fade start gently: half of the way gives a quarter of the modulation.
    const Long source = voice.lfo1.stepSource(period, lfo.waveform, frames, m_state.random);
    modulation.set(ModulationMatrix::kInputLFO1, Long(depth * depth * source));
}

// Crossfades between zones when the value that selects samples enters or leaves the zone's range.
void VoiceRenderer::crossfade(CSamplerVoice& voice)
{
    constexpr Long kLargestStep = 2;
    auto select = Long(m_state.modulation.sum(kDestSampleSelect) >> 7);
    if (select == voice.lastSampleSelect)
        return;
    // Moves by at most 2 per stretch, so a jump from 60 to 80 passes through 62, 64 and so on, and
    // the crossfade is heard as a fade. kSelectAnew marks a voice with no previous value, which
    // takes the new one at once.
    if (voice.lastSampleSelect != CSamplerVoice::kSelectAnew)
        select = std::clamp(select, voice.lastSampleSelect - kLargestStep, voice.lastSampleSelect + kLargestStep);
    voice.lastSampleSelect = select;
    m_state.instrument->playing.lastVelocity = select;
    voice.xfadeGain = crossfadeGain(voice);
    // A voice that hasn't sounded yet ramps from its lastGains, which must include the crossfade
    // too, or its first frames would be too loud.
    if (voice.framesRendered == 0) {
        voice.lastGains.left *= voice.xfadeGain;
        voice.lastGains.right *= voice.xfadeGain;
    }
}

// Gain is 1 within the range common to the zone and its group, falls over the crossfade width on
// either side, and is 0 beyond. With a width of 0 this is a hard switch.
float VoiceRenderer::crossfadeGain(const CSamplerVoice& voice) const
{
    enum Type { Decibels, Linear, EqualPower };
    const auto& zone = voice.entry.zone->data;
    const bool isRange = zone.flags & kZoneVelocityOn;
    Long low = isRange ? zone.velocityLow : 0;
    Long high = isRange ? zone.velocityHigh : kMostSource;
    if (const auto* group = voice.group()) {
        low = std::max<Long>(low, group->data.velocityLow);
        high = std::min<Long>(high, group->data.velocityHigh);
    }
    const Long value = std::min(voice.lastSampleSelect, kMostSource);
    const Long width = m_state.values[kControlVelocityXFade];
    // Distance beyond the nearer edge, zero or negative inside. With an upper edge of 80, a width
    // of 10 and a value of 84 it is 4, so `part` is 6 and the linear gain is 6/11. In decibels it
    // would be 6 * 48 / 11 - 48, about -21.8.
    const Long outside = std::max(value - high, low - value);
    if (outside <= 0)
        return 1;
    if (outside > width)
        return 0;
    const Long part = width - outside;
    switch (m_state.values[kControlXFadeType]) {
    case Linear: return float(part) / float(width + 1);
    case EqualPower: return float(CalcEqPowerGain(part, width + 1));
    default: return float(decibelGain(part * 48.0 / (width + 1) - 48));
    }
}

// Resamples the voice's sample into its lane. Ends the voice at the end of the sample.
void VoiceRenderer::readSamples(Bank& bank, int lane)
{
    auto& voice = *bank.voices[size_t(lane)];
    auto& stream = voice.stream;
    const Long first = bank.from[size_t(lane)];
    const Long cents = m_state.controls.tuneCents + m_state.remoteTuneCents + m_state.bendCents + voice.tuneCents
        + Long(m_state.modulation.sum(kDestPitch) / kMostSource);
    // Keeps the ratio until the pitch in cents changes, as most stretches can reuse it.
    if (cents != voice.pitchCents) {
        voice.pitchCents = cents;
        voice.pitch = pitchRatio(cents);
    }
    const double pitch = voice.pitch * m_secondsPerFrame;
    // Source frames per output frame as fixed point. A rate of 88200 at a sample rate of 44100
    // with ratio 1 gives 2.0, which is 2^33.
    const auto stepOf = [&](double rate) { return int64_t(std::min(rate * pitch, kHighestStep) * kFixedPoint); };

    auto& left = m_leftVoices[size_t(lane)];
    auto& right = m_rightVoices[size_t(lane)];
    Long at = first;
    // Each pass renders a piece with one rate and one change of step, and handles at least one
    // frame. The loop is left early only at the end of the sample.
    while (at < bank.to[size_t(lane)]) {
        // Comes first, since the choice of rate and the border below read isLooping and the
        // position.
        stream.wrap();
        Long count = bank.to[size_t(lane)] - at;
        const double rate = stream.isLooping ? voice.entry.loopRate : voice.entry.rate;
        // At least 1, as a step of zero would lead to a division by zero when `count` is limited.
        int64_t step = std::max<int64_t>(stepOf(rate), 1);
        int64_t stepChange = 0;
        if (voice.glideFrames > 0) {
            count = std::min(count, voice.glideFrames);
            const int64_t glideStep = std::max<int64_t>(stepOf(voice.glideRate), 1);
            // Spreads the difference evenly over the rest of the glide. From step 1.0 to 2.0 in
            // 100 frames, each frame adds 0.01.
            stepChange = (step - glideStep) / voice.glideFrames;
            step = glideStep;
        }
        // Limited by the end of the sample, by the loop's end (after which the rate can change), and by the scratch
        // buffer.
        const int64_t fastest = std::max(step, step + stepChange * count);
        // A loop's end counts only until the voice is looping. After that just the scratch buffer
        // limits a piece.
        const bool hasBorder = !stream.hasLoop() || !stream.isLooping;
        const int64_t border = int64_t(stream.hasLoop() ? stream.loopEnd : stream.length() - 1) << 32;
        if (hasBorder && stream.position >= border)
            break;
        constexpr int64_t kRoom = int64_t(StreamScratch::kFrames - kFramesAround) << 32;
        for (const int64_t room : { hasBorder ? border - stream.position - 1 : kRoom, kRoom }) {
            if (count * fastest > room)
                count = Long(std::min<int64_t>(count, room / fastest + 1));
        }

        const auto frame = Long(stream.position >> 32);
        const int64_t fraction = stream.position & UINT32_MAX;
        // Whole frames up to the last position read, plus the three for the curve there. Fraction
        // 0.5, step 2 and count 4 end at 6.5, so 9 frames are needed. The limit kRoom keeps this
        // within StreamScratch::kFrames.
        const auto needed = Long((fraction + (count - 1) * fastest) >> 32) + kFramesAround;
        // If data hasn't arrived, the voice fades to silence within this stretch. A voice that
        // hasn't played at all starts from zero gains, so it isn't heard. framesRendered is
        // updated only after the loop, so this holds for all pieces of its first stretch.
        if (!stream.isThere(frame - 1, needed)) {
            bank.isLate[size_t(lane)] = true;
            if (voice.framesRendered == 0)
                voice.lastGains = {};
        }
        const auto frames = stream.frames(frame - 1, needed, *m_scratch);
        const ReadCourse course { frames.left, frames.right(), frames.stride, fraction, step, stepChange };
        const int64_t place = resample(left.data() + at, bank.isStereo ? right.data() + at : nullptr, count, course);
        // resample() counted from `frame`, as the fraction alone was passed as its start.
        stream.position = (int64_t(frame) << 32) + place;
        if (voice.glideFrames > 0) {
            // Moves the glide's rate by the share of the glide that was rendered, so the rest
            // continues on the same line: 25 of 100 frames from 1.0 to 2.0 give 1.25. It must use
            // glideFrames before the rendered frames are subtracted.
            voice.glideRate += (rate - voice.glideRate) * count / voice.glideFrames;
            voice.glideFrames -= count;
        }
        at += count;
    }

    voice.framesRendered += at - first;
    if (at < bank.to[size_t(lane)]) {
        voice.finish();
    } else if (stream.audio->source()) {
        // Check the next segment's data in advance, so that the voice can fade out before a gap.
        const auto played = int64_t(stepOf(stream.isLooping ? voice.entry.loopRate : voice.entry.rate)) * bank.frames;
        const auto next = Long(std::min<int64_t>(played >> 32, stream.length()));
        bank.isLate[size_t(lane)] |= !stream.isThere(Long(stream.position >> 32), next + kFramesAround);
    }
    // From here on the range is what was really rendered, which is what the envelopes and
    // setGains() go by.
    bank.to[size_t(lane)] = at;
    for (auto* voiceSound : { &left, &right }) {
        // The frames before and after the voice must be silent, as the filter still runs over them
        // and the buffer holds older samples.
        std::fill_n(voiceSound->begin(), first, 0.0F);
        std::fill(voiceSound->begin() + at, voiceSound->begin() + bank.frames, 0.0F);
    }
}

// The release time can be modulated while the key is held.
void VoiceRenderer::moveEnvelopes(CSamplerVoice& voice)
{
    const auto& modulation = m_state.modulation;
    // The release is set again only when its modulation changes. The last value is kept per voice,
    // since the matrix is shared.
    if (const auto release = Long(modulation.sum(kDestEnv1Release) >> 7); release != voice.lastRelease1) {
        voice.lastRelease1 = release;
        const double frames = double(release + m_state.controls.env1.release) * voice.timeScale;
        voice.filter.SetEnd(voice.filter.releaseStart(), Long(std::max(frames, 0.0)));
    }
    if (const auto release = Long(modulation.sum(kDestEnv2Release) >> 7); release != voice.lastRelease2) {
        voice.lastRelease2 = release;
        const Long ofGroup = voice.group() ? voice.group()->data.release2 : 0;
        const Long time = release + m_state.controls.env2.release + ofGroup;
        // Never shorter than killFadeLength, so that even a release of zero still fades out.
        const Long frames = std::max(m_state.framesOf(double(voice.timeScale) * time), m_state.killFadeLength);
        // Once the release has begun, its end stays fixed. A new endTime applies from the next
        // stretch, as this one's range has already been set.
        if (voice.amplitude.position() < voice.amplitude.releaseStart())
            voice.endTime = voice.amplitude.SetEnd(voice.amplitude.releaseStart(), frames);
    }
}

void VoiceRenderer::setFilter(Bank& bank, int lane)
{
    constexpr float kThousandth = 0.001F;
    constexpr float kCutoffSlew = 0.05F;
    constexpr float kDriveSlew = 0.02F;
    constexpr float kDrySlew = 0.1F;
    auto& voice = *bank.voices[size_t(lane)];
    const auto& values = m_state.values;
    const auto& modulation = m_state.modulation;
    const auto sum = [&](eModDest destination) { return float(modulation.sum(destination) >> 7); };

    // Controls, offsets and modulation are in thousandths: 600 + 50 - 150 gives 0.5.
    const float cutoff = std::clamp(
        (float(values[kControlCutoff] + voice.cutoffOffset) + sum(kDestCutoff)) * kThousandth, 0.0F, 1.0F);
    // A negative last value means there is none yet, so a new voice starts at its cutoff without
    // sliding there. Afterwards the whole range takes about 20 stretches.
    const float from = voice.lastCutoff < 0 ? cutoff : voice.lastCutoff;
    voice.lastCutoff = slewed(from, cutoff, kCutoffSlew);
    bank.filter.cutoff[lane] = voice.lastCutoff;

    const float resonance = (float(values[kControlResonance]) + sum(kDestResonance)) * kThousandth;
    bank.filter.resonance[lane] = std::clamp(resonance + voice.resonanceOffset, 0.0F, 1.0F);

    const float drive = std::clamp((float(values[kControlDrive]) + sum(kDestDrive)) * kThousandth,
                                   modulation.has(kDestDrive) ? kThousandth : 0.0F, 1.0F);
    voice.lastDrive = voice.lastDrive < 0 ? drive : slewed(voice.lastDrive, drive, kDriveSlew);
    // The drive goes away together with the filtered share, so a fully dry voice has none.
    bank.filter.drive[lane] = voice.lastDrive * (1 - voice.dry);

    bank.filter.dry[lane] = voice.dry;
    // Moves after the old value was passed on, which renderBank() relies on when it keeps the
    // filter for one more stretch. Switching the filter on or off takes about ten stretches.
    voice.dry = slewed(voice.dry, values[kControlFilter] ? 0 : 1, kDrySlew);
}

void VoiceRenderer::setGains(Bank& bank, int lane)
{
    auto& voice = *bank.voices[size_t(lane)];
    const auto& modulation = m_state.modulation;
    const auto& controls = m_state.controls;
    // Modulation only attenuates here: a sum of 250 gives a factor of 0.75, and 1000 or more gives
    // silence.
    const float volume = float(std::clamp<int64_t>(modulation.sum(kDestVolume) >> 7, 0, 1000)) * 0.001F;
    const float total = (1 - volume) * voice.xfadeGain * voice.routeGain * controls.keyGain[size_t(voice.key)]
        * m_state.relativeVolumeGain * m_state.expressionGain * controls.velocityGain[size_t(modulation.level())];

    const auto gains = voice.gainsFor(total, float(modulation.sum(kDestPan) >> 7) * 0.002F);

    // A voice that starts or ends within this segment has a constant gain.
    const bool isWhole = bank.from[size_t(lane)] == 0 && bank.to[size_t(lane)] == bank.frames;
    // Being late comes first, so such a voice fades to zero even if it starts or ends here.
    const auto target = bank.isLate[size_t(lane)] ? CSamplerVoice::Gains {} : isWhole ? gains : voice.lastGains;
    bank.leftGains.gain[lane] = voice.lastGains.left;
    // The mixing loops add the step before using the gain, so the last frame reaches the target,
    // from which the next stretch continues.
    bank.leftGains.step[lane] = (target.left - voice.lastGains.left) * bank.perFrame;
    bank.rightGains.gain[lane] = voice.lastGains.right;
    bank.rightGains.step[lane] = (target.right - voice.lastGains.right) * bank.perFrame;
    voice.lastGains = target;
}

void VoiceRenderer::applyAmplitudes(Bank& bank)
{
    for (Long at = 0; at < bank.frames;) {
        // Process up to the next corner of any of the eight envelopes.
        Long count = bank.frames - at;
        for (size_t lane = 0; lane < kNumLanes; ++lane) {
            const auto* voice = bank.voices[lane];
            if (!voice || at >= bank.to[lane])
                continue;
            // A voice that hasn't begun limits the piece to its start, a sounding one to its end
            // or its envelope's next corner, and one that has ended doesn't limit it. If one voice
            // has a corner at 20 and another starts at 12, the pieces are 12 and then 8 frames
            // long.
            count = std::min(count, at < bank.from[lane]
                                 ? bank.from[lane] - at
                                 : std::min(bank.to[lane] - at, voice->amplitude.stretch()));
        }
        // Zero gains, so lanes that aren't set below are silenced when the course is applied.
        GainCourse course {};
        bool isUnity = true;
        for (size_t lane = 0; lane < kNumLanes; ++lane) {
            auto* voice = bank.voices[lane];
            if (!voice)
                continue;
            if (at < bank.from[lane] || at >= bank.to[lane]) {
                isUnity = false;  // the voice's filter is still decaying
                continue;
            }
            const auto [from, to] = voice->amplitude.GetFadeValues(count);
            course.gain[int(lane)] = float(from);
            // applyGains() uses the gain before adding the step, so `to` isn't reached in this
            // piece but is where the next one begins. From 1 to 0 over 4 frames gives 1, 0.75, 0.5
            // and 0.25.
            course.step[int(lane)] = float(to - from) / float(count);
            isUnity = isUnity && from == 1 && to == 1;
            if (to <= 0)
                voice->finish();
        }
        // If all sounding voices hold their full level, multiplying would change nothing for them
        // and is skipped.
        if (!isUnity) {
            applyGains(&m_left[size_t(at)], count, course);
            if (bank.isStereo)
                applyGains(&m_right[size_t(at)], count, course);
        }
        at += count;
    }
}

// Fast path if no other bank has voices: writes the sums directly to the outputs. Returns false if the voices use
// different outputs.
bool VoiceRenderer::mixAlone(const Bank& bank, const Stretch& stretch, const SamplerOutputs& outputs)
{
    const auto isThere = [](const auto* voice) { return voice != nullptr; };
    const auto place = std::ranges::find_if(bank.voices, isThere);
    // renderBank() returns earlier if it has no voices, so there is always one to find.
    const auto* first = *place;
    const auto goesElsewhere = [=](const auto* voice) {
        return voice && (voice->outLeft != first->outLeft || voice->outRight != first->outRight);
    };
    float* const left = outputs.channels[size_t(first->outLeft)];
    float* const right = outputs.channels[size_t(first->outRight)];
    // Both channels on one output would need adding, which these fast paths can't do, as they
    // overwrite. mix() handles that case, and missing outputs too.
    if (!left || !right || left == right || std::ranges::any_of(bank.voices, goesElsewhere))
        return false;
    const SoundPair sound { m_left.data(), bank.isStereo ? m_right.data() : m_left.data() };
    const GainPair gains { bank.leftGains, bank.rightGains };
    if (std::any_of(place + 1, bank.voices.end(), isThere))
        sumPair(left + stretch.offset, right + stretch.offset, sound, bank.frames, gains);
    else
        takeVoice(left + stretch.offset, right + stretch.offset, int(place - bank.voices.begin()), sound, bank.frames,
                  gains);
    // m_summed makes render() leave these outputs alone, and m_mixed reports them as having sound.
    // Plain assignment is enough, since no other bank is rendered in this stretch.
    m_mixed = m_summed = uint64_t(1) << first->outLeft | uint64_t(1) << first->outRight;
    return true;
}

// Usually all eight voices use the same outputs.
void VoiceRenderer::mix(const Bank& bank)
{
    const Eight* right = bank.isStereo ? m_right.data() : m_left.data();
    std::array<bool, kNumLanes> isDone {};
    for (size_t first = 0; first < kNumLanes; ++first) {
        if (!bank.voices[first] || isDone[first])
            continue;
        const int outLeft = bank.voices[first]->outLeft;
        const int outRight = bank.voices[first]->outRight;
        GainCourse leftGains;
        GainCourse rightGains;
        for (size_t lane = first; lane < kNumLanes; ++lane) {
            const auto* voice = bank.voices[lane];
            if (!voice || voice->outLeft != outLeft || voice->outRight != outRight)
                continue;
            isDone[lane] = true;
            const int place = int(lane);
            leftGains.gain[place] = bank.leftGains.gain[place];
            leftGains.step[place] = bank.leftGains.step[place];
            rightGains.gain[place] = bank.rightGains.gain[place];
            rightGains.step[place] = bank.rightGains.step[place];
        }
        const auto outputs = uint64_t(1) << outLeft | uint64_t(1) << outRight;
        if (outLeft != outRight) {
            // Overwriting is possible only if neither output has a mix yet. The bits are set
            // before mixOf() is called, so that it doesn't clear buffers about to be overwritten.
            // If just one is in use, both are added to, and mixOf() clears the other.
            const bool isFirst = !(m_mixed & outputs);
            m_mixed |= isFirst ? outputs : 0;
            const MixPair pair { mixOf(outLeft, bank.frames), mixOf(outRight, bank.frames) };
            mixPair(pair, { m_left.data(), right }, bank.frames, { leftGains, rightGains }, isFirst);
        } else {
            // With a single output, the left and right sounds are added to the same buffer one
            // after the other, as mixPair() would keep only one of them.
            Eight* const mixLeft = mixOf(outLeft, bank.frames);
            mixWithGains(mixLeft, m_left.data(), bank.frames, leftGains);
            mixWithGains(mixLeft, right, bank.frames, rightGains);
        }
    }
}

// Returns an output's mix buffer, cleared on its first use in this segment.
Eight* VoiceRenderer::mixOf(int channel, Long frames)
{
    auto& mixed = m_mix[size_t(channel)];
    const auto bit = uint64_t(1) << channel;
    // Clears only the frames of this stretch; the rest of the buffer may hold older sound.
    if (!(m_mixed & bit))
        std::fill_n(mixed.begin(), frames, Eight {});
    m_mixed |= bit;
    return mixed.data();
}
