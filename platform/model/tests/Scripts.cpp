#include "platform/model/scripting/ScriptInterpreter.h"

#include <gmock/gmock.h>

#include <QFile>

#include "platform/testing/Eventually.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

using testing::HasSubstr;

struct Scripts : testing::Test {
    // What ends by itself has time on a busy machine too.
    explicit Scripts(uint64_t time = 60'000'000) : interpreter({.time = time, .memory = 8 << 20}) {}

    std::string errorOf(const QByteArray& script)
    {
        return interpreter.run(script, "test.lua") ? "" : interpreter.error().toStdString();
    }
    QVariant valueOf(const QByteArray& expression)
    {
        EXPECT_EQ(errorOf("result = " + expression), "") << expression.toStdString();
        return interpreter.global("result").value_or("none");
    }

    ScriptInterpreter interpreter;
};

struct EndlessScripts : Scripts {
    EndlessScripts() : Scripts(100'000) {}
};

}  // namespace

TEST_F(Scripts, takeAndReturnValues)
{
    ASSERT_EQ(errorOf("function swap(one, other, name) return {other, one, [name] = {half = 0.5}} end "
                      "function echo(value) return value end"),
        "");
    const QVariantMap map {{"text", "größer"}, {"list", QVariantList {1, true, "a"}}, {"number", 1.25}};
    EXPECT_EQ(interpreter.call("echo", {map}), QVariant(map));
    EXPECT_EQ(interpreter.call("echo", {4294967297LL}), QVariant(4294967297LL)) << "a port's number";
    EXPECT_EQ(interpreter.call("echo"), QVariant());
    EXPECT_EQ(interpreter.call("swap", {1, 2, "x"})->toMap().value("x").toMap().value("half"), 0.5);
    EXPECT_FALSE(interpreter.call("nothing"));
    EXPECT_EQ(interpreter.placeOf("swap"), "test.lua:1");
}

TEST_F(Scripts, haveTheStockPatterns)
{
    const std::pair<const char*, const char*> cases[] = {
        {"{('key = value'):find('(%w+)%s*=%s*(%w+)')}", "1 11 key value"},
        {"{('a.b'):find('.', 2, true)}", "2 2"},
        {"{('THE (quick) fox'):find('%((%a+)%)')}", "5 11 quick"},
        {"{('hello'):match('^(h)(.-)(l+)()')}", "h e ll 5"},
        {"{('f(a(b)c)d'):match('%b()')}", "(a(b)c)"},
        {"{('THE (quick) fox'):gsub('%f[%a]%a+', string.lower)}", "the (quick) fox 3"},
        {"{('abc'):gsub('%w', '%0%0', 2)}", "aabbc 2"},
        {"{('abc'):gsub('', '-')}", "-a-b-c- 4"},
        {"{('$name is $age'):gsub('%$(%w+)', {name = 'Kim'})}", "Kim is $age 2"},
        {"{([[say 'x' or \"y\"]]):match([[(['\"])(.-)%1]])}", "' x"},
        {"{('[]]'):match('[]]+')}", "]]"},
        {"{('x'):rep(3)}", "xxx"},
    };
    for (const auto& [expression, expected] : cases)
        EXPECT_EQ(valueOf(expression).toStringList().join(' ').toStdString(), expected) << expression;
    EXPECT_EQ(errorOf("words = {} for word in ('one two  three'):gmatch('%a*') do words[#words + 1] = word end"), "");
    EXPECT_EQ(interpreter.global("words")->toStringList().join('|'), "one||two|||three|");
    for (const char* bad : {"('a'):find('[a')", "('a'):find('%')", "('a'):find('(a')", "('a'):find('%1')"})
        EXPECT_NE(errorOf(QByteArray("x = ") + bad), "") << bad;
}

// However a script tries to stay: every call ends in time.
TEST_F(EndlessScripts, endInTime)
{
    const char* const endless[] = {
        "while true do end",
        "while true do pcall(function() while true do end end) end",
        "while true do pcall(error) end",
        "while true do xpcall(function() while true do end end, function() while true do end end) end",
        "local function nest() while true do coroutine.resume(coroutine.create(nest)) end end nest()",
        "coroutine.wrap(function() while true do end end)()",
        "while true do load(function() while true do end end) end",
        "while true do loadstring('x = ') end",
        "local a = ('a'):rep(3000) while true do a:find(('.-'):rep(50) .. 'b') end",
        "('a'):rep(100000):find('.-.-.-b')",
        "('('):rep(1000000):gsub('%b()', '')",
        "('a'):rep(1000000):find('[' .. ('b'):rep(1000000) .. ']')",
        "local t = setmetatable({}, {__index = function(t, k) while true do end end}) return t.x",
        "table.sort({3, 2, 1}, function() while true do end end)",
        "for i = 1, 1e9 do (''):rep(1e9) end",
    };
    for (const char* script : endless) {
        const auto start = std::chrono::steady_clock::now();
        EXPECT_THAT(errorOf(script), HasSubstr("test.lua:1: timeout")) << script;
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10)) << script;
    }
    EXPECT_TRUE(eventually([&] { return errorOf("x = 1 + 1").empty(); })) << "the next call has its own time";
}

TEST_F(Scripts, reachNothingOutsideAndStayInTheirMemory)
{
    for (const char* name : {"io", "os", "package", "require", "debug", "dofile", "loadfile", "newproxy"})
        EXPECT_EQ(valueOf(name), QVariant()) << name;
    const auto compiled = "string.dump(function() end)";
    EXPECT_THAT(errorOf(QByteArray("assert(loadstring(") + compiled + "))"), HasSubstr("compiled code is not allowed"));
    EXPECT_THAT(errorOf(QByteArray("local done; assert(load(function() if not done then done = true return ") + compiled
                    + " end end))"),
        HasSubstr("compiled code is not allowed"));
    EXPECT_THAT(errorOf("\x1bLua"), HasSubstr("compiled code is not allowed"));
    const char* const greedy[] = {"local t = {} while true do t[#t + 1] = ('x'):rep(1000) .. #t end",
        "x = ('x'):rep(1e9)", "x = ('x'):rep(1e6):gsub('x', ('x'):rep(1e6))",
        "load(function() return ('x'):rep(1e6) end)"};
    for (const char* script : greedy)
        EXPECT_THAT(errorOf(script), HasSubstr("not enough memory")) << script;
    EXPECT_EQ(errorOf("t = {} for i = 1, 40 do t = {t, t} end"), "");
    EXPECT_FALSE(interpreter.global("t")) << "two to the power of 40 tables, for whoever copies them";
    EXPECT_EQ(errorOf("t = {} t.t = t"), "");
    EXPECT_FALSE(interpreter.global("t"));
    EXPECT_THAT(errorOf("table.insert({}, -1e9, 1)"), HasSubstr("out of bounds"));
}

TEST_F(Scripts, sayWhereTheyAreWrong)
{
    const TemporaryFolder folder;
    const auto path = QString::fromStdString((folder.path() / "knobs.lua").string());
    EXPECT_FALSE(interpreter.runFile(path));
    EXPECT_THAT(interpreter.error().toStdString(), HasSubstr("knobs.lua: "));
    EXPECT_FALSE(interpreter.runFile("/dev/zero"));
    QFile file(path);
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write("local a = 1\na = = 2\n");
    file.close();
    EXPECT_FALSE(interpreter.runFile(path));
    EXPECT_THAT(interpreter.error().toStdString(), HasSubstr("knobs.lua:2: "));
    EXPECT_THAT(errorOf("x = 1\n\nerror('no such knob')"), HasSubstr("test.lua:3: no such knob"));
    EXPECT_EQ(errorOf("error({})"), "error without a message");
}
