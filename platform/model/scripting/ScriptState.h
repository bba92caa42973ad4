// State shared by ScriptInterpreter and the C++ functions that scripts call. These rely on a Lua library that raises
// errors as C++ exceptions: objects on the stack are destroyed, and code must not catch exceptions of unknown type.
#pragma once

#include <lua.hpp>

#include <cstddef>
#include <cstdint>
#include <functional>

class ScriptState {
public:
    explicit ScriptState(uint64_t timeOfCall, size_t memory) : m_timeOfCall(timeOfCall), m_memory(memory) {}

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

    std::function<void()> longCallHandler;

private:
    const uint64_t m_timeOfCall;
    const size_t m_memory;
    size_t m_used = 0;
    uint64_t m_start = 0;
    uint32_t m_steps = 0;
    bool m_isTimeOver = false;
    bool m_isLong = false;
};

// Adds the string functions that match patterns, and string.rep, to the table at the top of the stack. Lua's own
// versions cannot be interrupted, and some patterns would run for hours.
void addPatternFunctions(lua_State* lua);
