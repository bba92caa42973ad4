// A JACK server of a test's own, with a unique name. Its driver needs no hardware and keeps real time; it has two
// playback and two capture ports.
//
//     JackServer server;
//     JackClient client("Corvina", server.name());
//     server.run("jack_lsp -c");              // any tool, on this server
#pragma once

#include <sys/types.h>

#include <string>

class JackServer {
public:
    // Waits until the server answers. With long periods a busy machine loses none. On the test's main thread, before it
    // starts others that use JACK.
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

    // Runs a shell command that finds this server, and answers what it writes.
    std::string run(const std::string& command) const;

private:
    void end(int signal);

    std::string m_name;
    uint32_t m_rate;
    uint32_t m_period;
    pid_t m_process = 0;
};
