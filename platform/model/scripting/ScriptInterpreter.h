// Runs the user's Lua 5.1 scripts. A script defines global functions, which the program calls:
//
//     ScriptInterpreter interpreter;
//     if (!interpreter.runFile(path) || !interpreter.call("action", {patchName}))
//         showAlert(interpreter.error());                          // "launch.lua:12: ..."
//
// Scripts are untrusted input. They have the basic, table, string and math libraries and coroutines, but no access to
// files, processes or packages, and cannot load bytecode. Each interpreter has limits for its memory and for the time
// of each call.
//
// Values are numbers, strings, and lists and maps of them; an invalid QVariant is nil. Integers are returned as
// qlonglong, and an empty table as an empty list. Use it from one thread at a time.
#pragma once

#include <QString>
#include <QVariant>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

class ScriptInterpreter {
public:
    struct Limits {
        uint64_t time = 2'000'000;  // limit for each call, in microseconds
        size_t memory = 32 << 20;
    };
    ScriptInterpreter();
    explicit ScriptInterpreter(Limits limits);
    ~ScriptInterpreter();
    ScriptInterpreter(const ScriptInterpreter&) = delete;
    ScriptInterpreter& operator=(const ScriptInterpreter&) = delete;

    // Run a whole script. `name` identifies it in error messages.
    bool run(const QByteArray& text, const QString& name);
    bool runFile(const QString& path);

    // Calls a global function and returns its result, or nullopt if it fails or does not exist.
    std::optional<QVariant> call(const char* function, const QVariantList& arguments = {});
    bool hasFunction(const char* name);
    // The source position of a function, as "launch.lua:12", for messages about its result.
    QString placeOf(const char* function);

    // Returns nullopt if the value is too large or contains itself.
    std::optional<QVariant> global(const char* name);
    void setGlobal(const char* name, const QVariant& value);

    // Why the last call failed, with the script's name and line; "timeout" if it exceeded its time limit.
    QString error() const;

    // The handler is called once during each call that takes longer than 10 ms.
    void setLongCallHandler(std::function<void()> handler);

private:
    class Implementation;
    const std::unique_ptr<Implementation> m_implementation;
};
