/*
 * Decides which ports each channel gets: the standard ones, unless a stored change says otherwise.
 * keepChanges() compares the present connections with those that portsFor() gives for the last
 * connect(), and stores the differences by channel and port name. The next connect() applies them
 * to its new list of ports.
 */
#include "platform/audio/ChannelConnections.h"

#include <algorithm>
#include <iterator>
#include <utility>

std::vector<ChannelConnections::Names> ChannelConnections::connect(const Names& ports, size_t numChannels)
{
    m_ports = ports;
    // Rounded up to whole pairs, 3 channels to 4 entries, because portsFor() also reads the
    // partner's entry. It never shrinks, so changes survive a connect() with fewer channels.
    m_changes.resize(std::max(m_changes.size(), numChannels + numChannels % 2));
    std::vector<Names> connections;
    for (size_t channel = 0; channel < numChannels; ++channel)
        connections.push_back(portsFor(channel));
    return connections;
}

void ChannelConnections::keepChanges(const std::vector<Names>& present)
{
    // Edits a copy, since portsFor() reads m_changes: a change just stored for the left channel
    // would otherwise alter what the right one is compared with.
    auto changes = m_changes;
    for (size_t channel = 0; channel < std::min(present.size(), changes.size()); ++channel) {
        const auto made = portsFor(channel);
        auto& change = changes[channel];
        if (std::ranges::is_permutation(present[channel], made))
            continue;
        if (present[channel] == standard(channel)) {
            change = {};
            continue;
        }
        change.connected = present[channel];
        change.disconnected.insert(made.begin(), made.end());
    }
    m_changes = std::move(changes);
}

ChannelConnections::Names ChannelConnections::portsFor(size_t channel) const
{
    const auto usual = standard(channel);
    const auto& change = m_changes[channel];
    if (isDisconnected(channel)) {
        const size_t partner = channel ^ 1;
        // If a channel was disconnected from port "a" and the device returns with "c" in its
        // place, the channel is connected to "c", unless its partner was disconnected too.
        const bool isSamePort = !usual.empty() && change.disconnected.contains(usual[0]);
        return isSamePort || isDisconnected(partner) ? Names() : usual;
    }
    Names present;
    std::ranges::copy_if(change.connected, std::back_inserter(present),
        [&](const auto& port) { return std::ranges::find(m_ports, port) != m_ports.end(); });
    return present.empty() ? usual : present;
}

// What a channel is connected to unless the user has changed it.
ChannelConnections::Names ChannelConnections::standard(size_t channel) const
{
    if (channel < m_ports.size())
        return {m_ports[channel]};
    // With 3 outputs, channel 3 shares the last port with channel 2; with 2, channel 2 gets none.
    // An odd number of ports also means that back() exists.
    const bool isRightOfLast = channel == m_ports.size() && channel % 2 == 1;
    const bool isShared = isRightOfLast && (m_side == AudioSide::Output || m_ports.size() == 1);
    return isShared ? Names {m_ports.back()} : Names();
}

bool ChannelConnections::isDisconnected(size_t channel) const
{
    return m_changes[channel].connected.empty() && !m_changes[channel].disconnected.empty();
}
