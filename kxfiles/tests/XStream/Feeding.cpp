// Reads on the feeder thread, and what happens to them when streams close, files change and the thread stops.
#include "kxfiles/tests/XStream/Streams.h"

#include <atomic>
#include <future>
#include <numeric>
#include <thread>

#include "kxfiles/Source/XStream/Frames/XStreamConverterPool.h"
#include "kxfiles/Source/XStream/Frames/XStreamFeederQueue.h"
#include "platform/audio/codecs/AudioConverter.h"
#include "platform/base/Clock.h"
#include "platform/base/Semaphore.h"
#include "platform/testing/Eventually.h"

using namespace streamtest;

namespace {

// An asynchronous read of mono floats, which runs `onCompletion` on the feeder thread.
struct PendingRead {
    // The request points at this object and at its frames, so the object must neither move nor be
    // destroyed before `done` is posted.
    OSStatus start(XStreamRef stream, int64_t position)
    {
        XStreamFrameRequest request {
            .position = position, .requestCount = uint32_t(frames.size()), .refCon = this, .buffer = frames.data()};
        request.completion = [](void* reference) {
            auto& read = *static_cast<PendingRead*>(reference);
            // `done` is posted last because the thread waiting for it may destroy the read at
            // once.
            read.onCompletion();
            read.done.post();
        };
        return XStreamReadFrames(stream, &request);
    }

    // 9 cannot come from the ramp, so a frame that still has it was never written.
    std::vector<float> frames = std::vector<float>(100, 9);
    std::function<void()> onCompletion = [] {};
    Semaphore done;
};

class Feeding : public StreamTest {
protected:
    // The count stays below 32768, so every frame number fits a 16-bit sample and is exact as a
    // float.
    static constexpr int16_t kFrames = 20000;

    // Each frame is its own number.
    Feeding()
    {
        std::vector<int16_t> ramp(kFrames);
        std::iota(ramp.begin(), ramp.end(), int16_t(0));
        Stream(file, "WAVE", shorts(44100, 1)).write(ramp, 1);
    }

    // What a float client reads at a position: the 16-bit sample divided by 32768.
    static float frameAt(int64_t position) { return float(position) / 32768; }

    // Keeps the feeder thread busy until `release` is posted.
    void blockFeeder(const Stream& stream)
    {
        blocker.onCompletion = [this] {
            blocked.post();
            release.wait();
        };
        ASSERT_EQ(blocker.start(stream.ref, 0), 0);
        // Returns only when the feeder is inside the completion, so whatever a test starts next is
        // sure to queue behind it. The test has to post `release`, or the feeder waits for ever.
        blocked.wait();
    }

    const std::string file = path("ramp.wav");
    const Format client = floats(44100, 1);
    PendingRead blocker;
    Semaphore blocked, release;
};

}  // namespace

TEST_F(Feeding, framesBeyondTheEndAreSilenceAndTheNextReadIsInItsPlace)
{
    Stream stream(file, client);
    PendingRead read;
    // 100 frames are requested from the last one, 19999, so one is sound and 99 are filled with
    // silence.
    ASSERT_EQ(read.start(stream.ref, kFrames - 1), 0);
    read.done.wait();
    EXPECT_EQ(read.frames[0], frameAt(kFrames - 1));
    EXPECT_EQ(std::ranges::count(read.frames, 0.0F), 99);

    EXPECT_EQ(stream.read(kFrames - 10, 10, 1).size(), 10U);
    EXPECT_EQ(stream.status, 0);
    // Eleven frames from 19990 are one too many. The caller gets the 10 that exist with kFileEnd,
    // and the next read starts with a fresh status.
    EXPECT_EQ(stream.read(kFrames - 10, 11, 1).size(), 10U);
    EXPECT_EQ(stream.status, kFileEnd);
    EXPECT_EQ(stream.read(5, 1, 1), std::vector {frameAt(5)});
    EXPECT_EQ(stream.status, 0);
    for (const auto& [position, status] :
        {std::pair<int64_t, OSStatus>(INT64_MAX, kFileEnd), {-1, kFileBadParameter}}) {
        EXPECT_TRUE(stream.read(position, 1, 1).empty());
        EXPECT_EQ(stream.status, status);
    }
}

TEST_F(Feeding, aLongReadWithoutConversionIsFilled)
{
    const auto samples = chirps(100'000, 1);
    write("long.wav", "WAVE", client, samples);
    Stream stream(path("long.wav"), client);
    // The client's format is the file's own, so there is no converter and the samples must come
    // back exactly.
    EXPECT_EQ(stream.get<AudioConverter*>(kXStreamAudioConverter), nullptr);
    EXPECT_EQ(stream.read(0, 100'000, 1), samples);
}

TEST_F(Feeding, aFileThatIsCutEndsInAStatusAndSilence)
{
    for (const auto& format : {shorts(44100, 1), linearPCM(44100, 1, 8, 0)}) {
        std::filesystem::copy_file(file, path("cut.wav"));
        Stream stream(path("cut.wav"), format);
        // Leaves 100 frames of 2 bytes behind the 4096 bytes of header, plus half a frame that
        // must not be counted.
        std::filesystem::resize_file(path("cut.wav"), 4096 + 2 * 100 + 1);
        // The open stream can go on reading a file whose name is gone, and the name has to be free
        // for the copy in the next round.
        std::filesystem::remove(path("cut.wav"));
        std::vector<uint8_t> frames(200 * format.bytesPerFrame, 9);
        XStreamFrameRequest request {.requestCount = 200, .buffer = frames.data()};
        EXPECT_EQ(XStreamReadFrames(stream.ref, &request), kFileEnd);
        EXPECT_EQ(request.actualCount, 100U);
        // Silence is 128 in unsigned 8-bit samples and 0 in 16-bit ones; the buffer was filled
        // with 9 beforehand.
        EXPECT_EQ(frames.back(), format.bitsPerChannel == 8 ? 128 : 0);
    }
}

TEST_F(Feeding, readsOfAClosedStreamAreCompletedWithoutTouchingTheirBuffers)
{
    const Stream other(file, client);
    blockFeeder(other);
    Stream stream(file, client);
    const XStreamRef stale = stream.ref;
    PendingRead read;
    // The feeder is held by the other stream, so this read is still queued when its own stream
    // closes.
    ASSERT_EQ(read.start(stream.ref, 500), 0);
    EXPECT_EQ(stream.close(), 0);
    release.post();
    read.done.wait();
    // The completion has run, yet the buffer keeps its 9: after a close the caller's memory is
    // left alone.
    EXPECT_EQ(read.frames[0], 9);

    // A stream opened now might take the place of the closed one, and the stale reference must not
    // reach it.
    const Stream newer(file, client);
    EXPECT_EQ(read.start(stale, 0), kFileBadParameter);
    EXPECT_EQ(XStreamClose(stale), kXStreamClosing);
}

TEST_F(Feeding, aCallerWhoWaitsComesAfterTheReadsThatWereQueuedBefore)
{
    Stream stream(file, client);
    blockFeeder(stream);
    auto reading = std::async(std::launch::async, [&] { return stream.read(3, 1, 1); });
    // The feeder is still blocked, so a read that had overtaken the queue would be finished by
    // now.
    EXPECT_EQ(reading.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
    release.post();
    EXPECT_EQ(reading.get(), std::vector {frameAt(3)});
}

TEST_F(Feeding, closingWaitsForTheReadThatIsRunning)
{
    Stream stream(file, client);
    blockFeeder(stream);
    std::atomic<bool> isClosed = false;
    // The closing thread sets the flag only when close() returns 0, so the flag stays false as
    // long as the running read holds it up.
    const std::jthread closer([&] { isClosed = stream.close() == 0; });
    EXPECT_TRUE(staysTrue([&] { return !isClosed; }));
    release.post();
    EXPECT_TRUE(eventually([&] { return isClosed.load(); }));
}

TEST_F(Feeding, aCompletionRoutineMayReadAndCloseItsStream)
{
    Stream stream(file, client);
    PendingRead read;
    read.onCompletion = [&] {
        // This runs on the feeder thread itself. A read or a close that waited here for the feeder
        // would never return.
        EXPECT_EQ(stream.read(7, 1, 1), std::vector {frameAt(7)});
        EXPECT_EQ(stream.close(), 0);
    };
    ASSERT_EQ(read.start(stream.ref, 0), 0);
    read.done.wait();
}

TEST_F(Feeding, stoppingServesWhatIsQueuedAndRefusesTheRest)
{
    Stream stream(file, client);
    blockFeeder(stream);
    // The blocker has already left the queue, so exactly kCapacity reads fill it and one more has
    // to wait. The vector gets its full size at once because a started read must not move.
    std::vector<PendingRead> reads(XStreamFeederQueue::kCapacity);
    for (int64_t position = 0; auto& read : reads)
        ASSERT_EQ(read.start(stream.ref, position++), 0);
    PendingRead oneTooMany;
    auto waiting = std::async(std::launch::async, [&] { return oneTooMany.start(stream.ref, 0); });
    EXPECT_EQ(waiting.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);

    auto stopping = std::async(std::launch::async, XStreamFinalize);
    // The waiting caller is refused while the feeder is still blocked, since `release` is posted
    // only afterwards. Reads already in the queue are served before the stop is complete.
    EXPECT_EQ(waiting.get(), kXStreamNotRunning);
    release.post();
    EXPECT_EQ(stopping.get(), 0);
    for (int64_t position = 0; const auto& read : reads)
        ASSERT_EQ(read.frames[0], frameAt(position++));

    EXPECT_TRUE(stream.read(3, 1, 1).empty());
    EXPECT_EQ(stream.status, kXStreamNotRunning);
    EXPECT_EQ(XStreamReInitialize(0), 0);
    // The stream was not closed by the stop and goes on after the restart.
    EXPECT_EQ(stream.read(3, 1, 1), std::vector {frameAt(3)});
}

TEST_F(Feeding, hundredsOfStreamsAreOpenedReadAndClosedFromSeveralThreads)
{
    write("aac.caf", "caff", {.sampleRate = 48000, .formatID = kFormatAAC, .channelsPerFrame = 1}, chirps(5000, 1));
    const auto work = [&] {
        for (int i = 0; i < 80; ++i) {
            const bool isRamp = i % 4 != 0;
            Stream stream(isRamp ? file : path("aac.caf"), client);
            std::array<PendingRead, 4> reads;
            // The feeder is being restarted meanwhile, so a start may be refused. No completion
            // follows then, and `done` is posted by hand so that the wait below ends.
            for (auto& read : reads)
                if (read.start(stream.ref, i * 10) != 0)
                    read.done.post();
            if (const auto frames = stream.read(i, 1, 1); isRamp && stream.status == 0)
                EXPECT_EQ(frames[0], frameAt(i));
            PendingRead last;
            const bool isQueued = last.start(stream.ref, 0) == 0;
            // The client format changes while reads may still be queued or running on the stream.
            EXPECT_EQ(stream.set(kXStreamClientFormat, floats(22050, 1)), 0);
            auto rival = std::async(std::launch::async, XStreamClose, stream.ref);
            // Two threads close the same stream. One gets 0 and the other kXStreamClosing, in
            // either order, so the sum is always kXStreamClosing.
            EXPECT_EQ(stream.close() + rival.get(), kXStreamClosing);
            for (auto& read : reads)
                read.done.wait();
            if (isQueued)
                last.done.wait();
        }
    };
    const std::jthread threads[] = {std::jthread(work), std::jthread(work), std::jthread(work), std::jthread(work)};
    // The restarts run against the four working threads, which are joined when the test ends.
    for (int i = 0; i < 20; ++i) {
        EXPECT_EQ(XStreamPreroll(), 0);
        EXPECT_EQ(XStreamReInitialize(0), 0);
    }
}

TEST_F(Feeding, thePoolFreesIdleConvertersAndReadingGoesOn)
{
    auto& pool = XStreamConverterPool::Shared();
    XStreamInitialize(kXStreamUseConverterPool);
    XStreamInitialize(0);
    Stream stream(file, floats(48000, 1));
    // The pool is still on after the second initialization without the flag: the converter belongs
    // to the pool, so its bit rate cannot be set.
    EXPECT_EQ(stream.set(kXStreamBitRate, 64000U), kXStreamPooledConverter);
    EXPECT_EQ(stream.get<AudioConverter*>(kXStreamAudioConverter), nullptr);
    pool.SetOn(false);  // so that the stream shows its converter
    const auto hasConverterAfter = [&](uint64_t microseconds) {
        // The time is handed to the sweep, so a converter can be made to look idle without any
        // waiting.
        for (int entry = 0; entry < 2; ++entry)
            pool.Sweep(microsecondsNow() + microseconds);
        return stream.get<AudioConverter*>(kXStreamAudioConverter) != nullptr;
    };

    const auto expected = stream.read(0, 2000, 1);
    // Leaves the stream in the middle of the sound, at frame 1000. After the converter has been
    // freed, the read from there must match the second half of the unbroken read exactly.
    stream.read(0, 1000, 1);
    EXPECT_TRUE(hasConverterAfter(0));
    EXPECT_FALSE(hasConverterAfter(XStreamConverterPool::kIdleMicroseconds + 1));
    EXPECT_EQ(stream.read(1000, 1000, 1), std::vector(expected.begin() + 1000, expected.end()));
}
