#include "platform/midi/MidiPorts.h"

#include <gmock/gmock.h>

#include <atomic>
#include <mutex>
#include <sstream>

#include "platform/base/Clock.h"
#include "platform/jack/JackClient.h"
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
    Bytes exclusive {0xF0};
    for (int i = 0; i < 1000; ++i)
        exclusive.push_back(i % 128);
    exclusive.push_back(0xF7);
    const std::vector<Bytes> atOnce {{0x90, 60, 100}, {0x80, 60, 0}, {0xA3, 1, 2}, {0xBF, 7, 127}, {0xC0, 5}, {0xD1, 6},
        {0xE0, 0x7F, 0x01}, exclusive, {0xF1, 0x12}, {0xF2, 1, 2}, {0xF8}, {0xFA}, {0xFC}, {0xFE}, {0x90, 60, 0}};

    const auto monitor = server.launch("jack_midi_dump -a Monitor");
    const auto port = waitForPort(midi, "Monitor input");
    ASSERT_TRUE(port);
    EXPECT_FALSE(port->isSource);
    // Returns what arrives from the first message of a round on.
    const auto sendAll = [&] {
        const auto before = monitor.output().size();
        const uint64_t now = microsecondsNow();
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
    ASSERT_TRUE(eventually([&] { return midi.send(port->number, Bytes {0xF6}) && monitor.hasWritten("f6"); }));
    midi.send(port->number, Bytes {0xFB});
    ASSERT_TRUE(eventually([&] { return monitor.hasWritten(": fb"); }));

    // Frames and microseconds agree only in a round in which the server keeps up.
    std::vector<Dumped> messages;
    ASSERT_TRUE(eventually([&] {
        messages = sendAll();
        if (messages.size() != atOnce.size() + 2)
            return true;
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
    midi.setReceiver([&](const MidiPacket& packet) {
        const int other = 1 - packet.port;  // the tool has two ports
        midi.send(other, packet.bytes, packet.time);
    });
    for (const char* size : {"1", "3", "20000"}) {
        // On a busy machine the tool can miss that it has been connected, and then never begins.
        std::string result;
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
    std::atomic<int> notes = 0;
    std::atomic<int> source = -1;
    midi.setReceiver([&](const MidiPacket& packet) {
        source = packet.port;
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
        if (round == 0) {
            first = port;
            server.kill();
            server.start();
        } else {
            EXPECT_EQ(*port, *first);
        }
    }
}

TEST(MidiPorts, ofTwoEqualDevicesEachKeepsItsNumberWhenTheOtherIsUnplugged)
{
    JackServer server;
    JackClient jack("Corvina", server.name());
    JackClient bridge("a2j", server.name());
    MidiPorts midi(jack);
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
    first = plug("28");
    EXPECT_TRUE(waitForPort(midi, "Pads 1"));
    EXPECT_TRUE(waitForPort(midi, "Pads 1 2"));

    first = second = nullptr;
    EXPECT_TRUE(waitForPort(midi, "Pads 1", false) && waitForPort(midi, "Pads 1 2", false));
    first = plug("24");
    EXPECT_TRUE(waitForPort(midi, "Pads 1")) << "after all were unplugged, the first one has another number";
}
