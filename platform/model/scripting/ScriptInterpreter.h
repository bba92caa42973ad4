// Runs scripts of the user, in the language Lua 5.1. A script defines global functions, which the program calls:
//
//     ScriptInterpreter interpreter;
//     if (!interpreter.runFile(path) || !interpreter.call("action", {patchName}))
//         showAlert(interpreter.error());                          // "launch.lua:12: ..."
//
// Scripts are outside input. They have the basic, table, string and math libraries and coroutines, but no files,
// processes or packages, and no compiled code. Each has a memory of its own, and a time in which every call must end.
//
// Values are numbers, texts, lists and maps of them; an invalid one is nil. Whole numbers come back as qlonglong, and an
// empty table as an empty list. One thread at a time.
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
        uint64_t time = 2'000'000;  // of each call, in microseconds
        size_t memory = 32 << 20;
    };
    ScriptInterpreter();
    explicit ScriptInterpreter(Limits limits);
    ~ScriptInterpreter();
    ScriptInterpreter(const ScriptInterpreter&) = delete;
    ScriptInterpreter& operator=(const ScriptInterpreter&) = delete;

    // Run a script's text as a whole. `name` is what messages call it by.
    bool run(const QByteArray& text, const QString& name);
    bool runFile(const QString& path);

    // What the function returns; none when it fails, or when there is no such function.
    std::optional<QVariant> call(const char* function, const QVariantList& arguments = {});
    bool hasFunction(const char* name);
    // Where a function begins: "launch.lua:12". For messages about what it returns.
    QString placeOf(const char* function);

    // None when the value is too large, or holds itself.
    std::optional<QVariant> global(const char* name);
    void setGlobal(const char* name, const QVariant& value);

    // Why the last call failed, with the script's name and line: "timeout" when its time was over.
    QString error() const;

    // Called once within a call that takes longer than 10 ms.
    void setLongCallHandler(std::function<void()> handler);

private:
    class Implementation;
    const std::unique_ptr<Implementation> m_implementation;
};
