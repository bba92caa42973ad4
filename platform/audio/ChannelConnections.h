// The rule by which a stream's channels are connected to the ports of a device, whatever ports that has by now: a
// device can return with more or fewer of them, or with other names.
//
//   - A channel is connected to the port of its number.
//   - Channels are pairs of left and right. The last of an odd number of outputs, such as a single speaker, plays both.
//     A single input, such as a microphone, is heard on both; the user can connect another one to the second channel.
//   - What the user has changed with another program stays while the device has the ports concerned. A pair that was
//     disconnected as a whole stays so on all ports: it may play through that program.
//
// One object for each side of a device. Not thread-safe.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "platform/audio/AudioDevice.h"

class ChannelConnections {
public:
    using Names = std::vector<std::string>;

    explicit ChannelConnections(AudioSide side) : m_side(side) {}

    // Returns the ports for each channel, given all ports of the device.
    std::vector<Names> connect(const Names& ports, size_t numChannels);
    // Call it before the next connect(). `present`: the device's ports to which each channel is connected. Where they
    // differ from what connect() has returned, the user has changed them.
    void keepChanges(const std::vector<Names>& present);

private:
    // Ports that the user has connected to a channel, and disconnected from it.
    struct Change {
        Names connected;
        std::set<std::string> disconnected;
    };

    Names portsFor(size_t channel) const;
    Names standard(size_t channel) const;
    bool isDisconnected(size_t channel) const;

    const AudioSide m_side;
    Names m_ports;                  // at the last connect()
    std::vector<Change> m_changes;  // by channel
};
