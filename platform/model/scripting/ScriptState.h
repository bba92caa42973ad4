// What the functions that scripts call share with ScriptInterpreter. They are written for the Lua library that throws C++
// exceptions: objects on the stack are destroyed when one raises an error, and nobody may catch what he does not know.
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
    // Raises "timeout" when the time of the call is over. Whatever can run for long calls it, and so does all that stops
    // an error on its way up: else a script could go on past its time.
    void checkTime(lua_State* lua);
    bool isTimeOver() const { return m_isTimeOver; }
    // The same, for the single steps of a long work.
    void countStep(lua_State* lua)
    {
        if ((++m_steps & 0xFFF) == 0)
            checkTime(lua);
    }

    // What Lua gets its memory from.
    static void* allocate(void* state, void* block, size_t before, size_t after);
    // Raises "not enough memory" when a text of that length has no room.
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

// Puts the functions of the string library that search for patterns, and string.rep, into the table at the top of the
// stack. The stock ones cannot be interrupted, and some patterns keep them busy for hours.
void addPatternFunctions(lua_State* lua);
