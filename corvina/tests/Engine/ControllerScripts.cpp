// Controllers with scripts, played by JACK's own tools.
#include "corvina/Source/Engine/Scripts/ControllerScripts.h"

#include <gmock/gmock.h>

#include <fstream>
#include <mutex>

#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Engine/PartPlayer.h"
#include "corvina/Source/Engine/Scripts/ControllerInfo.h"
#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "corvina/tests/Engine/Desk.h"
#include "corvina/tests/Engine/MappedConcert.h"
#include "platform/base/Clock.h"
#include "platform/base/Log.h"
#include "platform/base/MainThread.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/JackServer.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using Message = std::vector<uint8_t>;

// Gives a test its own data folder and JACK server. Scripts are written first, then start brings
// up MIDI and plugIn connects the desk; send plays on it, and hears compares what has come
// through. The waits run mainThread between their tries, so that work handed to the main thread
// gets done.
struct Scripted : testing::Test {
    Scripted() { std::filesystem::create_directories(scripts); }
    // This body runs before the members are destroyed, so the client, the lock and the list still
    // exist while MIDI shuts down.
    ~Scripted() override { WsMIDIShutdown(); }

    void write(const char* name, std::string_view text) const { std::ofstream(scripts / name) << text; }
    // Ties the input Desk and the output Monitor to Desk.lua. Tests call it before plugIn, so that
    // the script is there when the desk appears.
    void writeScript(std::string_view text) const
    {
        write("config.lua", "devices = { { input = 'Desk', output = 'Monitor', script = 'Desk.lua' } }");
        write("Desk.lua", text);
    }

    void start()
    {
        jack.emplace("Corvina", server.name());
        WsMIDIStartup(*jack);
        listen();
    }
    // Notes what the desk plays; with the document, when one is active.
    void listen(WsDocument* document = nullptr)
    {
        // The bytes may lie in the local array, so they are copied into the list. Until plugIn has
        // found the desk, desk() is no port and nothing is noted.
        WsMIDIRegisterInputActivityHandler(document, [this](WsMIDIPortReference port, const CEv& event) {
            std::array<uint8_t, 3> room;
            const auto bytes = messageFromEvent(event, room);
            const std::lock_guard guard(lock);
            if (port == desk())
                heard.emplace_back(bytes.begin(), bytes.end());
        });
    }
    WsMIDIPortReference desk() const { return m_desk; }
    // Waits for the desk, and until what it sends is heard.
    void plugIn()
    {
        m_client.emplace("Desk", server.name());
        m_device.emplace(*m_client);
        // Knowing the port is not enough: without the connection in JACK, the first messages would
        // be lost.
        ASSERT_TRUE(eventually([&] { return findDesk() && server.areConnected("Corvina:from Desk out", "Desk:out"); },
            [&] { mainThread.run(10ms); }));
    }
    void unplug()
    {
        // The device was made from the client, so it goes first.
        m_device.reset();
        m_client.reset();
    }
    void send(const Message& message) { m_device->play(message); }
    // A copy, so that the caller can compare it while more messages arrive.
    std::vector<Message> messages() const
    {
        const std::lock_guard guard(lock);
        return heard;
    }
    // Ends what is played before the things that it uses.
    struct Playing {
        // Declared after the concert in the tests, so that the document stops being the active one
        // before it is destroyed.
        explicit Playing(WsDocument& document) { WsMIDISetActiveDocument(&document); }
        ~Playing() { WsMIDISetActiveDocument(nullptr); }
    };
    // Compares the whole list, so a message too many, or one in the wrong place, fails as well.
    bool hears(const std::vector<Message>& expected)
    {
        return eventually([&] { return messages() == expected; }, [&] { mainThread.run(10ms); });
    }

    const TemporaryFolder folder;
    // Set before the constructor body and before start, so that the program looks for scripts
    // under the temporary folder.
    const EnvironmentVariable dataHome {"XDG_DATA_HOME", folder.path()};
    const std::filesystem::path scripts = folder.path() / "Pelion" / ControllerScripts::folderName;
    const JackServer server;
    ManualMainThread mainThread;
    std::optional<JackClient> jack;
    mutable std::mutex lock;
    std::vector<Message> heard;

private:
    bool findDesk()
    {
        // Offline ports are passed over, as one of that name can stay listed after unplugging.
        // When none is found, the port from before is kept, so a test can still ask whether it is
        // offline.
        WsMIDIPortReference port;
        for (int32_t slot = 0; WsMIDIGetPortAtIndex(slot, &port); ++slot) {
            if (WsMIDIPortDisplayName(port) == "Desk out" && !WsMIDIPortIsOffline(port))
                m_desk = port;
        }
        return m_desk.load() != WsMIDIPortReference::none();
    }

    // Atomic, because plugIn sets it while the input handler may be reading it.
    std::atomic<WsMIDIPortReference> m_desk = WsMIDIPortReference::none();
    std::optional<JackClient> m_client;
    std::optional<Desk> m_device;
};

}  // namespace

TEST_F(Scripted, theExampleDescribesItsControlsAndWritesOnItsDisplay)
{
    write("config.lua", "devices = { { input = 'Desk', output = 'Monitor', script = 'Nimbus 25.lua' } }");
    MappedConcert concert;
    // This tool's client name is the output that the configuration asks for, and its log shows the
    // bytes that the script sends.
    const auto monitor = server.launch("jack_midi_dump Monitor");
    start();
    const Playing playing(concert.document);
    listen(&concert.document);
    int described = 0;
    // Counts a notification only while a scripted input exists, as others can come earlier.
    const auto observation = NotificationCenter::defaultCenter().addObserver(
        MIDIConfChangedNotification, [&] { described += WsMIDIScriptedInputState() != 0; });
    plugIn();
    ASSERT_TRUE(eventually([&] { return described > 0; }, [&] { mainThread.run(10ms); }));

    // One description for all ports together: index 0 has it, index 1 is already past the end.
    const auto info = WsMIDIPortControllerInfo(WsMIDIPortReference::all(), 0);
    ASSERT_TRUE(info);
    EXPECT_FALSE(WsMIDIPortControllerInfo(WsMIDIPortReference::all(), 1));
    EXPECT_EQ(info->value("preset_name"), "Stage");
    const auto knob = info->value("items").toList().value(1).toMap();
    EXPECT_EQ(knob["label"], "Left Knob");
    // Goes back from the description to a controller, which must end up on the desk's port.
    const auto controller = WsController::controllerFromMIDI(
        knob["midi"], WsMIDIGetPortReference(knob["inport"]), WsController::Absolute);
    ASSERT_TRUE(controller);
    EXPECT_EQ(controller->port(), desk());
    // Begun with values that differ from the expected ones, so the call must have filled them in.
    int32_t steps = 0, lowest = -1, highest = 0;
    EXPECT_EQ(WsMIDIFindScriptItemForController(*controller, &steps, &lowest, &highest), WsController::Absolute);
    EXPECT_EQ(std::tuple(steps, lowest, highest), std::tuple(128, 0, 127));
    const auto display = WsMIDIScriptOutputPortForController(desk(), *controller);
    EXPECT_EQ(WsMIDIPortDisplayName(display), "Monitor input");
    // The script handles this knob itself, so its messages do not go on as they are.
    EXPECT_FALSE(WsMIDIControllerPassesThrough(desk(), *controller));

    // The script turns the first two into controllers 64 and 66 with value 127 and lets the note
    // pass unchanged.
    send({0xB0, 99, 1});
    send({0xB0, 30, 127});
    send({0x90, 60, 100});
    EXPECT_TRUE(hears({{0xB0, 64, 127}, {0xB0, 66, 127}, {0x90, 60, 100}}));

    // The names of the patch and of a value, which go out as texts.
    const auto shows = [&](std::string_view text) {
        // Spells the text as the monitor prints it: "Hi" becomes " 48 69". The f7 behind it ends a
        // system exclusive message, so the text must be the last thing in it.
        std::string bytes;
        for (const char letter : text)
            bytes += QString::asprintf(" %02x", letter).toStdString();
        return eventually([&] { return monitor.hasWritten(bytes + " f7"); }, [&] { mainThread.run(10ms); });
    };
    // The name is set before the change of patch, which then sends it out.
    concert.patch->setName("Grand");
    concert.changeTo(concert.patch);
    EXPECT_TRUE(shows("Grand")) << monitor.output();
    const Key identity = std::make_shared<WsPluginIdentity>();
    const auto setup = concert.document.hardwareSetup();
    setup->addPluginIdentity(identity);
    setup->setPluginIdentityForController(identity, *controller);
    // The same controller on the display's port, so that values go back to where the script
    // writes.
    auto output = *controller;
    output.setPort(display);
    setup->setPluginIdentityForOutputController(identity, output);
    setup->setGlobalSettingKeyWithValueAndIdentity("outputEnabled", true, identity);
    addMapping(*concert.patch, identity, valueOf(concert.piano, kPnPan));
    // The mapping was added by hand, so it takes a rebuild before the new pan can be noticed.
    concert.rebuild();
    concert.piano->setIntPan(64);
    concert.engine->mappingEngine().lookForChanges();
    EXPECT_TRUE(shows("Left Knob " + valueOf(concert.piano, kPnPan)->stringValue().toStdString())) << monitor.output();

    // The script still gets to write its farewell to the monitor, although its input is gone.
    unplug();
    EXPECT_TRUE(shows("Good night"));
    EXPECT_TRUE(eventually([] { return WsMIDIScriptedInputState() == 0; }, [&] { mainThread.run(10ms); }));
}

// Those that came with a stranger's library could overwrite the sounds of a synthesizer, also the one that runs before
// each of them, and before those of the program.
TEST_F(Scripted, writeToNoDeviceBeforeTheUserWasToldOfThem)
{
    // Returned on opening, so a script that ran too early would show up in the monitor without a
    // key being played.
    writeScript("function device_open() return { { 0xF0, 0x7D, 1, 0xF7 } } end");
    // Empty, but a script in its own right, of which the user has to be told separately.
    write("PreScript.lua", "");
    const auto monitor = server.launch("jack_midi_dump Monitor");
    start();
    QStringList begun;
    const auto beginnings = NotificationCenter::defaultCenter().addObserver(
        controllerScriptStartedNotification, [&](const ControllerScriptStart& start) { begun << start.script; });
    plugIn();
    const auto hasWritten = [&] { return monitor.hasWritten("f0 7d 01 f7"); };
    ASSERT_TRUE(eventually([&] { return begun.size() == 2; }, [&] { mainThread.run(10ms); }));
    // Tells of the two in the reverse order of their start. Before each telling, nothing may come
    // out for 300 ms, so being told of just one is not enough. The list is a copy, which later
    // notifications do not alter.
    for (const auto& script : QStringList {begun.last(), begun.first()}) {
        EXPECT_TRUE(staysTrue([&] { return !hasWritten(); }, 300ms));
        ControllerScripts::userWasToldOf(script);
        // Has the scripts looked for again, now that one more is known to the user.
        WsMIDILookForScripts();
    }
    EXPECT_TRUE(eventually(hasWritten, [&] { mainThread.run(10ms); })) << monitor.output();
}

TEST_F(Scripted, anEndlessLoopEndsAndHoldsUpNobody)
{
    // Raises the second byte by one, so that a message shows whether it went through the script:
    // key 60 comes out as 61. A second byte of 1 starts the endless loop.
    writeScript("function controller_received(bytes)\n"
                "  if bytes[2] == 1 then while true do end end\n"
                "  return { { bytes[1], bytes[2] + 1, bytes[3] } }\n"
                "end");
    MappedConcert concert;
    start();
    std::atomic<int> notesOfOther = 0;
    const Playing playing(concert.document);
    QStringList begun;
    const auto beginnings = NotificationCenter::defaultCenter().addObserver(controllerScriptStartedNotification,
        [&](const ControllerScriptStart& start) { begun << start.controller << QFileInfo(start.script).fileName(); });
    plugIn();
    // A second keyboard without a script, which must stay playable while the desk is stuck.
    JackClient other("Other", server.name());
    Desk keys(other);
    // Notes just the status and the first data byte of the desk, hence the pairs below. Notes of
    // the other keyboard are counted.
    WsMIDIRegisterInputActivityHandler(&concert.document, [&](WsMIDIPortReference port, const CEv& event) {
        const std::lock_guard guard(lock);
        if (port == desk())
            heard.push_back({event.status, uint8_t(event.data1)});
        else
            notesOfOther += event.isNoteOn();
    });
    // The other keyboard may not be connected yet, so it plays until one of its notes arrives.
    ASSERT_TRUE(eventually([&] {
        keys.play({0x90, 50, 1});
        return within(100ms, [&] { return notesOfOther > 0; });
    }, [&] { mainThread.run(10ms); }));

    QStringList failures;
    const auto observation = NotificationCenter::defaultCenter().addObserver(controllerScriptFailedNotification,
        [&](const ControllerScriptFailure& failure) { failures << failure.controller << failure.reason; });
    LogCapture log;
    const auto& parts = concert.engine->partPlayer();
    send({0x90, 60, 100});
    ASSERT_TRUE(hears({{0x90, 61}}));
    EXPECT_TRUE(parts.isHolding());
    // Taken before the loop begins, so that the notes counted from here on were heard during it.
    const int before = notesOfOther;
    // The first message gets the script stuck and the other two wait behind it. After the timeout,
    // the controllers arrive with their own numbers, 1 and 64, rather than raised by one. Key 62
    // is dropped, and the held 61 gets its note off.
    send({0xB0, 1, 0});
    send({0x90, 62, 100});
    send({0xB0, 64, 0});
    // More than ten further notes must be heard, while the desk still has its one message from
    // before.
    EXPECT_TRUE(eventually([&] {
        keys.play({0x90, 50, 1});
        keys.play({0x80, 50, 1});
        return notesOfOther > before + 10;
    }, [&] { mainThread.run(10ms); }));
    EXPECT_EQ(messages().size(), 1) << "the script is still busy";
    // The late key is left out, and the one that was let through ends.
    EXPECT_TRUE(hears({{0x90, 61}, {0x80, 61}, {0xB0, 1}, {0xB0, 64}}));
    EXPECT_TRUE(eventually([&] { return !parts.isHolding(); }));
    EXPECT_THAT(log.take(), HasSubstr("Desk.lua:2: timeout. \"Desk out\" is played without its script."));
    // Comes out as 64 and not 65, which shows that the script is no longer asked.
    send({0x90, 64, 100});
    EXPECT_TRUE(hears({{0x90, 61}, {0x80, 61}, {0xB0, 1}, {0xB0, 64}, {0x90, 64}}));
    EXPECT_EQ(begun, QStringList({"Desk out", "Desk.lua"})) << "the user is told";
    EXPECT_EQ(failures, QStringList({"Desk out", "Desk.lua:2: timeout"})) << "and again";
}

// Lua's own functions cannot be interrupted.
TEST_F(Scripted, aFunctionThatNeverReturnsLeavesTheControllerPlayable)
{
    // All the time goes into one call of a library function, so no line of the script can be
    // named: the log says "Desk.lua: timeout" where the loop above gave "Desk.lua:2: timeout".
    writeScript("function controller_received(bytes) table.insert({}, 2 ^ 31, 1) end");
    start();
    plugIn();
    LogCapture log;
    std::string logged;
    send({0x90, 60, 100});
    EXPECT_TRUE(eventually(
        [&] {
            // Joined over the tries, so that the text is found even if it is logged between two of
            // them.
            logged += log.take();
            return logged.find("Desk.lua: timeout. \"Desk out\" is played without its script.") != std::string::npos;
        },
        [&] { mainThread.run(10ms); }))
        << logged;
    EXPECT_TRUE(eventually(
        [&] {
            // Sent again and again, as it is not known when the desk becomes playable. The first
            // message heard must be this key, not 60, which was stuck in the script.
            send({0x90, 62, 100});
            return within(100ms, [&] { return !messages().empty(); });
        },
        [&] { mainThread.run(10ms); }));
    EXPECT_EQ(messages().front(), Message({0x90, 62, 100})) << "the late key is left out";
}

TEST_F(Scripted, aSlowFunctionDoesNotDelayTheKeysForEver)
{
    // Unlike an endless loop, this one comes to an end.
    writeScript("function controller_received(bytes) for i = 1, 50000000 do end end");
    start();
    plugIn();
    LogCapture log;
    // Ten keys at once, so that the time of the single calls adds up behind one another.
    for (uint8_t key = 60; key < 70; ++key)
        send({0x90, key, 100});
    std::string logged;
    EXPECT_TRUE(eventually(
        [&] {
            logged += log.take();
            return logged.find("too slow. \"Desk out\" is played without its script.") != std::string::npos;
        },
        [&] { mainThread.run(10ms); }))
        << logged;
    EXPECT_TRUE(eventually(
        [&] {
            send({0x90, 72, 100});
            // Some of the ten may be heard as well, so the test looks at the last message.
            return within(100ms, [&] { return messages().back() == Message({0x90, 72, 100}); });
        },
        [&] { mainThread.run(10ms); }));
}

TEST_F(Scripted, aSlowDisplayDoesNotDelayTheKeysForEver)
{
    // The desk sends nothing in this test, so the script has to be found too slow by its ticks
    // alone.
    writeScript("function device_tick() for i = 1, 30000000 do end end");
    start();
    plugIn();
    LogCapture log;
    std::string logged;
    EXPECT_TRUE(eventually(
        [&] {
            logged += log.take();
            return logged.find("Desk.lua:1: too slow. \"Desk out\" is played without its script.") != std::string::npos;
        },
        [&] { mainThread.run(10ms); }))
        << logged;
}

TEST_F(Scripted, aBadScriptLeavesTheControllerPlayable)
{
    const struct {
        const char* script;
        const char* reason;
    } cases[] = {
        {"function device_describe(", "Desk.lua:1: "},
        {"\nfunction device_describe() return 7 end", "Desk.lua:2: the description must be a table"},
        {"function device_describe() return {model = {}} end", "Desk.lua:1: \"model\" must be a text"},
        {"function device_describe() return {items = {{midiType = 'Absolute', midi = {0xB0, 300, 0}}}} end",
            "item 1: \"midi\" has a byte"},
        {"function device_describe() return {items = {{midiType = 'Knob', midi = {0xB0, 1, 0}}}} end",
            "item 1: \"midiType\" must be"},
        {"function device_describe() return {items = {{midiType = 'Note', midi = {0x90}, inport = 77e9}}} end",
            "item 1: \"inport\" must be the number of a port"},
        {"function device_open() return {{0x90, 60}} end", "message 1 is no whole MIDI message"},
        {"function device_open() return {{0xF0, 200, 0xF7}} end", "message 1 is no whole MIDI message"},
        {"function controller_received() return {{0x90, 60, 'a'}} end", "Desk.lua:1: message 1 has a byte"},
        {"function controller_received(bytes) return bytes.x.y end", "Desk.lua:1: attempt to index"},
    };
    // MIDI starts once for all cases; plugging the desk in again is what brings the next script
    // into use.
    start();
    for (const auto& [script, reason] : cases) {
        LogCapture log;
        writeScript(script);
        {
            // Messages of the case before would otherwise pass for those of this one.
            const std::lock_guard guard(lock);
            heard.clear();
        }
        plugIn();
        std::string logged;
        EXPECT_TRUE(eventually([&] {
            // Sent on each try, because some scripts fail only when a message arrives. Both are
            // needed: the reason in the log, and a message that gets through all the same.
            send({0xB0, 7, 1});
            logged += log.take();
            return logged.find(reason) != std::string::npos && !messages().empty();
        }, [&] { mainThread.run(10ms); })) << script << logged;
        EXPECT_TRUE(eventually([] { return WsMIDIScriptedInputState() == 0; }, [&] { mainThread.run(10ms); }));
        unplug();
        // The next case must begin with a desk that has really gone.
        EXPECT_TRUE(eventually([&] { return WsMIDIPortIsOffline(desk()); }, [&] { mainThread.run(10ms); }));
    }
}

// Counts the periods of the program.
struct Periods : JackPart {
    // Belongs to the client as long as it lives, so it has to be destroyed before the client.
    explicit Periods(JackClient& jack) : jack(jack) { jack.add(*this); }
    ~Periods() override { jack.remove(*this); }
    void send(const JackCycle&) override { ++count; }

    JackClient& jack;
    // Atomic, since the count goes up in JACK's cycle and is read elsewhere.
    std::atomic<int> count = 0;
};

TEST_F(Scripted, aMessageComesBackInTheNextPeriod)
{
    writeScript("function controller_received(bytes) if bytes[1] == 0xB0 then return { bytes, bytes } end end");
    start();
    plugIn();
    Periods periods(*jack);
    // MIDI clock takes no way round.
    std::atomic<int> begin = 0, delay = -1;
    // Takes the place of the fixture's handler. The clock marks the period in which the desk's
    // bytes arrived, and the message that comes back through the script is measured from it: sent
    // in period 1000 and back in 1001 gives 1.
    WsMIDIRegisterInputActivityHandler(nullptr, [&](WsMIDIPortReference, const CEv& event) {
        if (event.status == midi::Clock)
            begin = periods.count.load();
        else
            delay = periods.count - begin;
    });
    constexpr int tries = 50;
    int punctual = 0;
    for (int i = 0; i < tries; ++i) {
        // -1 means that nothing has come back yet; a try that gets no answer within a second is
        // sent again.
        delay = -1;
        EXPECT_TRUE(eventually([&] {
            send({0xF8, 0xB0, 1, 1});
            return within(1s, [&] { return delay >= 0; });
        }, [&] { mainThread.run(10ms); }));
        punctual += delay == 1;
    }
    // The handler refers to local variables, so it must be gone before they are.
    WsMIDIRegisterInputActivityHandler(nullptr, nullptr);
    // One message that took a single period shows that it can be done; a busy machine may delay
    // others. The count is kept with the test result.
    EXPECT_GT(punctual, 0) << "all of them, on a machine that is not busy";
    RecordProperty("inTheNextPeriod", punctual);

    // An interpreter of its own, without JACK or threads, so that the time is that of the calls
    // alone.
    ScriptInterpreter interpreter;
    ASSERT_TRUE(interpreter.runFile(QString::fromStdString((scripts / "Desk.lua").string())));
    constexpr int calls = 10'000;
    const auto time = timeOf([&] {
        // The remainder keeps the last byte between 0 and 127 over all calls.
        for (int i = 0; i < calls; ++i)
            (void)interpreter.call("controller_received", {QVariantList {0xB0, 1, i % 128}, 4294967297LL});
    });
    // The average of 10,000 calls; at 50 microseconds each they take half a second.
    reportTime("A message through a script", time / calls, 50us);
}

TEST(ControllerScripts, endWhilePortsChange)
{
    // Whether a callback meets the end is a matter of timing, so one round would show little.
    for (int i = 0; i < 3000; ++i) {
        const auto hasEnded = std::make_shared<std::atomic<bool>>(false);
        {
            // The callback holds its own share of the flag, which it can therefore still read
            // after the scripts are gone. The flag turns true right after their destructor, so a
            // call that comes later fails the test.
            ControllerScripts scripts({.isUpToDate = [hasEnded](bool) { EXPECT_FALSE(*hasEnded); }});
            // Starts work just before the end of the block destroys the scripts.
            scripts.portsDidChange();
        }
        *hasEnded = true;
    }
}
