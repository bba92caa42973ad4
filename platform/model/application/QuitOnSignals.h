// Quits the program cleanly on termination signals, as sent at logout.
#pragma once

#include <functional>

// SIGTERM, SIGINT and SIGHUP then call `quit` on the main thread, once its event loop runs. Call it once, on the main
// thread.
void quitOnSignals(const std::function<void()>& quit);
