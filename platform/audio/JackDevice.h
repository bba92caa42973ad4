// One audio device of the JACK server: the hardware ports of one of its clients.
#pragma once

#include <array>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "platform/audio/AudioDevice.h"
#include "platform/audio/ChannelConnections.h"
#include "platform/jack/HardwareId.h"
#include "platform/jack/JackClient.h"

class JackDevices;

// What the server reports about a device.
struct JackHardware {
    bool isThere = false;
    bool isFirst = false;  // the system's default output
    bool isOutputUnconnected = false;
    uint32_t rate = 0;
    uint32_t period = 0;
    std::string model;  // see hardwareModel()
    HardwareId id;
    std::array<std::vector<JackPeer>, 2> ports;  // by AudioSide

    const std::vector<JackPeer>& of(AudioSide side) const { return ports[static_cast<size_t>(side)]; }
};

class JackDevice : public AudioDevice, public std::enable_shared_from_this<JackDevice> {
public:
    JackDevice(JackDevices& owner, std::string client);

    // Stores the server's current report and notifies listeners of the differences.
    void update(JackHardware hardware);

    std::string name() const override;
    std::string uniqueId() const override { return "jack:" + m_client; }
    std::string hardwareId() const override;
    bool hasHardwareId(const std::string& id) const override;
    std::optional<uint32_t> transport() const override;
    bool isAlive() const override { return hardware().isThere; }
    bool isOutputUnconnected() const override { return hardware().isOutputUnconnected; }
    uint32_t clockDomain() const override;
    std::vector<AudioFormat> formats(AudioSide side) const override;
    std::optional<AudioFormat> format(AudioSide side) const override;
    bool setFormat(AudioSide side, const AudioFormat& wanted) override { return format(side) == wanted; }
    std::vector<AudioRange<double>> rates() const override;
    std::optional<double> rate() const override { return hardware().rate; }
    bool setRate(double wanted) override { return rate() == wanted; }
    AudioRange<uint32_t> blockSizes() const override;
    bool requestBlockSize(uint32_t frames) override;
    std::optional<uint32_t> latency(AudioSide side) const override;
    bool hasMovableStreams() const override { return true; }
    std::unique_ptr<AudioStream> open(AudioStreamSetup setup) override;

    JackHardware hardware() const;

    // True if this is the name of a port of this device.
    bool hasPort(const std::string& name) const { return name.starts_with(m_client + ":"); }
    // Those of all streams that are on this device, one after the other. Guarded by the mutex of JackDevices.
    ChannelConnections& connections(AudioSide side) { return m_connections[static_cast<size_t>(side)]; }

private:
    JackDevices& m_owner;
    const std::string m_client;
    mutable std::mutex m_mutex;
    JackHardware m_hardware;
    std::array<ChannelConnections, 2> m_connections {
        ChannelConnections(AudioSide::Output), ChannelConnections(AudioSide::Input)};
};
