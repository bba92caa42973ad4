#include "platform/scripts/ScriptState.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "platform/base/Clock.h"
#include "platform/scripts/ScriptMessages.h"

namespace {

// A script may print this much at once, and this much per second in the long run.
constexpr uint64_t kMostPrinted = 100'000;
constexpr uint64_t kMostPrintedPerSecond = 10'000;
constexpr size_t kLongestLine = 1000;
constexpr uint64_t kSecond = 1'000'000;

}  // namespace

ScriptState::ScriptState(uint64_t timeOfCall, size_t memory, Print print)
    : m_timeOfCall(timeOfCall), m_memory(memory), m_print(std::move(print)), m_birth(microsecondsNow())
{
}

void ScriptState::beginCall()
{
    m_start = microsecondsNow();
    m_computedBefore = threadNanoseconds();
    m_isTimeOver = false;
}

void ScriptState::checkTime(lua_State* lua)
{
    // A thread cannot compute for longer than time passes, so its processor time is asked for only when that is over.
    const auto elapsed = microsecondsNow() - m_start;
    if (elapsed > m_timeOfCall
        && (elapsed > m_timeOfCall + kLongestScriptDelay
            || (threadNanoseconds() - m_computedBefore) / 1000 > m_timeOfCall))
        m_isTimeOver = true;
    if (!m_isTimeOver)
        return;
    // Find the innermost function with a line number; built-in functions have none.
    lua_Debug place {};
    for (int level = 0; lua_getstack(lua, level, &place) && lua_getinfo(lua, "Sl", &place); ++level) {
        if (place.currentline > 0) {
            lua_pushfstring(lua, "%s:%d: timeout", place.short_src, place.currentline);
            lua_error(lua);
        }
    }
    lua_pushliteral(lua, "timeout");
    lua_error(lua);
}

void* ScriptState::allocate(void* state, void* block, size_t before, size_t after)
{
    auto& self = *static_cast<ScriptState*>(state);
    if (after == 0) {
        std::free(block);
        self.m_used -= before;
        return nullptr;
    }
    if (after > before && after - before > self.m_memory - std::min(self.m_used, self.m_memory))
        return nullptr;
    void* result = std::realloc(block, after);
    if (!result)
        return after <= before ? block : nullptr;  // shrinking a block must never fail
    self.m_used += after - before;
    return result;
}

void ScriptState::checkRoomFor(lua_State* lua, size_t length) const
{
    if (length > m_memory - std::min(m_used, m_memory))
        luaL_error(lua, "not enough memory");
}

void ScriptState::print(std::string_view line)
{
    const uint64_t most = kMostPrinted + (microsecondsNow() - m_birth) / kSecond * kMostPrintedPerSecond;
    line = line.substr(0, kLongestLine);
    if (m_printed + line.size() < most) {
        m_printed += line.size() + 1;
        m_isPrintingTooMuch = false;
        m_print(line);
    } else if (!std::exchange(m_isPrintingTooMuch, true)) {
        constexpr std::string_view message = "(the script prints too much: lines are left out)";
        m_printed += message.size() + 1;  // it may come again and again, between short lines
        m_print(message);
    }
}
