// Tallyman: shows progress bars for the process whose shared memory has the key that is its only argument. See
// TallymanSegment.h.
#include <QApplication>
#include <csignal>
#include <cstdlib>

#include "frameworks/Tessel/theme.h"
#include "progress/Tallyman/ConcreteTallyman.h"

int main(int argc, char** argv)
{
    // Only end together with the client, which also happens at the end of the session.
    for (const int signal : {SIGHUP, SIGINT, SIGQUIT, SIGABRT, SIGTERM})
        std::signal(signal, SIG_IGN);
    unsetenv("SESSION_MANAGER");
    if (std::getenv("DISPLAY"))
        setenv("QT_QPA_PLATFORM", "xcb", 0);

    QApplication application(argc, argv);
    application.setQuitOnLastWindowClosed(false);
    theme::apply();
    const ConcreteTallyman tallyman(argc > 1 ? std::atoi(argv[1]) : 0, [] { QCoreApplication::exit(); });
    return application.exec();
}
