// The engine on the machine's audio devices: one for both input and output, or one for each. Before Init, the host
// selects them by name (kPrefDeviceName) and scans for them (ScanCoreAudioDrivers). See CDriver for the interface.
//
// Device changes are handled in Idle: it replaces lost devices and restores changed sample rates. If another device is
// needed, Idle stores its name with the host and moves there. Where it cannot, it requests a new engine
// (LaunchAudioDevice). On a sound server, the engine has streams for the largest of the server's devices, so that it
// can move to each of them.
#pragma once

#include <atomic>
#include <map>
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
// Device errors, in addition to the engine's errors.
enum DeviceError : Long {
    // Init:
    kNoDevice = -10201,
    kDeviceMissing = -10202,  // neither the requested device nor any other was found
    kDeviceTaken = -10203,    // the host uses the device itself
    kNoOutputChannels = -2,
    kDeviceFails = -1,
    // Idle: the device has changed so much that the host must create a new engine.
    kDeviceChanged = -10111
};

}  // namespace kxaudioengine

class MDCoreAudioDriver : public MD {
public:
    MDCoreAudioDriver() = default;
    ~MDCoreAudioDriver() override;

    // Start, stop and playback: MDCoreAudioDriver.cpp.
    Long Init(int fileBlockFactor, bool dspHost32) override;
    Long Exit() override;
    Long SetSampleRate(Long rate) override;
    void PrepareForStart(Long touchMemory) override;
    Long Start(unsigned char mode) override;
    Long Stop(unsigned char mode) override;
    void SetInputMonitoring(short mode) override;
    // Thread-safe.
    Position GetDriverLocation() override;

    // Device changes: MDCoreAudioChanges.cpp.
    Long Idle() override;
    // Plays on with the devices that the host has chosen since Init. Returns false if they need a new engine.
    enum class Move { Both, Output };
    bool moveToChosenDevices(Move sides = Move::Both);

    // Queries about the devices: MDCoreAudioQueries.cpp.
    Long DrvGetInfo(short selector) override;
    Long GetObjectName(short kind, short index, short size, char* name) override;
    Long StreamGetInfo(short kind, short index, short selector) override;
    Long StreamSetInfo(short kind, short index, short selector, Long value) override;

private:
    // The input or output side of the engine. Valid from Init to Exit.
    struct Side {
        std::shared_ptr<AudioDevice> device;  // null: none. Host thread
        Relaxed<AudioDeviceId> id = 0;        // of the device, for other threads
        std::string name;                     // the device name that the host uses
        std::string chosenName;               // that the host has asked for; see FindCoreAudioDriver()
        bool followsSystem = false;           // the host has selected the system's default device
        bool isDuet = false;
        Relaxed<Long> latency = 0;            // in frames, without the block
        Relaxed<Long> safetyOffset = 0;
        Long delay() const { return latency + safetyOffset; }
    };
    bool isOneDevice() const { return m_input.device == m_output.device; }
    bool moveStream();
    static Long channelsOf(const AudioDevice* device, AudioSide side);

    // Start and stop.
    Long chooseDevices();
    void take(const CoreAudioDriverInfo& entry, Side& side, AudioSide which);
    Long openDevices();
    std::unique_ptr<AudioStream> open(AudioDevice& device, bool hasInputs, bool hasOutputs, std::atomic<int>& running);

    // The device's thread.
    void play(const AudioBlock& block);

    // Playback.
    void resetTime(Position start);
    Long startProcedures();
    void stopProcedures();
    Long setDeviceRates(Long rate);
    void readLatencies();
    void logLatencies() const;

    // Device changes. These return true if the engine has moved, or the host now creates a new one.
    void hear(const AudioEvent& event);
    Long actOnDeviceEvents();
    void takeBackRate(const AudioEvent& event);
    bool isOutputLost() const;
    void forgetReturnedDevices();
    bool followSystem();
    bool followDeviceList();
    bool offerDevice(const CoreAudioDriverInfo& entry);
    bool replaceLostDevices();
    void choose(int index, AudioSide side);
    void changeDevices(bool isInputBack = false);

    InputGain gainOf(Long channel) const;

    Side m_output;
    Side m_input;
    Relaxed<Long> m_numInputChannels = 0;  // of the device; the engine may have more streams
    bool m_canMove = false;                // one stream serves all devices of a sound server
    // Disappeared while they were in use, with the tick at which each was last missing. When one is back and the system
    // prefers it, it is used again at once.
    std::map<AudioDeviceId, uint32_t> m_lostOutputs, m_lostInputs;
    Long m_blockWanted = 0;

    // State of the device procedures.
    std::vector<const float*> m_inputChannels;  // channels of the current call, by stream
    std::atomic<bool> m_isSuspended = false;
    std::atomic<int> m_outputCalls = 0;  // calls in progress: at most one, unless the device misbehaves
    std::atomic<int> m_inputCalls = 0;
    Relaxed<Position> m_inputTime = 0;  // positions that the input and output have reached
    Relaxed<Position> m_outputTime = 0;
    // m_outputTime with its time stamp; set after the first period
    std::atomic<DeviceMoment> m_outputMoment {DeviceMoment()};

    // Events.
    HandoffQueue<AudioEvent> m_events { 15 };
    std::atomic<bool> m_systemPrefersOthers = false;
    std::atomic<bool> m_hasOtherDevices = false;
    std::atomic<uint32_t> m_otherDevicesTick = 0;
    uint32_t m_numRateChanges = 0;
    uint32_t m_lastRateChange = 0;

    // Declared last, as the streams use the members above until they are destroyed.
    std::unique_ptr<AudioStream> m_outputStream;  // also handles the inputs if both are one device
    std::unique_ptr<AudioStream> m_inputStream;
    std::shared_ptr<void> m_listener;
};

// Creates an engine; the host destroys it with DisposeDriver. Does not access any device yet.
MDCoreAudioDriver* MDCoreAudioNewDriver();
