// Lets the program quit in order when the session or the user ends it from outside.
#pragma once

#include <functional>

// From now on SIGTERM, SIGINT and SIGHUP call `quit` on the main thread, once its event loop runs. Called once, there.
void quitOnSignals(const std::function<void()>& quit);
