// Makes the sampler instruments that come with the program: computes their samples and writes them, with the instrument
// files, into a folder. The build runs it.
#include <algorithm>
#include <cmath>
#include <complex>
#include <cstdio>
#include <filesystem>
#include <numbers>
#include <random>
#include <vector>

#include "kxaudioengine/Sampler/CSamplerInst.h"
#include "kxaudioengine/Sampler/SamplerControls.h"
#include "kxfiles/Source/CAudioFileIO.h"

namespace {

constexpr double twoPi = 2 * std::numbers::pi;
constexpr int rate = 44100;
using Samples = std::vector<float>;  // frame after frame

double frequencyOf(int key) { return 440 * std::exp2((key - 69) / 12.0); }

// Ears take low notes for softer, and are tired soon by high ones.
void setLevel(Samples& samples, size_t numMeasured, double level, int key)
{
    double power = 0;
    for (size_t i = 0; i < numMeasured; ++i)
        power += double(samples[i]) * samples[i];
    const double tilt = std::exp2((60 - key) / 60.0);
    const auto gain = float(level * std::clamp(tilt, 0.6, 1.25) / std::sqrt(power / double(numMeasured)));
    for (float& sample : samples)
        sample *= gain;
}

// ---- An electric piano: a tine that swings before a pickup ---------------------------------------------------------

// The farther the tine swings, the more the pickup bends its wave. So the overtones are strong in loud notes, and die
// away faster than the fundamental.
Samples tine(int key, bool isHard)
{
    const double frequency = frequencyOf(key);
    const double ringing = std::clamp(1.7 * std::exp2((60 - key) / 20.0), 0.35, 2.6);  // seconds
    const double bend = (isHard ? 0.72 : 0.34) * std::clamp(std::exp2((60 - key) / 36.0), 0.35, 1.2);
    const double chime = (isHard ? 0.16 : 0.05) * std::clamp(std::exp2((key - 60) / 40.0), 0.6, 1.2);
    const int numOvertones = std::clamp(int(0.4 * rate / frequency), 1, 16);
    const auto spread = std::polar(1.0, 2.4);  // of the overtones' phases: together they would make a sharp peak
    constexpr double chimeRatio = 6.267;  // the second mode of a rod that is held at one end
    const bool hasChime = chimeRatio * frequency < 0.4 * rate;

    Samples samples(size_t(4.5 * ringing * rate));
    for (size_t i = 0; i < samples.size(); ++i) {
        const double time = double(i) / rate;
        const double swing = 0.7 * std::exp(-time / ringing) + 0.3 * std::exp(-6 * time / ringing);
        auto step = std::polar(bend * swing, twoPi * frequency * time);
        auto overtone = step;
        double sum = 0;
        for (int k = 1; k <= numOvertones; ++k, step *= spread, overtone *= step)
            sum += overtone.imag();
        sum /= bend;
        if (hasChime)
            sum += chime * std::exp(-12 * time / ringing) * std::sin(twoPi * chimeRatio * frequency * time);
        const double begin = std::min(time / 0.002, 1.0);
        const double end = std::min(3 * (1 - double(i) / double(samples.size())), 1.0);
        samples[i] = float(sum * begin * begin * end * end);
    }
    setLevel(samples, size_t(0.3 * rate), 0.17, key);
    return samples;
}

// ---- A pad: each tone among others that are a little out of tune ---------------------------------------------------

// Stereo. All waves fit the length exactly, so that it can be repeated without a seam. The tone itself is the same on
// both sides, which leaves it whole where they are mixed.
Samples ensemble(int key)
{
    constexpr double detune = 6;  // cents
    const double frequency = frequencyOf(key);
    const double periods = std::round(3 * frequency);
    const auto length = size_t(std::round(periods * rate / frequency));
    const int numOvertones = std::clamp(int(9000 / frequency), 1, 28);
    std::mt19937 random(static_cast<unsigned>(key));
    Samples samples(2 * length);
    const auto add = [&](size_t side, double cycles, double level, double phase) {
        const auto step = std::polar(1.0, twoPi * cycles / double(length));
        auto wave = std::polar(level, phase);
        for (size_t i = side; i < samples.size(); i += 2, wave *= step)
            samples[i] += float(wave.imag());
    };
    const auto anyPhase = [&] { return twoPi * random() / 4294967296.0; };

    for (int overtone = 1; overtone <= numOvertones; ++overtone) {
        const double cycles = overtone * periods;
        const double level = std::pow(overtone, -1.4) / (1 + std::pow(overtone * frequency / 1000, 2));
        const double phase = anyPhase();
        const double others = overtone == 1 ? 0.1 : 0.22;  // the fundamental stays
        for (const size_t side : {0, 1}) {
            add(side, cycles, level, phase);
            for (const int distance : {-2, -1, 1, 2}) {
                const double shift = std::max(std::round(cycles * (std::exp2(detune / 1200) - 1)), 1.0);
                add(side, cycles + distance * shift, others * level, anyPhase());
            }
        }
    }
    setLevel(samples, samples.size(), 0.12, key);
    return samples;
}

// ---- Files ---------------------------------------------------------------------------------------------------------

class Instrument {
public:
    Instrument(std::filesystem::path folder, std::string name) : m_folder(std::move(folder)), m_name(std::move(name))
    {
        std::filesystem::remove_all(samplesFolder());
        std::filesystem::create_directories(samplesFolder());
    }

    // A zone around the key, up to the middle between it and its neighbours.
    SamplerZone& add(const std::string& kind, int key, bool isFirst, bool isLast, const Samples& samples,
                     TAudioBusFormat format)
    {
        const auto path = samplesFolder() / (m_name + kind + " " + std::to_string(key) + ".wav");
        const CFileRef file(path.c_str());
        const auto length = int32_t(samples.size()) / channelCount(format);
        CAudioFileIO io;
        m_isWritten = m_isWritten && io.CreateAndOpen(file, length, format, 16, rate, bytes::fourCC("WAVE")) == kFileOk
            && io.Write(samples.data(), 0, length) == kFileOk && io.Close() == kFileOk;

        auto* zone = m_instrument.AddObject(
            std::make_unique<CSamplerZone>(m_instrument.GetNextIndex(kSamplerZone)));
        zone->file = m_instrument.AddObject(std::make_unique<CSamplerFile>(&file));
        zone->setName(path.stem().string());
        zone->data.rootKey = int8_t(key);
        zone->data.keyLow = int8_t(isFirst ? 0 : key - keyDistance / 2);
        zone->data.keyHigh = int8_t(isLast ? 127 : key + (keyDistance - 1) / 2);
        zone->data.sampleEnd = length;
        zone->data.volume = -6;  // dB; leaves room for chords that pile up under the pedal
        return zone->data;
    }

    // With values for the sampler that plays it.
    bool save(std::initializer_list<std::pair<SamplerControl, int16_t>> controls)
    {
        auto* defaults = m_instrument.AddObject(std::make_unique<CSamplerDefaults>());
        for (size_t slot = 0; const auto& [control, value] : controls) {
            defaults->data.ids[slot] = uint8_t(gSamplerControl[control].id);
            defaults->data.values[slot++] = value;
        }
        const CFileRef file((m_folder / (m_name + ".ovt")).c_str());
        return m_isWritten && m_instrument.Save(&file) == 0;
    }

    static constexpr int keyDistance = 6;

private:
    std::filesystem::path samplesFolder() const { return m_folder / "Samples" / m_name; }

    std::filesystem::path m_folder;
    std::string m_name;
    CSamplerInst m_instrument {false};
    bool m_isWritten = true;
};

// Its two kinds of samples are blended by velocity.
bool makeElectricPiano(const std::filesystem::path& folder)
{
    constexpr int lowest = 24, highest = 102, softest = 40, hardest = 88;
    Instrument instrument(folder, "Electric Piano");
    for (int key = lowest; key <= highest; key += Instrument::keyDistance) {
        for (const bool isHard : {false, true}) {
            auto& zone = instrument.add(isHard ? " Hard" : " Soft", key, key == lowest, key == highest,
                                        tine(key, isHard), kBusMono);
            zone.flags |= kZoneVelocityOn;
            zone.velocityLow = isHard ? hardest : 0;
            zone.velocityHigh = isHard ? 127 : softest;
            zone.pan = int8_t((key - 60) / 2);
        }
    }
    constexpr int linear = 1;
    return instrument.save({{kControlVelocityXFade, hardest - softest}, {kControlXFadeType, linear},
                            {kControlVoices, 64}, {kControlLevelFixed, -40}, {kControlEnv2Release, 45}});
}

bool makeWarmPad(const std::filesystem::path& folder)
{
    constexpr int lowest = 30, highest = 96;
    Instrument instrument(folder, "Warm Pad");
    for (int key = lowest; key <= highest; key += Instrument::keyDistance) {
        auto& zone = instrument.add("", key, key == lowest, key == highest, ensemble(key), kBusStereo);
        zone.loopFlags = kLoopOn;
        zone.loopStart = 0;
        zone.loopEnd = zone.sampleEnd;
    }
    return instrument.save({{kControlVoices, 64}, {kControlLevelFixed, -24}, {kControlEnv2Attack, 46},
                            {kControlEnv2Release, 68}});
}

}  // namespace

int main(int argc, char** argv)
{
    if (argc != 2) {
        std::fprintf(stderr, "usage: makeInstruments FOLDER\n");
        return 1;
    }
    if (makeElectricPiano(argv[1]) && makeWarmPad(argv[1]))
        return 0;
    std::fprintf(stderr, "The instruments cannot be written to %s.\n", argv[1]);
    return 1;
}
