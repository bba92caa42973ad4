// A port of another program to which ports of this program were connected, by the user, a tool or that program. When it
// returns, its program may connect it to something else: a recorder must not get again what it recorded last time.
//
// Not thread-safe. Times are in microseconds.
#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <utility>

class FormerPeer {
public:
    using Names = std::set<std::string>;

    explicit FormerPeer(Names connections) : m_connections(std::move(connections)) {}

    void leave() { m_isThere = false; }
    // Call it when ports or connections have changed and the port exists. `connections` are all that it has now.
    // `isIncomplete`: ports have just disappeared, perhaps this one too, which loses its connections first.
    void update(const Names& connections, const Names& ownPorts, bool isIncomplete, uint64_t now);

    // True in the first second after it has returned. Only then is it connected again.
    bool mayConnectItself(uint64_t now) const { return m_isThere && hasReturnedWithin(1'000'000, now); }
    // True if the last update() found that it has been connected to something else since it returned. Its former
    // connections are then obsolete.
    bool hasOtherConnections() const { return m_hasOtherConnections; }

private:
    bool hasReturnedWithin(uint64_t time, uint64_t now) const { return m_returned && now < *m_returned + time; }

    Names m_connections;  // those that it has, or had when it left
    bool m_isThere = true;
    std::optional<uint64_t> m_returned;
    bool m_hasOtherConnections = false;
};
