// A port of the program on the JACK server. It survives a restart of the server: the port is then registered again and
// its connections are restored. A connection that ended because the other port disappeared is restored when that port
// returns, unless its program then connects it to something else; one that the user removed is not.
#pragma once

#include <atomic>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

class JackClient;
struct _jack_port;

enum class JackPortKind : uint8_t { AudioInput, AudioOutput, MidiInput, MidiOutput };

class JackPort {
public:
    // Created by JackClient::addPort(). Destroy it only when no cycle uses it any more.
    ~JackPort();
    JackPort(const JackPort&) = delete;
    JackPort& operator=(const JackPort&) = delete;

    // The samples or MIDI events of the current cycle. Outputs are cleared before each cycle. Null in the first cycles
    // of a new port. Only call it within a cycle.
    void* buffer() const { return m_buffer; }

    // True after a connection has ended, even if it has been restored since, until takeInterruption() has returned it.
    // For an output, only those of connect() count if there are any: a monitor may listen to it for a while.
    // Real-time safe.
    bool takeInterruption() { return m_wasInterrupted.load() && m_wasInterrupted.exchange(false); }

    // The full names of the ports that this port is connected to, or will be as soon as they exist.
    std::vector<std::string> connections() const;
    // Also those that ended a moment ago: the ports at their other ends may be about to disappear.
    std::vector<std::string> recentConnections() const;
    // True if at least one of the connections is currently established.
    bool isConnected() const;
    // Replaces all connections.
    void connect(const std::vector<std::string>& others);

    const std::string& name() const { return m_name; }

private:
    friend class JackClient;
    JackPort(JackClient& client, std::string name, JackPortKind kind, const std::vector<std::string>& connections);

    struct Connection {
        std::string other;
        bool isMade = false;
        bool isRequested = false;  // by connect(), so it is restored whatever the other program does
        bool isRestored = false;
        // When the connection was removed. It is remembered for a short time, because a port that disappears first
        // loses its connections.
        std::optional<uint64_t> takenOff {};
    };

    JackClient& m_client;
    const std::string m_name;
    const JackPortKind m_kind;
    // Guarded by the client's mutex, as is the next member.
    _jack_port* m_port = nullptr;
    std::vector<Connection> m_connections;
    void* m_buffer = nullptr;  // only valid within a cycle
    std::atomic<bool> m_wasInterrupted = false;
};
