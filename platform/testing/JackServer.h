// A private JACK server for a test, with a unique name. Its dummy driver has two playback and two capture ports. It
// runs in real time if possible and otherwise waits for its clients: on a busy machine sound slows down, but no period
// or message is lost.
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
    // Waits until the server responds. Create it on the test's main thread, before starting other threads that use
    // JACK.
    explicit JackServer(uint32_t rate = 48000, uint32_t period = 1024);
    ~JackServer();
    JackServer(const JackServer&) = delete;
    JackServer& operator=(const JackServer&) = delete;

    const std::string& name() const { return m_name; }

    // stop() notifies the clients that the server shuts down; kill() does not.
    void stop();
    void kill();
    // Suspends and resumes the server process.
    void freeze();
    void thaw();
    // Restarts it under the same name.
    void start();
    void start(uint32_t rate, uint32_t period);

    // Runs a shell command whose JACK clients use this server, and returns its output.
    std::string run(const std::string& command) const;
    // Starts a tool on this server. It runs until the returned object is destroyed.
    [[nodiscard]] BackgroundCommand launch(const std::string& command) const;

    // True if a port whose name contains `port` is connected to one whose name begins with `other`, and data is
    // flowing.
    bool areConnected(const std::string& port, const std::string& other) const;
    // Records the next second of the port's output with one of JACK's own tools.
    Sound record(const std::string& port) const;

private:
    std::string m_name;
    uint32_t m_rate;
    uint32_t m_period;
    std::optional<BackgroundCommand> m_server;
};

}  // namespace platform_testing
