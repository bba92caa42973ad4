// Another program that runs beside a test until the test is done with it, however long that takes.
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
    // `command` is one program with its arguments, in the shell's syntax. It also ends when the calling thread dies.
    explicit BackgroundCommand(const std::string& command);
    ~BackgroundCommand();
    BackgroundCommand(const BackgroundCommand&) = delete;
    BackgroundCommand& operator=(const BackgroundCommand&) = delete;

    // What it has written so far, to its standard output and its standard error.
    std::string output() const;
    bool hasWritten(std::string_view text) const { return output().find(text) != std::string::npos; }

    bool isRunning();
    // Sends the signal and returns when the program has ended. One that ignores the signal is killed.
    void stop(int signal = SIGTERM);

private:
    int m_output;
    pid_t m_process = 0;
};

}  // namespace platform_testing
