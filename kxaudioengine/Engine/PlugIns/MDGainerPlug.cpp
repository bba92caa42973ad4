/*
 * Applies gain, polarity, pan or balance, a channel swap and a mono sum as a single matrix of four
 * factors. wantedFactors derives the matrix from the controls, and Process ramps from the previous
 * block's matrix to the new one, so that a control change is spread over a block. This needs
 * blocks that follow each other; after a jump in position the new matrix applies at once.
 */
#include "kxaudioengine/Engine/PlugIns/MDGainerPlug.h"

#include <algorithm>
#include <utility>

#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Engine/Playing/SampleLoops.h"
#include "platform/base/Bytes.h"

MDGainerPlug::MDGainerPlug()
    : MDBuiltInPlug("Gainer", bytes::fourCC("GAIN"), { { kGain, 96 }, { kPhase, 0 }, { kPan, 100 }, { kOptions, 0 } })
{
    controlCount = 3;
}

std::span<const MDBuiltInPlug::Configuration> MDGainerPlug::configurations() const
{
    static constexpr std::array<Configuration, 3> all {
        { { kBusMono, kBusMono }, { kBusMono, kBusStereo }, { kBusStereo, kBusStereo } } };
    return all;
}

// Pan requires two outputs, and the channel options require two inputs.
void MDGainerPlug::SetIO(Long inputs, Long outputs, Long configuration)
{
    MDBuiltInPlug::SetIO(inputs, outputs, configuration);
    // The count includes control 0: 3 covers gain and phase, 4 adds pan, and 5 adds the options.
    controlCount = outputChannels < 2 ? 3 : inputChannels < 2 ? 4 : 5;
}

Long MDGainerPlug::PlugInfo(short selector) { return selector == 518 ? 1 : MDBuiltInPlug::PlugInfo(selector); }

MDBuiltInPlug::Control MDGainerPlug::describe(short control) const
{
    // Inverting a single side needs two outputs, so a mono output offers just the first two texts
    // of valueText.
    const Long numPhases = outputChannels > 1 ? 3 : 1;
    switch (control) {
    case 0: return { .limit = numPhases, .flags = ControlFlag::Stepped };
    case kGain: return { .name = "Gain", .limit = 120, .unit = " dB" };
    case kPhase: return { .name = "Phase", .limit = numPhases, .flags = ControlFlag::Stepped };
    case kPan: return { .name = inputChannels < 2 ? "Pan" : "Balance", .limit = 200 };
    case kOptions: return { .name = "Options", .limit = 2, .flags = ControlFlag::Stepped };
    default: return {};
    }
}

std::string MDGainerPlug::valueText(short control, Long value) const
{
    static constexpr std::array phases { "Norm", "Inv.", "Inv. L", "Inv. R" };
    switch (control) {
    case 0:
    case kPhase: return value >= 0 && size_t(value) < phases.size() ? phases[size_t(value)] : "";
    case kGain: return signedText(value - 96);
    case kPan: return signedText(value - 100);
    case kOptions:
        if (value == kMono) {
            const char* text = CMDPelionInterface::GetLocalizedStringForkTxMono();
            return text ? text : "";
        }
        return value == kSwapSides ? "SwapLR" : "---";
    default: return "-";
    }
}

// ---- Playing -------------------------------------------------------------------------------------------------------

MDGainerPlug::Factors MDGainerPlug::wantedFactors()
{
    const Long phase = value(kPhase);
    const Long pan = value(kPan);
    float left = m_gain.of(value(kGain) - 96);
    float right = left;
    if (phase == 1 || phase == 2)
        left = -left;
    if (phase == 1 || phase == 3)
        right = -right;
    // One side is attenuated and the other keeps its gain. Pan 50 halves the right side, pan 150
    // halves the left by (200 - 150) / 100, and pan 100 leaves both alone.
    if (pan < 100)
        right *= float(pan) / 100;
    else
        left *= float(200 - pan) / 100;
    // The factors go by output: first the left output's two inputs, then the right's. Gain,
    // polarity and pan therefore stay with the output side when the inputs are swapped. The mono
    // sum halves both inputs, so two equal channels keep their level.
    switch (outputChannels > 1 ? value(kOptions) : 0) {
    case kSwapSides: return {0, left, right, 0};
    case kMono: return {left / 2, left / 2, right / 2, right / 2};
    default: return {left, 0, 0, right};
    }
}

void MDGainerPlug::Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long position,
                           Long frames, Long, const float*, eProcessLevel)
{
    const Factors wanted = wantedFactors();
    // m_end receives the end of this block, while its old value shows whether this block continues
    // the last one.
    const Factors before = std::exchange(m_end, advanced(position, frames)) == position ? m_factors : wanted;
    m_factors = wanted;

    const MDPlugBus& input = inputs->buses[0];
    const MDPlugBus& output = outputs->buses[0];
    const float* left = input.channels[0];
    // A mono input serves as both sides, which lets pan spread it over two outputs.
    const float* right = input.format > kBusMono ? input.channels[1] : left;
    const auto write = [&](float* to, float Factors::*ofLeft, float Factors::*ofRight) {
        // The output is cleared before the inputs are read, so the input and output buffers must
        // be distinct.
        std::fill_n(to, frames, 0.0F);
        for (const auto& [from, factor] : {std::pair(left, ofLeft), std::pair(right, ofRight)}) {
            const GainRamp ramp {before.*factor, (wanted.*factor - before.*factor) / float(frames)};
            if (from && !ramp.isSilence())
                add(to, from, frames, ramp);
        }
    };
    write(output.channels[0], &Factors::leftInLeft, &Factors::rightInLeft);
    if (output.format > kBusMono)
        write(output.channels[1], &Factors::leftInRight, &Factors::rightInRight);
}
