// A port of another program to which ports of this program were connected, by the user, a tool or that program. When it
// returns, its program may connect it to something else: a recorder must not get again what it recorded last time.
//
// Not thread-safe. Times are in microseconds.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>

class FormerPeer {
public:
    using Names = std::set<std::string>;

    explicit FormerPeer(const Names& connections);

    void leave() { m_isThere = false; }
    // Call it when ports or connections have changed and the port exists. `connections` are all that it has now.
    void update(const Names& connections, const Names& ownPorts, uint64_t now);

    // True in the first second after it has returned. Only then is it connected again.
    bool mayConnectItself(uint64_t now) const { return m_isThere && hasReturnedWithin(1'000'000, now); }
    // True if the last update() found that it has been connected to something else since it returned. Its former
    // connections are then obsolete.
    bool hasOtherConnections() const { return m_hasOtherConnections; }
    // True while it is there and connections have just been taken off. Call update() again soon.
    bool remembersTakenOff() const;

private:
    bool hasReturnedWithin(uint64_t time, uint64_t now) const { return m_returned && now < *m_returned + time; }

    // Those that it has, or had when it left, and when they were taken off: a port that leaves first loses them.
    std::map<std::string, std::optional<uint64_t>> m_connections;
    bool m_isThere = true;
    std::optional<uint64_t> m_returned;
    bool m_hasOtherConnections = false;
};
