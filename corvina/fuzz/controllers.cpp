// Runs the input as a controller's script, and reads what it returns as the controller's description and as messages.
#include "corvina/Source/Engine/Scripts/ScriptValues.h"
#include "platform/base/Log.h"
#include "platform/model/scripting/ScriptInterpreter.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    const LogCapture quiet;
    ScriptInterpreter interpreter({.time = 20'000, .memory = 4 << 20});
    if (!interpreter.run({reinterpret_cast<const char*>(data), qsizetype(size)}, "input"))
        return 0;
    QString error;
    if (const auto description = interpreter.call("device_describe"))
        descriptionFromScript(*description, {}, error);
    if (const auto messages = interpreter.call("controller_received", {QVariantList {0x90, 60, 100}, 1}))
        messagesFromScript(*messages, error);
    return 0;
}
