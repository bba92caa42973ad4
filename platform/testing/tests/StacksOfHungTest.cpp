/*
 * Forks a child that hangs on purpose, and reads from a pipe the stacks it prints, to check that
 * they name the function in which its second thread waits.
 */
#include "platform/testing/StacksOfHungTest.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <future>
#include <string>
#include <thread>

#include "platform/testing/Eventually.h"

namespace {

// Needs a stack frame of its own, because the test looks for its name.
[[gnu::noinline]] void waitForWhatNeverComes() { std::promise<void>().get_future().wait(); }

// What a test that hangs prints, up to `end`.
std::string outputOfHungTestUpTo(const std::string& end)
{
    int ends[2];
    if (pipe(ends) != 0)
        return {};
    const auto test = fork();
    if (test == 0) {
        dup2(ends[1], STDOUT_FILENO);
        alarm(unsigned(patience.count()));  // or the pipe would never end
        printStacksAfter(std::chrono::seconds(0));
        std::thread(waitForWhatNeverComes).join();
    }
    // While this process held the writing end too, read() would never report the end of the
    // output.
    close(ends[1]);
    std::string output;
    char letter = 0;
    while (!output.ends_with(end) && read(ends[0], &letter, 1) == 1)
        output += letter;
    close(ends[0]);
    kill(test, SIGKILL);
    waitpid(test, nullptr, 0);
    return output;
}

TEST(StacksOfHungTest, showWhereEachThreadWaits)
{
    const auto output = outputOfHungTestUpTo("waitForWhatNeverComes");
    EXPECT_TRUE(output.ends_with("waitForWhatNeverComes")) << output;
}

}  // namespace
