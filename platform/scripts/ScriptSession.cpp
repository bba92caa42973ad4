/*
 * Carries out requests, given as bytes, in a Lua interpreter and writes the result or the error
 * back as bytes. answer() decodes the kind and the name, and protect() runs the rest inside
 * lua_cpcall(), so that Lua errors, including timeouts and lack of memory, become an error answer.
 * Values enter through push() and leave through writeValue(). The interpreter and its globals last
 * as long as the session, but the clock starts anew with each protect().
 */
#include "platform/scripts/ScriptSession.h"

#include <algorithm>
#include <cmath>
#include <new>
#include <string>

#include "platform/scripts/ScriptMessages.h"
#include "platform/scripts/ScriptState.h"

namespace {

constexpr int stepsBetweenChecks = 1000;
constexpr size_t longestError = 1000;
constexpr size_t sizeOfValue = 32;  // about that much memory in the program

// Lua calls this between instructions of scripts; C++ loops such as those in writeValue() execute
// none, so they call countStep() themselves.
void hook(lua_State* lua, lua_Debug*) { ScriptState::of(lua).checkTime(lua); }

ByteWriter answerOf(ScriptAnswer kind)
{
    ByteWriter writer(ByteOrder::Little);
    writer.write<uint8_t>(uint8_t(kind));
    return writer;
}

// Pushes a value of the program, which is not checked.
void push(lua_State* lua, ByteReader& reader)
{
    // A map keeps its table and a key on the stack while the value is pushed, so each level of
    // nesting has to ask for more slots.
    luaL_checkstack(lua, 4, "value too deep");
    switch (ScriptType(reader.read<uint8_t>())) {
    case ScriptType::Nil: return lua_pushnil(lua);
    case ScriptType::False: return lua_pushboolean(lua, 0);
    case ScriptType::True: return lua_pushboolean(lua, 1);
    case ScriptType::Whole: return lua_pushnumber(lua, double(reader.read<int64_t>()));
    case ScriptType::Number: return lua_pushnumber(lua, reader.read<double>());
    case ScriptType::Text: {
        const auto text = readScriptText(reader);
        return lua_pushlstring(lua, text.data(), text.size());
    }
    case ScriptType::List: {
        const auto count = int(reader.read<uint32_t>());
        lua_createtable(lua, count, 0);
        for (int i = 1; i <= count; ++i) {
            push(lua, reader);
            lua_rawseti(lua, -2, i);
        }
        return;
    }
    case ScriptType::Map: {
        const auto count = int(reader.read<uint32_t>());
        lua_createtable(lua, 0, count);
        for (int i = 0; i < count; ++i) {
            push(lua, reader);
            push(lua, reader);
            lua_rawset(lua, -3);
        }
        return;
    }
    }
    luaL_error(lua, "unknown type of value");
}

void writeType(ByteWriter& writer, ScriptType type) { writer.write<uint8_t>(uint8_t(type)); }

// Writes the value at a positive index. A table that is referenced several times is written each time, so `room` limits
// the total size.
void writeValue(lua_State* lua, int index, ByteWriter& writer, size_t& room, int depth = 0)
{
    size_t length = 0;
    const int type = lua_type(lua, index);
    // lua_tolstring() would turn a number into a string in place, which confuses lua_next() if it
    // is a key, so it is called for real strings only.
    const char* text = type == LUA_TSTRING ? lua_tolstring(lua, index, &length) : nullptr;
    // Charged before anything is written: the text "abc" costs 32 + 2 * 3 = 38, a number or the
    // table itself 32. A table that contains itself also ends here, by room or by depth.
    const size_t size = sizeOfValue + 2 * length;
    if (size > room || depth > kDeepestScriptValue)
        luaL_error(lua, "value too large");
    room -= size;
    ScriptState::of(lua).countStep(lua);

    if (text) {
        writeType(writer, ScriptType::Text);
        return writeScriptText(writer, {text, length});
    }
    if (type == LUA_TBOOLEAN)
        return writeType(writer, lua_toboolean(lua, index) ? ScriptType::True : ScriptType::False);
    if (type == LUA_TNUMBER) {
        constexpr double mostExact = 1LL << 53;
        const double number = lua_tonumber(lua, index);
        // 3.0 is sent as Whole, 0.5 as Number. Infinity and NaN fail the first comparison, so they
        // are never cast to an integer, which would be undefined.
        const bool isWhole = std::abs(number) <= mostExact && number == std::floor(number);
        writeType(writer, isWhole ? ScriptType::Whole : ScriptType::Number);
        return isWhole ? writer.write<int64_t>(int64_t(number)) : writer.write<double>(number);
    }
    if (type != LUA_TTABLE)
        return writeType(writer, ScriptType::Nil);

    luaL_checkstack(lua, 4, "value too deep");
    // The count precedes the entries, so string keys are counted in a pass of their own. One such
    // key makes the table a map, and entries with other keys are left out: {5, 6, x = 7} is sent
    // as a map with the single entry x. An empty table becomes an empty list.
    uint32_t names = 0;
    for (lua_pushnil(lua); lua_next(lua, index); lua_pop(lua, 1)) {
        ScriptState::of(lua).countStep(lua);
        names += lua_type(lua, -2) == LUA_TSTRING;
    }
    if (names > 0) {
        writeType(writer, ScriptType::Map);
        writer.write<uint32_t>(names);
        for (lua_pushnil(lua); lua_next(lua, index); lua_pop(lua, 1)) {
            if (lua_type(lua, -2) != LUA_TSTRING)
                continue;
            const int value = lua_gettop(lua);
            writeValue(lua, value - 1, writer, room, depth + 1);
            writeValue(lua, value, writer, room, depth + 1);
        }
        return;
    }
    const auto count = int(lua_objlen(lua, index));
    writeType(writer, ScriptType::List);
    writer.write<uint32_t>(uint32_t(count));
    for (int i = 1; i <= count; ++i) {
        lua_rawgeti(lua, index, i);
        writeValue(lua, lua_gettop(lua), writer, room, depth + 1);
        lua_pop(lua, 1);
    }
}

}  // namespace

class ScriptSession::Implementation {
public:
    Implementation(Limits limits, Print print) : m_state(limits.time, limits.memory, std::move(print))
    {
        m_lua = lua_newstate(&ScriptState::allocate, &m_state);
        if (!m_lua)
            throw std::bad_alloc();
        lua_sethook(m_lua, hook, LUA_MASKCOUNT, stepsBetweenChecks);  // inherited by coroutines
        protect([](lua_State* lua) {
            openScriptLibraries(lua);
            lua_settop(lua, 0);
        });
    }
    // Closing frees the interpreter's blocks through ScriptState::allocate(), so m_state must
    // still exist; members are destroyed after this body.
    ~Implementation() { lua_close(m_lua); }

    // Runs work that may raise Lua errors, and answers with its result, which is on the top of the stack, or its error.
    template <typename Work>
    ByteWriter protect(Work work)
    {
        struct Call {
            Work& work;
            ByteWriter answer;
        } call {work, answerOf(ScriptAnswer::Value)};
        m_state.beginCall();
        const auto run = [](lua_State* lua) {
            auto* each = static_cast<Call*>(lua_touserdata(lua, 1));
            // Removes the pointer to the call, so that an empty stack after the work means that it
            // has no result, which is answered as Nil.
            lua_settop(lua, 0);
            each->work(lua);
            size_t room = ScriptState::of(lua).memory();
            if (lua_gettop(lua) == 0)
                lua_pushnil(lua);
            writeValue(lua, lua_gettop(lua), each->answer, room);
            return 0;
        };
        const int status = lua_cpcall(m_lua, run, &call);
        if (status != 0) {
            const bool isText = lua_type(m_lua, -1) == LUA_TSTRING;
            const std::string_view error = isText ? lua_tostring(m_lua, -1) : "error without a message";
            // Starts over, because the failure may have come halfway through writing a value.
            call.answer = answerOf(ScriptAnswer::Error);
            writeScriptText(call.answer, error.substr(0, longestError));
        }
        lua_settop(m_lua, 0);
        // Collects the garbage of the failed request now, so that it does not count against the
        // memory of the next one.
        if (status == LUA_ERRMEM)
            lua_gc(m_lua, LUA_GCCOLLECT, 0);
        return std::move(call.answer);
    }

private:
    ScriptState m_state;
    lua_State* m_lua = nullptr;
};

ScriptSession::ScriptSession(Limits limits, Print print)
    : m_implementation(std::make_unique<Implementation>(limits, std::move(print)))
{
}

ScriptSession::~ScriptSession() = default;

ByteWriter ScriptSession::answer(std::span<const uint8_t> request)
{
    ByteReader reader(request, ByteOrder::Little);
    const auto kind = ScriptRequest(reader.read<uint8_t>());
    const std::string name(readScriptText(reader));
    // The work continues with the same reader, so each case must read its fields in the order in
    // which they were written.
    return m_implementation->protect([&](lua_State* lua) {
        switch (kind) {
        case ScriptRequest::Run:
            // Lua takes a name that starts with @ as a file name, so messages begin like
            // "input:3:".
            if (!compileScript(lua, readScriptText(reader), ("@" + name).c_str()))
                lua_error(lua);
            // No results are kept, so a script that returns something is still answered with Nil.
            lua_call(lua, 0, 0);
            return;
        case ScriptRequest::Call: {
            const bool mayBeMissing = reader.read<uint8_t>() != 0;
            lua_getglobal(lua, name.c_str());
            if (!lua_isfunction(lua, -1)) {
                if (!mayBeMissing)
                    luaL_error(lua, "there is no function '%s'", name.c_str());
                // The empty stack is answered as Nil; the arguments stay unread.
                return lua_settop(lua, 0);
            }
            const auto count = int(reader.read<uint32_t>());
            for (int i = 0; i < count; ++i)
                push(lua, reader);
            return lua_call(lua, count, 1);
        }
        case ScriptRequest::HasFunction:
            lua_getglobal(lua, name.c_str());
            return lua_pushboolean(lua, lua_isfunction(lua, -1));
        case ScriptRequest::PlaceOf: {
            lua_Debug where {};
            lua_getglobal(lua, name.c_str());
            // The > makes lua_getinfo() pop the function, and linedefined is where its definition
            // starts, as in "input:12".
            if (lua_isfunction(lua, -1) && lua_getinfo(lua, ">S", &where))
                lua_pushfstring(lua, "%s:%d", where.short_src, where.linedefined);
            return;
        }
        case ScriptRequest::Global: return lua_getglobal(lua, name.c_str());
        case ScriptRequest::SetGlobal: push(lua, reader); return lua_setglobal(lua, name.c_str());
        case ScriptRequest::Begin:
        case ScriptRequest::End: break;
        }
        luaL_error(lua, "unknown request");
    });
}
