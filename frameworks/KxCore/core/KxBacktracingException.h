#pragma once

class KxBacktracingException {
public:
    // Installs a handler that logs uncaught exceptions with a stack trace, and makes them the crash text, before the
    // program terminates.
    static void install();
};
