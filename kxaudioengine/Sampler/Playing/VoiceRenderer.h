// Makes the voices of a sampler sound: reads their samples, filters them, and mixes them into the outputs. Belongs to
// the real-time thread.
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
    std::array<float*, kMost> channels {};  // null: not there
    uint64_t clearMask = 0;                 // bit i: channel i becomes silent when nothing plays on it
};

class VoiceRenderer {
public:
    VoiceRenderer(SamplerState& state, SamplerVoices& voices, Long longestStretch);
    VoiceRenderer(const VoiceRenderer&) = delete;
    VoiceRenderer& operator=(const VoiceRenderer&) = delete;

    struct Stretch {
        int64_t time = 0;
        Long frames = 0;
        Long offset = 0;  // in the outputs
    };
    // Answers how many voices sounded. `soundMask` gets the bits of the channels that have sound.
    Long render(const Stretch& stretch, const SamplerOutputs& outputs, uint64_t& soundMask);
    void reset();

private:
    // Eight voices on their way through a stretch.
    struct Bank {
        std::array<CSamplerVoice*, kNumLanes> voices {};
        Long frames = 0;
        float perFrame = 0;
        bool isStereo = false;
        std::array<Long, kNumLanes> from {};  // the frames of the stretch that a voice sounds
        std::array<Long, kNumLanes> to {};
        std::array<bool, kNumLanes> isLate {};  // the disk has not delivered all of this stretch, or of the next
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
    // Eight voices: each by itself, and side by side.
    using Channel = std::array<std::vector<float>, kNumLanes>;
    Channel m_leftVoices;
    Channel m_rightVoices;
    std::vector<Eight> m_left;
    std::vector<Eight> m_right;
    const double m_secondsPerFrame;
    std::array<std::vector<Eight>, SamplerOutputs::kMost> m_mix;
    uint64_t m_mixed = 0;                                       // bit i: channel i has sound in this stretch
    uint64_t m_summed = 0;                                      // and which of them are complete
    bool m_isAlone = false;                                     // only one bank has voices
    std::array<bool, SamplerVoices::kNumBanks> m_wasStereo {};  // what the filters remember of the last stretch
    std::array<bool, SamplerVoices::kNumBanks> m_wasFiltered {};
};

}  // namespace kxaudioengine
