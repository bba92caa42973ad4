// Lets the program quit in order when the session or the user ends it from outside.
#pragma once

// From now on SIGTERM, SIGINT and SIGHUP quit the application like the user's own command, once its event loop runs.
// Called once, on the main thread.
void quitOnSignals();
