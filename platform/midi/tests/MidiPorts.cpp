/*
 * Runs MidiPorts against a JACK server started for each test, with JACK's command line tools or
 * further JACK clients at the other end. The first tests cover bytes, timing and reconnection;
 * those on EqualKeyboards cover which of several keyboards with the same name gets which port,
 * judged by socket and serial number. There, plug() takes a card, a socket and perhaps a serial
 * number, and places() maps the names of the ports that are there to their sockets. The server
 * reports changes at its own pace, so tests wait for a state before they rely on it.
 */
#include "platform/midi/MidiPorts.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <map>
#include <mutex>
#include <sstream>

#include "platform/base/Clock.h"
#include "platform/jack/JackClient.h"
#include "platform/jack/JackLibrary.h"
#include "platform/midi/tests/EqualKeyboards.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/JackServer.h"

namespace {

using testing::ContainsRegex;
using testing::HasSubstr;
using Bytes = std::vector<uint8_t>;

// Waits for a port to be there (or not), and returns it.
std::optional<MidiPort> waitForPort(const MidiPorts& midi, const std::string& name, bool isOnline = true)
{
    std::optional<MidiPort> found;
    // The result of the wait is not needed: when time runs out, `found` is still empty, and
    // callers test that.
    within(patience, [&] {
        for (const auto& port : midi.ports()) {
            if (port.name == name && port.isOnline == isOnline)
                found = port;
        }
        return found.has_value();
    });
    return found;
}

// What jack_midi_dump prints of each message: its frame and its bytes.
struct Dumped {
    long frame = 0;
    Bytes bytes;
};

// Skips lines that do not begin with a number and a colon. "4800: 90 3c 64 note on" gives frame
// 4800 and the bytes 0x90, 0x3C and 0x64: "note" is not two characters long and ends the message.
// A word of two characters before that must be hexadecimal, or std::stoi() throws.
std::vector<Dumped> parseDump(const std::string& text)
{
    std::vector<Dumped> messages;
    std::istringstream lines(text);
    for (std::string line; std::getline(lines, line);) {
        std::istringstream words(line);
        Dumped message;
        char colon = 0;
        if (!(words >> message.frame >> colon) || colon != ':')
            continue;
        for (std::string word; words >> word && word.size() == 2;)
            message.bytes.push_back(static_cast<uint8_t>(std::stoi(word, nullptr, 16)));
        messages.push_back(message);
    }
    return messages;
}

}  // namespace

TEST(MidiPorts, sendsEveryKindOfMessageByteForByteAndInTime)
{
    const JackServer server;
    JackClient jack("Corvina", server.name());
    MidiPorts midi(jack);
    // A system exclusive message of 1002 bytes. The remainder keeps the data below 0x80, as a byte
    // with the top bit set would be a status byte inside the message.
    Bytes exclusive {0xF0};
    for (int i = 0; i < 1000; ++i)
        exclusive.push_back(i % 128);
    exclusive.push_back(0xF7);
    // The last message is a note-on with velocity 0. It must arrive as 0x90 and not be rewritten
    // as a note-off.
    const std::vector<Bytes> atOnce {{0x90, 60, 100}, {0x80, 60, 0}, {0xA3, 1, 2}, {0xBF, 7, 127}, {0xC0, 5}, {0xD1, 6},
        {0xE0, 0x7F, 0x01}, exclusive, {0xF1, 0x12}, {0xF2, 1, 2}, {0xF8}, {0xFA}, {0xFC}, {0xFE}, {0x90, 60, 0}};

    const auto monitor = server.launch("jack_midi_dump -a Monitor");
    const auto port = waitForPort(midi, "Monitor input");
    ASSERT_TRUE(port);
    EXPECT_FALSE(port->isSource);
    // Returns what arrives from the first message of a round on.
    const auto sendAll = [&] {
        // The monitor's output only grows, so each round reads from the length it had at the
        // start.
        const auto before = monitor.output().size();
        const uint64_t now = microsecondsNow();
        // The later message is handed over first, so the test fails if messages leave in the order
        // of the calls instead of by their times.
        EXPECT_TRUE(midi.send(port->number, Bytes {0xB0, 1, 3}, now + 300'000));
        EXPECT_TRUE(midi.send(port->number, Bytes {0xB0, 1, 2}, now + 200'000));
        for (const auto& message : atOnce)
            EXPECT_TRUE(midi.send(port->number, message));
        EXPECT_TRUE(midi.send(99, Bytes {0xB0, 1, 4})) << "dropped";
        const auto arrived = [&] { return parseDump(monitor.output().substr(before)); };
        EXPECT_TRUE(eventually([&] { return arrived().size() >= atOnce.size() + 2; })) << monitor.output();
        return arrived();
    };
    ASSERT_TRUE(eventually([&] { return server.areConnected("Monitor:input", "Corvina:"); }));
    // Sends 0xF6 again and again until one gets through. The 0xFB after it is a marker: once it is
    // printed, every 0xF6 before it has been printed too, and none can be counted in a round.
    ASSERT_TRUE(eventually([&] { return midi.send(port->number, Bytes {0xF6}) && monitor.hasWritten("f6"); }));
    midi.send(port->number, Bytes {0xFB});
    ASSERT_TRUE(eventually([&] { return monitor.hasWritten(": fb"); }));

    // Frames and microseconds agree only in a round in which the server keeps up.
    std::vector<Dumped> messages;
    // A wrong number of messages ends the retries at once, so that the assertion below reports it.
    // Only bad timing is worth another round.
    ASSERT_TRUE(eventually([&] {
        messages = sendAll();
        if (messages.size() != atOnce.size() + 2)
            return true;
        // The timed messages are due 200 ms and 300 ms after the others. At 48000 frames per
        // second that is 9600 frames to the first and 4800 more to the second; 2100 frames of
        // tolerance are about 44 ms.
        const long second = messages[atOnce.size()].frame, third = messages.back().frame;
        return std::abs(second - messages[0].frame - 9600) < 2100 && std::abs(third - second - 4800) < 2100;
    }));
    ASSERT_EQ(messages.size(), atOnce.size() + 2);
    for (size_t i = 0; i < atOnce.size(); ++i)
        EXPECT_EQ(messages[i].bytes, atOnce[i]);
    EXPECT_EQ(messages[atOnce.size()].bytes, (Bytes {0xB0, 1, 2}));
    EXPECT_EQ(messages.back().bytes, (Bytes {0xB0, 1, 3}));
}

// The tool checks that what it gets back is what it sent.
TEST(MidiPorts, passesMessagesOnInTheSameCycle)
{
    const JackServer server;
    JackClient jack("Corvina", server.name());
    MidiPorts midi(jack);
    // Returns each packet through the other port with the time it came with. The subtraction swaps
    // 0 and 1, so it relies on the tool's ports having these two numbers.
    midi.setReceiver([&](const MidiPacket& packet) {
        const int other = 1 - packet.port;  // the tool has two ports
        midi.send(other, packet.bytes, packet.time);
    });
    for (const char* size : {"1", "3", "20000"}) {
        // On a busy machine the tool can miss that it has been connected, and then never begins.
        std::string result;
        // One run may take 15 seconds before it is stopped, hence the longer wait. Only a run that
        // sent nothing is repeated; any other result goes to the expectations below.
        within(4 * patience, [&] {
            result = server.run(std::string("timeout -k 1 15 jack_midi_latency_test -s 16 -m ") + size);
            return result.find("Messages sent: 0") == std::string::npos;
        });
        EXPECT_THAT(result, HasSubstr("Messages received: 16"));
        // One period, as the tool feeds itself. On a busy machine some periods are lost.
        EXPECT_THAT(result, ContainsRegex("Lowest latency: [0-9.]+ ms \\(1024 frames\\)"));
    }
}

TEST(MidiPorts, portsComeBackToTheirNumbers)
{
    JackServer server;
    JackClient jack("Corvina", server.name());
    MidiPorts midi(jack);
    // Atomic because the receiver writes them while the test's thread reads them.
    std::atomic<int> notes = 0;
    std::atomic<int> source = -1;
    midi.setReceiver([&](const MidiPacket& packet) {
        source = packet.port;
        // The condition adds 1 for a note-on of key 60 and 0 for anything else, so note-offs do
        // not count.
        notes += packet.bytes.size() == 3 && packet.bytes[0] == 0x90 && packet.bytes[1] == 60;
    });
    std::optional<MidiPort> first;
    for (int round = 0; round < 2; ++round) {
        notes = 0;
        auto tool = server.launch("jack_midiseq Keyboard 2400 0 60 1200");
        const auto port = waitForPort(midi, "Keyboard out");
        ASSERT_TRUE(port);
        EXPECT_TRUE(eventually([&] { return notes > 5; }));
        tool.stop();
        EXPECT_EQ(source, port->number);
        EXPECT_TRUE(waitForPort(midi, "Keyboard out", false));
        // After the first round the server itself is replaced, so in the second the port must be
        // matched with one known from a server that no longer exists.
        if (round == 0) {
            first = port;
            server.kill();
            server.start();
        } else {
            // The second round connects the port for the second time. Apart from this count,
            // everything must be as in the first round, the number included.
            first->numConnections = 2;
            EXPECT_EQ(*port, *first);
        }
    }
}

TEST(MidiPorts, anInstrumentThatWasGoneForAMomentCountsAsConnectedAgain)
{
    JackServer server;
    JackClient jack("Corvina", server.name());
    MidiPorts midi(jack);
    const auto synth = server.launch("jack_midi_dump Synth");
    ASSERT_TRUE(eventually([&] { return server.areConnected("Corvina", "Synth:input"); }));
    // Dereferences without a check, so it may be called only while the synth is there.
    const auto numConnections = [&] { return waitForPort(midi, "Synth input")->numConnections; };
    EXPECT_EQ(numConnections(), 1);
    const auto monitor = server.launch("jack_midi_dump Monitor");
    ASSERT_TRUE(eventually([&] { return server.areConnected("Corvina", "Monitor:input"); }));
    // Connects and disconnects a second listener on the same output. The synth stays connected
    // throughout, so its count must remain 1; only the next pair of commands, which interrupts the
    // synth itself, makes it 2.
    server.run("jack_connect 'Corvina:to Synth input' Monitor:input");
    server.run("jack_disconnect 'Corvina:to Synth input' Monitor:input");
    EXPECT_TRUE(staysTrue([&] { return numConnections() == 1; })) << "only a monitor has gone";
    server.run("jack_disconnect 'Corvina:to Synth input' Synth:input");
    server.run("jack_connect 'Corvina:to Synth input' Synth:input");
    EXPECT_TRUE(eventually([&] { return numConnections() == 2; }));
}

// As an instrument gets its program when it is switched on.
TEST(MidiPorts, whatIsSentAsSoonAsADeviceIsThereArrives)
{
    JackServer server;
    JackClient jack("Corvina", server.name());
    MidiPorts midi(jack);
    bool wasThere = false;
    const auto listening = midi.listen([&](const std::vector<MidiPort>& ports) {
        const auto monitor = std::ranges::find(ports, "Monitor input", &MidiPort::name);
        const bool isThere = monitor != ports.end() && monitor->isOnline;
        // Sends only on the change from absent to present. The flag is set before send() is
        // called, so a call of this listener from within it would not send again.
        if (isThere && !std::exchange(wasThere, isThere))
            midi.send(monitor->number, Bytes {0xC0, 7});
        wasThere = isThere;
    });
    for (int round = 0; round < 5; ++round) {
        // Without stdbuf the tool would hold back its output when it writes to a pipe, and the two
        // bytes would show up late or not at all.
        auto monitor = server.launch("stdbuf -oL jack_midi_dump Monitor");
        EXPECT_TRUE(eventually([&] { return monitor.hasWritten("c0 07"); })) << round;
        monitor.stop();
        EXPECT_TRUE(waitForPort(midi, "Monitor input", false));
    }
}

// Its port is there a moment before it can be connected.
TEST(MidiPorts, whatIsSentToAProgramThatIsStillStartingArrives)
{
    const JackServer server;
    JackClient jack("Corvina", server.name());
    MidiPorts midi(jack);
    // JACK hands its callback a single pointer, so all that the callback needs is kept together
    // here.
    struct {
        const JackLibrary& jack;
        jack_port_t* port = nullptr;
        std::atomic<uint32_t> numHeard = 0;
    } synth {*JackLibrary::forRunningServer(server.name())};
    auto* client = synth.jack.client_open(
        "Synth", jack_options_t(JackNoStartServer | JackServerName), nullptr, server.name().c_str());
    // Captures nothing, so that it converts to the C function JACK expects. It adds up the events
    // of each cycle, and returning 0 keeps the client running.
    const auto hear = [](jack_nframes_t frames, void* self) {
        auto& heard = *static_cast<decltype(synth)*>(self);
        heard.numHeard += heard.jack.midi_get_event_count(heard.jack.port_get_buffer(heard.port, frames));
        return 0;
    };
    synth.jack.set_process_callback(client, hear, &synth);
    // Registered before the client is activated, so the port can be seen but not yet connected.
    // The message is sent in that state and has to wait through the 200 ms before activate().
    synth.port = synth.jack.port_register(client, "in", JACK_DEFAULT_MIDI_TYPE, JackPortIsInput, 0);
    const auto port = waitForPort(midi, "Synth in");
    EXPECT_TRUE(port && midi.send(port->number, Bytes {0xC0, 7}));
    sleepMicroseconds(200'000);
    synth.jack.activate(client);
    EXPECT_TRUE(eventually([&] { return synth.numHeard == 1; }));
    synth.jack.client_close(client);
}

TEST(MidiPorts, ofTwoEqualDevicesEachKeepsItsNumberWhenTheOtherIsUnplugged)
{
    JackServer server;
    JackClient jack("Corvina", server.name());
    JackClient bridge("a2j", server.name());
    MidiPorts midi(jack);
    // The client is called a2j so that its ports look like those of that bridge. The number in
    // brackets does not appear in the port's name, so two such devices differ only by the " 2"
    // that the second one gets. Dropping the returned port unplugs the device.
    const auto plug = [&](const std::string& number) {
        return bridge.addPort("Pads [" + number + "] (capture): Pads 1", JackPortKind::MidiOutput);
    };
    auto first = plug("20");
    ASSERT_TRUE(waitForPort(midi, "Pads 1"));
    auto second = plug("24");
    ASSERT_TRUE(waitForPort(midi, "Pads 1 2"));
    first = nullptr;
    EXPECT_TRUE(waitForPort(midi, "Pads 1", false));
    EXPECT_TRUE(waitForPort(midi, "Pads 1 2"));
    // It returns with another bridge number, 28 instead of 20, and still has to take the free
    // "Pads 1" and leave the other device alone.
    first = plug("28");
    EXPECT_TRUE(waitForPort(midi, "Pads 1"));
    EXPECT_TRUE(waitForPort(midi, "Pads 1 2"));

    first = second = nullptr;
    EXPECT_TRUE(waitForPort(midi, "Pads 1", false) && waitForPort(midi, "Pads 1 2", false));
    // Both names are free now. The device with its former number 24 must get "Pads 1 2" and not
    // simply the first free name.
    second = plug("24");
    EXPECT_TRUE(waitForPort(midi, "Pads 1 2")) << "also after all were unplugged";
}

namespace {

using Places = std::map<std::string, std::string>;
// The names of equal keyboards in order. Tests that build saved ports from them pair index i with
// socket i + 1.
constexpr const char* names[] {"Keys MIDI 1", "Keys MIDI 1 2", "Keys MIDI 1 3"};

}  // namespace

TEST_F(EqualKeyboards, keepTheirPortsInTheNextRunWhicheverIsThere)
{
    for (int card = 1; card <= 4; ++card)
        plug(card, std::to_string(card));
    const Places all {{"Keys MIDI 1", "1"}, {"Keys MIDI 1 2", "2"}, {"Keys MIDI 1 3", "3"}, {"Keys MIDI 1 4", "4"}};
    std::vector<MidiPort> saved;
    {
        // This scope ends the client and its ports before the next ones are made, so the second
        // MidiPorts starts afresh and is told of the old ports through `saved`.
        JackClient jack("Corvina", server.name());
        const MidiPorts midi(jack, sys);
        ASSERT_TRUE(eventually([&] { return places(midi) == all; }));
        for (const auto& port : midi.ports())
            if (port.device == "Keys MIDI 1")
                saved.push_back(port);
    }
    for (int card = 1; card <= 4; ++card)
        unplug(card);

    // The second one is switched on late, so that the others are other cards.
    plug(1, "4");
    plug(2, "3");
    plug(3, "1");
    JackClient jack("Corvina", server.name());
    MidiPorts midi(jack, sys);
    // Until the saved ports are added, the three keyboards have only provisional names. Adding
    // them sorts the keyboards by socket: 1, 3 and 4 get their old names, and "Keys MIDI 1 2"
    // stays free for the one that is plugged in later.
    ASSERT_TRUE(eventually([&] { return places(midi).size() == 3; }));
    for (const auto& port : saved)
        EXPECT_EQ(midi.port(midi.add(port))->name, port.name);
    EXPECT_EQ(places(midi), (Places {{"Keys MIDI 1", "1"}, {"Keys MIDI 1 3", "3"}, {"Keys MIDI 1 4", "4"}}));
    plug(4, "2");
    EXPECT_TRUE(eventually([&] { return places(midi) == all; }));
    EXPECT_TRUE(
        std::ranges::all_of(midi.ports(), [](const MidiPort& port) { return port.isRecognized || !port.isOnline; }));

    // Another socket is no reason for silence, and the next keyboard can come in the former one.
    unplug(1);
    EXPECT_TRUE(eventually([&] { return places(midi).size() == 3; }));
    // The keyboard from socket 4 comes back in socket 7. Its name is the only one missing, so it
    // gets that again. The next one moves from socket 3 to 4 and must become "Keys MIDI 1 3",
    // although socket 4 used to belong to "Keys MIDI 1 4".
    plug(1, "7");
    EXPECT_TRUE(eventually([&] { return places(midi)["Keys MIDI 1 4"] == "7"; }));
    unplug(2);
    EXPECT_TRUE(eventually([&] { return places(midi).size() == 3; }));
    plug(2, "4");
    EXPECT_TRUE(eventually([&] { return places(midi)["Keys MIDI 1 3"] == "4"; }));
    EXPECT_TRUE(
        std::ranges::all_of(midi.ports(), [](const MidiPort& port) { return port.isRecognized || !port.isOnline; }));
    const auto moved = places(midi);
    for (int card = 1; card <= 4; ++card)
        unplug(card);
    EXPECT_TRUE(eventually([&] { return places(midi).empty(); }));
    // Cards 3 and 4 are in sockets 7 and 4, the reverse of their names' order. The result must
    // follow the sockets used last: "Keys MIDI 1 3" in 4 and "Keys MIDI 1 4" in 7.
    plug(1, "1");
    plug(2, "2");
    plug(3, "7");
    plug(4, "4");
    EXPECT_TRUE(eventually([&] { return places(midi) == moved; }));
}

TEST_F(EqualKeyboards, areRecognizedWhenTheyHaveOnlyBeenSwitchedOff)
{
    plug(1, "1");
    plug(2, "2");
    JackClient jack("Corvina", server.name());
    const MidiPorts midi(jack, sys);
    const Places both {{"Keys MIDI 1", "1"}, {"Keys MIDI 1 2", "2"}};
    ASSERT_TRUE(eventually([&] { return places(midi) == both; }));
    const auto numRecognized = [&] { return std::ranges::count(midi.ports(), true, &MidiPort::isRecognized); };
    EXPECT_EQ(numRecognized(), 0) << "only the server's order tells which is which";
    unplug(1);
    unplug(2);
    ASSERT_TRUE(eventually([&] { return places(midi).empty(); }));
    // The cards have changed places but the sockets are the same, so the names must stay with the
    // sockets. Now both count as recognized, since their sockets are known from before.
    plug(1, "2");
    plug(2, "1");
    ASSERT_TRUE(eventually([&] { return places(midi) == both; }));
    EXPECT_EQ(numRecognized(), 2);
}

TEST_F(EqualKeyboards, leaveThePlaceOfAMissingOneFreeUnlessTheyMayBeIt)
{
    const MidiPort second {.isSource = true, .name = "Keys MIDI 1 2", .location = "usb-0000:00:14.0-2"};
    plug(1, "1");
    plug(3, "3");
    JackClient jack("Corvina", server.name());
    MidiPorts midi(jack, sys);
    ASSERT_TRUE(eventually([&] { return places(midi) == Places {{"Keys MIDI 1", "1"}, {"Keys MIDI 1 2", "3"}}; }));
    // Before this, the keyboard in socket 3 took the second name because nothing spoke against it.
    // The saved port ties that name to socket 2, so the keyboard moves on to the third name. The
    // next line does not wait, as add() has to take effect before it returns.
    midi.add(second);
    EXPECT_EQ(places(midi), (Places {{"Keys MIDI 1", "1"}, {"Keys MIDI 1 3", "3"}}));
    unplug(1);
    EXPECT_TRUE(eventually([&] { return places(midi) == Places {{"Keys MIDI 1 3", "3"}}; }));
    unplug(3);
    EXPECT_TRUE(eventually([&] { return places(midi).empty(); }));

    JackClient otherJack("Corvina", server.name());
    MidiPorts here(otherJack, sys);
    // The saved socket is 2 and the only keyboard is in 1. No other keyboard could be the one
    // meant, so it takes the name in spite of the socket.
    here.add({.isSource = true, .name = "Keys MIDI 1", .location = "usb-0000:00:14.0-2"});
    plug(1, "1");
    EXPECT_TRUE(eventually([&] { return places(here) == Places {{"Keys MIDI 1", "1"}}; })) << "another computer";
}

TEST_F(EqualKeyboards, areAllHeardWhenTheyWereOnInOtherSocketsBeforeTheConcertOpens)
{
    for (const bool haveNumbers : {true, false}) {
        const auto serialNumber = [&](const char* number) { return haveNumbers ? number : ""; };
        const MidiPort saved[] {
            {.isSource = true, .name = "Keys MIDI 1", .serialNumber = serialNumber("A"), .location = "usb-0000:00:14.0-1"},
            {.isSource = true, .name = "Keys MIDI 1 2", .serialNumber = serialNumber("B"), .location = "usb-0000:00:14.0-2"}};
        // The saved sockets are 1 and 2, so neither keyboard is found by its socket. With serial
        // numbers, A in socket 4 has to become the first port and B in socket 3 the second;
        // without them it matters only that both names are in use.
        plug(1, "3", serialNumber("B"));
        plug(2, "4", serialNumber("A"));
        for (const bool isReversed : {false, true}) {
            JackClient jack("Corvina", server.name());
            MidiPorts midi(jack, sys);
            ASSERT_TRUE(eventually([&] { return places(midi).size() == 2; }));
            // The flag serves as the index, so the two saved ports are added in both orders. The
            // outcome must not depend on which comes first.
            midi.add(saved[isReversed]);
            midi.add(saved[!isReversed]);
            const auto found = places(midi);
            EXPECT_TRUE(found.contains("Keys MIDI 1") && found.contains("Keys MIDI 1 2")) << haveNumbers << isReversed;
            if (haveNumbers)
                EXPECT_EQ(found, (Places {{"Keys MIDI 1", "4"}, {"Keys MIDI 1 2", "3"}})) << isReversed;
        }
        unplug(1);
        unplug(2);
        // Clears the device tree, so that nothing from the round with serial numbers is left for
        // the round without.
        std::filesystem::remove_all(sys / "devices");
    }
}

TEST_F(EqualKeyboards, ofWhichSomeHaveOtherSocketsAreAllHeardAndStayWhereTheyAreWhenTheirHubGoesOffAndOn)
{
    // The saved sockets are 1, 2 and 3. With "2", two keyboards are where they were and the one in
    // socket 4 must take the first name; with "5", only socket 3 fits and two keyboards share out
    // the remaining names.
    for (const char* second : {"2", "5"}) {
        SCOPED_TRACE(second);
        plug(1, "4");
        plug(2, second);
        plug(3, "3");
        JackClient jack("Corvina", server.name());
        MidiPorts midi(jack, sys);
        ASSERT_TRUE(eventually([&] { return places(midi).size() == 3; }));
        for (int i = 0; i < 3; ++i)
            midi.add({.isSource = true, .name = names[i], .location = "usb-0000:00:14.0-" + std::to_string(i + 1)});
        const auto before = places(midi);
        for (const char* name : names)
            EXPECT_TRUE(before.contains(name)) << name;
        for (int card = 1; card <= 3; ++card)
            unplug(card);
        ASSERT_TRUE(eventually([&] { return places(midi).empty(); }));
        // Cards 1 and 2 return with their sockets exchanged, so card order would give a different
        // result from before.
        plug(1, second);
        plug(2, "4");
        plug(3, "3");
        EXPECT_TRUE(eventually([&] { return places(midi) == before; }));
        for (int card = 1; card <= 3; ++card)
            unplug(card);
    }
}

TEST_F(EqualKeyboards, withTheSameSerialNumberDoNotPlayTheSoundOfAMissingOne)
{
    plug(1, "1", "0001");
    plug(2, "3", "0001");
    JackClient jack("Corvina", server.name());
    MidiPorts midi(jack, sys);
    ASSERT_TRUE(eventually([&] { return places(midi).size() == 2; }));
    // All three saved ports have the same serial number, so only the socket can tell them apart.
    // The keyboards in sockets 1 and 3 get the first and third names, and the second stays free
    // for the missing one.
    for (int i = 0; i < 3; ++i)
        midi.add({.isSource = true,
            .name = names[i],
            .serialNumber = "0001",
            .location = "usb-0000:00:14.0-" + std::to_string(i + 1)});
    EXPECT_EQ(places(midi), (Places {{names[0], "1"}, {names[2], "3"}}));
}

TEST_F(EqualKeyboards, comeBackToTheirPortsAfterAnotherConcertHasAskedForOthers)
{
    const Places before {{"Keys MIDI 1", "1"}, {"Keys MIDI 1 2", "2"}};
    plug(1, "1");
    plug(2, "2");
    JackClient jack("Corvina", server.name());
    MidiPorts midi(jack, sys);
    ASSERT_TRUE(eventually([&] { return places(midi) == before; }));
    // Socket 2 holds the other keyboard, whereas nothing is plugged into socket 9.
    for (const char* location : {"usb-0000:00:14.0-2", "usb-0000:00:14.0-9"}) {
        SCOPED_TRACE(location);
        // Taken before add() changes the places. Assigning this one and the later one in turn
        // shows that each can be restored more than once.
        const auto assignment = midi.assignment();
        midi.add({.isSource = true, .name = "Keys MIDI 1", .location = location});
        EXPECT_NE(places(midi), before);
        const auto others = midi.assignment();
        midi.assign(*assignment);
        EXPECT_EQ(places(midi), before);
        midi.assign(*others);
        EXPECT_NE(places(midi), before);
        midi.assign(*assignment);
        EXPECT_EQ(places(midi), before);
    }
}

TEST_F(EqualKeyboards, areFoundInOtherSocketsByTheirSerialNumbers)
{
    JackClient jack("Corvina", server.name());
    MidiPorts midi(jack, sys);
    plug(1, "1", "A");
    // Waits after each keyboard, so that A is certain to have the first name and B the second.
    ASSERT_TRUE(waitForPort(midi, "Keys MIDI 1"));
    plug(2, "2", "B");
    ASSERT_TRUE(waitForPort(midi, "Keys MIDI 1 2"));
    unplug(1);
    unplug(2);
    ASSERT_TRUE(eventually([&] { return places(midi).empty(); }));
    std::filesystem::remove_all(sys / "devices");
    // B now sits in the socket that A had. The serial number must outweigh the socket, so the port
    // is "Keys MIDI 1 2".
    plug(1, "1", "B");
    EXPECT_TRUE(eventually([&] { return places(midi) == Places {{"Keys MIDI 1 2", "1"}}; }));
}
