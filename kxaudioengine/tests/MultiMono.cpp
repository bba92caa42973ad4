// The instances of a surround plug-in while its stream plays.
#include <gtest/gtest.h>

#include <numeric>

#include "frameworks/KxDSP/ChannelEQ.h"
#include "frameworks/KxDSP/SettingsFiles.h"
#include "kxaudioengine/Engine/PlugIns/MDPlugTovel.h"
#include "kxaudioengine/Engine/PlugIns/WorkAside.h"
#include "kxaudioengine/tests/EngineHost.h"

namespace {

// Records a new file whenever its settings are read.
struct Looper : ChannelEQ {
    void Stop() override { ++numStops; }
    // Each read makes the next one longer, even though the method is const. Code that measures the
    // settings and then reads them again would get two different sizes.
    std::vector<uint8_t> GetSettings() const override
    {
        files.emplace_back("/take.wav");
        return settingsWithFiles(ChannelEQ::GetSettings(), files);
    }
    mutable std::vector<std::string> files;
    // Shared by all instances, because the surround plug-in makes its own and a test cannot reach
    // them. Tests set it back to 0 before counting.
    static inline int numStops = 0;
};

struct MultiMono : testing::Test {
    MultiMono() { EXPECT_EQ(engine->Init(1, false), 0); }

    // With six channels, in an aux.
    MDPlug& insert()
    {
        CPlugIn* plugIn = nullptr;
        EXPECT_EQ(engine->NewPlug(&plugIn, short(kFirstMultiMonoPlugIn + host.kTestPlug), 6, 6, -1), 0);
        // The plug-in has to be in a stream to count as playing. Set host.makePlug before calling
        // insert() if the instances should be of another kind.
        EXPECT_EQ(engine->InsertPlug(plugIn, kAuxStream, 0, 0), 0);
        return dynamic_cast<MDPlug&>(*plugIn);
    }

    EngineHost host;
    // Declared after host, so the engine is destroyed first, while its host still exists.
    std::unique_ptr<NullDriver> engine = host.makeEngine();
};

TEST_F(MultiMono, playsOnWhileItsSettingsAreRead)
{
    host.makePlug = [] { return new MDPlugTovel(1, std::make_unique<Looper>()); };
    MDPlug& surround = insert();
    surround.SetChannelGroup(TChannelID(1), TGroupID(7));  // gets an instance of its own
    Looper::numStops = 0;
    surround.GetSettings(nullptr);
    // Reading settings must not stop an instance while its stream plays, since that would end a
    // recording. Once the plug-in is out of its aux, the same call does stop it.
    EXPECT_EQ(Looper::numStops, 0);

    engine->RemovePlug(&surround, kAuxStream, 0);
    surround.GetSettings(nullptr);
    EXPECT_GT(Looper::numStops, 0) << "a recording ends with its plug-in's place";
}

TEST_F(MultiMono, writesAsManySettingsAsItHasMeasured)
{
    host.makePlug = [] { return new MDPlugTovel(1, std::make_unique<Looper>()); };
    MDPlug& surround = insert();
    const Long size = surround.GetSettings(nullptr);
    std::vector<uint8_t> settings(size_t(size) + 10'000);
    // The Looper has more to say by now, yet the size must be the one that was measured, because
    // the caller has allocated just that. The 10'000 spare bytes must still be zero afterwards.
    EXPECT_EQ(surround.GetSettings(settings.data()), size);
    EXPECT_EQ(std::count(settings.begin() + size, settings.end(), 0), 10'000);
}

TEST_F(MultiMono, aBypassedChannelGoesOnWithoutAGap)
{
    host.makePlug = [this] {
        host.lastPlug = new TestPlug;
        host.lastPlug->latency = 100;
        return host.lastPlug;
    };
    MDPlug& surround = insert();
    std::array<float, 1024> sound {}, heard {};
    std::array<float*, kNumChannelSlots> in {}, out {};
    in[kChannelLowFrequency] = sound.data();
    out[kChannelLowFrequency] = heard.data();
    const MDPlugInputBusList inputs {.numBuses = 1, .buses = {{{kBus5_1, in.data()}}}};
    const MDPlugOutputBusList outputs {1, {{{kBus5_1, out.data()}}}};
    for (const int bypassed : {0, 1, 0, 1}) {
        // The ramp goes on from block to block: 1 to 1024, then from 1025. With a latency of 100,
        // the first bypassed block must begin with 925, a sample from the block before, so the
        // delay has to be fed while the channel is not bypassed too.
        std::iota(sound.begin(), sound.end(), sound.back() + 1);
        surround.SetChannelBypass(TChannelID(kChannelLowFrequency), bypassed);
        surround.Process(&inputs, &outputs, 0, Long(sound.size()), 0, nullptr, kDeviceLevel);
        if (bypassed)
            EXPECT_EQ(heard[0], sound[0] - 100);
    }
}

TEST_F(MultiMono, doesNotProcessAnInstanceThatIsBeingChanged)
{
    MDPlug& surround = insert();
    std::array<float, 64> sound {};
    std::array<float*, kNumChannelSlots> channels;
    channels.fill(sound.data());
    const MDPlugInputBusList inputs {.numBuses = 1, .buses = {{{kBus5_1, channels.data()}}}};
    const MDPlugOutputBusList outputs {1, {{{kBus5_1, channels.data()}}}};
    const auto play = [&] { surround.Process(&inputs, &outputs, 0, 64, 0, nullptr, kDeviceLevel); };
    // play() runs while the instance is set aside for a change. Process() must then leave that
    // instance out, and the call after it must reach it again.
    EXPECT_TRUE(workAside(*host.lastPlug, play));
    EXPECT_EQ(host.lastPlug->processed, 0);
    play();
    EXPECT_EQ(host.lastPlug->processed, 1);
}

}  // namespace
