// Remotehost: opens one plug-in on behalf of another process, and answers questions about it, through the file whose path
// is its only argument. See RemotehostPage.h.
#include <unistd.h>

#include "remotehost/RemotehostState.h"

int main(int argc, char** argv)
{
    auto page = argc > 1 ? remotehost::Page::map(argv[1]) : std::nullopt;
    if (!page)
        return 1;
    // Whoever plays goes first.
    constexpr int patience = 10;
    (void)!nice(patience);
    RemotehostState(*page).serve();
    // Without the plug-ins' own ends, some of which hang.
    _exit(0);
}
