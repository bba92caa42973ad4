// Runs the input as a script, and what it defines.
#include "platform/base/Log.h"
#include "platform/model/scripting/ScriptInterpreter.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    const LogCapture quiet;
    // Each input gets an interpreter of its own, so that no globals are left from the one before.
    // The limits stop endless loops and huge allocations.
    ScriptInterpreter interpreter({.time = 20'000, .memory = 4 << 20});
    const bool runs = interpreter.run({reinterpret_cast<const char*>(data), qsizetype(size)}, "input");
    interpreter.error();
    interpreter.global("value");
    if (runs && interpreter.hasFunction("action")) {
        interpreter.placeOf("action");
        // The arguments nest a map in a list, so that the conversion to script values recurses.
        // The answer is then converted back.
        if (const auto answer = interpreter.call("action", {"text", 1, QVariantList {2.5, QVariantMap {{"a", 1}}}}))
            interpreter.setGlobal("value", *answer);
    }
    return 0;
}
