// A port of the program on the JACK server. It outlives the server: when that dies and comes back, so does the port,
// with what was connected to it. A connection that ends because the other port went away is made again when it returns;
// one that somebody takes off stays off.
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
    // Made by JackClient::addPort(). Nobody uses the port in a cycle any more when it goes.
    ~JackPort();
    JackPort(const JackPort&) = delete;
    JackPort& operator=(const JackPort&) = delete;

    // The samples or events of the current cycle. Outputs are silent or empty when it begins. Null in the first cycles
    // of a new port. Only in a cycle.
    void* buffer() const { return m_buffer; }

    // True once after one of its connections has ended, also when that has been made again since. Also in a cycle.
    bool takeInterruption() { return m_wasInterrupted.load() && m_wasInterrupted.exchange(false); }

    // The full names of the ports that it is connected to, or will be as soon as they are there.
    std::vector<std::string> connections() const;
    // Whether any of them is made just now.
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
        // When somebody took it off. For a short time it stays remembered, as a port that goes away takes its
        // connections off first.
        std::optional<uint64_t> takenOff {};
    };

    JackClient& m_client;
    const std::string m_name;
    const JackPortKind m_kind;
    // The following two are under the client's mutex.
    _jack_port* m_port = nullptr;
    std::vector<Connection> m_connections;
    void* m_buffer = nullptr;  // only in a cycle
    std::atomic<bool> m_wasInterrupted = false;
};
