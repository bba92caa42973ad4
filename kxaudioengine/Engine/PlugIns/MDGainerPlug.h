// The "Gainer" plug-in: gain, polarity, pan or balance, swapping channels, and mono.
#pragma once

#include "kxaudioengine/Engine/PlugIns/MDBuiltInPlug.h"

class MDGainerPlug : public MDBuiltInPlug {
public:
    MDGainerPlug();

    void Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long position, Long frames,
                 Long latencyAhead, const float* centOffsets, eProcessLevel level) override;
    void SetIO(Long inputs, Long outputs, Long configuration) override;
    Long PlugInfo(short selector) override;

protected:
    Control describe(short control) const override;
    std::string valueText(short control, Long value) const override;
    std::span<const Configuration> configurations() const override;

private:
    enum ControlIndex : short { kGain = 1, kPhase = 2, kPan = 3, kOptions = 4 };
    enum Option : Long { kSwapSides = 1, kMono = 2 };
    // The gain of each input channel in each output channel.
    struct Factors {
        float leftInLeft, rightInLeft;
        float leftInRight, rightInRight;
    };
    Factors wantedFactors();

    // Real-time thread.
    DecibelGain m_gain;
    Factors m_factors {};
    Long m_end = -1;  // end position of the last block
};
