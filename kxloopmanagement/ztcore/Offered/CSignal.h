// What signals do to the whole process. For small programs of their own; one with windows has quitOnSignals(). Each
// throws a CException when the system refuses.
#pragma once

namespace ztcore {

struct CSignal {
    static void ignoreSignal(int signal);
    // Ends the process at once with the status -1, without any clean-up.
    static void exitOnSignal(int signal);
    // The same for signals that report a crash, the end of the terminal and of an alarm.
    static void exitOnFatalSignals();
};

}  // namespace ztcore
