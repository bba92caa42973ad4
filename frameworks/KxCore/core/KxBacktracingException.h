#pragma once

class KxBacktracingException {
public:
    // From now on an exception that nobody catches is logged with the calls that led to it, and becomes the crash text,
    // before the program stops.
    static void install();
};
