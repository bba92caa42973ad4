// A Lua interpreter that answers the requests of ScriptMessages.h, in the process that exists for it. See
// ScriptInterpreter.h for what scripts may do.
//
// Some of Lua's own functions can run for a long time, or for ever, without looking at the clock: table.insert() does
// at position 2^31, and so do comparisons, conversions and the compiler with long texts. So the session raises a
// timeout where it can, which tells the line. Otherwise the process ends.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string_view>

#include "platform/base/Bytes.h"

class ScriptSession {
public:
    struct Limits {
        uint64_t time = 0;  // of each request, in microseconds of processor time
        size_t memory = 0;
    };
    using Print = std::function<void(std::string_view line)>;

    ScriptSession(Limits limits, Print print);
    ~ScriptSession();
    ScriptSession(const ScriptSession&) = delete;
    ScriptSession& operator=(const ScriptSession&) = delete;

    // Carries out any request but Begin and End.
    ByteWriter answer(std::span<const uint8_t> request);

private:
    class Implementation;
    const std::unique_ptr<Implementation> m_implementation;
};
