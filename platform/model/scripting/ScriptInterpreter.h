// Runs the user's Lua 5.1 scripts. A script defines global functions, which the program calls:
//
//     ScriptInterpreter interpreter;
//     if (!interpreter.runFile(path) || !interpreter.call("action", {patchName}))
//         showAlert(interpreter.error());                          // "launch.lua:12: ..."
//
// Scripts are untrusted input. They have the basic, table, string and math libraries and coroutines, but no access to
// files, processes or packages, and cannot load bytecode. Each interpreter has limits for its memory and for the time
// of each call. It lives in a process of its own (platform/scripts), which ends when a script exceeds its time within a
// function of Lua's, or finds a way to crash: all later calls then fail, and the program goes on.
//
// Values are numbers, strings, and lists and maps of them; an invalid QVariant is nil. Integers are returned as
// qlonglong, and an empty table as an empty list. Use it from one thread at a time.
#pragma once

#include <QString>
#include <QVariant>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>

class ByteWriter;
class ScriptProcess;

class ScriptInterpreter {
public:
    struct Limits {
        // For each call, in microseconds of processor time. Where a script cannot be interrupted, a quarter of a second
        // more.
        uint64_t time = 1'750'000;
        size_t memory = 32 << 20;
    };
    static constexpr qint64 longestSource = 1 << 20;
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
    // The same, but without the function it returns an invalid QVariant, as a function without a result does.
    std::optional<QVariant> callIfDefined(const char* function, const QVariantList& arguments = {});
    bool hasFunction(const char* name);
    // The source position of a function, as "launch.lua:12", for messages about its result.
    QString placeOf(const char* function);

    // Returns nullopt if the value is too large or contains itself.
    std::optional<QVariant> global(const char* name);
    void setGlobal(const char* name, const QVariant& value);

    // How long the last call has computed, in microseconds, however busy the machine is.
    uint64_t timeOfLastCall() const { return m_timeOfLastCall; }

    // Why the last call failed, in a few lines, with the script's name and line; "timeout" if it exceeded its time
    // limit.
    const QString& error() const { return m_error; }

private:
    // Returns the result, or nullopt if the script has failed.
    std::optional<QVariant> ask(const ByteWriter& request);
    std::optional<QVariant> call(const char* function, const QVariantList& arguments, bool mayBeMissing);

    const Limits m_limits;
    bool m_hasBegun = false;  // the process starts with the first request, on the thread that uses it
    QString m_name;           // of the last script
    QString m_error;
    uint64_t m_timeOfLastCall = 0;
    std::unique_ptr<ScriptProcess> m_process;
};
