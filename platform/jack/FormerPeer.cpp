/*
 * Tracks the connections of a foreign port while it leaves and returns. Each update() compares the
 * present connections with the remembered ones. For a while after a return, missing ones are kept
 * without a time; otherwise they get the time of their loss and are later erased.
 */
#include "platform/jack/FormerPeer.h"

#include <algorithm>

#include "platform/jack/TakenOff.h"

FormerPeer::FormerPeer(const Names& connections)
{
    for (const auto& other : connections)
        m_connections[other];
}

void FormerPeer::update(const Names& connections, const Names& ownPorts, uint64_t now)
{
    // A program that opens a large session connects its ports late.
    constexpr uint64_t longestStart = 30'000'000;
    m_hasOtherConnections = false;
    if (!m_isThere)
        m_returned = now;
    m_isThere = true;
    if (hasReturnedWithin(longestStart, now)) {
        // Later on, only another port of this program shows that the former ones are obsolete.
        m_hasOtherConnections = std::ranges::any_of(connections, [&](const std::string& other) {
            // For a return at 10 s, any new connection counts until 11 s, then until 40 s only one
            // to an own port.
            return !m_connections.contains(other) && (mayConnectItself(now) || ownPorts.contains(other));
        });
        if (m_hasOtherConnections)
            m_connections.clear();
    } else {
        for (auto& [other, takenOff] : m_connections) {
            if (!takenOff)
                takenOff = now;
        }
        std::erase_if(m_connections, [now](const auto& connection) { return isForgotten(connection.second, now); });
    }
    // Clears the time just set for connections that still exist, and adds new ones.
    for (const auto& other : connections)
        m_connections[other].reset();
}

bool FormerPeer::remembersTakenOff() const
{
    return m_isThere
        && std::ranges::any_of(m_connections, [](const auto& connection) { return connection.second.has_value(); });
}
