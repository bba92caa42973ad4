#include "platform/model/scripting/ScriptInterpreter.h"

#include <QFileInfo>
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <new>
#include <string>
#include <utility>

#include "platform/base/Clock.h"
#include "platform/base/Log.h"
#include "platform/model/files/FileContents.h"
#include "platform/model/scripting/ScriptState.h"

// ---- Time and memory -----------------------------------------------------------------------------------------------

void ScriptState::beginCall()
{
    m_start = microsecondsNow();
    m_isTimeOver = m_isLong = false;
}

void ScriptState::checkTime(lua_State* lua)
{
    constexpr uint64_t longTime = 10'000;
    const uint64_t time = microsecondsNow() - m_start;
    if (time > longTime && !std::exchange(m_isLong, true) && longCallHandler)
        longCallHandler();
    if (time > m_timeOfCall)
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

// ---- Functions in place of the stock ones --------------------------------------------------------------------------

namespace {

constexpr char startOfCompiledCode = '\x1b';
constexpr int stepsBetweenChecks = 1000;

void checkTimeOf(lua_State* lua) { ScriptState::of(lua).checkTime(lua); }

void hook(lua_State* lua, lua_Debug*) { checkTimeOf(lua); }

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

// Pushes the compiled function and returns true, or pushes an error message and returns false.
bool compile(lua_State* lua, const char* text, size_t length, const char* name)
{
    if (length > 0 && text[0] == startOfCompiledCode) {
        lua_pushfstring(lua, "%s: compiled code is not allowed", name + (name[0] == '@' || name[0] == '='));
        return false;
    }
    return luaL_loadbuffer(lua, text, length, name) == 0;
}

int compiled(lua_State* lua, const std::string& text, const char* name)
{
    const bool isCompiled = compile(lua, text.data(), text.size(), name);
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
    logText(line);
    return 0;
}

// Rejects positions below 1. For these, Lua's own function would move everything from there to the end, which can take
// hours.
int insertIntoTable(lua_State* lua)
{
    if (lua_gettop(lua) == 3)
        luaL_argcheck(lua, luaL_checkinteger(lua, 2) > 0, 2, "position out of bounds");
    lua_pushvalue(lua, lua_upvalueindex(1));
    lua_insert(lua, 1);
    lua_call(lua, lua_gettop(lua) - 1, 0);
    return 0;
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

void openLibraries(lua_State* lua)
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
        {"print", print}};
    for (const auto& [name, function] : functions) {
        lua_pushcfunction(lua, function);
        lua_setglobal(lua, name);
    }
    lua_getglobal(lua, LUA_COLIBNAME);
    wrap(lua, "resume", resume);
    lua_getglobal(lua, LUA_TABLIBNAME);
    wrap(lua, "insert", insertIntoTable);
    lua_getglobal(lua, LUA_STRLIBNAME);
    addPatternFunctions(lua);
}

// ---- Values --------------------------------------------------------------------------------------------------------

constexpr int deepestValue = 32;

void push(lua_State* lua, const QVariant& value)
{
    luaL_checkstack(lua, 4, "value too deep");
    switch (value.typeId()) {
    case QMetaType::UnknownType:
    case QMetaType::Nullptr:
        return lua_pushnil(lua);
    case QMetaType::Bool:
        return lua_pushboolean(lua, value.toBool());
    case QMetaType::QVariantList:
    case QMetaType::QStringList: {
        const auto list = value.toList();
        lua_createtable(lua, int(list.size()), 0);
        for (int i = 0; i < list.size(); ++i) {
            push(lua, list[i]);
            lua_rawseti(lua, -2, i + 1);
        }
        return;
    }
    case QMetaType::QVariantMap: {
        const auto map = value.toMap();
        lua_createtable(lua, 0, int(map.size()));
        for (const auto& [key, each] : map.asKeyValueRange()) {
            push(lua, key);
            push(lua, each);
            lua_rawset(lua, -3);
        }
        return;
    }
    default:
        break;
    }
    if (value.typeId() != QMetaType::QString && value.typeId() != QMetaType::QByteArray && value.canConvert<double>())
        return lua_pushnumber(lua, value.toDouble());
    const auto text = value.typeId() == QMetaType::QByteArray ? value.toByteArray() : value.toString().toUtf8();
    lua_pushlstring(lua, text.constData(), size_t(text.size()));
}

// A table that is referenced several times is converted each time, so `room` limits the total size.
QVariant valueAt(lua_State* lua, int index, size_t& room, int depth = 0)
{
    size_t length = 0;
    const char* text = lua_type(lua, index) == LUA_TSTRING ? lua_tolstring(lua, index, &length) : nullptr;
    const size_t size = sizeof(QVariant) + 2 * length;
    if (size > room || depth > deepestValue)
        luaL_error(lua, "value too large");
    room -= size;
    ScriptState::of(lua).countStep(lua);

    if (text)
        return QString::fromUtf8(text, qsizetype(length));
    if (lua_isboolean(lua, index))
        return bool(lua_toboolean(lua, index));
    if (lua_type(lua, index) == LUA_TNUMBER) {
        constexpr double mostExact = 1LL << 53;
        const double number = lua_tonumber(lua, index);
        const bool isWhole = std::abs(number) <= mostExact && number == std::floor(number);
        return isWhole ? QVariant(qlonglong(number)) : QVariant(number);
    }
    if (!lua_istable(lua, index))
        return {};

    luaL_checkstack(lua, 4, "value too deep");
    const int table = index < 0 ? lua_gettop(lua) + index + 1 : index;
    const auto count = int(lua_objlen(lua, table));
    QVariantList list;
    for (int i = 1; i <= count; ++i) {
        lua_rawgeti(lua, table, i);
        list.append(valueAt(lua, -1, room, depth + 1));
        lua_pop(lua, 1);
    }
    QVariantMap map;
    for (lua_pushnil(lua); lua_next(lua, table); lua_pop(lua, 1)) {
        if (lua_type(lua, -2) != LUA_TSTRING)
            continue;
        auto key = valueAt(lua, -2, room, depth + 1).toString();
        map.insert(key, valueAt(lua, -1, room, depth + 1));
    }
    return map.isEmpty() ? QVariant(list) : QVariant(map);
}

}  // namespace

// ---- The interpreter -----------------------------------------------------------------------------------------------

class ScriptInterpreter::Implementation {
public:
    explicit Implementation(Limits limits) : state(limits.time, limits.memory)
    {
        m_lua = lua_newstate(&ScriptState::allocate, &state);
        if (!m_lua)
            throw std::bad_alloc();
        lua_sethook(m_lua, hook, LUA_MASKCOUNT, stepsBetweenChecks);  // inherited by coroutines
        protect(openLibraries);
    }
    ~Implementation() { lua_close(m_lua); }

    // Runs work that may raise Lua errors. Returns false if it has raised one.
    template <typename Work>
    bool protect(Work work)
    {
        struct Call {
            Work& work;
        } call {work};
        state.beginCall();
        error.clear();
        const auto run = [](lua_State* lua) {
            const auto* each = static_cast<Call*>(lua_touserdata(lua, 1));
            lua_settop(lua, 0);
            each->work(lua);
            return 0;
        };
        const int status = lua_cpcall(m_lua, run, &call);
        if (status != 0) {
            const char* text = lua_type(m_lua, -1) == LUA_TSTRING ? lua_tostring(m_lua, -1) : nullptr;
            error = text ? QString::fromUtf8(text) : QStringLiteral("error without a message");
        }
        lua_settop(m_lua, 0);
        if (status == LUA_ERRMEM)
            lua_gc(m_lua, LUA_GCCOLLECT, 0);
        return status == 0;
    }

    ScriptState state;
    QString error;

private:
    lua_State* m_lua = nullptr;
};

ScriptInterpreter::ScriptInterpreter() : ScriptInterpreter(Limits()) {}

ScriptInterpreter::ScriptInterpreter(Limits limits) : m_implementation(std::make_unique<Implementation>(limits)) {}

ScriptInterpreter::~ScriptInterpreter() = default;

bool ScriptInterpreter::run(const QByteArray& text, const QString& name)
{
    return m_implementation->protect([&](lua_State* lua) {
        if (!compile(lua, text.constData(), size_t(text.size()), ("@" + name).toUtf8().constData()))
            lua_error(lua);
        lua_call(lua, 0, 0);
    });
}

bool ScriptInterpreter::runFile(const QString& path)
{
    const auto name = QFileInfo(path).fileName();
    std::error_code error;
    const auto text = contentsOfFile(path, qint64(m_implementation->state.memory()), &error);
    if (text)
        return run(*text, name);
    m_implementation->error = name + ": " + QString::fromStdString(error.message());
    return false;
}

std::optional<QVariant> ScriptInterpreter::call(const char* function, const QVariantList& arguments)
{
    QVariant result;
    const bool isDone = m_implementation->protect([&](lua_State* lua) {
        lua_getglobal(lua, function);
        if (!lua_isfunction(lua, -1))
            luaL_error(lua, "there is no function '%s'", function);
        for (const auto& argument : arguments)
            push(lua, argument);
        lua_call(lua, int(arguments.size()), 1);
        size_t room = m_implementation->state.memory();
        result = valueAt(lua, -1, room);
    });
    return isDone ? std::optional(result) : std::nullopt;
}

bool ScriptInterpreter::hasFunction(const char* name)
{
    bool isFunction = false;
    m_implementation->protect([&](lua_State* lua) {
        lua_getglobal(lua, name);
        isFunction = lua_isfunction(lua, -1);
    });
    return isFunction;
}

QString ScriptInterpreter::placeOf(const char* function)
{
    QString place;
    m_implementation->protect([&](lua_State* lua) {
        lua_Debug where {};
        lua_getglobal(lua, function);
        if (lua_isfunction(lua, -1) && lua_getinfo(lua, ">S", &where))
            place = QStringLiteral("%1:%2").arg(where.short_src, QString::number(where.linedefined));
    });
    return place;
}

std::optional<QVariant> ScriptInterpreter::global(const char* name)
{
    QVariant result;
    const bool isDone = m_implementation->protect([&](lua_State* lua) {
        lua_getglobal(lua, name);
        size_t room = m_implementation->state.memory();
        result = valueAt(lua, -1, room);
    });
    return isDone ? std::optional(result) : std::nullopt;
}

void ScriptInterpreter::setGlobal(const char* name, const QVariant& value)
{
    m_implementation->protect([&](lua_State* lua) {
        push(lua, value);
        lua_setglobal(lua, name);
    });
}

QString ScriptInterpreter::error() const { return m_implementation->error; }

void ScriptInterpreter::setLongCallHandler(std::function<void()> handler)
{
    m_implementation->state.longCallHandler = std::move(handler);
}
