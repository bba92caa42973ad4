// Runs the input as a script, and what it defines.
#include "platform/scripts/ScriptMessages.h"
#include "platform/scripts/ScriptSession.h"

// Each input gets a new session, so no globals carry over from one run to the next.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    ScriptSession session({.time = 20'000, .memory = 4 << 20}, [](std::string_view) {});
    // Builds requests in the layout that answer() reads: kind, name, then the fields of that kind.
    const auto ask = [&](ScriptRequest kind, std::string_view name, const auto& writeRest) {
        ByteWriter request(ByteOrder::Little);
        request.write<uint8_t>(uint8_t(kind));
        writeScriptText(request, name);
        writeRest(request);
        session.answer(request.data());
    };
    const auto nothing = [](ByteWriter&) {};
    ask(ScriptRequest::Run, "input", [&](ByteWriter& rest) {
        writeScriptText(rest, {reinterpret_cast<const char*>(data), size});
    });
    // If the script sets this global, its value goes through writeValue(), tables included.
    ask(ScriptRequest::Global, "value", nothing);
    ask(ScriptRequest::PlaceOf, "action", nothing);
    // Passes one text; without such a function the answer is Nil rather than an error.
    ask(ScriptRequest::Call, "action", [](ByteWriter& rest) {
        rest.write<uint8_t>(1);  // may be missing
        rest.write<uint32_t>(1);
        rest.write<uint8_t>(uint8_t(ScriptType::Text));
        writeScriptText(rest, "text");
    });
    return 0;
}
