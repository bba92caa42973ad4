// Remotehost: opens one plug-in on behalf of another process, and answers questions about it, through the file whose path
// is its only argument. See RemotehostPage.h.
#include <unistd.h>

#include <thread>

#include "remotehost/RemotehostState.h"

namespace {

// If the parent process has exited, nothing else would end a plug-in that hangs.
[[noreturn]] void endHangingWithParent(pid_t parent)
{
    constexpr int seconds = 2;
    while (true) {
        const uint32_t numTurns = RemotehostState::numTurns;
        sleep(seconds);
        if (getppid() != parent && RemotehostState::numTurns == numTurns)
            _exit(1);
    }
}

}  // namespace

int main(int argc, char** argv)
{
    const pid_t parent = getppid();
    auto page = argc > 1 ? remotehost::Page::map(argv[1]) : std::nullopt;
    if (!page)
        return 1;
    // Lower priority than audio processing.
    constexpr int patience = 10;
    (void)!nice(patience);
    std::thread([parent] { endHangingWithParent(parent); }).detach();
    RemotehostState(*page).serve();
    // Skip exit handlers, as those of some plug-ins hang.
    _exit(0);
}
