// Single periods of a device: where its input goes, and what its output gets.
#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <span>

#include "kxaudioengine/Engine/Host/Selectors.h"
#include "kxaudioengine/tests/EngineHost.h"
#include "kxaudioengine/tests/TonePlugs.h"

namespace {

// Both the device block and the size of the test's buffers, which have to agree.
constexpr Long kFrames = 64;

// Whether the sound is one unbroken sine at half of full scale, of so many cycles a frame.
testing::AssertionResult isTone(std::span<const float> sound, double cyclesPerFrame)
{
    // Samples of a sine obey s[i] = 2 cos(w) s[i-1] - s[i-2] at any phase and level, so a break
    // shows as a departure from this without knowing where the tone began.
    const double next = 2 * std::cos(2 * std::numbers::pi * cyclesPerFrame);
    std::vector<double> risesThroughZero;
    for (size_t i = 2; i < sound.size(); ++i) {
        if (std::abs(sound[i] - next * sound[i - 1] + sound[i - 2]) >= 1e-3)
            return testing::AssertionFailure() << "It clicks at frame " << i;
        // A straight line between the two samples gives the place of the crossing. From -0.01 to
        // 0.03 it lies 0.03 / 0.04 = 0.75 of a frame before i.
        if (sound[i - 1] < 0 && sound[i] >= 0)
            risesThroughZero.push_back(double(i) - sound[i] / (sound[i] - sound[i - 1]));
    }
    // Two crossings are the least that enclose a cycle, and the division below relies on that. The
    // sound must not be empty, as max needs an element.
    if (const float peak = std::ranges::max(sound); std::abs(peak - 0.5) > 0.01 || risesThroughZero.size() < 2)
        return testing::AssertionFailure() << "Its peak is " << peak;
    const double measured = double(risesThroughZero.size() - 1) / (risesThroughZero.back() - risesThroughZero.front());
    // Finer than one in a thousand, so that a tone of 0.01 cycles a frame is told from one of 0.01
    // / 1.001.
    if (std::abs(measured / cyclesPerFrame - 1) > 3e-4)
        return testing::AssertionFailure() << "It has " << measured << " cycles a frame, not " << cyclesPerFrame;
    return testing::AssertionSuccess();
}

// The test is the device: a stereo one that plays a tone into its left input.
class Periods : public testing::Test, protected MD {
protected:
    void SetUp() override
    {
        // The fixture is the engine itself, so it can set the device and its block size directly,
        // and does so before Init.
        m_parts.deviceNumber = 1;
        m_parts.sizes.deviceBlock = kFrames;
        ASSERT_EQ(Init(1, false), 0);
        DrvSetInfo(kDrvStereoStreams, 1);
    }
    void TearDown() override { Exit(); }

    // The test says how far the device has played. The meters read up to this place.
    Position GetDriverLocation() override { return location; }
    Long location = 0;

    void monitorInput()
    {
        const StreamInputDescriptor left { .kind = kInputStream, .index = 0 };
        SetStreamInput(kAuxStream, 0, &left);
        SetStreamOutput(kAuxStream, 0, 0, 1);
        SetStreamVolume(kAuxStream, 0, 90, 90);
        EnableStream(kAuxStream, 0, 1);
        StreamSetInfo(kAuxStream, 0, kStreamLive, 1);
    }
    // The tone is set up after NewPlug, through the pointer that makePlug leaves in the local
    // variable. That function refers to the variable, so it is for this call of NewPlug alone.
    TonePlug* addTone(double frequency)
    {
        TonePlug* tone = nullptr;
        host.makePlug = [&] { return tone = new TonePlug; };
        CPlugIn* plug = nullptr;
        EXPECT_EQ(NewPlug(&plug, host.kTestPlug, 2, 2, -1), 0);
        tone->frequency = frequency;
        InsertPlug(plug, kInstStream, 0, 0);
        SetStreamOutput(kInstStream, 0, 0, 1);
        SetStreamVolume(kInstStream, 0, 90, 90);
        EnableStream(kInstStream, 0, 1);
        StreamSetInfo(kInstStream, 0, kStreamLive, 1);
        return tone;
    }

    // The sine is counted from the absolute time, so that successive periods join without a jump.
    void hear(Long time)
    {
        for (Long i = 0; i < kFrames; ++i)
            input[size_t(i)] = sine(time + i);
    }
    // One wave is 100 frames long, which is 441 Hz at 44100.
    static float sine(Long frame) { return 0.5F * float(std::sin(2 * std::numbers::pi * 0.01 * frame)); }
    DeviceBuffers<const float> inputs(Long time) { return { inputChannels, kFrames, time }; }
    // Clears both channels first, so that what stands there after a callback was written by it. A
    // test that wants other contents must fill them after this call.
    DeviceBuffers<float> outputs(Long time)
    {
        left.fill(0);
        right.fill(0);
        return { outputChannels, kFrames, time };
    }

    EngineHost host;
    std::array<float, kFrames> input {};
    std::array<float, kFrames> left {};
    std::array<float, kFrames> right {};
    // The pointers lead into the arrays above, and the second input has no buffer.
    const std::array<const float*, 2> inputChannels { input.data(), nullptr };
    const std::array<float*, 2> outputChannels { left.data(), right.data() };
};

TEST_F(Periods, aLiveInputIsHeardInTheSamePeriod)
{
    monitorInput();
    PrepareForMonitoring();
    for (Long time = 0; time < 200 * kFrames; time += kFrames) {
        hear(time);
        EXPECT_EQ(DriverCallback({ .inputs = inputs(time), .outputs = outputs(time) }), 0);
        waitForLevels(*this);
        // Equal to the last bit: with these settings the samples pass unchanged, and into both
        // outputs although the input is one channel.
        ASSERT_EQ(left, input) << time;
        ASSERT_EQ(right, input) << time;
    }
}

TEST_F(Periods, aSeparateInputDeviceKeepsPace)
{
    monitorInput();
    PrepareForMonitoring();
    // Its clock is slower by one in a thousand.
    double inputTime = 0;
    std::vector<float> sound;
    for (Long time = 0; time < 40 * 44100; time += kFrames) {
        // An input period is handed over once the output clock has passed it. The one at 64 is due
        // at 64.064 and so comes with the output period at 128; in the long run there are about
        // 999 input periods to 1000 of output.
        for (; inputTime * 1.001 <= time; inputTime += kFrames) {
            hear(Long(inputTime));
            // Input and output come in callbacks of their own, as from two devices.
            DriverCallback({ .inputs = inputs(Long(inputTime)) });
        }
        DriverCallback({ .outputs = outputs(time) });
        waitForLevels(*this);
        sound.insert(sound.end(), left.begin(), left.end());
    }
    // Once the rate is known the tone has no gap any more, and is a little lower.
    EXPECT_TRUE(isTone(std::span(sound).subspan(35 * 44100), 0.01 / 1.001));
}

TEST_F(Periods, theEngineMayHaveAnotherRateThanTheDevice)
{
    // The device keeps 44100 while the engine goes to 48000, so the output has to be converted.
    AddAvailableHWSampleRate(44100);
    SetSampleRate(48000);
    addTone(480);
    PrepareForMonitoring();
    std::vector<float> sound;
    for (Long time = 0; time < 100 * kFrames; time += kFrames) {
        DriverCallback({ .outputs = outputs(time) });
        waitForLevels(*this);
        sound.insert(sound.end(), left.begin(), left.end());
    }
    // The plug-in counts 44100 frames a second, so that the device plays 480 Hz * 48000 / 44100.
    EXPECT_TRUE(isTone(std::span(sound).subspan(8), 480.0 * 48000 / 44100 / 44100));
}

TEST_F(Periods, silenceIsWrittenForAWhileAndThenLeftToTheDevice)
{
    CompileRouting(Compile::Later);
    PrepareForMonitoring();
    // Two periods of silence are still to be written. After these the buffers stay as the device
    // gave them.
    GetStream(kOutputStream, 0)->playing.silenceCountdown = 2;
    for (Long period = 0; period < 4; ++period) {
        const auto buffers = outputs(period * kFrames);
        // After outputs(), which clears the channel. So 0 shows that the callback wrote, and 9
        // that it left the buffer alone.
        left.fill(9);
        DriverCallback({ .outputs = buffers });
        EXPECT_EQ(left[0], period < 2 ? 0 : 9) << period;
    }
    m_parts.state.offlineBounce = 1;
    // During an offline bounce the callback still returns 0, but the position must not move.
    const Position position = m_parts.state.outputPos;
    EXPECT_EQ(DriverCallback({ .outputs = outputs(5 * kFrames) }), 0);
    EXPECT_EQ(m_parts.state.outputPos, position);
    m_parts.state.offlineBounce = 0;
}

TEST_F(Periods, metersTellThePeaksSinceTheLastReading)
{
    TonePlug* const tone = addTone(441);
    // Half the volume number on the left gives a quarter of the level, 0.5 * (45 / 90)^2 = 0.125,
    // while 90 on the right leaves 0.5.
    SetStreamVolume(kInstStream, 0, 45, 90);
    PrepareForMonitoring();
    Long time = 0;
    const auto play = [&](Long frames) {
        // Whole periods are played, so the length is rounded up: 10000 frames become 157 periods,
        // or 10048 frames.
        for (; frames > 0; frames -= kFrames, time += kFrames) {
            DriverCallback({ .outputs = outputs(time) });
            waitForLevels(*this);
        }
        // Must be set before the meters are read, as they count what the device has already
        // played.
        location = time;
        GetActMeters(0);
    };
    play(10000);
    // Full scale is 2^31, and the tolerance of 2^20 is 1/2048 of it.
    EXPECT_NEAR(GetMeter(kInstStream, 0, 0), 0.125 * 0x1p31, 0x1p20);
    EXPECT_NEAR(GetMeter(kInstStream, 0, 1), 0.5 * 0x1p31, 0x1p20);
    EXPECT_NEAR(GetMeter(kOutputStream, 1, 0), 0.5 * 0x1p31, 0x1p20);
    GetActMeters(0);
    EXPECT_EQ(GetMeter(kInstStream, 0, 0), 0) << "nothing new is due";

    // It ends where the output's memory changes blocks, so that nothing of it is left there.
    play(m_parts.sizes.memBlockLen - time);
    // A silent run lets the loud tone drain and its peaks be read, so that the last reading can
    // tell 0.1 from the earlier 0.5.
    tone->amplitude = 0;
    play(10000);
    tone->amplitude = 0.1F;
    play(10000);
    EXPECT_NEAR(GetMeter(kOutputStream, 1, 0), 0.1 * 0x1p31, 0x1p20) << "nothing is left of the earlier sound";
}

}  // namespace
