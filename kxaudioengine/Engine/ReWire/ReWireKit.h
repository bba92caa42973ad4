// Interface to programs that play into the engine through ReWire. There are none on this system, so the list of devices
// is empty, except in tests.
#pragma once

#include <array>
#include <bitset>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <vector>

constexpr int kReWireMostChannels = 256;

inline namespace kxaudioengine {

struct ReWireDeviceInfo {
    std::string name;
    std::vector<std::string> channelNames;  // one per audio channel
    std::bitset<kReWireMostChannels / 2> stereoPairs;
    int32_t mostOutputEvents = 0;  // maximum per block
};

// A MIDI bus of a device.
struct ReWireBusInfo {
    std::string name;
    std::map<int, std::string> channelNames;  // by channel, 0 to 15
};

}  // namespace kxaudioengine
using ReWireBuses = std::map<int, ReWireBusInfo>;  // by bus number

inline namespace kxaudioengine {

struct ReWireMidiEvent {
    int32_t frame = 0;  // within the block
    uint8_t bus = 0;
    uint8_t channel = 0;
    uint8_t kind = 0;  // status byte without the channel
    uint8_t data1 = 0;
    uint8_t data2 = 0;
};

// A request from a device to the mixer.
struct ReWireDeviceEvent {
    enum class Type : uint16_t {
        Reposition = 11,
        Signature = 12,  // numerator, denominator
        Tempo = 13,
        Loop = 14,  // start, end, on
        Play = 15,
        Stop = 16,
        RevealEventTarget = 100,  // bus, channel
        EventTargetChanged = 101
    };
    Type type {};
    std::array<int32_t, 3> values {};
};

struct ReWireDriveInput {
    enum class PlayState { Stopped, Playing, ChaseAndPlay };

    int32_t frames = 0;
    std::span<const ReWireMidiEvent> events;
    std::span<float* const> buffers;  // one per channel; null: not requested
    PlayState playState = PlayState::Stopped;
    std::array<int32_t, 8> transport {};  // the words 5, 1, 2, 3, 4, 8, 9 and 11 of the host's CMusicalContext
};

struct ReWireDriveOutput {
    std::bitset<kReWireMostChannels> delivered;
    std::span<ReWireDeviceEvent> events;  // buffer for events
    size_t numEvents = 0;
};

// Main thread only, except setAudioInfo and driveAudio, which are called on the real-time thread.
class ReWireDevice {
public:
    virtual ~ReWireDevice() = default;

    virtual ReWireDeviceInfo info() = 0;
    virtual bool open() = 0;
    virtual bool isCloseOK() { return true; }
    virtual void close() {}
    virtual void idle() {}
    // Returns nullopt if they cannot be read.
    virtual std::optional<ReWireBuses> buses() { return ReWireBuses(); }
    virtual bool launchPanel() { return false; }
    virtual bool isPanelLaunched() { return false; }

    virtual bool setAudioInfo(int32_t /*sampleRate*/, int32_t /*mostFrames*/) { return true; }
    virtual void driveAudio(const ReWireDriveInput& input, ReWireDriveOutput& output) = 0;
};

// Only change it while no engine has the mixer open, except refusesToClose.
struct ReWireKit {
    static ReWireKit& shared();

    enum class OpenResult { Opened = 1, Failed = 2, OpenElsewhere = 7 };

    std::vector<ReWireDevice*> devices;
    OpenResult openResult = OpenResult::Opened;
    bool refusesToClose = false;
};

}  // namespace kxaudioengine
