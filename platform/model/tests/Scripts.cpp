/*
 * Runs small Lua scripts through ScriptInterpreter and checks the values that come back, the place
 * and text of errors, and the refusal of scripts that exceed their time, their memory or their
 * reach. The fixture owns one interpreter whose globals stay from one run to the next, so a test
 * can first define something and then call or fetch it. Running yields an empty text or the error,
 * and evaluating an expression builds on that by way of a global. The scripts live in a process of
 * their own, which one test finds, inspects and kills. Tests with other limits make their own
 * interpreter or session.
 */
#include "platform/model/scripting/ScriptInterpreter.h"

#include <gmock/gmock.h>

#include <QFile>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "platform/base/Clock.h"
#include "platform/base/Log.h"
#include "platform/base/Sanitizers.h"
#include "platform/scripts/ScriptMessages.h"
#include "platform/scripts/ScriptSession.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

using testing::HasSubstr;

// The time counts in microseconds, so the default is a minute, and the memory is 8 MiB. GoogleTest
// makes a new fixture for each test, so no globals pass between tests.
struct Scripts : testing::Test {
    // What ends by itself has time on a busy machine too.
    explicit Scripts(uint64_t time = 60'000'000) : interpreter({.time = time, .memory = 8 << 20}) {}

    // Empty means that the script ran to its end. The name given here is what the expected
    // messages start with.
    std::string errorOf(const QByteArray& script)
    {
        return interpreter.run(script, "test.lua") ? "" : interpreter.error().toStdString();
    }
    QVariant valueOf(const QByteArray& expression)
    {
        EXPECT_EQ(errorOf("result = " + expression), "") << expression.toStdString();
        // The text "none" stands for a global that cannot be fetched. One that is nil comes back
        // as an invalid QVariant instead, and tests rely on the difference.
        return interpreter.global("result").value_or("none");
    }

    ScriptInterpreter interpreter;
};

// A tenth of a second, since each script of the list below uses up its whole limit: fifteen of
// them take about 1.5 seconds.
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
    // This is 2 to the power of 32, plus 1. Cut to 32 bits, it would come back as 1.
    EXPECT_EQ(interpreter.call("echo", {4294967297LL}), QVariant(4294967297LL)) << "a port's number";
    // A function that returns nil gives an optional that holds an invalid value; calling a name
    // that does not exist, as below, gives an empty optional.
    EXPECT_EQ(interpreter.call("echo"), QVariant());
    EXPECT_EQ(interpreter.call("swap", {1, 2, "x"})->toMap().value("x").toMap().value("half"), 0.5);
    EXPECT_FALSE(interpreter.call("nothing"));
    EXPECT_EQ(interpreter.placeOf("swap"), "test.lua:1");
}

TEST_F(Scripts, haveTheStockPatterns)
{
    // The braces collect all results of a call in one list, which is compared as text with spaces
    // between: positions or counts first or last, as Lua returns them, and captures. With the
    // table of names, $age has no entry and stays as it is, yet counts as a match, hence the 2.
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
    // After each word the pattern also matches nothing: once at the single space, once at each of
    // the two spaces, and once at the end. That makes seven entries, four of them empty.
    EXPECT_EQ(interpreter.global("words")->toStringList().join('|'), "one||two|||three|");
    // A set, an escape and a capture that the pattern leaves open, and a reference to a capture
    // that it does not have. Each must raise an error.
    for (const char* bad : {"('a'):find('[a')", "('a'):find('%')", "('a'):find('(a')", "('a'):find('%1')"})
        EXPECT_NE(errorOf(QByteArray("x = ") + bad), "") << bad;
}

// However a script tries to stay: every call ends in time.
TEST_F(EndlessScripts, endInTime)
{
    // Some scripts catch the timeout and go on, some hide the loop in a coroutine, a metamethod, a
    // reader for load or a comparison, and some stay within a single search through a long text,
    // where no Lua code runs that could be interrupted.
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
        // The scripts have one line each, so the place is known even where the loop runs in a
        // coroutine or a callback. The ten seconds are far above the limit of 0.1 to leave room
        // for a busy machine.
        EXPECT_THAT(errorOf(script), HasSubstr("test.lua:1: timeout")) << script;
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10)) << script;
    }
    EXPECT_TRUE(eventually([&] { return errorOf("x = 1 + 1").empty(); })) << "the next call has its own time";
}

// On a busy machine, a script may have to wait for a processor.
TEST(ScriptSessions, limitOnlyTheTimeForWhichAScriptComputes)
{
    constexpr uint64_t limit = 500'000;
    // The callback sleeps one microsecond longer than the whole limit. Measured by the clock on
    // the wall, the script would be over its time before its loop begins; the loop then computes a
    // little, so that a limit wrongly used up could show.
    ScriptSession session({.time = limit, .memory = 4 << 20}, [](std::string_view) { sleepMicroseconds(limit + 1); });
    ByteWriter request(ByteOrder::Little);
    // A request is its kind in one byte, then the name and the source as texts, in this order. The
    // first byte of the answer is its kind.
    request.write<uint8_t>(uint8_t(ScriptRequest::Run));
    writeScriptText(request, "test.lua");
    writeScriptText(request, "print('waits') for i = 1, 100000 do end");
    EXPECT_EQ(ScriptAnswer(session.answer(request.data()).data()[0]), ScriptAnswer::Value);
}

// Functions of Lua's that do not look at the clock. Without a limit from outside, these run for 20 s to for ever.
TEST(LongFunctions, endInTimeWithTheirProcess)
{
    // With entries at 1, 2, 4 and so on, Lua's search for the end doubles its index and finds one
    // each time. Thirty entries thus make table.remove move more than 500 million places in one
    // call.
    QByteArray sparse = "local t = {";  // its length is 2 to the power of 29
    for (int i = 0; i < 30; ++i)
        sparse += "[" + QByteArray::number(1 << i) + "] = 1, ";
    sparse += "} ";
    // The sorted texts share two million letters and differ only in the last, so comparing two
    // different ones goes through all of them. The sums convert nine million digits again for each
    // s. The last three are work for the compiler, before a line of them runs.
    const QByteArray scripts[] = {
        "table.insert({}, 2 ^ 31, 1)",
        "table.insert({}, -1e9, 1)",
        sparse + "table.remove(t, 1)",
        sparse + "table.foreachi(t, getmetatable)",
        "local a, b, t = ('a'):rep(2e6) .. 1, ('a'):rep(2e6) .. 2, {} for i = 1, 1e5 do t[i] = i % 2 == 0 and a or b "
        "end "
        "table.sort(t)",
        "local s = ('0'):rep(9e6) while true do local x = s + s + s + s + s + s + s + s end",
        "local s = ('a'):rep(3e6) while true do s:lower() s:upper() s:reverse() end",
        "local t = {} for i = 1, 7e5 do t[i] = 'a' end while true do table.concat(t) end",
        "while true do collectgarbage() end",
        "loadstring('while true do ' .. ('do break end '):rep(2e5) .. 'end')",
        "while true do " + QByteArray("do break end ").repeated(70'000) + "end",
        "x = a" + QByteArray(" or a").repeated(200'000),
    };
    for (const auto& script : scripts) {
        // Only the time is set, and the memory keeps its default. Each script gets its own
        // interpreter, so none starts with what the one before left behind.
        ScriptInterpreter interpreter({.time = 100'000});
        const auto start = std::chrono::steady_clock::now();
        // Some of these scripts have about a million characters, so a failure shows only the first
        // 200.
        EXPECT_FALSE(interpreter.run(script, "test.lua")) << script.left(200).toStdString();
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(10)) << script.left(200).toStdString();
        // The line may be absent: a process that is ended from outside can no longer say where its
        // script was.
        EXPECT_THAT(interpreter.error().toStdString(), testing::MatchesRegex("test.lua:(1:)? timeout"));
    }
    ScriptInterpreter next;
    EXPECT_TRUE(next.run("x = 1", "test.lua")) << next.error().toStdString();
}

TEST_F(Scripts, reachNothingOutsideAndStayInTheirMemory)
{
    for (const char* name : {"io", "os", "package", "require", "debug", "dofile", "loadfile", "newproxy"})
        EXPECT_EQ(valueOf(name), QVariant()) << name;
    // Lua does not verify compiled code, and a forged piece can corrupt its memory. It is
    // therefore offered in each way: as a text to loadstring, through the reader of load, which
    // returns it once and then nil to end the chunk, and as the script itself, whose first byte is
    // Lua's mark for compiled code.
    const auto compiled = "string.dump(function() end)";
    EXPECT_THAT(errorOf(QByteArray("assert(loadstring(") + compiled + "))"), HasSubstr("compiled code is not allowed"));
    EXPECT_THAT(errorOf(QByteArray("local done; assert(load(function() if not done then done = true return ") + compiled
                    + " end end))"),
        HasSubstr("compiled code is not allowed"));
    EXPECT_THAT(errorOf("\x1bLua"), HasSubstr("compiled code is not allowed"));
    // Memory grows in small steps, in one large request, through a replacement that would give a
    // million times a million letters, and through a reader that never ends its chunk.
    const char* const greedy[] = {"local t = {} while true do t[#t + 1] = ('x'):rep(1000) .. #t end",
        "x = ('x'):rep(1e9)", "x = ('x'):rep(1e6):gsub('x', ('x'):rep(1e6))",
        "load(function() return ('x'):rep(1e6) end)"};
    for (const char* script : greedy)
        EXPECT_THAT(errorOf(script), HasSubstr("not enough memory")) << script;
#if !CORVINA_ADDRESS_SANITIZER && !CORVINA_THREAD_SANITIZER
    // Each text that is being loaded is within the limit, but not all of them together.
    EXPECT_NE(
        errorOf("local piece, depth = ('x'):rep(3e6), 0 "
                "function nest() local isFirst = true depth = depth + 1 load(function() "
                "if isFirst then isFirst = false return piece end if depth < 150 then nest() end end) end nest()"),
        "");
#endif
    // Lua itself holds only 41 tables here, each referring twice to the one before, so the script
    // succeeds and the refusal comes when the value is fetched. The table that contains itself
    // would never be copied to its end.
    EXPECT_EQ(errorOf("t = {} for i = 1, 40 do t = {t, t} end"), "");
    EXPECT_FALSE(interpreter.global("t")) << "two to the power of 40 tables, for whoever copies them";
    EXPECT_EQ(errorOf("t = {} t.t = t"), "");
    EXPECT_FALSE(interpreter.global("t"));
}

// Should a script find a way to crash the interpreter, or to take it over.
TEST_F(Scripts, liveInAProcessThatCanDoNoHarm)
{
    // This run makes sure that the process exists before it is looked for.
    ASSERT_EQ(errorOf("x = 1"), "");
    int process = 0;
    // Linux lists a child under the thread that started it, so all threads of the test have to be
    // searched. The last number read is kept.
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
        for (std::ifstream children(thread.path() / "children"); children >> process;) {}
    }
    // The test must stop if none was found: kill with process 0 would send the signal to the
    // test's own process group.
    ASSERT_GT(process, 0);
    const auto files = std::filesystem::directory_iterator("/proc/" + std::to_string(process) + "/fd");
    EXPECT_EQ(std::distance(begin(files), end(files)), 3) << "its socket and two outputs";
#if !CORVINA_ADDRESS_SANITIZER && !CORVINA_THREAD_SANITIZER
    std::stringstream status;
    status << std::ifstream("/proc/" + std::to_string(process) + "/status").rdbuf();
    // The value 2 means that a filter decides which system calls the process may make.
    EXPECT_THAT(status.str(), HasSubstr("Seccomp:\t2"));
#endif
    // From here on, the interpreter has to turn the loss of its process into an ordinary error. No
    // line is known any more, and the globals are gone with the process.
    kill(process, SIGSEGV);
    EXPECT_EQ(errorOf("x = 1"), "test.lua: the script has crashed");
    EXPECT_EQ(interpreter.global("x"), std::nullopt);
    EXPECT_TRUE(ScriptInterpreter().run("x = 1", "test.lua")) << "the next one has a new process";
}

// Lua's own function wrote behind its stack for some of these.
TEST_F(Scripts, unpackWhatFitsTheStack)
{
    EXPECT_EQ(valueOf("{unpack({1, 2, 3})}").toStringList().join(' '), "1 2 3");
    // The fourth entry is nil, and a nil at the end does not lengthen the new list.
    EXPECT_EQ(valueOf("{unpack({1, 2, 3}, 2, 4)}").toStringList().join(' '), "2 3");
    EXPECT_EQ(valueOf("{unpack({}, 2, 1)}").toList().size(), 0);
    EXPECT_EQ(valueOf("select('#', unpack({}, 1, 7000))"), 7000);
    // The number of results is last - first + 1. From 0 to 2 ^ 31 - 1 that is 2 ^ 31, one more
    // than a signed 32-bit number holds, and from -2 ^ 31 it is 2 ^ 32, which would wrap to 0 and
    // look harmless. The last range is countable but too long for the stack.
    for (const char* range : {"-1, 2 ^ 31 - 1", "0, 2 ^ 31 - 1", "-2 ^ 31, 2 ^ 31 - 1", "-2 ^ 62, 2 ^ 62", "1, 1e7"})
        EXPECT_THAT(errorOf(QByteArray("x = unpack({}, ") + range + ")"), HasSubstr("too many results")) << range;
}

// All that scripts can reach, through tables, metatables and environments. Whatever is added here can be called by a
// stranger's script: it must reach nothing outside, and write only where it may.
TEST_F(Scripts, reachTheseFunctionsOnly)
{
    // The walk goes through keys, values, metatables and the environments of functions, and notes
    // the name of each thing that is neither table, number nor text. What is known is not visited
    // again, which ends cycles and lists a function only under the first name that leads to it.
    // The keys are sorted so that this name is the same in each run. The result table counts as
    // known from the start and so does not report itself.
    ASSERT_EQ(errorOf(R"lua(
        reached = {}
        local known = {[reached] = true}
        local function visit(value, name)
            if type(value) == 'string' and name ~= '_VERSION' then value = getmetatable(value) name = 'text' end
            if value == nil or known[value] then return end
            known[value] = true
            if type(value) == 'table' then
                local keys = {}
                for key in pairs(value) do keys[#keys + 1] = key end
                table.sort(keys, function(a, b) return tostring(a) < tostring(b) end)
                for _, key in ipairs(keys) do
                    visit(key, name .. ' key')
                    visit(value[key], name == '' and key or name .. '.' .. key)
                end
            elseif type(value) == 'function' then
                reached[#reached + 1] = name
                visit(getfenv(value), 'environment of ' .. name)
            elseif type(value) ~= 'number' and type(value) ~= 'string' then
                reached[#reached + 1] = name .. ' (' .. type(value) .. ')'
            end
            visit(getmetatable(value), 'metatable of ' .. name)
        end
        visit(_G, '')
        visit(getfenv(0), 'environment')
        visit(coroutine.create(visit), 'coroutine')
        table.sort(reached))lua"),
        "");
    // The functions of string stand under text.__index, because the first key of _G is a text and
    // leads to them through its metatable before the walk gets to string itself.
    EXPECT_EQ(interpreter.global("reached")->toStringList().join(' ').toStdString(),
        "assert collectgarbage coroutine (thread) coroutine.create coroutine.resume coroutine.running coroutine.status "
        "coroutine.wrap coroutine.yield error gcinfo getfenv getmetatable ipairs load loadstring math.abs math.acos "
        "math.asin math.atan math.atan2 math.ceil math.cos math.cosh math.deg math.exp math.floor math.fmod math.frexp "
        "math.ldexp math.log math.log10 math.max math.min math.modf math.pow math.rad math.random math.randomseed "
        "math.sin math.sinh math.sqrt math.tan math.tanh next pairs pcall print rawequal rawget rawset select setfenv "
        "setmetatable table.concat table.foreach table.foreachi table.getn table.insert table.maxn table.remove "
        "table.setn table.sort text.__index.byte text.__index.char text.__index.dump text.__index.find "
        "text.__index.format text.__index.gfind text.__index.gmatch text.__index.gsub text.__index.len "
        "text.__index.lower text.__index.match text.__index.rep text.__index.reverse text.__index.sub "
        "text.__index.upper tonumber tostring type unpack xpcall");
}

TEST_F(Scripts, sayNoMoreThanFitsTheScreenAndTheLog)
{
    const auto start = std::chrono::steady_clock::now();
    // The first text is one line of six million characters, the second has three million lines, so
    // a limit on length and one on lines are both put to use.
    for (const char* text : {"('x '):rep(3000000)", "('x\n'):rep(3000000)"}) {
        EXPECT_NE(errorOf(QByteArray("error(") + text + ")"), "");
        EXPECT_LE(interpreter.error().size(), 501);
        EXPECT_LE(interpreter.error().count('\n'), 10);
    }
    // Spaces alone are a valid script, so only the length, one more than allowed, can be the
    // reason for the refusal.
    EXPECT_THAT(
        errorOf(QByteArray(ScriptInterpreter::longestSource + 1, ' ')), HasSubstr("test.lua: the script is too long"));
    LogCapture log;
    // Unlimited, this would print a gigabyte: 100,000 times 10,000 letters.
    EXPECT_EQ(errorOf("print('hello', 1) for i = 1, 1e5 do print(('x'):rep(10000)) print('') end"), "");
    const auto printed = log.take();
    EXPECT_THAT(printed, testing::StartsWith("hello\t1\n"));
    EXPECT_THAT(printed, HasSubstr("lines are left out"));
    const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(std::chrono::steady_clock::now() - start);
    // What may be printed grows with the time that passes, so a slow machine may log more. The
    // clock started before the first script, which makes the allowance rather too large than too
    // small.
    EXPECT_LT(printed.size(), 130'000U + 10'000U * size_t(seconds.count()));
}

TEST_F(Scripts, sayWhereTheyAreWrong)
{
    const TemporaryFolder folder;
    const auto path = QString::fromStdString((folder.path() / "knobs.lua").string());
    // The file does not exist yet, so this is the error of opening it.
    EXPECT_FALSE(interpreter.runFile(path));
    EXPECT_THAT(interpreter.error().toStdString(), HasSubstr("knobs.lua: "));
    // This file has no end, so reading has to stop by itself.
    EXPECT_FALSE(interpreter.runFile("/dev/zero"));
    QFile file(path);
    ASSERT_TRUE(file.open(QFile::WriteOnly));
    file.write("local a = 1\na = = 2\n");
    // Closing writes out what QFile still buffers; before that, the interpreter could find an
    // empty file.
    file.close();
    EXPECT_FALSE(interpreter.runFile(path));
    EXPECT_THAT(interpreter.error().toStdString(), HasSubstr("knobs.lua:2: "));
    EXPECT_THAT(errorOf("x = 1\n\nerror('no such knob')"), HasSubstr("test.lua:3: no such knob"));
    // The error is a table and not a text, so there is neither a message nor a place to show.
    EXPECT_EQ(errorOf("error({})"), "error without a message");
}
