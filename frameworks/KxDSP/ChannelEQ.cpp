/*
 * Runs six state-variable filters in series and then a gain, on both channels at once as a Pair.
 * Process() first lets takeControls() turn changed controls into target coefficients, then hands
 * the sound to play() in short pieces. After a change, filters and gain glide to their targets
 * over a common countdown, m_glideLeft. GetXYPath() draws the curve from the same coefficients,
 * calculated anew from the controls, so it shows the targets and not the glide.
 */
#include "frameworks/KxDSP/ChannelEQ.h"

#include <algorithm>
#include <cmath>
#include <complex>
#include <numbers>

namespace {

using Scale = KxDSPControl::Scale;

constexpr double kLowestFrequency = 20;
constexpr double kHighestFrequency = 20'000;
constexpr double kLargestGain = 24;  // in dB
// Keeps the tangent in prewarped() short of its pole at half the sample rate. At 32 kHz,
// frequencies above 15,680 Hz are held there; at 44.1 kHz the limit is 21,609 Hz and has no
// effect.
constexpr double kHighestShareOfRate = 0.49;
constexpr double kGlideSeconds = 0.02;
constexpr int32_t kFramesAtOnce = 64;

std::vector<KxDSPControl> makeControls()
{
    const struct {
        std::string name;
        double frequency;
    } bands[] = {{"Low Cut", 30}, {"Low Shelf", 80}, {"Low Peak", 500}, {"High Peak", 2500}, {"High Shelf", 8000},
        {"High Cut", 17'000}};
    const auto gain = [](std::string name, std::string path) {
        return KxDSPControl {std::move(name), std::move(path), "dB", Scale::Linear, 480, -kLargestGain, kLargestGain};
    };

    // The order must match control(): entry 0 is empty because BandControl starts at 1, and the
    // cuts get an empty entry for their gain, so that each band takes four. The low shelf's gain
    // is 4 * 1 + 3 = 7, and the output gain lands at 25.
    std::vector<KxDSPControl> controls(1);
    for (int band = 0; const auto& [name, frequency] : bands) {
        const bool isCut = band == ChannelEQ::LowCut || band == ChannelEQ::HighCut;
        controls.push_back({name + " On", name, "", Scale::Switch, 1, 0, 1, isCut ? 0.0 : 1.0});
        controls.push_back({name + " Frequency", name, "Hz", Scale::Logarithmic, 1000, kLowestFrequency,
            kHighestFrequency, frequency});
        controls.push_back(isCut ? KxDSPControl() : gain(name + " Gain", name));
        controls.push_back({name + " Q", name, "", Scale::Logarithmic, 200, 0.1, 10, std::sqrt(0.5)});
        ++band;
    }
    controls.push_back(gain("Output Gain", "Output"));
    return controls;
}

std::span<const KxDSPControl> controls()
{
    // The vector is never destroyed, so spans of it stay valid until the program ends.
    static const auto& instance = *new std::vector(makeControls());
    return instance;
}

double prewarped(double frequency, double sampleRate)
{
    return std::tan(std::numbers::pi * std::min(frequency / sampleRate, kHighestShareOfRate));
}

// The integrators of a state-variable filter (trapezoidal rule), solved for one frame.
struct Integrators {
    Integrators(double frequency, double damping)
        : a1(1 / (1 + frequency * (frequency + damping))), a2(frequency * a1), a3(frequency * a2)
    {
    }

    template <typename Coefficients, typename Pair>
    Pair step(const Coefficients& mix, Pair input, Pair& first, Pair& second) const
    {
        // Both outputs are calculated from the old states before these are replaced. A
        // state-variable filter gives both at once, so `mix` alone decides the type of filter.
        const Pair difference = input - second;
        const Pair bandPass = a1 * first + a2 * difference;
        const Pair lowPass = second + a2 * first + a3 * difference;
        first = 2 * bandPass - first;
        second = 2 * lowPass - second;
        return mix.input * input + mix.bandPass * bandPass + mix.lowPass * lowPass;
    }

    const double a1, a2, a3;
};

// Removes denormal numbers, which are slow, and NaN and infinity, which would persist.
double healed(double state) { return std::isfinite(state) && std::abs(state) > 1e-30 ? state : 0; }

}  // namespace

ChannelEQ::ChannelEQ() : ControlledPlugIn(kPlugInID, controls()) {}

TAudioBusFormat ChannelEQ::GetInputBusFormat(int32_t configuration, int32_t bus) const
{
    return GetOutputBusFormat(configuration, bus);
}

TAudioBusFormat ChannelEQ::GetOutputBusFormat(int32_t configuration, int32_t) const
{
    return configuration == 0 ? kBusMono : kBusStereo;
}

// ---- What the controls mean

ChannelEQ::Coefficients ChannelEQ::coefficientsOf(Band band) const
{
    const double frequency = prewarped(quantity(control(band, Frequency)), m_sampleRate);
    const double damping = 1 / quantity(control(band, Q));
    // The mix keeps its defaults, which are flat, while frequency and damping stay real so that a
    // glide to or from this state works.
    if (GetControlValue(control(band, On)) == 0)
        return {frequency, damping};
    // +12 dB gives a root of about 2 and a gain of about 4. At 0 dB both are 1, which makes
    // shelves and peaks exactly flat, so that play() can skip them.
    const double root = std::pow(10.0, quantity(control(band, Gain)) / 40);
    const double gain = root * root;
    switch (band) {
    case LowCut: return {frequency, damping, 1, -damping, -1};
    case HighCut: return {frequency, damping, 0, 0, 1};
    case LowShelf: return {frequency / std::sqrt(root), damping, 1, damping * (root - 1), gain - 1};
    case HighShelf: return {frequency * std::sqrt(root), damping, gain, damping * (1 - root) * root, 1 - gain};
    default: return {frequency, damping / root, 1, damping / root * (gain - 1), 0};
    }
}

double ChannelEQ::outputGain() const { return std::pow(10.0, quantity(kOutputGain) / 20); }

KxDSPPath ChannelEQ::GetXYPath(int32_t)
{
    std::array<Coefficients, NumBands> bands;
    for (int32_t band = 0; band < NumBands; ++band)
        bands[size_t(band)] = coefficientsOf(Band(band));
    for (size_t point = 0; point < kNumCurvePoints; ++point) {
        const double x = double(point) / (kNumCurvePoints - 1);
        // Prewarped like the band frequencies, so that the analogue formula below gives the
        // response of the digital filter.
        const double at = prewarped(kLowestFrequency * std::pow(kHighestFrequency / kLowestFrequency, x), m_sampleRate);
        double gain = outputGain();
        for (const auto& band : bands) {
            const std::complex<double> s(0, at / band.frequency);
            gain *= std::abs(band.input + (band.bandPass * s + band.lowPass) / (s * s + band.damping * s + 1.0));
        }
        m_curveX[point] = float(x);
        // +12 dB becomes 0.5 + 12 / 48 = 0.75.
        m_curveY[point] = float(std::clamp(0.5 + 20 * std::log10(gain) / (2 * kLargestGain), 0.0, 1.0));
    }
    return {m_curveX, m_curveY};
}

// ---- Playing

void ChannelEQ::Coefficients::approach(const Coefficients& target, double share)
{
    for (const auto field :
        {&Coefficients::damping, &Coefficients::input, &Coefficients::bandPass, &Coefficients::lowPass})
        this->*field += (target.*field - this->*field) * share;
}

void ChannelEQ::Filter::play(std::span<Pair> frames)
{
    const Coefficients mix = now;
    const Integrators integrators(mix.frequency, mix.damping);
    Pair one = first;
    Pair two = second;
    for (Pair& frame : frames)
        frame = integrators.step(mix, frame, one, two);
    first = one;
    second = two;
}

void ChannelEQ::Filter::glide(std::span<Pair> frames, int32_t framesLeft)
{
    const double frequencyStep = std::pow(target.frequency / now.frequency, 1.0 / framesLeft);  // exponential
    for (Pair& frame : frames) {
        now.frequency *= frequencyStep;
        // Shares of what is left make a straight line: with four frames left they are 1/4, 1/3,
        // 1/2 and 1.
        now.approach(target, 1.0 / framesLeft--);
        frame = Integrators(now.frequency, now.damping).step(now, frame, first, second);
    }
    // Removes rounding errors, as isFlat() compares exactly and an idle filter must be recognised.
    if (framesLeft == 0)
        now = target;
}

void ChannelEQ::Prime()
{
    m_filters = {};
    // Makes takeControls() apply the next settings at once instead of gliding to them.
    m_changesTaken = 0;
}

void ChannelEQ::takeControls(Pair input)
{
    const uint32_t changes = numChanges();
    if (changes == m_changesTaken)
        return;
    const bool glides = m_changesTaken != 0;
    m_changesTaken = changes;
    // 882 frames at 44.1 kHz. A change during a glide starts a new one from the values reached so
    // far.
    m_glideLeft = glides ? int32_t(kGlideSeconds * m_sampleRate) : 0;
    m_targetGain = outputGain();
    if (!glides)
        m_gain = m_targetGain;
    for (int32_t band = 0; Filter & filter : m_filters) {
        filter.target = coefficientsOf(Band(band++));
        // For a constant sound equal to `input`, a filter settles with `first` at 0 and `second`
        // at `input`. Starting there avoids a jump from silence.
        if (!glides)
            filter.now = filter.target;
        else if (filter.now.isFlat())  // the filter was idle, so start at the new frequency, and where the sound is
            filter = {{filter.target.frequency, filter.target.damping}, filter.target, {}, input};
    }
}

// All frames must be either within an interpolation or outside.
void ChannelEQ::play(std::span<Pair> frames)
{
    for (Filter& filter : m_filters) {
        if (filter.now.isFlat() && filter.target.isFlat())
            continue;
        if (m_glideLeft > 0)
            filter.glide(frames, m_glideLeft);
        else
            filter.play(frames);
        for (Pair* state : {&filter.first, &filter.second})
            *state = Pair {healed((*state)[0]), healed((*state)[1])};
    }
    // Only this loop counts m_glideLeft down, after each filter has used its value from the start
    // of the piece. The last share is 1, so m_gain ends exactly at its target.
    for (Pair& frame : frames) {
        if (m_glideLeft > 0)
            m_gain = m_targetGain + (m_gain - m_targetGain) * (1 - 1.0 / m_glideLeft--);
        frame *= m_gain;
    }
}

void ChannelEQ::Process(const KxDSPProcessRecord& block)
{
    // Without a complete second channel, both lanes carry the first one.
    const int last = m_isStereo && block.inputs[1] && block.outputs[1] ? 1 : 0;
    const float* const inputs[] = {block.inputs[0], block.inputs[last]};
    float* const outputs[] = {block.outputs[0], block.outputs[last]};
    if (!inputs[0] || !outputs[0])
        return;
    takeControls(Pair {inputs[0][0], inputs[1][0]});

    const auto isFlat = [](const Filter& filter) { return filter.now.isFlat(); };
    // The exact comparisons work because a finished glide leaves the target values themselves.
    if (m_glideLeft == 0 && m_gain == 1 && std::ranges::all_of(m_filters, isFlat)) {
        for (int side = 0; side <= last; ++side) {
            if (outputs[side] != inputs[side])
                std::copy_n(inputs[side], block.frames, outputs[side]);
        }
        return;
    }

    Pair frames[kFramesAtOnce];
    for (int32_t done = 0; done < block.frames;) {
        // Ends a piece where the glide ends, as play() requires: 882 frames become 13 pieces of 64
        // and one of 50.
        const int32_t count =
            std::min({block.frames - done, kFramesAtOnce, m_glideLeft > 0 ? m_glideLeft : kFramesAtOnce});
        for (int32_t i = 0; i < count; ++i)
            frames[i] = Pair {inputs[0][done + i], inputs[1][done + i]};
        play({frames, size_t(count)});
        for (int32_t i = 0; i < count; ++i) {
            outputs[1][done + i] = float(frames[i][1]);
            outputs[0][done + i] = float(frames[i][0]);
        }
        done += count;
    }
}
