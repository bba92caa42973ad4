// Sets how the process handles signals. For small command-line programs; programs with windows use quitOnSignals().
// These throw a CException on failure.
#pragma once

namespace ztcore {

struct CSignal {
    static void ignoreSignal(int signal);
    // Ends the process at once with the status -1, without any clean-up.
    static void exitOnSignal(int signal);
    // Calls exitOnSignal() for crash signals, SIGHUP and SIGALRM.
    static void exitOnFatalSignals();
};

}  // namespace ztcore
