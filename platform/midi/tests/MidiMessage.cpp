/*
 * Checks the way from raw bytes through MidiParser to events and back to bytes with
 * messageFromEvent(), and the queue that hands messages from one thread to another. The parser
 * keeps its state between bytes, so some tests use one parser throughout to see that a message
 * leaves nothing wrong behind, while others start afresh for each case. The queue test runs a real
 * sender thread against the reading one.
 */
#include "platform/midi/MidiMessage.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <thread>
#include <vector>

#include "platform/midi/MidiMessageQueue.h"

namespace {

using Bytes = std::vector<uint8_t>;

// Takes the parser by reference, so running status and unfinished messages carry over to the next
// call.
std::vector<CEv> parse(MidiParser& parser, const Bytes& bytes)
{
    std::vector<CEv> events;
    for (const uint8_t byte : bytes) {
        if (const auto event = parser.add(byte))
            events.push_back(*event);
    }
    return events;
}

Bytes messageOf(const CEv& event)
{
    std::array<uint8_t, 3> room;
    const auto bytes = messageFromEvent(event, room);
    // The bytes may lie in `room`, which ends with this function, so they are copied. An event
    // that is no MIDI message gives an empty result.
    return {bytes.begin(), bytes.end()};
}

}  // namespace

TEST(MidiMessage, keepsEveryKindOfMessageByteForByte)
{
    // A note-on with velocity 0 must keep its status here and not turn into a note-off. Exclusive
    // messages are longer than the three bytes of room that messageOf() offers.
    const Bytes messages[] = {{0x81, 60, 64}, {0x92, 60, 0}, {0xA3, 1, 2}, {0xB4, 7, 127}, {0xC5, 9}, {0xD6, 127},
        {0xE7, 0x7F, 0x7F}, {0xE0, 1, 0}, {0xF0, 0xF7}, {0xF0, 0x7F, 0x7F, 6, 2, 0xF7}, {0xF1, 5}, {0xF2, 3, 4},
        {0xF3, 6}, {0xF6}, {0xF8}, {0xFA}, {0xFB}, {0xFC}, {0xFE}, {0xFF}};
    MidiParser parser;
    for (const auto& message : messages) {
        const auto events = parse(parser, message);
        ASSERT_EQ(events.size(), 1) << int(message[0]);
        EXPECT_EQ(messageOf(events[0]), message);
    }
    EXPECT_TRUE(messageOf({.status = 0x50, .data1 = 1 << 20}).empty()) << "an internal event";
}

TEST(MidiMessage, findsEventsInBrokenUpAndDamagedStreams)
{
    // Data bytes reuse the last channel status, but not 0xF2: of 1, 2, 3, 4 after it, only 1 and 2
    // count. Real-time bytes come out at once, ahead of the message that they interrupt. Any other
    // status drops an unfinished message, so 0x90, 60, 0xB0, 7, 1 gives only the controller.
    const struct {
        Bytes bytes;
        std::vector<Bytes> messages;
    } cases[] = {
        {{0x90, 60, 100, 60, 0}, {{0x90, 60, 100}, {0x90, 60, 0}}},
        {{0xC0, 1, 2}, {{0xC0, 1}, {0xC0, 2}}},
        {{0x90, 0xF8, 60, 0xFE, 100}, {{0xF8}, {0xFE}, {0x90, 60, 100}}},
        {{0xF0, 1, 0xF8, 2, 0xF7, 3, 4}, {{0xF8}, {0xF0, 1, 2, 0xF7}}},
        {{0x90, 60, 0xB0, 7, 1}, {{0xB0, 7, 1}}},
        {{0xF0, 1, 2, 0x90, 60, 1}, {{0x90, 60, 1}}},
        {{0xF0, 1, 0xF0, 2, 0xF7}, {{0xF0, 2, 0xF7}}},
        {{1, 2, 0xF7, 3, 0xF4, 5, 0xF2, 1, 2, 3, 4}, {{0xF2, 1, 2}}},
    };
    for (const auto& [bytes, messages] : cases) {
        MidiParser parser;
        std::vector<Bytes> found;
        for (const uint8_t byte : bytes) {
            if (const auto event = parser.add(byte))
                found.push_back(messageOf(*event));
        }
        EXPECT_EQ(found, messages);
    }
}

TEST(MidiMessage, holdsDataWhereThePlayingThreadsLookForIt)
{
    MidiParser parser;
    const auto events = parse(parser, {0x90, 60, 127, 0xC0, 5, 0xE0, 0, 64, 0xE0, 127, 127});
    ASSERT_EQ(events.size(), 4);
    EXPECT_EQ(events[0].data1, 60);
    // Seven-bit values start at bit 24: 127 << 24 is 0x7F000000. The 14 bits of a bend start at
    // bit 17, so that their upper seven are in the same place: 64 << 24 equals 8192 << 17.
    EXPECT_EQ(events[0].value, 0x7F000000);
    EXPECT_EQ(events[1].value, 5 << 24);
    EXPECT_EQ(events[2].value >> 17, 8192);
    EXPECT_EQ(events[3].value >> 17, 16383);
    EXPECT_EQ(events[3].sequence, events[0].sequence + 3);
}

TEST(MidiMessage, tellsKindChannelAndValue)
{
    const auto key = eventFromMessage(0x9F, 60, 100);
    EXPECT_TRUE(key.isNoteOn() && !key.isNoteOff());
    // Channels count from 1, so the low half 15 of 0x9F is channel 16, and onChannel(1) gives
    // 0x90.
    EXPECT_EQ(key.channel(), 16);
    EXPECT_EQ(key.value7(), 100);
    EXPECT_EQ(messageOf(key.onChannel(1)), (Bytes {0x90, 60, 100}));

    const auto withoutVelocity = eventFromMessage(0x90, 60, 0);
    EXPECT_TRUE(withoutVelocity.isNoteOff() && !withoutVelocity.isNoteOn());
    EXPECT_TRUE(eventFromMessage(0xB3, 64, 1).isController(midi::Sustain));
    // The number 64 alone is not enough: here it is the key of a note-on.
    EXPECT_FALSE(eventFromMessage(0x93, 64, 1).isController(midi::Sustain));
    EXPECT_EQ(eventFromMessage(0xFA).kind(), midi::Start) << "system messages have no channel to take off";
}

TEST(MidiMessage, leavesOutEndlessExclusiveMessages)
{
    MidiParser parser;
    parser.add(0xF0);
    for (size_t i = 0; i < MidiParser::longestSysEx; ++i)
        EXPECT_FALSE(parser.add(1));
    // The end of a message that grew too long gives no event either; it is dropped whole. The next
    // one is parsed as usual.
    EXPECT_FALSE(parser.add(0xF7));
    EXPECT_TRUE(parse(parser, {0xF0, 0xF7}).size() == 1);
}

TEST(MidiMessageQueue, handsOverMessagesOfAllLengthsInOrder)
{
    constexpr int count = 20'000;
    MidiMessageQueue queue(1000);
    // 7919 and 400 have no common divisor, so each run of 400 messages has all lengths from 0 to
    // 399: 0, 319, 238 and so on.
    const auto lengthOf = [](int number) { return size_t(number * 7919 % 400); };
    std::thread sender([&] {
        for (int i = 0; i < count; ++i) {
            const std::vector<uint8_t> bytes(lengthOf(i), uint8_t(i));
            while (!queue.tryAdd(bytes, {.time = uint64_t(i), .number = -i}))
                std::this_thread::yield();
        }
    });
    // Errors are counted and checked after join(). An ASSERT in the loop would return while the
    // sender is still joinable, which ends the program.
    int wrong = 0;
    for (int i = 0; i < count; ++i) {
        auto message = queue.front();
        for (; !message; message = queue.front())
            std::this_thread::yield();
        wrong += message->label.time != uint64_t(i) || message->label.number != -i
            || message->bytes.size() != lengthOf(i)
            || std::ranges::any_of(message->bytes, [=](uint8_t byte) { return byte != uint8_t(i); });
        queue.pop();
    }
    sender.join();
    EXPECT_EQ(wrong, 0);
    EXPECT_FALSE(queue.front());
    // The queue is empty by now, so this message is refused for its length alone, and trying again
    // would not help.
    EXPECT_FALSE(queue.tryAdd(std::vector<uint8_t>(2000), {}));
}
