// The libraries of scripts: Lua's own, without files and packages, and with some functions replaced.
#include <string>

#include "platform/scripts/ScriptState.h"

namespace {

constexpr char startOfCompiledCode = '\x1b';

void checkTimeOf(lua_State* lua) { ScriptState::of(lua).checkTime(lua); }

// Returns the results of a protected call, which are on the stack, after a boolean for its success.
int resultsOf(lua_State* lua, int status)
{
    checkTimeOf(lua);
    lua_pushboolean(lua, status == 0);
    lua_insert(lua, 1);
    return lua_gettop(lua);
}

int pcall(lua_State* lua)
{
    luaL_checkany(lua, 1);
    return resultsOf(lua, lua_pcall(lua, lua_gettop(lua) - 1, LUA_MULTRET, 0));
}

// Calls the script's error handler, except after a timeout: it could run forever, as no second timeout can be raised.
int handleError(lua_State* lua)
{
    if (ScriptState::of(lua).isTimeOver())
        return 1;
    lua_pushvalue(lua, lua_upvalueindex(1));
    lua_insert(lua, 1);
    lua_call(lua, lua_gettop(lua) - 1, 1);
    return 1;
}

int xpcall(lua_State* lua)
{
    luaL_checkany(lua, 2);
    lua_settop(lua, 2);
    lua_pushcclosure(lua, handleError, 1);
    lua_insert(lua, 1);
    const int status = lua_pcall(lua, 0, LUA_MULTRET, 1);
    lua_remove(lua, 1);
    return resultsOf(lua, status);
}

int resume(lua_State* lua)
{
    lua_pushvalue(lua, lua_upvalueindex(1));
    lua_insert(lua, 1);
    lua_call(lua, lua_gettop(lua) - 1, LUA_MULTRET);
    checkTimeOf(lua);
    return lua_gettop(lua);
}

int compiled(lua_State* lua, const std::string& text, const char* name)
{
    const bool isCompiled = compileScript(lua, text, name);
    checkTimeOf(lua);
    if (isCompiled)
        return 1;
    lua_pushnil(lua);
    lua_insert(lua, -2);
    return 2;
}

int loadstring(lua_State* lua)
{
    size_t length = 0;
    const char* text = luaL_checklstring(lua, 1, &length);
    return compiled(lua, {text, length}, luaL_optstring(lua, 2, text));
}

int load(lua_State* lua)
{
    luaL_checktype(lua, 1, LUA_TFUNCTION);
    const std::string name = luaL_optstring(lua, 2, "=(load)");
    std::string text;
    while (true) {
        lua_pushvalue(lua, 1);
        lua_call(lua, 0, 1);
        size_t length = 0;
        const char* piece = lua_isnil(lua, -1) ? nullptr : lua_tolstring(lua, -1, &length);
        if (!piece && !lua_isnil(lua, -1))
            return luaL_error(lua, "reader function must return a string");
        if (length == 0)
            break;
        ScriptState::of(lua).checkRoomFor(lua, text.size() + length);
        text.append(piece, length);
        lua_pop(lua, 1);
    }
    return compiled(lua, text, name.c_str());
}

int print(lua_State* lua)
{
    std::string line;
    const int count = lua_gettop(lua);
    lua_getglobal(lua, "tostring");
    for (int i = 1; i <= count; ++i) {
        lua_pushvalue(lua, -1);
        lua_pushvalue(lua, i);
        lua_call(lua, 1, 1);
        size_t length = 0;
        const char* text = luaL_checklstring(lua, -1, &length);
        ScriptState::of(lua).checkRoomFor(lua, line.size() + length);
        line.append(i > 1 ? "\t" : "").append(text, length);
        lua_pop(lua, 1);
    }
    ScriptState::of(lua).print(line);
    return 0;
}

// Lua's own function has an overflow in the count of the results, and then writes behind its stack.
int unpack(lua_State* lua)
{
    constexpr uint64_t most = 8000;  // room on Lua's stack
    luaL_checktype(lua, 1, LUA_TTABLE);
    const lua_Integer first = luaL_optinteger(lua, 2, 1);
    const lua_Integer last = lua_isnoneornil(lua, 3) ? lua_Integer(lua_objlen(lua, 1)) : luaL_checkinteger(lua, 3);
    if (first > last)
        return 0;
    const uint64_t count = uint64_t(last) - uint64_t(first) + 1;
    if (count == 0 || count > most || !lua_checkstack(lua, int(count)))
        return luaL_error(lua, "too many results to unpack");
    for (uint64_t i = 0; i < count; ++i) {
        lua_pushinteger(lua, first + lua_Integer(i));
        lua_rawget(lua, 1);
    }
    return int(count);
}

// Replaces a function in the table at the top of the stack. The new function has the old one as its upvalue.
void wrap(lua_State* lua, const char* name, lua_CFunction function)
{
    lua_getfield(lua, -1, name);
    lua_pushcclosure(lua, function, 1);
    lua_setfield(lua, -2, name);
}

void openLibrary(lua_State* lua, lua_CFunction open, const char* name)
{
    lua_pushcfunction(lua, open);
    lua_pushstring(lua, name);
    lua_call(lua, 1, 0);
}

}  // namespace

void openScriptLibraries(lua_State* lua)
{
    openLibrary(lua, luaopen_base, "");
    openLibrary(lua, luaopen_table, LUA_TABLIBNAME);
    openLibrary(lua, luaopen_string, LUA_STRLIBNAME);
    openLibrary(lua, luaopen_math, LUA_MATHLIBNAME);

    // With newproxy, scripts could create objects with finalisers, which cannot be interrupted.
    for (const char* name : {"loadfile", "dofile", "newproxy"}) {
        lua_pushnil(lua);
        lua_setglobal(lua, name);
    }
    const luaL_Reg functions[] = {{"pcall", pcall}, {"xpcall", xpcall}, {"load", load}, {"loadstring", loadstring},
        {"print", print}, {"unpack", unpack}};
    for (const auto& [name, function] : functions) {
        lua_pushcfunction(lua, function);
        lua_setglobal(lua, name);
    }
    lua_getglobal(lua, LUA_COLIBNAME);
    wrap(lua, "resume", resume);
    lua_getglobal(lua, LUA_STRLIBNAME);
    addPatternFunctions(lua);
}

bool compileScript(lua_State* lua, std::string_view text, const char* name)
{
    if (text.starts_with(startOfCompiledCode)) {
        lua_pushfstring(lua, "%s: compiled code is not allowed", name + (name[0] == '@' || name[0] == '='));
        return false;
    }
    return luaL_loadbuffer(lua, text.data(), text.size(), name) == 0;
}
