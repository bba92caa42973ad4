// How the host's thread and the playing ones hand each other events, changes and errors.
#include <gtest/gtest.h>

#include <thread>

#include "kxaudioengine/Engine/Handoff/ErrorRing.h"
#include "kxaudioengine/Engine/Handoff/EventCells.h"
#include "kxaudioengine/Engine/Handoff/MidiEventQueue.h"
#include "kxaudioengine/Engine/Playing/MDDelayLine.h"

namespace {

MidiRegion note(int key, int velocity, Long length = 0)
{
    // Velocity 0 turns this note-on into a note-off, as MIDI defines it. With a length, the queue
    // adds the end of the note itself.
    return {kAtOnce, length, 0x90, uint8_t(key), uint8_t(velocity), 0};
}

TEST(EventCells, wanderBetweenThreadsInOrder)
{
    EventCells cells;
    EventCellQueue queue;
    std::atomic<bool> done = false;
    Long next = 0;
    std::thread player([&] {
        // `done` is read before the queue. It is set after the last push, so an empty queue seen
        // after it means that nothing more will come.
        while (!done || !queue.isEmpty()) {
            while (EventCell* cell = queue.takeBefore(INT64_MAX)) {
                EXPECT_EQ(cell->first, next++);
                cells.giveBack(cell);
            }
        }
    });
    for (Long i = 0; i < 100000;) {
        // The pool may run dry. Then `i` stays as it is and the loop tries again until the player
        // has given a cell back, so no number is skipped.
        if (EventCell* cell = cells.take()) {
            cell->first = i++;
            queue.push(cell);
        }
    }
    done = true;
    player.join();
    EXPECT_EQ(next, 100000);
}

TEST(EventCells, aChangeThatComesLateWaitsForTheNextStretch)
{
    EventCells cells;
    EventCellQueue queue;
    // This moves the queue's border to 1000, which makes the change at 900 late. Splitting the
    // next stretch at 900 would give -100 frames, so it is handed out with the stretch up to 1064.
    ASSERT_EQ(queue.takeBefore(1000), nullptr);
    EventCell* const late = cells.take();
    late->time = 900;
    queue.push(late);
    EXPECT_EQ(queue.nextTimeBefore(1064), 1064) << "or a plug-in gets a negative number of frames";
    EXPECT_EQ(queue.takeBefore(1064), late);
}

TEST(MidiEventQueue, keepsRoomForNoteOffs)
{
    MidiEventQueue queue(MidiEventQueue::Live);
    int notes = 0;
    while (queue.push(note(60, 100)) == 0)
        ++notes;
    // Starts of notes may fill 768 places. The remaining 256 of the 1024 are kept for ends, so a
    // flood of notes cannot leave others sounding.
    EXPECT_EQ(notes, 768);
    int ends = 0;
    while (queue.push(note(60, 0)) == 0)
        ++ends;
    EXPECT_EQ(ends, 256);
    EXPECT_EQ(queue.push(note(60, 0)), kQueueFullErr);
    queue.first();
    // Only a pop makes room again, and it needs the preceding first() to choose the event.
    queue.pop(true);
    EXPECT_EQ(queue.push(note(60, 0)), 0);
}

TEST(MidiEventQueue, putsTheEndsOfNotesInOrder)
{
    MidiEventQueue queue(MidiEventQueue::Timed);
    constexpr Position start = (int64_t(1) << 32) - 700;  // the ends come when 32 bits have run over
    // The end falls on the last frame of the note, start + 999, and comes ahead of the note that
    // begins on that same frame. That is 2^32 + 299, beyond what 32 bits hold.
    queue.push(note(60, 100, 1000), start);
    queue.push(note(64, 100), start + 500);
    queue.push(note(67, 100), start + 999);
    for (const auto& [time, key, velocity] :
        { std::tuple { 0, 60, 100 }, { 500, 64, 100 }, { 999, 60, 0 }, { 999, 67, 100 } }) {
        const auto* event = queue.first();
        ASSERT_NE(event, nullptr);
        EXPECT_EQ(event->due, start + time);
        EXPECT_EQ(event->data1, key);
        EXPECT_EQ(event->data2, velocity);
        queue.pop(true);
    }
    EXPECT_EQ(queue.first(), nullptr);
    EXPECT_EQ(queue.noteChannels[60], 0);
    // Key 64 was pushed without a length, so no end follows and it still counts as sounding on
    // channel 0. Key 60 has ended and is back to 0.
    EXPECT_EQ(queue.noteChannels[64], 1);
}

TEST(MidiEventQueue, endsOnlyNotesThatSoundWhenItIsCleared)
{
    MidiEventQueue queue(MidiEventQueue::Timed);
    queue.push(note(64, 100), 500);
    ASSERT_NE(queue.first(), nullptr);
    queue.pop(true);

    // Of these three only the end of 64 may stay, because 64 has been played. Key 72 has not
    // sounded yet, so its end goes along with its start. The end that stays is due now instead of
    // at 2000, or the note would hang on.
    queue.push(note(64, 0), 2000);
    queue.push(note(72, 0), 2000);
    queue.push(note(72, 100), 2000);
    EXPECT_EQ(queue.keepOnlyNoteEnds(), 1U);
    ASSERT_NE(queue.first(), nullptr);
    EXPECT_EQ(queue.first()->data1, 64);
    EXPECT_EQ(queue.first()->due, MidiEventQueue::kNow);
    queue.pop(false);
    EXPECT_EQ(queue.first(), nullptr);
    int room = 0;
    while (queue.push(note(60, 100)) == 0)
        ++room;
    EXPECT_EQ(room, 127);
}

TEST(MidiEventQueue, keepsAnEarlierEventThatArrivesWhileAnotherIsPlayed)
{
    MidiEventQueue queue(MidiEventQueue::Timed);
    auto end = note(60, 0);
    end.isLate = true;
    queue.push(end, 100);
    ASSERT_NE(queue.first(), nullptr);
    end.data1 = 64;
    // This event sorts ahead of the one that first() has shown. pop must still remove the shown
    // one, or the end of key 64 would be lost unplayed.
    queue.push(end, 50);
    queue.pop(true);
    ASSERT_NE(queue.first(), nullptr);
    EXPECT_EQ(queue.first()->data1, 64);
}

TEST(MidiEventQueue, takesFromManyThreads)
{
    MidiEventQueue queue(MidiEventQueue::Live);
    std::vector<std::thread> threads;
    std::atomic<int> sent = 0;
    for (int channel = 0; channel < 4; ++channel) {
        threads.emplace_back([&, channel] {
            for (int i = 0; i < 5000; ++i) {
                // Note ends may use the whole queue. A push that finds it full is not counted, so
                // the sum at the end holds even if the reader falls behind.
                auto event = note(i % 128, 0);
                event.status = uint8_t(0x90 | channel);
                if (queue.push(event) == 0)
                    ++sent;
            }
        });
    }
    int received = 0;
    const auto drain = [&] {
        for (; queue.first(); ++received)
            queue.pop(true);
    };
    for (int i = 0; i < 1000; ++i)
        drain();
    for (auto& thread : threads)
        thread.join();
    // Takes what the threads pushed after the last round. Only this thread reads, while four
    // write.
    drain();
    EXPECT_EQ(received, sent);
}

TEST(ErrorRing, losesNothingWhileThereIsRoom)
{
    ErrorRing ring;
    std::atomic<int> written = 0;
    std::vector<std::thread> threads;
    for (int i = 0; i < 3; ++i) {
        threads.emplace_back([&] {
            for (int n = 0; n < 5; ++n, ++written)
                ring.write(-10011);
        });
    }
    for (auto& thread : threads)
        thread.join();
    // The three threads have written 15 errors, which fill the ring. This one finds no room, so
    // the count stays at 15.
    ring.write(-1);
    int read = 0;
    for (; ring.take(); ++read) {
    }
    EXPECT_EQ(read, 15);
}

TEST(DelayLine, delaysWhatPassesThroughIt)
{
    for (const Long delay : { 0, 3, 100 }) {
        MDDelayLine line(kBusStereo);
        ASSERT_EQ(line.SetDelay(delay, true), 0);
        // Starts with silence in the line, which the expected zeros at the beginning need.
        line.clear();
        std::vector<float> sound;
        Long frame = 0;
        for (const Long frames : { 1, 7, 64, 128 }) {
            std::vector<float> block;
            // The samples count 1, 2, 3, so each one tells where it came from: with a delay of 3
            // the output is 0, 0, 0, 1, 2. The blocks are both shorter and longer than the delays,
            // 200 frames in all.
            for (Long i = 0; i < frames; ++i)
                block.push_back(float(++frame));
            // Only the first slot has a buffer, and it serves as input and output at once. The
            // line has to pass over the null ones.
            float* channels[kNumChannelSlots] = { block.data() };
            line.process(channels, channels, frames);
            sound.insert(sound.end(), block.begin(), block.end());
        }
        for (size_t i = 0; i < sound.size(); ++i)
            ASSERT_EQ(sound[i], std::max(0, Long(i) + 1 - delay)) << delay;
    }
}

}  // namespace
