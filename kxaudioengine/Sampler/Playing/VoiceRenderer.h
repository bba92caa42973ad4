// Renders the voices of a sampler: resamples, filters, and mixes them into the outputs. Only used on the real-time
// thread.
#pragma once

#include <array>
#include <memory>
#include <vector>

#include "frameworks/KxDSP/Eight.h"
#include "kxaudioengine/Sampler/Playing/SamplerVoices.h"
#include "kxaudioengine/Sampler/Playing/VoiceLoops.h"

inline namespace kxaudioengine {

struct SamplerOutputs {
    static constexpr int kMost = 16;
    std::array<float*, kMost> channels {};  // null: no such channel
    uint64_t clearMask = 0;                 // bit i: clear channel i if nothing is played on it
};

class VoiceRenderer {
public:
    VoiceRenderer(SamplerState& state, SamplerVoices& voices, Long longestStretch);
    VoiceRenderer(const VoiceRenderer&) = delete;
    VoiceRenderer& operator=(const VoiceRenderer&) = delete;

    struct Stretch {
        int64_t time = 0;
        Long frames = 0;
        Long offset = 0;  // offset in the outputs
    };
    // Returns the number of audible voices. `soundMask` receives the bits of the channels with sound.
    Long render(const Stretch& stretch, const SamplerOutputs& outputs, uint64_t& soundMask);
    void reset();

private:
    // State of eight voices while a segment is rendered.
    struct Bank {
        std::array<CSamplerVoice*, kNumLanes> voices {};
        Long frames = 0;
        float perFrame = 0;
        bool isStereo = false;
        std::array<Long, kNumLanes> from {};  // range of frames in the segment for each voice
        std::array<Long, kNumLanes> to {};
        std::array<bool, kNumLanes> isLate {};  // not all data for this or the next segment have been loaded from disk
        CSamplerFilter::Settings filter {};
        GainCourse leftGains {};
        GainCourse rightGains {};
    };
    void moveLFOs(Long frames);
    Long renderBank(int place, unsigned lanes, const Stretch& stretch, const SamplerOutputs& outputs);
    void readModulation(CSamplerVoice& voice, Long frames);
    void crossfade(CSamplerVoice& voice);
    float crossfadeGain(const CSamplerVoice& voice) const;
    void readSamples(Bank& bank, int lane);
    void moveEnvelopes(CSamplerVoice& voice);
    void setFilter(Bank& bank, int lane);
    void setGains(Bank& bank, int lane);
    void applyAmplitudes(Bank& bank);
    bool mixAlone(const Bank& bank, const Stretch& stretch, const SamplerOutputs& outputs);
    void mix(const Bank& bank);
    Eight* mixOf(int channel, Long frames);

    SamplerState& m_state;
    SamplerVoices& m_voices;
    SamplerLFO m_lfo2;
    SamplerLFO m_lfo3;
    Long m_relativeVolume = 0;

    std::unique_ptr<StreamScratch> m_scratch;
    // Buffers of eight voices: separate and interleaved.
    using Channel = std::array<std::vector<float>, kNumLanes>;
    Channel m_leftVoices;
    Channel m_rightVoices;
    std::vector<Eight> m_left;
    std::vector<Eight> m_right;
    const double m_secondsPerFrame;
    std::array<std::vector<Eight>, SamplerOutputs::kMost> m_mix;
    uint64_t m_mixed = 0;                                       // bit i: channel i has sound in this segment
    uint64_t m_summed = 0;                                      // bit i: channel i is already summed
    bool m_isAlone = false;                                     // only one bank has active voices
    std::array<bool, SamplerVoices::kNumBanks> m_wasStereo {};  // state of the filters in the last segment
    std::array<bool, SamplerVoices::kNumBanks> m_wasFiltered {};
};

}  // namespace kxaudioengine
