#include "corvina/Source/Engine/WsMIDILayer.h"

#include <gmock/gmock.h>

#include <atomic>
#include <mutex>
#include <thread>
#include <vector>

#include "corvina/Source/Engine/WsMIDIPorts.h"
#include "platform/base/Clock.h"
#include "platform/base/MainThread.h"
#include "platform/jack/JackClient.h"
#include "platform/midi/MidiMessage.h"
#include "platform/model/NotificationCenter.h"
#include "platform/testing/JackServer.h"

namespace {

using testing::Contains;
using testing::ContainsRegex;
using testing::HasSubstr;

struct Heard {
    WsMIDIPortReference port;
    uint8_t status = 0;
    int32_t note = 0;

    bool operator==(const Heard&) const = default;
};

// The layer on a server, or on a machine without one.
class Layer {
public:
    explicit Layer(const std::string& server = "no server") : m_jack("Corvina", server) { WsMIDIStartup(m_jack); }
    ~Layer() { WsMIDIShutdown(); }

    std::vector<Heard> heard() const
    {
        std::lock_guard lock(m_lock);
        return m_heard;
    }

    void listen()
    {
        WsMIDIRegisterInputActivityHandler(nullptr, [this](WsMIDIPortReference port, const CEv& event) {
            std::lock_guard lock(m_lock);
            m_heard.push_back({port, event.status, event.data1});
        });
    }

private:
    JackClient m_jack;
    mutable std::mutex m_lock;
    std::vector<Heard> m_heard;
};

// Lets the main thread run until the condition holds, for three seconds at most.
template <typename Condition>
bool becomes(ManualMainThread& mainThread, Condition condition)
{
    for (int i = 0; i < 300 && !condition(); ++i) {
        mainThread.run(std::chrono::milliseconds(10));
        sleepMicroseconds(10'000);
    }
    return condition();
}

// The port of that name, or "Unknown".
WsMIDIPortReference findPort(const char* name, bool isOnline = true)
{
    WsMIDIPortReference port;
    for (int32_t slot = 0; WsMIDIGetPortAtIndex(slot, &port); ++slot) {
        if (WsMIDIPortDisplayName(port) == name && WsMIDIPortIsOffline(port) != isOnline)
            return port;
    }
    return WsMIDIPortReference::unknown();
}

}  // namespace

TEST(MIDILayer, runsInjectedEventsWithoutAServer)
{
    ManualMainThread mainThread;
    Layer layer;
    layer.listen();
    const auto inputs = WsMIDIPortReference::all();
    WsMIDIInjectEvent({WsMIDIPortReference::Hardware, 9}, 0x90, 61, 100);
    WsMIDIInjectEvent(inputs, 0x90, 60, 100);
    EXPECT_TRUE(becomes(mainThread, [&] { return layer.heard().size() == 1; }));
    WsMIDISetPortInputSuspended(inputs, false);
    WsMIDIInjectEvent(inputs, 0x90, 62, 100);
    sleepMicroseconds(20'000);
    WsMIDIPanic(false, false);
    WsMIDIInjectEvent(inputs, 0x80, 60, 0);
    EXPECT_TRUE(becomes(mainThread, [&] { return layer.heard().size() == 2; }));
    EXPECT_EQ(layer.heard(), (std::vector<Heard> {{inputs, 0x90, 60}, {inputs, 0x80, 60}}));

    WsMIDISetActiveDocument(reinterpret_cast<WsDocument*>(&layer));
    WsMIDIInjectEvent(inputs, 0x90, 63, 100);
    sleepMicroseconds(20'000);
    EXPECT_EQ(layer.heard().size(), 2);
}

TEST(MIDILayer, bringsAKeyboardBackToItsSlot)
{
    const JackServer server;
    ManualMainThread mainThread;
    Layer layer(server.name());
    layer.listen();
    int changes = 0, removals = 0;
    auto& center = NotificationCenter::defaultCenter();
    const auto change = center.addObserver("kMIDIMsgConfChanged", [&](const Notification&) { ++changes; });
    const auto removal = center.addObserver("kCoreMIDIMsgObjectRemoved", [&](const Notification&) { ++removals; });

    const auto stored = QVariantMap {{"uniqueIDType", 1}, {"isSource", true}, {"name", "Keyboard out"}};
    const auto keyboard = WsMIDIPortFromDictionary(stored);
    for (int round = 1; round <= 2; ++round) {
        changes = removals = 0;
        std::thread tool([&] { server.run("timeout -k 1 1 jack_midiseq Keyboard 2400 0 60 1200"); });
        EXPECT_TRUE(becomes(mainThread, [&] { return findPort("Keyboard out") == keyboard; }));
        EXPECT_TRUE(becomes(mainThread, [&] { return changes > 0 && !layer.heard().empty(); }));
        EXPECT_EQ(removals, 0);
        tool.join();
        EXPECT_TRUE(becomes(mainThread, [&] { return removals == 1; }));
        EXPECT_EQ(findPort("Keyboard out", false), keyboard);
        EXPECT_THAT(layer.heard(), Contains(Heard {keyboard, 0x90, 60}));
    }
}

TEST(MIDILayer, sendsInjectedEventsOfEveryKind)
{
    const JackServer server;
    ManualMainThread mainThread;
    const Layer layer(server.name());
    std::string dump;
    std::thread tool([&] { dump = server.run("timeout -k 1 1.5 stdbuf -oL jack_midi_dump Monitor"); });
    EXPECT_TRUE(becomes(mainThread, [] { return findPort("Monitor input") != WsMIDIPortReference::unknown(); }));
    const auto monitor = findPort("Monitor input");
    WsMIDIRegisterInputActivityHandler(nullptr,
        [monitor](WsMIDIPortReference, const CEv& event) { WsMIDISendEvent(monitor, event); });
    sleepMicroseconds(300'000);  // until it is connected
    const std::pair<std::array<uint8_t, 3>, const char*> messages[] = {{{0x91, 60, 100}, "91 3c 64"},
        {{0x81, 60, 1}, "81 3c 01"}, {{0xA2, 61, 2}, "a2 3d 02"}, {{0xB3, 7, 127}, "b3 07 7f"}, {{0xC4, 5, 0}, "c4 05"},
        {{0xD5, 6, 0}, "d5 06"}, {{0xE6, 1, 64}, "e6 01 40"}, {{0xFA, 0, 0}, "fa"}};
    for (const auto& [bytes, text] : messages)
        WsMIDIInjectEvent(WsMIDIPortReference::all(), bytes[0], bytes[1], bytes[2]);
    sleepMicroseconds(100'000);
    WsMIDIPanic(true, false);
    tool.join();
    for (const auto& [bytes, text] : messages)
        EXPECT_THAT(dump, HasSubstr(std::string(": ") + text));
    EXPECT_THAT(dump, HasSubstr(": bf 7b 00"));
}

TEST(MIDILayer, suspendsAPortThatSendsTooMuch)
{
    const JackServer server;
    ManualMainThread mainThread;
    Layer layer(server.name());
    layer.listen();
    std::vector<WsMIDIPortReference> loops;
    const auto observation = NotificationCenter::defaultCenter().addObserver("kMIDIMsgLoopDetected",
        [&](const Notification& loop) { loops.push_back(loop.userInfo["MIDIPort"].value<WsMIDIPortReference>()); });

    // 8000 messages a second.
    std::thread tool([&] { server.run("timeout -k 1 2 jack_midiseq Loop 12 0 60 6"); });
    EXPECT_TRUE(becomes(mainThread, [&] { return !loops.empty(); }));
    const auto source = findPort("Loop out");
    EXPECT_EQ(loops, std::vector {source});
    const auto count = layer.heard().size();
    EXPECT_GE(count, 2499);
    sleepMicroseconds(50'000);
    EXPECT_EQ(layer.heard().size(), count);
    WsMIDISetPortInputSuspended(source, true);
    EXPECT_TRUE(becomes(mainThread, [&] { return layer.heard().size() > count; }));
    tool.join();
}

// The tool checks that what comes back is what it sent.
TEST(MIDILayer, passesMessagesOnInTheSamePeriod)
{
    const JackServer server;
    ManualMainThread mainThread;
    const Layer layer(server.name());
    std::atomic<WsMIDIPortReference> destination;
    WsMIDIRegisterInputActivityHandler(nullptr,
        [&](WsMIDIPortReference, const CEv& event) { WsMIDISendEvent(destination, event); });
    for (const char* size : {"1", "2", "3", "20000"}) {
        std::string result;
        std::thread tool(
            [&] { result = server.run(std::string("timeout -k 1 10 jack_midi_latency_test -s 64 -m ") + size); });
        const auto isThere = [&] {
            destination = findPort("jack_midi_latency_test in");
            return destination.load() != WsMIDIPortReference::unknown();
        };
        EXPECT_TRUE(becomes(mainThread, isThere));
        tool.join();
        EXPECT_THAT(result, HasSubstr("Messages received: 64"));
        EXPECT_THAT(result, ContainsRegex("Lowest latency: [0-9.]+ ms \\(256 frames\\)"));
    }
}
