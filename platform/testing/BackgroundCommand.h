// Runs another program in the background until the test stops it.
//
//     BackgroundCommand monitor = server.launch("stdbuf -oL jack_midi_dump Monitor");
//     EXPECT_TRUE(eventually([&] { return monitor.hasWritten("90 3c"); })) << monitor.output();
#pragma once

#include <sys/types.h>

#include <csignal>
#include <string>
#include <string_view>

inline namespace platform_testing {

class BackgroundCommand {
public:
    // `command` is a single program with its arguments, in shell syntax. It is killed if the calling thread ends.
    explicit BackgroundCommand(const std::string& command);
    ~BackgroundCommand();
    BackgroundCommand(const BackgroundCommand&) = delete;
    BackgroundCommand& operator=(const BackgroundCommand&) = delete;

    // Its output so far (standard output and standard error).
    std::string output() const;
    bool hasWritten(std::string_view text) const { return output().find(text) != std::string::npos; }

    bool isRunning();
    void signal(int signal) const;
    // Sends the signal and waits until the program has exited. If it ignores the signal, it is killed.
    void stop(int signal = SIGTERM);

private:
    int m_output;
    pid_t m_process = 0;
};

}  // namespace platform_testing
