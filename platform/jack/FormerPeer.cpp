#include "platform/jack/FormerPeer.h"

#include <algorithm>

void FormerPeer::update(const Names& connections, const Names& ownPorts, bool isIncomplete, uint64_t now)
{
    // A program that opens a large session connects its ports late.
    constexpr uint64_t longestStart = 30'000'000;
    m_hasOtherConnections = false;
    if (!m_isThere)
        m_returned = now;
    m_isThere = true;
    if (!hasReturnedWithin(longestStart, now)) {
        if (!isIncomplete || std::ranges::includes(connections, m_connections))
            m_connections = connections;
        return;
    }
    // Later on, only another port of this program shows that the former ones are obsolete.
    m_hasOtherConnections = std::ranges::any_of(connections, [&](const std::string& other) {
        return !m_connections.contains(other) && (mayConnectItself(now) || ownPorts.contains(other));
    });
    if (m_hasOtherConnections)
        m_connections = connections;
    else
        m_connections.insert(connections.begin(), connections.end());
}
