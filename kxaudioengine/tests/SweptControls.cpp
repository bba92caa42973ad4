// Moves every control of every built-in plug-in from end to end while a low tone sounds. Nothing may crack.
#include <cmath>

#include "kxaudioengine/Engine/Playing/SampleLoops.h"
#include "kxaudioengine/tests/EngineHost.h"
#include "kxaudioengine/tests/Sampler/SamplerHost.h"

namespace {

// A plug-in that hears different tones on the left and right or, if it is an instrument, plays a key.
class Tone {
public:
    explicit Tone(MDPlug& plug) : m_plug(plug) {}

    void press()
    {
        // 0x90 is a MIDI note-on, and key 33 is 55 Hz, the pitch of the input tone in play(). The
        // event carries the position of the first block that play() is about to process.
        const MidiRegion event {m_position, 0, 0x90, 33, 127, 0};
        if (m_plug.isGenerator)
            m_plug.MidiEvent(&event, false);
        play();
    }
    void play()
    {
        constexpr Long frames = 64;
        // Keeps the last two samples of the previous run, so that crack() can also measure across
        // the seam, which is where a control has just moved.
        for (auto& side : m_heard)
            side.erase(side.begin(), side.end() - std::min<long>(2, std::ssize(side)));
        // 80 blocks of 64 frames are 5120 samples, a little over six periods of the tone. The
        // position runs on between calls, since a restarted phase would be a step of its own.
        for (int block = 0; block < 80; ++block, m_position += frames) {
            std::array<std::array<float, frames>, 2> in, out;
            for (size_t i = 0; i < frames; ++i) {
                const double phase = 2 * std::numbers::pi * 55 * double(m_position + Long(i)) / 44100;
                in[0][i] = 0.2F * float(std::sin(phase));
                in[1][i] = 0.2F * float(std::cos(phase));
            }
            std::array<float*, 2> from {in[0].data(), in[1].data()}, to {out[0].data(), out[1].data()};
            const MDPlugInputBusList inputs {.numBuses = 1, .buses = {{{kBusStereo, from.data()}}}};
            const MDPlugOutputBusList outputs {.numBuses = 1, .buses = {{{kBusStereo, to.data()}}}};
            m_plug.Process(
                m_plug.isGenerator ? nullptr : &inputs, &outputs, m_position, frames, 0, nullptr, kDeviceLevel);
            // A plug-in that works in place leaves its result in the input buffers.
            const auto& heard = m_plug.inPlace ? in : out;
            for (size_t side = 0; side < 2; ++side)
                m_heard[side].insert(m_heard[side].end(), heard[side].begin(), heard[side].end());
        }
    }
    bool isHeard() const { return !m_heard[0].empty() && peakOf(m_heard[0].data(), Long(m_heard[0].size())) > 0.1F; }
    // The sharpest corner, compared with the loudest sample: 1 for a step of that size.
    double crack() const
    {
        // The floor of 0.01 keeps tiny noise in near silence from counting as a crack.
        double sharpest = 0, loudest = 0.01;
        for (const auto& side : m_heard) {
            for (size_t i = 2; i < side.size(); ++i) {
                // Must come first: std::max would ignore a NaN here, and the sweep would pass.
                if (!std::isfinite(side[i]))
                    return INFINITY;
                // The second difference is 0 on a straight line and about 0.00006 of the amplitude
                // for a 55 Hz sine, far below the 0.05 that sweep() allows.
                sharpest = std::max<double>(sharpest, std::abs(side[i] - 2 * side[i - 1] + side[i - 2]));
                loudest = std::max<double>(loudest, std::abs(side[i]));
            }
        }
        return sharpest / loudest;
    }

private:
    MDPlug& m_plug;
    Long m_position = 1000;
    std::array<std::vector<float>, 2> m_heard;
};

// Returns whether the tone is heard.
bool sweep(CPlugIn& plugIn, short control)
{
    const Long limit = plugIn.GetControlValueLimit(control), before = plugIn.GetControlValue(control);
    if (limit < 1 || plugIn.GetControlFlags(control) & (ControlFlag::NotAutomatable | ControlFlag::ReadOnly))
        return false;
    Tone tone(dynamic_cast<MDPlug&>(plugIn));
    tone.press();
    // Asked before the control moves, as some positions may silence the plug-in.
    const bool isHeard = tone.isHeard();
    // Includes jumps over the whole range in both directions and ends at the value found at the
    // start.
    for (const Long value : {0, limit, limit / 2, limit, 0, before}) {
        plugIn.SetControlValue(control, value);
        tone.play();
        EXPECT_LT(tone.crack(), 0.05) << *plugIn.CopyControlName(control) << " " << value;
    }
    return isHeard;
}

TEST(SweptControls, doNotCrack)
{
    const SamplerHost samplers;
    EngineHost host;
    const auto engine = host.makeEngine();
    ASSERT_EQ(engine->Init(1, false), 0);
    int numHeard = 0;
    for (short id = 0; id < host.kTestPlug; ++id) {
        SCOPED_TRACE("plug-in " + std::to_string(id));
        // Lets the loop run once, for control 1. The first plug-in made then supplies the real
        // count.
        Long numControls = 2;
        for (short control = 1; control < numControls; ++control) {
            CPlugIn* plugIn = nullptr;  // a new one, as some controls move others
            ASSERT_EQ(engine->NewPlug(&plugIn, id, 2, 2, -1), 0);
            numControls = plugIn->PlugInfo(kInfoControlCount);
            numHeard += sweep(*plugIn, control);
            engine->DisposePlug(plugIn);
        }
    }
    // Silence has no corners and would pass every sweep, so enough of the plug-ins must really
    // sound.
    EXPECT_GT(numHeard, 1000);
}

}  // namespace
