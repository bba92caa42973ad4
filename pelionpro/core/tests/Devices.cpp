// Devices with several channels, which come and go.
#include <gmock/gmock.h>

#include <cmath>

#include "kxaudioengine/Engine/Devices/CoreAudioDriverList.h"
#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/tests/EngineHost.h"
#include "kxaudioengine/tests/TestDevice.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "pelionpro/core/Engine/PnRecord.h"
#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/PnCallbacks.h"
#include "pelionpro/core/PnRuntime.h"
#include "pelionpro/core/Project/PnDocument.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "platform/base/Clock.h"
#include "platform/base/Notices.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/Sound.h"
#include "platform/testing/TemporaryFolder.h"

using namespace pelion;

namespace {

using testing::Each;
using testing::ElementsAre;
using testing::FloatNear;

// In microseconds, the unit of microsecondsNow(). The tests add one more to get just past the span
// in which overloads are counted together.
constexpr uint64_t tenSeconds = 10'000'000;

// Puts a device with four channels each way into the system before a test begins. The engine
// starts only in begin(), so that a test can first take the box away or change what it tells about
// itself.
class Devices : public testing::Test {
protected:
    Devices() { devices.add(box); }
    ~Devices() override
    {
        // The document has to go while the application still runs. The box and the list of devices
        // are members, so they are destroyed after this body and outlive the application.
        PnDocumentDelete(document);
        PnApplicationExit();
    }
    // The names are the user's choice and need not exist: some tests begin with a device that is
    // away. A failed assertion leaves only this function, not the test that called it.
    void begin(const std::string& output, const std::string& input)
    {
        ASSERT_EQ(PnApplicationInit({ "Test", output, input, -3, false }), 0);
        // The runtime is shared by all tests in the process, so overloads counted in one would
        // otherwise add to those of the next.
        PnRuntime::shared().audio.watchOverload(microsecondsNow() + tenSeconds + 1);  // forgets those of earlier tests
        PnDocumentSetActiveDocument(document);
    }
    static std::string active(AudioSide side)
    {
        return PnAudioGetDriverName(PnAudioGetActiveDriver(side).driver, side).value_or("none");
    }
    // The loudest samples on the box's outputs, after a while.
    std::vector<float> listen()
    {
        // The peaks come from the last of four rounds only, as each round drops what the one
        // before has played. The first three give changed routes and volumes time to arrive.
        std::vector<float> peaks;
        for (int round = 0; round < 4; ++round) {
            PnApplicationIdle(document);
            box->played.clear();
            for (int block = 0; block < 40; ++block) {
                box->play();
                waitForLevels(dynamic_cast<MD&>(*PnRuntime::shared().audio.engine()));
            }
        }
        for (const auto& channel : box->played)
            peaks.push_back(std::abs(*std::max_element(channel.begin(), channel.end())));
        return peaks;
    }
    // Reads the document only when it is called, so it may be declared before it. Tests hand it to
    // eventually(), so that the application can go on with its work while they wait.
    const std::function<void()> idle = [this] { PnApplicationIdle(document); };
    AudioDevices devices;
    std::shared_ptr<TestDevice> box = std::make_shared<TestDevice>("Stage Box", 4, 4);
    PNDOCUMENT document = PnDocumentCreate();
};

}  // namespace

// The message that follows offers a larger buffer, so it must come for nothing else.
TEST_F(Devices, threeOverloadsInARowAreToldEachTime)
{
    begin("Stage Box", "None");
    int numTold = 0;
    const notices::Listener listener(
        [&](const Notice& notice) { numTold += notice.name == audioEngineResetNotification; });
    // The result is the total so far, not what these overloads added. Two overloads give 0, the
    // third gives 1, and only the sixth gives 2, since the count starts again after a message.
    const auto numToldAfter = [&](int overloads) {
        for (int i = 0; i < overloads; ++i) {
            CMDPelionInterface::MDalmmess(kAlmOverload);
            idle();
        }
        return numTold;
    };
    EXPECT_EQ(numToldAfter(2), 0);
    EXPECT_EQ(numToldAfter(1), 1);
    EXPECT_EQ(numToldAfter(3), 2);

    const auto numStarts = [] { return PnRuntime::shared().audio.engine()->DrvGetInfo(kDrvNumStarts); };
    // Read before the announcement, because the restart could otherwise be over before the first
    // look at the counter.
    const Long before = numStarts();
    box->announce(AudioProperty::Configuration);
    EXPECT_TRUE(eventually([&] { return numStarts() > before; }, idle));
    idle();
    EXPECT_EQ(numTold, 2) << "the engine has begun anew, but was not too slow";
}

// Three overloads come in all, but the watch is set more than ten seconds ahead after the first.
// The two that follow start from none; without that step they would make three, and a message.
TEST_F(Devices, rareOverloadsAreNotTold)
{
    begin("Stage Box", "None");
    int numTold = 0;
    const notices::Listener listener(
        [&](const Notice& notice) { numTold += notice.name == audioEngineResetNotification; });
    for (const int overloads : {1, 2}) {
        for (int i = 0; i < overloads; ++i)
            CMDPelionInterface::MDalmmess(kAlmOverload);
        idle();
        PnRuntime::shared().audio.watchOverload(microsecondsNow() + tenSeconds + 1);
    }
    EXPECT_EQ(numTold, 0);
}

// Works at the edge of the span. The first overload came at "first" at the latest, the second at
// least a microsecond later. Seen from first + 10'000'001, the first is too old, while the second
// is at most 10'000'000 old and counts. The next overload is therefore only the second in the
// span, and the one after it completes the three.
TEST_F(Devices, overloadsAreToldOnceTheLastThreeCameWithinTenSeconds)
{
    begin("Stage Box", "None");
    int numTold = 0;
    const notices::Listener listener(
        [&](const Notice& notice) { numTold += notice.name == audioEngineResetNotification; });
    CMDPelionInterface::MDalmmess(kAlmOverload);
    const uint64_t first = microsecondsNow();
    // Without this wait both overloads could fall on the same microsecond and be forgotten
    // together.
    EXPECT_TRUE(eventually([&] { return microsecondsNow() > first; }));
    CMDPelionInterface::MDalmmess(kAlmOverload);
    PnRuntime::shared().audio.watchOverload(first + tenSeconds + 1);  // the second one still counts
    for (const int expected : {0, 1}) {
        CMDPelionInterface::MDalmmess(kAlmOverload);
        idle();
        EXPECT_EQ(numTold, expected);
    }
}

TEST_F(Devices, areFollowedWhileAMessageAboutAnOverloadIsOpen)
{
    begin("Stage Box", "None");
    const auto numStarts = [] { return PnRuntime::shared().audio.engine()->DrvGetInfo(kDrvNumStarts); };
    bool isFollowed = false;
    // Does not return before the change of the device was handled, like a message that waits for
    // the user, and calls idle() itself meanwhile. If no message comes at all, isFollowed stays
    // false, so the last line checks that too.
    const notices::Listener message([&](const Notice& notice) {
        if (notice.name != audioEngineResetNotification)
            return;
        const Long before = numStarts();
        box->announce(AudioProperty::Configuration);
        isFollowed = eventually([&] { return numStarts() > before; }, idle);
    });
    for (int i = 0; i < 3; ++i) {
        CMDPelionInterface::MDalmmess(kAlmOverload);
        idle();
    }
    EXPECT_TRUE(isFollowed);
}

TEST_F(Devices, aSingleOutputIsRecordedOnBothSides)
{
    // Replaces the member, since listen() plays whatever box points to. The Stage Box stays in the
    // system beside it.
    box = std::make_shared<TestDevice>("Wedge", 1, 1);
    devices.add(box);
    box->heard = {0.3F};
    begin("Wedge", "Wedge");
    const int32_t voice = PnStripCreate(document, kPnAudioStrip, 0);
    PnStripSetInput(document, voice, {PnStripInput::DeviceInputs, 0});
    // The peak of the file covers the whole recording, but "played" only the last round. The level
    // must therefore be steady before the recording starts.
    listen();
    const TemporaryFolder folder;
    const auto file = folder.path() / "wedge.aif";
    ASSERT_EQ(PnRecordStart(file, 0, [](PnRecordError) { ADD_FAILURE(); }), PnRecordError::None);
    const float played = listen().front();
    EXPECT_EQ(PnRecordStop(), PnRecordError::None);
    // Without this, silence in both places would pass the comparison below.
    EXPECT_GT(played, 0.1);
    for (const int side : {1, 2})
        EXPECT_NEAR(measureSound(file, side).peak, played, 1e-3) << side;
}

TEST_F(Devices, inputsAreHeardWhereTheyAreSent)
{
    box->heard = { 0.1F, 0.2F, 0.3F, 0.4F };
    begin("Stage Box", "Stage Box");
    EXPECT_EQ(PnAudioGetNumInputs(), 4);
    const int32_t voice = PnStripCreate(document, kPnAudioStrip, 0);
    PnStripSetOutput(document, voice, { PnStripOutput::Outputs, 1 });
    // The strip has two channels at first, so index 1, counted from 0, means the second pair:
    // inputs 3 and 4 with 0.3 and 0.4, sent to outputs 3 and 4. With one channel the same index
    // means the second input, whose 0.2 goes to both sides.
    PnStripSetInput(document, voice, { PnStripInput::DeviceInputs, 1 });
    const auto near = [](float value) { return FloatNear(value, 1e-4F); };
    EXPECT_THAT(listen(), ElementsAre(near(0), near(0), near(0.3F), near(0.4F))) << "the second pair";
    PnStripSetNumChannels(document, voice, 1);
    EXPECT_THAT(listen(), ElementsAre(near(0), near(0), near(0.2F), near(0.2F))) << "the second input";

    const PnLevels input = PnStripGetLevels(document, voice, PnMeterPoint::Input);
    EXPECT_EQ(input.count, 1);
    // The peak is still the 0.3 of the pair, though only 0.2 arrives now.
    EXPECT_NEAR(input.peak[0], 0.3, 1e-4);
    // The volume sits in the top byte. At 45 a quarter is left: 0.05 of 0.2.
    PnStripSetParam(document, voice, -1, kPnVolume, 45 << 24);
    EXPECT_THAT(listen(), ElementsAre(near(0), near(0), near(0.05F), near(0.05F)));
    const int32_t output = PnStripCreate(document, kPnOutputStrip, 1);
    const int32_t master = PnStripCreate(document, kPnMasterStrip, 0);
    const int32_t jack = PnStripCreate(document, kPnInputStrip, 1);
    // The level shown may lag behind the sound, so the test waits until it has come down from 0.2
    // before it compares the strips.
    EXPECT_TRUE(eventually([&] { return PnStripGetLevels(document, voice, PnMeterPoint::Output).level[0] < 0.051F; }, idle));
    listen();
    for (const int32_t strip : { voice, output, master })
        EXPECT_NEAR(PnStripGetLevels(document, strip, PnMeterPoint::Output).level[0], 0.05, 2e-3) << strip;
    EXPECT_NEAR(PnStripGetLevels(document, jack, PnMeterPoint::Output).level[1], 0.4, 1e-4);

    // Input strip 0 holds inputs 1 and 2, so the voice's second input passes through its effects.
    // -12 dB is a factor of 0.2512, which leaves 0.01256 of 0.05.
    const int32_t own = PnStripCreate(document, kPnInputStrip, 0);
    ASSERT_TRUE(PnInsertSet(document, own, 0, 0));
    ASSERT_EQ(PnPlugInParamText(document, own, 0, 1, 84), "-12");
    PnStripSetParam(document, own, 0, 1, 84);
    EXPECT_THAT(listen(), ElementsAre(near(0), near(0), near(0.01256F), near(0.01256F))) << "the input's own effects";

    PnStripSetInputBypassed(document, voice, true);
    EXPECT_THAT(listen(), Each(near(0)));
}

TEST_F(Devices, aLostDeviceIsReplacedAndTakenAgain)
{
    begin("Stage Box", "None");
    EXPECT_EQ(active(AudioSide::Output), "Stage Box");
    EXPECT_EQ(active(AudioSide::Input), "none");
    int numNews = 0;
    // Must stay quiet for the replacement and count only when a real device appears, here the box
    // that returns.
    PnApplicationRegisterAudioDeviceAddedCallback(document, [&] { ++numNews; });
    devices.remove(box->id());
    EXPECT_TRUE(eventually([&] { return active(AudioSide::Output) == "No Audio Device"; }, idle));
    EXPECT_EQ(numNews, 0) << "the program must not take the replacement for the user's choice";
    devices.add(box);
    EXPECT_TRUE(eventually([&] { return active(AudioSide::Output) == "Stage Box"; }, idle));
    EXPECT_TRUE(eventually([&] { return numNews > 0; }, idle));
}

// As with another profile of a USB interface.
TEST_F(Devices, anInterfaceIsTakenAgainUnderAnotherName)
{
    // Set before begin(), while the choice is made: the hardware is what later ties another name
    // to the same interface. The Other Box has its own number, so it is used only until the chosen
    // interface returns, and must then give way although it is still connected.
    box->hardware = "serial number 7";
    begin("Stage Box", "Stage Box");
    const auto plays = [&](const std::string& name) {
        return eventually([&] { return active(AudioSide::Output) == name && active(AudioSide::Input) == name; }, idle);
    };
    EXPECT_TRUE(plays("Stage Box"));
    const auto other = std::make_shared<TestDevice>("Other Box", 4, 4);
    other->hardware = "serial number 8";
    const auto pro = std::make_shared<TestDevice>("Stage Box Pro", 4, 4);
    pro->hardware = box->hardware;
    devices.remove(box->id());
    devices.add(other);
    EXPECT_TRUE(eventually([&] { return active(AudioSide::Output) == "Other Box"; }, idle));
    devices.add(pro);
    EXPECT_TRUE(plays("Stage Box Pro"));
    devices.remove(pro->id());
    devices.add(box);
    EXPECT_TRUE(plays("Stage Box"));
}

TEST_F(Devices, routesToMissingChannelsAreSilentUntilTheDeviceHasThem)
{
    box->heard = { 0.1F, 0.2F, 0.3F, 0.4F };
    devices.remove(box->id());
    begin("Stage Box", "Stage Box");
    // Routes are accepted while no device has such channels. Once the box is back, route 0 carries
    // 0.3 and 0.4 to outputs 3 and 4. Route 1 wants inputs 5 and 6, and route 2 outputs 5 and 6,
    // which the box lacks. Neither may move to a channel that exists, or outputs 1 and 2 would not
    // be silent.
    const auto route = [&](int32_t index, int32_t input, int32_t output) {
        const int32_t voice = PnStripCreate(document, kPnAudioStrip, index);
        EXPECT_TRUE(PnStripSetInput(document, voice, { PnStripInput::DeviceInputs, input }));
        EXPECT_TRUE(PnStripSetOutput(document, voice, { PnStripOutput::Outputs, output }));
    };
    route(0, 1, 1);
    route(1, 2, 0);
    route(2, 0, 2);
    devices.add(box);
    EXPECT_TRUE(eventually([&] { return active(AudioSide::Input) == "Stage Box"; }, idle));
    const auto near = [](float value) { return FloatNear(value, 1e-4F); };
    EXPECT_THAT(listen(), ElementsAre(near(0), near(0), near(0.3F), near(0.4F)));
}

// A sound server that was started again for another interface.
TEST_F(Devices, newChannelsOfTheSameDeviceAreUsed)
{
    begin("Stage Box", "None");
    // The number of outputs comes first. The test announces nothing, so the new count has to be
    // noticed while the device plays.
    box->channels = { 6, 4 };
    // The engine starts anew when it has played silence for a while.
    EXPECT_TRUE(eventually([] { return PnAudioGetNumOutputs() == 6; }, [&] { box->play(20), idle(); }));
    EXPECT_EQ(active(AudioSide::Output), "Stage Box");
}

TEST_F(Devices, theLatencyOfASoundServerGrowsWithAllItsBuffers)
{
    box->sizes = { 256, 256 };
    // In frames, the output first. Its 286 contain a buffer of 256, which has to grow with the
    // requested size: 1024 gives 2 * 1024 + 30 = 2078 frames or 43.29 ms, not 1024 + 286. The
    // input adds another buffer and 30 frames, which makes 3132 frames or 65.25 ms.
    box->latencies = { 256 + 30, 30 };
    begin("Stage Box", "Stage Box");
    EXPECT_NEAR(PnAudioCalcCoreAudioLatency(256, false), 1000 * (2 * 256 + 30) / 48000.0, 0.01);
    EXPECT_NEAR(PnAudioCalcCoreAudioLatency(1024, false), 1000 * (2 * 1024 + 30) / 48000.0, 0.01);
    EXPECT_NEAR(PnAudioCalcCoreAudioLatency(1024, true), 1000 * (3 * 1024 + 60) / 48000.0, 0.01);
}

// A rented interface can be plugged in late, come loose, or be replaced.
TEST_F(Devices, areThoseOfTheSystemWhileTheChosenOnesAreAway)
{
    devices.remove(box->id());
    begin("Box at Home", "Microphone at Home");
    EXPECT_EQ(active(AudioSide::Output), "No Audio Device");
    EXPECT_EQ(PnAudioGetNumOutputs(), 2);
    const auto atHome = std::make_shared<TestDevice>("Box at Home", 2, 2);
    const auto spare = std::make_shared<TestDevice>("Spare Box", 2, 2);
    // Each is added while the others are away, so it is taken whether it was chosen or not. The
    // spare box comes again after the one from home, as a chosen device that came and went must
    // not keep others out.
    for (const auto& device : {box, spare, box, atHome, spare}) {
        devices.add(device);
        EXPECT_TRUE(eventually([&] { return active(AudioSide::Output) == device->name(); }, idle)) << device->name();
        devices.remove(device->id());
        EXPECT_TRUE(eventually([&] { return active(AudioSide::Output) == "No Audio Device"; }, idle));
    }
}

TEST_F(Devices, theChosenOneOfEqualDevicesPlaysThoughAnotherHadItsName)
{
    const auto one = std::make_shared<TestDevice>("Interface", 2, 2);
    const auto other = std::make_shared<TestDevice>("Interface-2", 2, 2);
    one->hardware = "S1";
    other->hardware = "S2";
    devices.add(one);
    devices.add(other);
    begin("Stage Box", "None");
    // Swapped after the engine has seen both, so that a driver remembered by its old name would be
    // the wrong one. The search below goes by the identifier, which the swap leaves alone.
    std::swap(one->deviceName, other->deviceName);
    ScanCoreAudioDrivers();
    for (const auto& chosen : {one, other}) {
        int driver = 0;
        while (driver < PnAudioGetNumDrivers(AudioSide::Output)
            && PnAudioGetDeviceID(driver, AudioSide::Output) != chosen->id())
            ++driver;
        // The input comes first, then the output.
        PnAudioSetActiveDrivers(kPnDriverNone, driver);
        EXPECT_EQ(active(AudioSide::Output), chosen->name());
    }
}

TEST_F(Devices, ratesAndLatencies)
{
    box->latencies = { 100, 50 };
    begin("Stage Box", "Stage Box");
    EXPECT_EQ(PnAudioGetSampleRate(), 48000);
    EXPECT_EQ(PnAudioGetSupportedSampleRate(0), 44100);
    EXPECT_EQ(PnAudioGetSupportedSampleRate(2), 0);
    EXPECT_EQ(PnAudioSetSampleRate(44000), 44100) << "the nearest";
    EXPECT_EQ(box->currentRate, 44100);
    // At 44100 Hz the output takes one buffer and its latency: 341 + 100 = 441 frames, or 10 ms.
    // With the input there are two buffers and both latencies, 832 frames or 18.87 ms.
    EXPECT_NEAR(PnAudioCalcCoreAudioLatency(341, false), 10, 0.01);
    EXPECT_NEAR(PnAudioCalcCoreAudioLatency(341, true), 18.87, 0.01);
    // With this setting the output has a second buffer: 100 + 2 * 256 = 612 frames, or 13.88 ms.
    // Choosing the same output again without an input must not bring back the old rate.
    PnAudioSetLatency(-1, true);
    PnAudioSetActiveDrivers(kPnDriverNone, PnAudioGetActiveDriver(AudioSide::Output).driver);
    EXPECT_EQ(active(AudioSide::Output), "Stage Box");
    EXPECT_EQ(active(AudioSide::Input), "none");
    EXPECT_EQ(PnAudioGetSampleRate(), 44100) << "stays";
    EXPECT_NEAR(PnAudioCalcCoreAudioLatency(256, false), 1000 * (100 + 2 * 256) / 44100.0, 0.01);
}
