// A small host for tests: preferences, test plug-ins, and an engine on the null device.
//
//     EngineHost host;
//     auto engine = host.makeEngine();
//     ASSERT_EQ(engine->Init(1, false), 0);
#pragma once

#include <map>
#include <memory>
#include <thread>

#include "frameworks/KxDSP/CDSPLibLoader.h"
#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Engine/MD.h"
#include "kxaudioengine/Engine/PlugIns/MDPlug.h"
#include "kxaudioengine/Engine/PlugIns/PlugInFactory.h"
#include "platform/audio/AudioDevices.h"
#include "platform/audio/NullDevice.h"
#include "platform/base/Bytes.h"

// Being inline, the namespace lets test files use EngineHost, TestPlug and the others without a
// qualifier.
inline namespace engine_tests {

// A configurable test plug-in. Detects if it is primed while it is processing.
class TestPlug : public MDPlug {
public:
    TestPlug()
    {
        typeCode = bytes::fourCC("Test");
        controlCount = 2;
        // The count is shared by all TestPlugs and goes down in the destructor, so a test can see
        // whether the engine has deleted its plug-ins.
        ++alive;
    }
    ~TestPlug() override { --alive; }

    void Process(const MDPlugInputBusList*, const MDPlugOutputBusList*, Long, Long, Long, const float*,
                 eProcessLevel) override
    {
        // The count is above zero only inside Process. Prime and UnLoad look at it and raise
        // `disturbed` when they are called from another thread in the meantime.
        ++working;
        ++processed;
        --working;
        hasProcessed = 1;
    }
    Long Prime() override
    {
        if (working)
            ++disturbed;
        ++primed;
        return 0;
    }
    void SetTempo(float newTempo) override { tempo = newTempo; }
    Long UnLoad() override
    {
        if (working)
            ++disturbed;
        return 0;
    }
    // Bus formats by number of the configuration, inputs first.
    Long GetNumBuses(Long configuration, Long ofInput) override
    {
        // A configuration beyond the end has no buses. With the two default ones, configuration 2
        // answers 0, and `buses` is not asked for an entry that does not exist. Numbers must not
        // be negative.
        return configuration < Long(configurations.size()) ? Long(buses(configuration, ofInput).size()) : 0;
    }
    Long GetBusFormat(Long configuration, Long ofInput, Long bus) override
    {
        // GetNumBuses checks the configuration as well as the bus, so the lookup after it stays in
        // range and anything beyond gives format 0.
        return bus < GetNumBuses(configuration, ofInput) ? buses(configuration, ofInput)[size_t(bus)] : 0;
    }
    Long PlugInfo(short selector) override
    {
        if (selector == kInfoNumConfigurations)
            return Long(configurations.size());
        if (selector == kInfoLatency)
            return latency;
        return MDPlug::PlugInfo(selector);
    }
    bool WaitsForEvent() const override { return waits; }
    void MidiEvent(const MidiRegion* event, bool) override { events.push_back(*event); }

    struct Configuration {
        std::vector<Long> inputs;
        std::vector<Long> outputs;
    };
    // By default, configuration 0 has one input and one output bus of format 1, and configuration
    // 1 has one of each in format 2. So GetBusFormat(1, 0, 0) answers 2.
    std::vector<Configuration> configurations { { { 1 }, { 1 } }, { { 2 }, { 2 } } };
    std::vector<MidiRegion> events;
    Long latency = 0;
    bool waits = false;

    std::atomic<int> working = 0;
    std::atomic<int> processed = 0;
    std::atomic<int> primed = 0;
    float tempo = 0;
    static inline std::atomic<int> alive = 0;
    // Static like `alive`, so it outlives the plug-in that was disturbed and carries over from one
    // test to the next.
    static inline std::atomic<int> disturbed = 0;

private:
    const std::vector<Long>& buses(Long configuration, Long ofInput) const
    {
        const auto& one = configurations[size_t(configuration)];
        return ofInput ? one.inputs : one.outputs;
    }
};

// Waits for the levels that run ahead of the device.
inline void waitForLevels(MD& engine)
{
    // Each level is waited for until its position has reached what was scheduled for it. This
    // spins without a time limit, so it needs the levels' threads to be running.
    const auto& state = engine.parts().state;
    for (size_t level = 0; level < kNumLevels; ++level) {
        while (state.levelPos[level] < state.levelScheduled[level])
            std::this_thread::yield();
    }
}

// The engine on the null device.
class NullDriver : public MD {
public:
    explicit NullDriver(NullDevice& device) : m_device(device) { m_parts.deviceNumber = 1; }
    // The stream goes first, because its procedure calls DriverCallback on this object.
    ~NullDriver() override { m_stream.reset(); }

    Long Init(int fileBlockFactor, bool dspHost32) override
    {
        // MD::Init has to find the block size already set, so a test that wants another one
        // changes `deviceBlock` before Init.
        m_parts.sizes.deviceBlock = deviceBlock;
        return MD::Init(fileBlockFactor, dspHost32);
    }
    Long Exit() override
    {
        m_stream.reset();
        return MD::Exit();
    }
    void SetInputMonitoring(short on) override
    {
        // The old stream is closed before the state is set back, so its procedure cannot run in
        // between. When monitoring is turned off or the preparation fails, no stream is left open.
        m_stream.reset();
        m_parts.state.runState = 0;
        m_inputMonitoring = on;
        if (!on || PrepareForMonitoring() != 0)
            return;
        m_time = m_parts.sizes.firstPosition;
        const auto play = [this](const AudioBlock& block) {
            const auto frames = Long(block.frames);
            // The position is read once, so inputs and outputs of a block carry the same time.
            // `m_time` moves on only after the callback: with blocks of 64 that start at 0, the
            // callbacks get 0, 64, 128.
            const Position time = m_time;
            DriverCallback({ .inputs = { block.inputs, frames, time }, .outputs = { block.outputs, frames, time } });
            m_time += frames;
        };
        m_stream = m_device.open(
            { .hasInputs = true, .hasOutputs = true, .frames = uint32_t(deviceBlock), .procedure = play });
        m_stream->start();
    }
    // One block behind `m_time`: once the block at 0 has been played, `m_time` is 64 and the
    // location is 0.
    Position GetDriverLocation() override { return m_time - deviceBlock; }

    // Processes `frames` frames. The device's own timer is stopped.
    void play(Long frames)
    {
        // Whole blocks are played, so the number is rounded up: play(100) with blocks of 64 makes
        // two steps, or 128 frames. Waiting after each step keeps the levels from falling behind
        // the device.
        for (; frames > 0; frames -= deviceBlock) {
            m_device.step();
            waitForLevels(*this);
        }
    }

    Long deviceBlock = 64;
    using MD::m_inputMonitoring;
    using MD::m_ownPreferences;

private:
    NullDevice& m_device;
    // Atomic because the stream's procedure writes it while GetDriverLocation may read it on
    // another thread.
    std::atomic<Position> m_time = 0;
    std::unique_ptr<AudioStream> m_stream;
};

class EngineHost {
public:
    explicit EngineHost(JackClient* jack = nullptr) : devices(jack)
    {
        // Clears what an earlier test has chosen, before this host's own callbacks go in.
        CMDConfiguration::reset();
        CMDConfiguration::SetGetIntPreferenceCB([this](ESelector selector, int index) {
            const auto found = preferences.find(selector);
            // An entry in `preferences` wins, whatever the index. Without one, kPrefSurroundInput
            // answers its own index, so input 3 maps to 3, and other selectors answer 0.
            return found != preferences.end() ? found->second : selector == kPrefSurroundInput ? index : 0;
        });
        CMDPelionInterface::SetAutomationSamplePositionCB([this] { return automationPosition; });
        CMDPelionInterface::SetGetVirtualInstrumentPrimeDeviceCB([] { return 1; });
        CMDPelionInterface::SetInitMDAudioUnitPlugInsCB([] { return 1; });
        CMDPelionInterface::SetNewAudioUnitPlugInCB([this](Long) { return makePlug(); });
    }
    ~EngineHost()
    {
        // The callbacks hold `this`, so they must not outlast the host. An engine has to be
        // destroyed before its host too, as it refers to the null device in `devices`.
        CMDConfiguration::reset();
        CMDPelionInterface::SetAutomationSamplePositionCB(nullptr);
        CMDPelionInterface::SetGetVirtualInstrumentPrimeDeviceCB(nullptr);
        CMDPelionInterface::SetInitMDAudioUnitPlugInsCB(nullptr);
        CMDPelionInterface::SetNewAudioUnitPlugInCB(nullptr);
    }

    std::unique_ptr<NullDriver> makeEngine() { return std::make_unique<NullDriver>(devices.nullDevice()); }

    // Id of the test plug-ins, and the last one that was created.
    static inline const short kTestPlug = [] {
        // The plug-ins of the DSP library are counted once by loading and unloading them. The test
        // plug-in takes the first id after the engine's own and those of the library.
        const Long numDSPPlugIns = CDSPLibLoader::InitPlugInsForHost(TDSPLibType::Standard);
        CDSPLibLoader::UnInitPlugIns();
        return short(kNumOwnPlugIns + numDSPPlugIns);
    }();
    // `lastPlug` is only a pointer to look at and dangles once the plug-in is deleted. A test that
    // replaces `makePlug` has to set it itself if it wants it.
    std::function<MDPlug*()> makePlug = [this] { return lastPlug = new TestPlug; };
    TestPlug* lastPlug = nullptr;

    std::map<int, int> preferences { { kPrefNumInstruments, 16 }, { kPrefNumBuses, 4 }, { kPrefNumAuxes, 8 },
        { kPrefNumSends, 2 } };
    Long automationPosition = -1;
    AudioDevices devices;
};

}  // namespace engine_tests
