// State shared by ScriptSession and the C++ functions that scripts call. These rely on a Lua library that raises errors
// as C++ exceptions: objects on the stack are destroyed, and code must not catch exceptions of unknown type.
#pragma once

#include <lua.hpp>

#include <cstddef>
#include <cstdint>
#include <functional>
#include <string_view>

class ScriptState {
public:
    using Print = std::function<void(std::string_view line)>;

    ScriptState(uint64_t timeOfCall, size_t memory, Print print);

    static ScriptState& of(lua_State* lua)
    {
        void* state = nullptr;
        lua_getallocf(lua, &state);
        return *static_cast<ScriptState*>(state);
    }

    void beginCall();
    // Raises "timeout" if the call has exceeded its time limit. Long-running functions must call it, and so must any
    // function that catches errors (such as pcall): otherwise a script could continue after its timeout.
    void checkTime(lua_State* lua);
    bool isTimeOver() const { return m_isTimeOver; }
    // A cheaper checkTime() for the inner steps of long loops.
    void countStep(lua_State* lua)
    {
        if ((++m_steps & 0xFFF) == 0)
            checkTime(lua);
    }

    // Lua's allocator, which enforces the memory limit.
    static void* allocate(void* state, void* block, size_t before, size_t after);
    // Raises "not enough memory" if a string of that length would exceed the limit.
    void checkRoomFor(lua_State* lua, size_t length) const;
    size_t memory() const { return m_memory; }

    // Cuts long lines, and drops lines of a script that prints more than the log can take.
    void print(std::string_view line);

private:
    const uint64_t m_timeOfCall;
    const size_t m_memory;
    const Print m_print;
    size_t m_used = 0;
    const uint64_t m_birth;
    uint64_t m_start = 0;           // of the call
    uint64_t m_computedBefore = 0;  // processor time at its start, in nanoseconds
    uint64_t m_printed = 0;  // bytes
    uint32_t m_steps = 0;
    bool m_isTimeOver = false;
    bool m_isPrintingTooMuch = false;
};

// Opens all that scripts can reach.
void openScriptLibraries(lua_State* lua);

// Adds the string functions that match patterns, and string.rep, to the table at the top of the stack. Some patterns
// would run for hours: unlike Lua's own versions, these can raise a timeout.
void addPatternFunctions(lua_State* lua);

// Pushes the compiled function and returns true, or pushes an error message and returns false.
bool compileScript(lua_State* lua, std::string_view text, const char* name);
