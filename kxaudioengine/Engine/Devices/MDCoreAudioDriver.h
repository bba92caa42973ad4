// The engine on the machine's audio devices: one that plays and hears, or one for each. The host has chosen them by
// name (kPrefDeviceName) and scanned for them (ScanCoreAudioDrivers) before Init. See CDriver for what it can do.
//
// What happens to the devices waits for Idle: lost ones are replaced, changed rates taken back. Where another device is
// needed, Idle stores its name with the host and asks it for a new engine (LaunchAudioDevice).
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "kxaudioengine/Engine/Devices/DeviceMoment.h"
#include "kxaudioengine/Engine/MD.h"
#include "platform/audio/AudioDevice.h"
#include "platform/base/HandoffQueue.h"

inline namespace kxaudioengine {
struct CoreAudioDriverInfo;
}  // namespace kxaudioengine

inline namespace kxaudioengine {
struct InputGain;
// What the devices add to the engine's errors.
enum DeviceError : Long {
    // Init:
    kNoDevice = -10201,
    kDeviceMissing = -10202,  // the one that the host has named, and any other
    kDeviceTaken = -10203,    // the host drives it itself
    kNoOutputChannels = -2,
    kDeviceFails = -1,
    // Idle: the device has changed so much that the host should make a new engine.
    kDeviceChanged = -10111
};

}  // namespace kxaudioengine

class MDCoreAudioDriver : public MD {
public:
    MDCoreAudioDriver() = default;
    ~MDCoreAudioDriver() override;

    // Life and running: MDCoreAudioDriver.cpp.
    Long Init(int fileBlockFactor, bool dspHost32) override;
    Long Exit() override;
    Long SetSampleRate(Long rate) override;
    void PrepareForStart(Long touchMemory) override;
    Long Start(unsigned char mode) override;
    Long Stop(unsigned char mode) override;
    void SetInputMonitoring(short mode) override;
    // Thread-safe.
    Position GetDriverLocation() override;

    // What happens to the devices: MDCoreAudioChanges.cpp.
    Long Idle() override;

    // What the host asks about them: MDCoreAudioQueries.cpp.
    Long DrvGetInfo(short selector) override;
    Long GetObjectName(short kind, short index, short size, char* name) override;
    Long StreamGetInfo(short kind, short index, short selector) override;
    Long StreamSetInfo(short kind, short index, short selector, Long value) override;

private:
    // One side of the engine. Set from Init to Exit.
    struct Side {
        std::shared_ptr<AudioDevice> device;  // null: none
        std::string name;                     // by which the host knows it
        bool followsSystem = false;           // the host wants whatever the system prefers
        bool isDuet = false;
        Relaxed<Long> latency = 0;            // frames, without the block
        Relaxed<Long> safetyOffset = 0;
        Long delay() const { return latency + safetyOffset; }
    };
    bool isOneDevice() const { return m_input.device == m_output.device; }

    // Life.
    Long chooseDevices();
    void take(const CoreAudioDriverInfo& entry, Side& side, AudioSide which);
    Long openDevices();
    std::unique_ptr<AudioStream> open(AudioDevice& device, bool hasInputs, bool hasOutputs, std::atomic<int>& running);

    // The device's thread.
    void play(const AudioBlock& block);

    // Running.
    void resetTime(Position start);
    Long startProcedures();
    void stopProcedures();
    Long setDeviceRates(Long rate);
    void readLatencies();
    void logLatencies() const;

    // Changes. The truth values say whether the host makes a new engine now.
    void hear(const AudioEvent& event);
    Long actOnDeviceEvents();
    void takeBackRate(const AudioEvent& event);
    bool followSystem();
    bool followDeviceList();
    bool offerDevice(const CoreAudioDriverInfo& entry);
    bool replaceLostDevices();
    void choose(int index, AudioSide side);
    void relaunch();

    InputGain gainOf(Long channel) const;

    Side m_output;
    Side m_input;
    Long m_numInputChannels = 0;  // of the device; the engine may have more streams
    Long m_blockWanted = 0;

    // The procedures.
    std::vector<const float*> m_inputChannels;  // of the current call, by stream
    std::atomic<bool> m_isSuspended = false;
    std::atomic<int> m_outputCalls = 0;  // under way: never more than one, if the device is sound
    std::atomic<int> m_inputCalls = 0;
    Relaxed<Position> m_inputTime = 0;  // how far each side has come
    Relaxed<Position> m_outputTime = 0;
    std::atomic<DeviceMoment> m_outputMoment {DeviceMoment()};  // the latter, and when; set once it has begun

    // Events.
    HandoffQueue<AudioEvent> m_events { 15 };
    std::atomic<bool> m_systemPrefersOthers = false;
    std::atomic<bool> m_hasOtherDevices = false;
    std::atomic<uint32_t> m_otherDevicesTick = 0;
    uint32_t m_numRateChanges = 0;
    uint32_t m_lastRateChange = 0;

    // These come last, as they use the rest.
    std::unique_ptr<AudioStream> m_outputStream;  // with the inputs too, when both are one device
    std::unique_ptr<AudioStream> m_inputStream;
    std::shared_ptr<void> m_listener;
};

// Makes the engine for the host, which ends it with DisposeDriver. Touches no device.
CDriver* MDCoreAudioNewDriver();
