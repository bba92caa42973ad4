// The strip's equaliser, mono or stereo: a low cut, a low shelf, two peaks, a high shelf and a high cut, then a gain.
//
// Each band has the response of a standard biquad, but is implemented as a state-variable filter, so that its
// coefficients can be interpolated while it is processing. Neutral bands are skipped.
#pragma once

#include <array>

#include "frameworks/KxDSP/ControlledPlugIn.h"

class ChannelEQ : public ControlledPlugIn {
public:
    static constexpr uint32_t kPlugInID = 270;

    enum Band : int32_t { LowCut, LowShelf, LowPeak, HighPeak, HighShelf, HighCut, NumBands };
    enum BandControl : int32_t { On = 1, Frequency, Gain, Q };  // the cut filters have no gain
    static constexpr int32_t control(Band band, BandControl which) { return 4 * band + int32_t(which); }
    static constexpr int32_t kOutputGain = 25;

    ChannelEQ();

    std::string GetName() const override { return "Chan EQ"; }
    std::string GetMenuName() const override { return "Channel EQ"; }
    std::string GetCategory() const override { return "Equaliser"; }

    int32_t GetNumConfigurations() const override { return 2; }
    TAudioBusFormat GetInputBusFormat(int32_t configuration, int32_t bus) const override;
    TAudioBusFormat GetOutputBusFormat(int32_t configuration, int32_t bus) const override;
    void SelectConfiguration(int32_t configuration) override { m_isStereo = configuration != 0; }
    void SetSampleRate(float rate) override { m_sampleRate = rate; }

    void Prime() override;
    void Process(const KxDSPProcessRecord& block) override;

    // The frequency response from 20 Hz to 20 kHz: x is logarithmic, y = 0.5 + dB / 48, clamped to 0 to 1.
    static constexpr size_t kNumCurvePoints = 128;
    KxDSPPath GetXYPath(int32_t kind) override;

private:
    // Left and right channel as a SIMD pair.
    using Pair = double __attribute__((vector_size(16)));

    struct Coefficients {
        double frequency = 1;  // prewarped
        double damping = 1;
        double input = 1;  // mix of the input and the filter's outputs
        double bandPass = 0;
        double lowPass = 0;

        bool isFlat() const { return input == 1 && bandPass == 0 && lowPass == 0; }
        // Interpolates everything except the frequency.
        void approach(const Coefficients& target, double share);
    };
    struct Filter {
        Coefficients now;
        Coefficients target;
        Pair first {};
        Pair second {};

        void play(std::span<Pair> frames);
        void glide(std::span<Pair> frames, int32_t framesLeft);
    };

    Coefficients coefficientsOf(Band band) const;
    double outputGain() const;
    void takeControls(Pair input);
    void play(std::span<Pair> frames);

    bool m_isStereo = true;
    double m_sampleRate = 44100;
    std::array<float, kNumCurvePoints> m_curveX {};
    std::array<float, kNumCurvePoints> m_curveY {};

    // Only used on the real-time thread.
    std::array<Filter, NumBands> m_filters {};
    double m_gain = 1;
    double m_targetGain = 1;
    uint32_t m_changesTaken = 0;  // 0: no settings applied yet, so there is nothing to interpolate from
    int32_t m_glideLeft = 0;      // remaining frames of the interpolation
};
