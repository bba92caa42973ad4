// A JACK server of a test's own, with a unique name. Its driver needs no hardware; it has two playback and two capture
// ports. It keeps real time when it can, and else waits for its clients: a busy machine slows the sound down, but loses
// no period and no message.
//
//     JackServer server;
//     JackClient client("Corvina", server.name());
//     server.run("jack_lsp -c");              // any tool, on this server
#pragma once

#include <optional>
#include <string>

#include "platform/testing/BackgroundCommand.h"
#include "platform/testing/Sound.h"

inline namespace platform_testing {

class JackServer {
public:
    // Waits until the server answers. On the test's main thread, before it starts others that use JACK.
    explicit JackServer(uint32_t rate = 48000, uint32_t period = 1024);
    ~JackServer();
    JackServer(const JackServer&) = delete;
    JackServer& operator=(const JackServer&) = delete;

    const std::string& name() const { return m_name; }

    // A server that is stopped says good-bye to its clients; one that is killed does not.
    void stop();
    void kill();
    // Starts it again under the same name.
    void start();
    void start(uint32_t rate, uint32_t period);

    // Runs a shell command that finds this server, and returns what it writes.
    std::string run(const std::string& command) const;
    // Starts a tool on this server, which runs until the result ends.
    [[nodiscard]] BackgroundCommand launch(const std::string& command) const;

    // Whether a port whose name contains `port` is connected to one whose name begins with `other`, and carries data.
    bool areConnected(const std::string& port, const std::string& other) const;
    // The next second that comes out of the port, as one of JACK's own tools records it.
    Sound record(const std::string& port) const;

private:
    std::string m_name;
    uint32_t m_rate;
    uint32_t m_period;
    std::optional<BackgroundCommand> m_server;
};

}  // namespace platform_testing
