// Switches every effect that the test packages install off and on, in the engine. Nothing old may be heard, and nothing
// may click.
#include <gtest/gtest.h>

#include <atomic>
#include <optional>
#include <thread>

#include "frameworks/KxAudioUnitSupport/PlugInWorld.h"
#include "frameworks/KxAudioUnitSupport/tests/TestBundles.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/tests/EngineHost.h"
#include "kxaudioengine/tests/TonePlugs.h"
#include "pelionpro/core/PlugIns/Lv2Node.h"
#include "pelionpro/core/PlugIns/Lv2PlugIns.h"
#include "platform/testing/Command.h"
#include "platform/testing/Eventually.h"

using namespace pelion;

namespace {

constexpr Long kSecond = 44100;

// Passes the signal on and keeps it.
class Ear : public MDPlug {
public:
    // The sound leaves as it came, so the ear can stay in the chain. Samples pile up over the
    // blocks until play() clears them.
    void Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long, Long frames, Long,
        const float*, eProcessLevel) override
    {
        for (int side = 0; side < 2; ++side) {
            const float* from = inputs->buses[0].channels[side];
            std::copy_n(from, frames, outputs->buses[0].channels[side]);
            heard[size_t(side)].insert(heard[size_t(side)].end(), from, from + frames);
        }
    }
    // The largest error when each sample of the tone is predicted from the two before it.
    double click() const
    {
        // Each sample of a sine is 2 * cos(w) times the last one minus the one before that. The
        // tone is taken to have 441 Hz, so a period has 100 samples and the factor is 1.99605. A
        // steady tone or silence gives an error near 0, whereas a sudden step of 0.1 gives about
        // 0.1.
        const double next = 2 * std::cos(2 * std::numbers::pi * 441 / kSecond);
        double largest = 0;
        for (const auto& side : heard) {
            for (size_t i = 2; i < side.size(); ++i)
                largest = std::max(largest, std::abs(side[i] - next * side[i - 1] + side[i - 2]));
        }
        return largest;
    }
    float peak() const
    {
        return std::max(peakOf(heard[0].data(), Long(heard[0].size())), peakOf(heard[1].data(), Long(heard[1].size())));
    }
    std::array<std::vector<float>, 2> heard;
};

// An effect that takes a fifth of the time to play silence, and whose last echo is followed by hum.
class HeavyEffect : public MDPlug {
public:
    explicit HeavyEffect(int loudParts) : m_loudParts(loudParts) {}
    void Process(const MDPlugInputBusList* inputs, const MDPlugOutputBusList* outputs, Long, Long frames, Long,
        const float*, eProcessLevel) override
    {
        for (int side = 0; side < 2; ++side)
            std::copy_n(inputs->buses[0].channels[side], frames, outputs->buses[0].channels[side]);
    }
    bool ringsAfterPrime() const override { return true; }
    // Tells how loud the part was, or nothing while the effect cannot play yet. The 0.001 after
    // the loud parts never gets lower, so whoever waits for complete silence would wait for ever.
    std::optional<float> playSilence(Long) override
    {
        // The first comparison keeps the count from falling below zero once the file is loaded.
        if (numBusyParts > 0 && numBusyParts-- > 0)
            return {};
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        // Counted before it is compared: with 60 loud parts, the 61st is the first quiet one.
        return ++numSilentParts <= m_loudParts ? 0.5F : 0.001F;
    }
    std::atomic<int> numSilentParts = 0;  // each has a tenth of a second
    std::atomic<int> numBusyParts = 0;    // before these, while it loads a file

private:
    const int m_loudParts;
};

struct EffectsSwitched : testing::Test {
    // All tests share them, as a process reads the list of plug-ins once.
    static void SetUpTestSuite()
    {
        s_bundles.emplace();
        for (const std::string package : {"dpf-plugins-lv2", "x42-plugins", "lv2-examples", "mda-lv2"}) {
            // Keeps only the folders directly below /usr/lib/lv2, by their bare names. A package
            // that is not installed adds none.
            std::istringstream folders(
                outputOf("dpkg -L " + package + " | sed -n 's|^/usr/lib/lv2/\\([^/]*\\)$|\\1|p'"));
            for (std::string folder; std::getline(folders, folder);)
                s_bundles->addInstalled(folder);
        }
    }
    static void TearDownTestSuite() { s_bundles.reset(); }

    void SetUp() override
    {
        host.devices.nullDevice().setSpeed(0);
        engine->m_ownPreferences.rampMilliseconds = 10;
        ASSERT_EQ(engine->Init(1, false), 0);
        engine->DrvSetInfo(kDrvStereoStreams, 1);
        tone = new TonePlug;
        insert(tone, 0);
        ear = new Ear;
        // Tests insert their effect into slot 1 as well. It has to land between the tone and the
        // ear, which moves on, or the ear would miss what the effect does.
        insert(ear, 1);
        engine->SetStreamOutput(kInstStream, 0, 0, 1);
        engine->SetStreamVolume(kInstStream, 0, 90, 90);
        engine->EnableStream(kInstStream, 0, 1);
        engine->StreamSetInfo(kInstStream, 0, kStreamLive, 1);
        engine->SetInputMonitoring(1);
    }

    CPlugIn* insert(MDPlug* made, short slot)
    {
        // Hands out the object that was already made, so that the test keeps a pointer to it. It
        // would return the same one again, so each plug-in needs its own call of insert().
        host.makePlug = [=] { return made; };
        CPlugIn* plug = nullptr;
        EXPECT_EQ(engine->NewPlug(&plug, host.kTestPlug, 2, 2, -1), 0);
        EXPECT_TRUE(plug && engine->InsertPlug(plug, kInstStream, 0, slot) == 0);
        return plug;
    }
    // Plays while the host is idle, and forgets what was heard before.
    void play(double seconds, MDPlug* effect)
    {
        for (auto& side : ear->heard)
            side.clear();
        // Blocks have 1024 frames and the last has the rest: 0.1 seconds are 4410 frames, four
        // blocks and 314. With 0 seconds nothing is played, but what was heard is still forgotten.
        for (Long left = Long(seconds * kSecond); left > 0; left -= 1024) {
            engine->Idle();
            engine->GetActMeters(0);
            if (effect)
                effect->settle();
            engine->play(std::min(left, 1024));
        }
    }

    // Leaves out instruments and whatever has an obstacle. Some tests call it only to open the
    // bundles, since make() needs the description of its plug-in and throws if there is none.
    static std::vector<std::string> installedEffects()
    {
        auto& world = lv2::PlugInWorld::shared();
        const std::lock_guard lock(world.mutex);
        world.openAll();
        std::vector<std::string> uris;
        for (const auto& uri : world.plugIns()) {
            const auto about = world.describe(uri);
            if (about && about->kind() == lv2::Kind::Effect && about->obstacle().empty())
                uris.push_back(uri);
        }
        return uris;
    }
    MDPlug* make(const std::string& uri)
    {
        auto& world = lv2::PlugInWorld::shared();
        const std::lock_guard lock(world.mutex);
        return new Lv2Node(std::make_shared<Lv2PlugIn>(
                               Lv2PlugIn {std::make_shared<const lv2::PlugIn>(world.describe(uri).value()), {}}),
            concertFolder);
    }

    static inline std::optional<TestBundles> s_bundles;
    std::filesystem::path concertFolder;
    EngineHost host;
    // Declared after the host and thus destroyed before it.
    std::unique_ptr<NullDriver> engine = host.makeEngine();
    TonePlug* tone = nullptr;
    Ear* ear = nullptr;
};

TEST_F(EffectsSwitched, thatSoundByThemselvesEndAtAPanicUntilTheirPatchIsBack)
{
    (void)installedEffects();
    // With a silent tone, all that the ear hears comes from the effect itself.
    tone->amplitude = 0;
    auto* effect = make("http://drobilla.net/plugins/mda/Shepard");
    insert(effect, 1);
    play(2, effect);
    const float ownSound = ear->peak();
    EXPECT_GT(ownSound, 0.01F);
    effect->forgetSound();
    play(5, effect);
    EXPECT_TRUE(eventually([&] {
        play(0.1, effect);
        return ear->peak() < 0.001F;
    }));
    // Far softer than the effect's own sound, so this shows both that the input passes and that
    // the effect adds nothing to it.
    tone->amplitude = 0.003F;
    play(0.5, effect);
    EXPECT_NEAR(ear->peak(), tone->amplitude, 0.0001F) << "what is played is heard, however softly";
    tone->amplitude = 0;
    effect->endSilence();
    EXPECT_TRUE(eventually([&] {  // once what it still held has run out
        play(0.1, effect);
        return ear->peak() > 0.01F;
    }));
}

TEST_F(EffectsSwitched, thatSoundByThemselvesAreBackWhenTheyAreSwitchedOnAfterAPanic)
{
    (void)installedEffects();
    tone->amplitude = 0;
    auto* effect = make("http://drobilla.net/plugins/mda/Shepard");
    insert(effect, 1);
    play(2, effect);
    // Control 0 switches the effect off with 1 and on with 0. The panic comes while it is off, and
    // switching it on must be enough to bring its sound back, without endSilence().
    effect->SetControlValue(0, 1);
    play(0.2, effect);
    effect->forgetSound();
    effect->SetControlValue(0, 0);
    EXPECT_TRUE(eventually([&] {
        play(0.1, effect);
        return !effect->isForgetting() && ear->peak() > 0.01F;
    }));
}

TEST_F(EffectsSwitched, thatEchoForEverAreBackAfterAPanicWithoutTheOldEchoes)
{
    (void)installedEffects();
    auto* echo = make("http://drobilla.net/plugins/mda/DubDelay");
    insert(echo, 1);
    constexpr short feedback = 2;
    // Returns the peak of the echoes alone, because the second play() forgets the note itself.
    const auto playNote = [&] {
        tone->amplitude = 0.5F;
        play(1, echo);
        tone->amplitude = 0;
        play(1.5, echo);
        return ear->peak();
    };
    // Moves the panic by 0, 88, 308 and 837 frames, so that it meets the echo and the blocks at
    // different points.
    for (const double phase : {0.0, 0.002, 0.007, 0.019}) {
        echo->SetControlValue(feedback, 10'000);
        play(phase, echo);
        EXPECT_GT(playNote(), 0.01F);
        echo->forgetSound();
        EXPECT_TRUE(eventually([&] {
            play(0.1, echo);
            return !echo->isForgetting();
        }));
        // With this much feedback a remnant too soft to hear would not die away, so a whole minute
        // is played to let it show. The lower feedback afterwards proves that the effect does
        // sound again.
        play(60, echo);
        EXPECT_LT(ear->peak(), 0.0001F) << "it would howl again";
        echo->SetControlValue(feedback, 3000);
        EXPECT_GT(playNote(), 0.01F);
    }
}

TEST_F(EffectsSwitched, areSoonBackAfterAPanicAlsoIfTheyAreHeavy)
{
    // Has no loud part, only hum. A part takes 20 ms, so fewer than 100 of them means less than
    // two seconds.
    auto* amplifier = new HeavyEffect(0);
    insert(amplifier, 1);
    play(0.5, amplifier);
    amplifier->forgetSound();
    EXPECT_TRUE(eventually([&] {
        play(0.1, amplifier);
        return !amplifier->isForgetting();
    }));
    EXPECT_LT(amplifier->numSilentParts, 100) << "it waited for more than two seconds";
}

TEST_F(EffectsSwitched, areBackAfterAPanicWhenTheyHaveLoadedTheirFiles)
{
    auto* reverb = new HeavyEffect(0);
    insert(reverb, 1);
    play(0.5, reverb);
    // So many empty answers come before the first part is played. The wait has to last through
    // them and still end.
    reverb->numBusyParts = 1300;
    reverb->forgetSound();
    EXPECT_TRUE(eventually([&] {
        play(0.1, reverb);
        return !reverb->isForgetting();
    }));
}

TEST_F(EffectsSwitched, hearASecondPanicWhileTheirEchoRunsOutAfterTheFirst)
{
    constexpr int loudParts = 60;
    auto* echo = new HeavyEffect(loudParts);
    insert(echo, 1);
    play(0.5, echo);
    const auto playUntil = [&](const auto& holds) {
        EXPECT_TRUE(eventually([&] {
            play(0.1, echo);
            return holds();
        }));
    };
    echo->forgetSound();
    // The second panic must come while the first is still at work, so the test waits for the first
    // part but not for the end of the 60 loud ones.
    playUntil([&] { return echo->numSilentParts > 0; });
    echo->endSilence();  // the patch was changed
    echo->forgetSound();
    playUntil([&] { return !echo->isForgetting(); });
    // The count runs on through both panics. More than 60 means that the echo was played to its
    // end and not cut off when the patch changed.
    EXPECT_GT(echo->numSilentParts, loudParts);
}

TEST_F(EffectsSwitched, playNothingOldAndDoNotClick)
{
    const auto uris = installedEffects();
    // Guards against a loop that passes because hardly any plug-in was found.
    EXPECT_GT(uris.size(), 50U);
    for (const auto& uri : uris) {
        SCOPED_TRACE(uri);
        // Waits until the effect has got rid of its old sound before it is switched on, and plays
        // meanwhile, as the engine and the effect need the blocks and idle calls to get there.
        const auto switchOn = [&](MDPlug& effect) {
            EXPECT_TRUE(eventually([&] {
                play(0.1, &effect);
                return !effect.isForgetting();
            }));
            effect.SwitchBypass(false);
        };
        tone->amplitude = 0;
        auto* effect = make(uri);
        CPlugIn* plugIn = insert(effect, 1);
        play(2, effect);
        const float ownSound = ear->peak();  // some sound without any input

        tone->amplitude = 0.25F;
        play(1, effect);
        // Measured apart from the second before, in which the tone sets in; that step would raise
        // the limit and hide real clicks.
        play(0.5, effect);
        // Distortion makes tones that cannot be predicted.
        const double unpredicted = 2 * ear->click() + 0.005;
        effect->SwitchBypass(true);
        play(0.2, effect);
        EXPECT_LT(ear->click(), unpredicted) << "switched off";
        // The tone stops while the effect is off, so anything beyond its own sound afterwards must
        // have been kept from earlier.
        tone->amplitude = 0;
        switchOn(*effect);
        play(2, effect);
        EXPECT_LT(ear->peak(), 1.1F * ownSound + 0.0001F) << "old sound";

        tone->amplitude = 0.25F;
        play(0.2, effect);
        // Off and on again while the tone goes on, so that a gap or jump at either change shows up
        // as a click.
        effect->SwitchBypass(true);
        switchOn(*effect);
        play(0.2, effect);
        const bool playsDrums = uri.ends_with("BeatBox");  // when a sound begins
        EXPECT_TRUE(playsDrums || ear->click() < unpredicted) << "switched on: " << ear->click();

        tone->amplitude = 0;
        // The effect must not be used after this, hence the null pointer for play(). The tone then
        // runs on without it, and a new one is inserted into the sounding stream.
        engine->DisposePlug(plugIn);
        tone->amplitude = 0.25F;
        play(0.2, nullptr);
        effect = make(uri);
        plugIn = insert(effect, 1);
        play(0.2, effect);
        EXPECT_TRUE(playsDrums || ear->click() < unpredicted) << "inserted: " << ear->click();
        engine->DisposePlug(plugIn);
    }
}

}  // namespace
