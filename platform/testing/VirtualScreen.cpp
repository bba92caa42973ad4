/*
 * Forks a child that becomes Xvfb and reads the display number it picks from a pipe, then
 * publishes that number in DISPLAY. Construct the object before QApplication, which connects to
 * the display named there. The destructor stops and reaps the server.
 */
#include "platform/testing/VirtualScreen.h"

#include <fcntl.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <stdexcept>
#include <string>

namespace {

// The server looks for a free display, and writes its number to `answer` when it is ready.
[[noreturn]] void becomeServer(int answer)
{
    // Survives the exec, so the server also ends when the test program dies without running the
    // destructor.
    prctl(PR_SET_PDEATHSIG, SIGTERM);
    const int nowhere = open("/dev/null", O_WRONLY);
    dup2(nowhere, STDOUT_FILENO);
    dup2(nowhere, STDERR_FILENO);
    execlp("Xvfb", "Xvfb", "-displayfd", std::to_string(answer).c_str(), "-screen", "0", "1600x1000x24", "-noreset",
        "-nolisten", "tcp", nullptr);
    _exit(EXIT_FAILURE);
}

std::string readLine(int file)
{
    std::string line;
    for (char letter = 0; read(file, &letter, 1) == 1 && letter != '\n';)
        line += letter;
    return line;
}

}  // namespace

VirtualScreen::VirtualScreen()
{
    if (std::getenv("CORVINA_TEST_ON_DESKTOP"))
        return;
    int ends[2];
    if (pipe(ends) != 0 || (m_process = fork()) < 0)
        throw std::runtime_error("No process can be started");
    if (m_process == 0)
        becomeServer(ends[1]);
    // While the parent holds its copy of the write end, readLine() could never see end of file,
    // and a server that fails to start would block it forever.
    close(ends[1]);
    const auto number = readLine(ends[0]);
    close(ends[0]);
    if (number.empty())
        throw std::runtime_error("Xvfb does not start");
    setenv("DISPLAY", (":" + number).c_str(), 1);
    setenv("QT_QPA_PLATFORM", "xcb", 1);
    unsetenv("WAYLAND_DISPLAY");
}

VirtualScreen::~VirtualScreen()
{
    // 0 means that no server was started; kill() with 0 would signal the test's own process group.
    if (m_process <= 0)
        return;
    kill(m_process, SIGTERM);
    waitpid(m_process, nullptr, 0);
}
