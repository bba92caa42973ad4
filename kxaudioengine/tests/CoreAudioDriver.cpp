// The engine on devices that change, fail and go.
#include <gmock/gmock.h>

#include <thread>

#include "kxaudioengine/Engine/Devices/CoreAudioDriverList.h"
#include "kxaudioengine/Engine/Devices/MDCoreAudioDriver.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/tests/EngineHost.h"
#include "kxaudioengine/tests/TestDevice.h"
#include "kxaudioengine/tests/TonePlugs.h"
#include "platform/base/Log.h"
#include "platform/base/Settings.h"
#include "platform/testing/Eventually.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// The box and the null device advance only when a test tells them to, and the callbacks note what
// the engine asks, reports and stores. Most tests set up the box, call init() and monitor(), then
// change something and let idle() run until the engine has reacted.
class CoreAudioDriver : public testing::Test {
protected:
    CoreAudioDriver()
    {
        settings::install(nullptr);
        for (const auto feature : { kFeatureSeparateInputDevice, kFeatureStreamSleep, kFeatureReducedEngine })
            CMDConfiguration::SelectFeature(feature, true);
        // Names are read and stored by index, 0 for the output and 1 for the input, so a test sees
        // a device that the engine has chosen by itself.
        CMDConfiguration::SetGetStringPreferenceCB([this](ESelector, int index) { return names[index].c_str(); });
        CMDConfiguration::SetStoreDeviceNameCB([this](int index, const std::string& name) { names[index] = name; });
        // A question is kept as its number and, if its first argument is a text, that text, as in
        // "1 Box". What the user would choose is in answer, which has to be set before the
        // question comes.
        CMDPelionInterface::SetMDalertCB([this](EMsgID message, const MessageArgument& first, const MessageArgument&) {
            const auto* text = std::get_if<std::string>(&first);
            questions.push_back(std::to_string(message) + (text ? " " + *text : ""));
            return answer;
        });
        CMDPelionInterface::SetMDalmmessCB([this](EAlmMsgID message) { messages.push_back(message); });
        // Only counts the request. No new engine is made until the test calls init() again, as a
        // host would.
        CMDPelionInterface::SetLaunchAudioDeviceCB([this](int) {
            ++launches;
            return short(0);
        });
        host.devices.nullDevice().setSpeed(0);
        host.devices.add(box);
        host.preferences[kPrefDeviceBlock] = -3;
    }
    // The engine goes first, while the callbacks it may still call are in place. They are static
    // and refer to this fixture, so they must not outlast it.
    ~CoreAudioDriver() override
    {
        engine.reset();
        CMDPelionInterface::SetMDalertCB(nullptr);
        CMDPelionInterface::SetMDalmmessCB(nullptr);
        CMDPelionInterface::SetLaunchAudioDeviceCB(nullptr);
    }

    // Can be called again within a test. The scan takes in the devices as they are now, and the
    // former engine is destroyed before the new one gets its Init.
    Long init()
    {
        ScanCoreAudioDrivers();
        engine.reset(dynamic_cast<MDCoreAudioDriver*>(MDCoreAudioNewDriver()));
        return engine->Init(1, false);
    }
    // Lets an input be heard on the first two outputs.
    void monitor(short input)
    {
        engine->DrvSetInfo(kDrvStereoStreams, 1);
        const StreamInputDescriptor from { .kind = kInputStream, .index = input };
        engine->SetStreamInput(kAuxStream, 0, &from);
        engine->SetStreamOutput(kAuxStream, 0, 0, 1);
        engine->SetStreamVolume(kAuxStream, 0, 90, 90);
        engine->EnableStream(kAuxStream, 0, 1);
        engine->StreamSetInfo(kAuxStream, 0, kStreamLive, 1);
        // Comes last, when the strip has its input, output and volume, because this is what sets
        // the device going.
        engine->SetInputMonitoring(1);
    }
    // The loudest sample of the next blocks.
    float listen(int blocks = 20)
    {
        // Drops what was played before, so that an earlier sound does not count. If nothing is
        // played at all, the answer is 0.
        box->played.clear();
        for (int i = 0; i < blocks; ++i) {
            // Lets the engine catch up before each block, as the box is played faster than real
            // time.
            waitForLevels(*engine);
            box->play(1);
        }
        float peak = 0;
        for (const auto& channel : box->played) {
            for (const float sample : channel)
                peak = std::max(peak, std::abs(sample));
        }
        return peak;
    }
    // There may be others: those of the device list come a while after the start.
    int numMessages(EAlmMsgID message) const { return int(std::ranges::count(messages, message)); }
    // Goes to eventually() as the work to do while it waits, since the engine deals with changes
    // of devices in Idle. A later call overwrites the error of an earlier one.
    const std::function<void()> idle = [this] { error = engine->Idle(); };

    EngineHost host;
    std::array<std::string, 2> names { "Box", "Box" };
    std::shared_ptr<TestDevice> box = std::make_shared<TestDevice>("Box", 2, 2);
    std::unique_ptr<MDCoreAudioDriver> engine;

    Long error = 0;  // that Idle has answered
    int answer = 0;
    std::vector<std::string> questions;
    std::vector<EAlmMsgID> messages;
    std::atomic<int> launches = 0;
};

}  // namespace

TEST_F(CoreAudioDriver, letsTheInputsBeHeard)
{
    box->heard = { 0.25F, 0.5F };
    ASSERT_EQ(init(), 0);
    monitor(1);
    EXPECT_EQ(listen(), 0.5F);
    engine->SetInputMonitoring(0);
    // Nothing else needs the device, so it stops with the monitoring. Its stream is still there to
    // be started again, and has to be gone after Exit.
    EXPECT_EQ(box->numStarted(), 0);
    engine->SetInputMonitoring(1);
    EXPECT_EQ(listen(), 0.5F);
    EXPECT_EQ(engine->Exit(), 0);
    EXPECT_EQ(box->numStreams(), 0);
}

// A synthesiser outside may have a long release when the next patch is played.
TEST_F(CoreAudioDriver, letsAnInputFadeOutWhenItsStripFallsAsleep)
{
    box->heard = {0.25F, 0.25F};
    ASSERT_EQ(init(), 0);
    monitor(1);
    ASSERT_EQ(listen(), 0.25F);
    engine->StreamSetInfo(kAuxStream, 0, kStreamSleep, 500);
    float former = 0.25F, largestStep = 0;
    // Goes block by block until one is silent. The limit of 1000 blocks, 64000 frames, ends the
    // loop if the strip never falls asleep, and then the check for 0 fails.
    for (int i = 0; former > 0 && i < 1000; ++i) {
        const float level = listen(1);
        largestStep = std::max(largestStep, former - level);
        former = level;
    }
    EXPECT_EQ(former, 0);
    // A tenth of the level. Cutting the input off at once would be a step of 0.25.
    EXPECT_LT(largestStep, 0.025F);
    engine->StreamSetInfo(kAuxStream, 0, kStreamSleep, -1);
    EXPECT_TRUE(eventually([&] { return listen() == 0.25F; }));
}

// A loopback channel of the device can keep a chord ringing for ever, far from howling.
TEST_F(CoreAudioDriver, silencesTheInputsWhileLoopsAreInterrupted)
{
    box->heard = {0.1F, 0.1F};
    ASSERT_EQ(init(), 0);
    monitor(1);
    EXPECT_EQ(listen(), 0.1F);
    engine->DrvSetInfo(kDrvInterruptLoops, 1);
    // Listens to two blocks at a time, because the silence passes by itself and longer stretches
    // might each contain some sound.
    EXPECT_TRUE(eventually([&] { return listen(2) == 0; }));
    // Nothing is switched back here: the interruption has to end of its own accord.
    EXPECT_TRUE(eventually([&] { return listen(2) == 0.1F; }));
}

TEST_F(CoreAudioDriver, hearsAMonoDeviceOnTwoStreams)
{
    // Outputs come first in these pairs, then inputs: two out, one in.
    box->channels = { 2, 1 };
    box->heard = { 0.25F, 0.5F };
    ASSERT_EQ(init(), 0);
    EXPECT_EQ(engine->DrvGetInfo(kDrvNumInputs), 2);
    EXPECT_EQ(engine->DrvGetInfo(kDrvInputIsMono), 1);
    monitor(1);
    // Input 1 exists although the device has one channel, and it carries that channel's 0.25. The
    // 0.5 is heard only when the device has a second one.
    EXPECT_EQ(listen(), 0.25F);

    box->channels = { 2, 2 };
    box->announce(AudioProperty::Format, AudioSide::Input);
    // The new format is taken up in Idle, with one message that the inputs have changed.
    EXPECT_TRUE(eventually([&] { return numMessages(kAlmInputs) == 1; }, idle));
    EXPECT_EQ(engine->DrvGetInfo(kDrvInputIsMono), 0);
    EXPECT_EQ(listen(), 0.5F);
}

TEST_F(CoreAudioDriver, playsInBlocksThatTheDeviceTakes)
{
    struct Case {
        int step;
        AudioRange<uint32_t> range;
        Long frames;
    };
    // The block wanted is 512 * 2^step: 256 for -1, 2048 for 2. The device's range then limits it,
    // so 256 becomes 512 where that is the least, and 2048 becomes 128 where nothing else is
    // possible.
    for (const auto& [step, range, frames] :
        { Case { -1, { 14, 4096 }, 256 }, Case { -1, { 512, 4096 }, 512 }, Case { 2, { 128, 128 }, 128 } }) {
        host.preferences[kPrefDeviceBlock] = step;
        box->sizes = range;
        ASSERT_EQ(init(), 0);
        EXPECT_EQ(engine->DrvGetInfo(kDrvDeviceBlock), frames);
        EXPECT_EQ(engine->DrvGetInfo(kDrvBlockWanted), step < 0 ? 256 : 2048);
        // The engine lets go of the box before the next case changes its range.
        engine.reset();
    }
}

TEST_F(CoreAudioDriver, saysWhatAMissingDeviceMeans)
{
    names = { "Gone", "" };
    ASSERT_EQ(init(), 0) << "the null device takes its place";
    EXPECT_EQ(engine->DrvGetInfo(kDrvNumInputs), 0);
    EXPECT_EQ(engine->DrvGetInfo(kDrvFlag), 0);
    // The question about the missing device is not asked within Init, but here.
    engine->Idle();
    EXPECT_THAT(questions, ElementsAre("5"));

    names = { "Box", "" };
    box->channels = { 0, 2 };
    names[0] = "Digidesign Box";
    int anything = 0;
    // With a driver known to the host, the same kind of failure has another meaning: Init answers
    // kDeviceTaken and does not turn to the null device. The callback refers to a local variable,
    // so it is removed before the test ends.
    CMDPelionInterface::SetGetAudioDriverCB([&](int) { return &anything; });
    EXPECT_EQ(init(), kDeviceTaken);
    CMDPelionInterface::SetGetAudioDriverCB(nullptr);
}

TEST_F(CoreAudioDriver, usesTwoDevicesAtOnce)
{
    const auto microphone = std::make_shared<TestDevice>("Microphone", 0, 1);
    microphone->heard = { 0.5F };
    host.devices.add(microphone);
    names[1] = "Microphone";
    ASSERT_EQ(init(), 0);
    EXPECT_TRUE(engine->parts().sizes.separateInput);
    monitor(0);
    float peak = 0;
    // The two devices take turns, the microphone first, so that there is input for the box to
    // play. Its signal does not arrive with the first block, hence the peak of many, and it is
    // compared with a tolerance.
    for (int i = 0; i < 40; ++i) {
        microphone->play();
        peak = std::max(peak, listen(1));
    }
    EXPECT_NEAR(peak, 0.5F, 1e-4);
}

TEST_F(CoreAudioDriver, tellsHowLongTheWayIs)
{
    box->latencies = { 100, 20 };
    box->safetyOffsets = { 10, 2 };
    // Has to be set before init(), as the line is written while the engine starts.
    settings::setValue("PrintCoreAudioLatencies2Console", true);
    LogCapture log;
    ASSERT_EQ(init(), 0);
    // Each way is a block of 64, the latency and the safety offset: 64 + 100 + 10 = 174 out and 64
    // + 20 + 2 = 86 in. Together they are 260 frames, 5.42 ms at 48000.
    EXPECT_EQ(engine->DrvGetInfo(kDrvOutputLatency), 64 + 110);
    EXPECT_EQ(engine->DrvGetInfo(kDrvInputLatency), 64 + 22);
    EXPECT_THAT(log.take(), HasSubstr("Real Roundtrip Latency = 260 (5.42 ms)\n"));
    engine->SetInputMonitoring(1);
    // Negative, because what is recorded belongs that much earlier.
    EXPECT_EQ(engine->parts().state.recordLatency, -260);
}

TEST_F(CoreAudioDriver, takesBackARateThatOthersHaveSet)
{
    ASSERT_EQ(init(), 0);
    engine->SetInputMonitoring(1);
    EXPECT_EQ(engine->DrvGetInfo(kDrvDeviceRate), 48000);
    // Seven times the engine sets its own rate again. At the eighth it gives in and adopts the
    // other one, so two programs cannot go on changing the rate for ever.
    for (int change = 1; change <= 8; ++change) {
        box->currentRate = 44100;
        box->announce(AudioProperty::Rate);
        const bool isAdopted = change == 8;
        EXPECT_TRUE(eventually([&] {
            return isAdopted ? engine->DrvGetInfo(kDrvDeviceRate) == 44100 : box->currentRate == 48000;
        }, idle)) << change;
    }
    EXPECT_EQ(box->currentRate, 44100);
    // The changes have left one stream running, not several.
    EXPECT_EQ(box->numStarted(), 1);
}

TEST_F(CoreAudioDriver, convertsForADeviceThatKeepsItsRate)
{
    ASSERT_EQ(init(), 0);
    engine->SetInputMonitoring(1);
    // The box refuses to go back to 48000, so there is no use in trying: the device's rate becomes
    // 44100 at once, while the engine's own stays and the sound is converted.
    box->takesRates = false;
    box->currentRate = 44100;
    box->announce(AudioProperty::Rate);
    EXPECT_TRUE(eventually([&] { return engine->DrvGetInfo(kDrvDeviceRate) == 44100; }, idle));
    EXPECT_EQ(engine->GetSampleRate(), 48000);
}

TEST_F(CoreAudioDriver, replacesALostDevice)
{
    box->heard = { 0.5F, 0.5F };
    ASSERT_EQ(init(), 0);
    monitor(0);
    // The answer that chooses the null device, for output and input alike. It must be set before
    // the loss is noticed in idle().
    answer = 2;
    host.devices.remove(box->id());
    EXPECT_TRUE(eventually([&] { return launches == 1; }, idle));
    EXPECT_THAT(questions, ElementsAre("1 Box"));
    const std::string nullName = host.devices.nullDevice().name();
    EXPECT_THAT(names, ElementsAre(nullName, nullName));
    EXPECT_EQ(GetCurrentCoreAudioDeviceNameFromUserDefaults(AudioSide::Output), nullName);
    EXPECT_EQ(listen(), 0) << "until the host has made a new engine";
    ASSERT_EQ(init(), 0);
    engine->SetInputMonitoring(1);
    // The null device stands still in these tests, so it has to be stepped before the location can
    // move.
    host.devices.nullDevice().step(3);
    EXPECT_GT(engine->GetDriverLocation(), 0);
}

TEST_F(CoreAudioDriver, followsTheSystemWithoutAQuestion)
{
    names = { "System Default", "" };
    ASSERT_EQ(init(), 0);
    host.devices.remove(box->id());
    EXPECT_TRUE(eventually([&] { return launches == 1; }, idle));
    EXPECT_THAT(questions, IsEmpty());
    // The choice of the system's default is kept as it is, and not replaced by the device it
    // stands for at the moment.
    EXPECT_THAT(names, ElementsAre("System Default", ""));
}

TEST_F(CoreAudioDriver, followsTheSystemToADeviceThatIsThereWhenNothingPlays)
{
    names = {"System Default", ""};
    ASSERT_EQ(init(), 0);
    host.devices.add(std::make_shared<TestDevice>("Headset", 2, 0));
    host.preferences[kPrefIsPlaying] = 1;
    // Makes the headset the system's default. The box is still there, so nothing forces a change
    // while the song plays.
    box->isPassedOver = true;
    host.devices.post({.property = AudioProperty::DefaultOutput});
    EXPECT_TRUE(staysTrue(
        [&] {
            // staysTrue() is given no work of its own here, so the condition calls Idle itself.
            // Otherwise the engine would have no chance to react wrongly.
            idle();
            return launches == 0;
        },
        std::chrono::milliseconds(300)));
    host.preferences[kPrefIsPlaying] = 0;
    // The change is not announced again. The engine has to remember it until playing ends.
    EXPECT_TRUE(eventually([&] { return launches == 1; }, idle));
}

// The system prefers the first device that has outputs.
TEST_F(CoreAudioDriver, returnsToALostOutputWhilePlayingOnlyIfTheSystemDoesSoAtOnce)
{
    names = {"System Default", ""};
    const auto desk = std::make_shared<TestDevice>("Desk", 2, 0),
               headset = std::make_shared<TestDevice>("Headset", 2, 0);
    host.devices.add(desk);
    host.devices.add(headset);
    // Movable devices let the engine change over without a new one being launched, so these tests
    // look at box->output and not at launches. It is asked even while the box is away.
    for (const auto& device : {box, desk, headset})
        device->isMovable = true;
    ASSERT_EQ(init(), 0);
    host.preferences[kPrefIsPlaying] = 1;
    const auto prefer = [&](const std::shared_ptr<TestDevice>& device) {
        // Passes over every device but one, then announces it, since the flags alone tell the
        // engine nothing.
        for (const auto& other : {box, desk, headset})
            other->isPassedOver = other != device;
        host.devices.post({.property = AudioProperty::DefaultOutput});
    };
    const auto isOn = [&](const std::shared_ptr<TestDevice>& device) {
        return eventually([&] { return box->output == device->id(); }, idle);
    };
    const auto staysOn = [&](const std::shared_ptr<TestDevice>& device, std::chrono::milliseconds time) {
        return staysTrue([&] { return idle(), box->output == device->id(); }, time);
    };
    using std::chrono::milliseconds;

    host.devices.remove(box->id());
    EXPECT_TRUE(isOn(desk));
    host.devices.remove(desk->id());
    EXPECT_TRUE(isOn(headset)) << "several are lost";
    // Lost while playing and preferred as soon as it is back: this is the case in which the engine
    // changes over in the middle of a song.
    host.devices.add(desk);
    prefer(desk);
    EXPECT_TRUE(isOn(desk));
    // Still in the list but without outputs, the desk counts as lost. With its outputs back it can
    // be returned to like one that was unplugged.
    desk->channels = {0, 2};
    prefer(headset);
    EXPECT_TRUE(isOn(headset)) << "only its microphone is left";
    desk->channels = {2, 2};
    prefer(desk);
    EXPECT_TRUE(isOn(desk));
    // The box was the first to go, and others have come and gone since. It is still remembered as
    // lost.
    host.devices.add(box);
    prefer(box);
    EXPECT_TRUE(isOn(box));

    host.devices.remove(box->id());
    prefer(desk);
    EXPECT_TRUE(isOn(desk));
    host.devices.add(box);
    // Now the box is back, but the system stays with the desk. From here on the time runs in which
    // a change of mind would still count.
    prefer(desk);
    EXPECT_TRUE(staysOn(desk, milliseconds(3000)));
    host.devices.remove(headset->id());  // other devices do not prolong that time
    EXPECT_TRUE(staysOn(desk, milliseconds(2500)));
    // By now 3000 + 2500 ms have passed since the box came back, too long for this to be its
    // return. It is treated as any other change of the default and waits until playing ends.
    prefer(box);
    EXPECT_TRUE(staysOn(desk, milliseconds(500))) << "the system did not prefer it when it came back";
    host.preferences[kPrefIsPlaying] = 0;
    EXPECT_TRUE(isOn(box));
}

// The cable of an interface comes loose, and the laptop's microphone, which hears the room, takes its place.
TEST_F(CoreAudioDriver, returnsToALostInputWhilePlaying)
{
    names = {"System Default", "System Default"};
    const auto laptop = std::make_shared<TestDevice>("Laptop", 2, 2);
    host.devices.add(laptop);
    box->isMovable = laptop->isMovable = true;
    ASSERT_EQ(init(), 0);
    // Asks the engine for its input device, as the output says nothing about which microphone is
    // in use.
    const auto hears = [&](const std::shared_ptr<TestDevice>& device) {
        return eventually([&] { return AudioDeviceId(engine->DrvGetInfo(kDrvInputDevice)) == device->id(); }, idle);
    };
    const auto prefer = [&](const std::shared_ptr<TestDevice>& device) {
        for (const auto& other : {box, laptop})
            other->isPassedOver = other != device;
        for (const auto property : {AudioProperty::DefaultOutput, AudioProperty::DefaultInput})
            host.devices.post({.property = property});
    };
    host.devices.remove(box->id());
    // Nothing plays yet, and the box is gone anyway, so the laptop takes over both sides.
    ASSERT_TRUE(hears(laptop));
    host.preferences[kPrefIsPlaying] = 1;
    host.devices.add(box);
    prefer(box);
    // The box is a lost device that the system prefers again at once, so the engine returns to it
    // although the song plays.
    EXPECT_TRUE(hears(box));
    prefer(laptop);
    // The laptop was not lost, so while playing its preference must wait. The output is watched
    // for a while first, then the input is looked at.
    EXPECT_TRUE(staysTrue([&] { return idle(), box->output == box->id(); }, std::chrono::milliseconds(300)));
    EXPECT_TRUE(hears(box)) << "another microphone could howl";
}

TEST_F(CoreAudioDriver, offersANewDeviceAndStillNoticesALostOne)
{
    ASSERT_EQ(init(), 0);
    host.devices.remove(box->id());
    host.devices.add(std::make_shared<TestDevice>(" Stage [2] ", 2, 2));
    EXPECT_TRUE(eventually([&] { return questions.size() == 2; }, idle));
    // Spaces at the ends are removed and square brackets become round ones. Both events happened
    // before the first Idle, and the question about the new device must not swallow the one about
    // the loss.
    EXPECT_THAT(questions, ElementsAre("0 Stage (2)", "1 Box"));
    // The answer 0 declines, so no new engine is asked for.
    EXPECT_EQ(launches, 0);

    answer = 1;
    host.devices.add(std::make_shared<TestDevice>("Third", 2, 0));
    EXPECT_TRUE(eventually([&] { return launches == 1; }, idle));
    // The new device has outputs only, so it becomes the output and the input keeps its name.
    EXPECT_THAT(names, ElementsAre("Third", "Box"));
}

TEST_F(CoreAudioDriver, beginsAnewAfterADeviceHasChanged)
{
    box->heard = { 0.5F, 0.5F };
    ASSERT_EQ(init(), 0);
    monitor(0);
    const Long before = engine->DrvGetInfo(kDrvNumStarts);
    box->announce(AudioProperty::Configuration);
    // Exactly one more start: a single announcement must not restart the device several times.
    EXPECT_TRUE(eventually([&] { return engine->DrvGetInfo(kDrvNumStarts) == before + 1; }, idle));
    EXPECT_EQ(listen(), 0.5F);
    EXPECT_EQ(numMessages(kAlmOverload), 0);

    ASSERT_EQ(engine->Prime(), 0);
    engine->PrepareForStart(0);
    ASSERT_EQ(engine->Start(0), 0);
    box->announce(AudioProperty::Configuration);
    // While the transport runs, the engine does not quietly start anew. Idle reports the change,
    // and it is left to the host to act on it.
    EXPECT_TRUE(eventually([&] { return error == kDeviceChanged; }, idle));
}

TEST_F(CoreAudioDriver, runsTheTransportAndMonitorsAfterwards)
{
    box->heard = { 0.5F, 0.5F };
    ASSERT_EQ(init(), 0);
    monitor(0);
    // Without Prime and PrepareForStart this is no error, but the transport stays at rest.
    EXPECT_EQ(engine->Start(0), 0);
    EXPECT_EQ(engine->Started(), 0) << "it is not prepared";
    ASSERT_EQ(engine->Prime(), 0);
    engine->SetLocation(1000);
    engine->PrepareForStart(0);
    // Preparing stops the device that the monitoring had running, so that Start can begin at the
    // location set.
    EXPECT_EQ(box->numStarted(), 0);
    ASSERT_EQ(engine->Start(0), 0);
    EXPECT_EQ(engine->Started(), 1);
    box->play(100);
    // 100 blocks of 64 frames were played, and the location may lag by one: at least 1000 + 6336.
    EXPECT_GE(engine->GetLocation(), 1000 + 99 * 64);
    EXPECT_EQ(engine->Stop(0), 0);
    EXPECT_EQ(engine->Started(), 0);
    EXPECT_EQ(listen(), 0.5F);

    engine->PrepareForStart(0);
    engine->UnPrime();
    // PrepareForStart has stopped the device as above, and here no Stop follows to bring the
    // monitoring back, so UnPrime has to do it.
    EXPECT_EQ(listen(), 0.5F) << "prepared, but never started";
    engine->SetInputMonitoring(0);
    EXPECT_EQ(engine->GetDriverLocation(), 0);
}

TEST_F(CoreAudioDriver, playsOneBlockAtATime)
{
    // Makes the device ask for a block while the engine is still working on one, which happens
    // when a block takes too long.
    struct ImpatientPlug : TonePlug {
        explicit ImpatientPlug(TestDevice& owner) : device(&owner) {}
        void Process(const MDPlugInputBusList*, const MDPlugOutputBusList*, Long, Long, Long, const float*,
                     eProcessLevel) override
        {
            // The pointer is cleared before play() is called, so this happens once. Otherwise a
            // nested block that did reach the plug-in would call play() again without end.
            if (device)
                std::exchange(device, nullptr)->play();
        }
        TestDevice* device;
    };
    host.makePlug = [&] { return new ImpatientPlug(*box); };
    ASSERT_EQ(init(), 0);
    CPlugIn* plug = nullptr;
    ASSERT_EQ(engine->NewPlug(&plug, host.kTestPlug, 1, 1, -1), 0);
    // Inserted before monitor() starts the device, so the first block already meets the plug-in.
    engine->InsertPlug(plug, kAuxStream, 0, 0);
    monitor(0);
    box->heard = { 0.5F };
    listen(2);
    // The inner block is refused within the audio callback, which has nobody to tell. The error
    // waits for the next Idle.
    EXPECT_EQ(engine->Idle(), engineError::kReentered);
}

TEST_F(CoreAudioDriver, namesChannelsAndSetsTheirGain)
{
    box->inputNames = { "Vocals" };
    box->inputVolumes = { 0.25F };
    ASSERT_EQ(init(), 0);
    char name[5];
    // Without a buffer the answer is the full length, not counting the terminator, so a caller can
    // find out how much room it needs.
    EXPECT_EQ(engine->GetObjectName(kInputStream, 0, 0, nullptr), 6);
    // Five bytes hold four characters and the terminator, and the answer is the number that was
    // copied.
    EXPECT_EQ(engine->GetObjectName(kInputStream, 0, sizeof name, name), 4);
    EXPECT_STREQ(name, "Voca");
    EXPECT_EQ(engine->GetObjectName(kOutputStream, 1, sizeof name, name), 4);
    // The box gives this channel no name, so it gets one from its number, here cut off before it.
    EXPECT_STREQ(name, "Out ");
    EXPECT_EQ(engine->GetObjectName(kBusStream, 0, sizeof name, name), 0);
    EXPECT_EQ(engine->StreamGetInfo(kInputStream, 0, kStreamHasInputGain), 1);
    // The box has a volume for its first input only. For the second the engine reports no gain,
    // and setting one has to fail rather than seem to work.
    EXPECT_EQ(engine->StreamGetInfo(kInputStream, 1, kStreamHasInputGain), 0);
    EXPECT_EQ(engine->StreamSetInfo(kInputStream, 0, kStreamInputGain, 5000), 0);
    EXPECT_EQ(engine->StreamGetInfo(kInputStream, 0, kStreamInputGain), 5000);
    EXPECT_NE(engine->StreamSetInfo(kInputStream, 1, kStreamInputGain, 5000), 0);
}
