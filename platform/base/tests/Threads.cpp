/*
 * Tests what the engine's threads are built on: real-time threads, guards against calls that hang,
 * semaphores and the clock. HangWatch::call runs a function on the calling thread and gives false
 * if it had to end it, after which the thread goes on. FileWait does the like for waits on files
 * within its scope. A RealTimeThread has finished its function when its scope ends, so results are
 * read after the block. Several tests depend on real processor time or signals and are left out
 * under sanitizers that get in their way.
 */
#include <dlfcn.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <link.h>
#include <sched.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <array>
#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <limits>
#include <thread>
#include <utility>

#include "platform/base/Clock.h"
#include "platform/base/Descriptor.h"
#include "platform/base/FileWait.h"
#include "platform/base/HangWatch.h"
#include "platform/base/RealTimeThread.h"
#include "platform/base/Sanitizers.h"
#include "platform/base/Semaphore.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// Half the smallest ordinary number: 0 where denormals are off.
float halfOfSmallest()
{
    // Volatile keeps the compiler from dividing in advance, which would miss how the processor is
    // set when this runs.
    volatile float smallest = std::numeric_limits<float>::min();
    return smallest / 2;
}

TEST(RealTimeThread, ComputesWithoutDenormalsAndLeavesOtherThreadsAlone)
{
    // The function can't give -1, so the check below also shows that the thread has run.
    std::atomic<float> there = -1;
    {
        // Linux keeps 15 letters of a thread's name. A longer one must not keep the thread from
        // starting.
        RealTimeThread thread("a name that is longer than fifteen letters", 5, [&] { there = halfOfSmallest(); });
    }
    EXPECT_EQ(there, 0.0f);
    // How denormals are treated is set for each thread, so the real-time thread must have changed
    // nothing here.
    EXPECT_GT(halfOfSmallest(), 0.0f);
    {
        const DenormalsOff denormalsOff;
        EXPECT_EQ(halfOfSmallest(), 0.0f);
    }
    EXPECT_GT(halfOfSmallest(), 0.0f);
}

#if !CORVINA_THREAD_SANITIZER  // which holds signals back
TEST(HangWatch, endsWhatNeverReturnsAndTheThreadGoesOn)
{
    std::atomic<int> numEnded = 0;
    std::atomic<bool> isBusy = true;
    Semaphore never;
    const auto end = [&](auto hang) {
        return std::thread([&, hang] {
            // Set before the hang, because ending the call must not undo it. The check after the
            // call depends on this.
            const DenormalsOff denormalsOff;
            HangWatch hanging, quick;
            // Adds 1 if the call was ended and 0 if it returned.
            numEnded += !hanging.call(hang);
            EXPECT_EQ(halfOfSmallest(), 0.0f);
            int done = 0;
            // A call that returns in time gives true, also on a thread where another call has just
            // been cut off.
            EXPECT_TRUE(quick.call([&] { ++done; }));
            EXPECT_EQ(done, 1);
        });
    };
    // The four hang in different ways: asleep in the system, computing without any call, waiting
    // for a semaphore, and asleep with a loader address on the stack.
    std::array threads {
        end([] {
            while (true)
                sleepMicroseconds(1'000'000);
        }),
        end([&] {
            // Nobody clears isBusy. It is atomic, so the compiler may not assume that the loop
            // ends.
            while (isBusy) {}
        }),
        end([&] { never.wait(); }),
        // The dynamic loader leaves its addresses on the stack, though it has not called this.
        end([&] {
            // An address within the loader, kept in this frame. Finding it on the stack must not
            // be taken as a sign that the loader is at work and the call has to be spared.
            const volatile auto address = _r_debug.r_ldbase;
            const uint64_t start = microsecondsNow();
            while (isBusy && address != 0) {
                sleepMicroseconds(1'000'000);
                // Reports the hang if the watch has not ended it within ten seconds.
                EXPECT_LT(microsecondsNow() - start, 10'000'000U);
            }
        }),
    };
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(numEnded, std::ssize(threads));
}

TEST(FileWait, endsForPipesThatSomebodyHasPutInAFilesPlace)
{
    const TemporaryFolder folder;
    const auto pipe = folder.path() / "sound.wav";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    const auto canRead = [&] {
        // Without a writer it is fopen that waits. With one that stays silent, fopen returns and
        // fgetc waits. Ended waits give no file or EOF, so both come out as false.
        std::FILE* const file = std::fopen(pipe.c_str(), "rb");
        const bool hasContents = file && std::fgetc(file) != EOF;
        if (file)
            std::fclose(file);
        return hasContents;
    };
    {
        const FileWait wait;
        EXPECT_FALSE(canRead()) << "nobody writes into it";
        EXPECT_TRUE(wait.wasEnded());
    }
    // Opened for both directions, a pipe on Linux does not wait for the other side. While this is
    // open, readers wait for data instead of seeing the end.
    const Descriptor writer(::open(pipe.c_str(), O_RDWR | O_CLOEXEC));
    {
        const FileWait wait;
        EXPECT_FALSE(canRead()) << "somebody could write into it, but does not";
        EXPECT_TRUE(wait.wasEnded());
    }
    // The pipe holds these bytes until they are read, so the next read has nothing to wait for.
    ASSERT_EQ(::write(writer.get(), "sound", 5), 5);
    const FileWait wait;
    EXPECT_TRUE(canRead());
    EXPECT_FALSE(wait.wasEnded());
}

// As a sampler that opens many files on a slow disk.
TEST(FileWait, leavesShortWaitsAlone)
{
    constexpr uint64_t second = 1'000'000;
    const TemporaryFolder folder;
    const auto pipe = folder.path() / "sound.wav";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    // Every 30 ms this opens the writing end for a moment, which lets a waiting reader through.
    // O_NONBLOCK makes the open fail if nobody is reading, so the thread can't get stuck here and
    // sees the request to stop.
    const std::jthread disk([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            sleepMicroseconds(30'000);
            const Descriptor writer(::open(pipe.c_str(), O_WRONLY | O_NONBLOCK | O_CLOEXEC));
        }
    });
    // One wait spans four seconds of opening. The waits add up to far more than any one of them,
    // and the sum must not count as a hang.
    const FileWait wait;
    const uint64_t begin = microsecondsNow();
    for (uint64_t now = begin; now < begin + 4 * second;) {
        const Descriptor file(::open(pipe.c_str(), O_RDONLY | O_CLOEXEC));
        // Takes the time before the open out of now and puts in the time after it. An open may
        // fail only if it took more than a second.
        const uint64_t before = std::exchange(now, microsecondsNow());
        ASSERT_TRUE(file.isOpen() || now > before + second);
    }
}

// Two threads share a processor, and the other one gets nearly all of its time.
TEST(HangWatch, waitsForWhatGetsNoProcessor)
{
    HangWatch watch;
    std::atomic<bool> isDone = false;
    cpu_set_t processor;
    CPU_ZERO(&processor);
    // Both threads are tied to the processor that this one is on, so that they have to share it.
    CPU_SET(sched_getcpu(), &processor);
    const auto share = [&](int policy, auto work) {
        return std::thread([&, policy, work] {
            // The priority has to be 0 for both of the policies used here.
            const sched_param none {};
            ASSERT_EQ(sched_setaffinity(0, sizeof(processor), &processor), 0);
            ASSERT_EQ(sched_setscheduler(0, policy, &none), 0);
            work();
        });
    };
    const auto compute = [&] {
        while (!isDone) {}
    };
    std::atomic<bool> hasReturned = false;
    // Next to an ordinary thread, an idle one gets only a sliver of the processor. Four seconds go
    // by while it has hardly computed, so elapsed time alone must not end the call.
    std::thread starving = share(SCHED_IDLE, [&] { hasReturned = watch.call(compute); });
    std::thread busy = share(SCHED_OTHER, compute);
    std::this_thread::sleep_for(std::chrono::seconds(4));
    isDone = true;
    busy.join();
    starving.join();
    EXPECT_TRUE(hasReturned);
}
#endif

#if !CORVINA_THREAD_SANITIZER && !CORVINA_ADDRESS_SANITIZER  // which have a memory of their own
TEST(HangWatch, leavesTheMemoryToOthers)
{
    // Should one of the threads fail, it stays behind.
    static std::array<HangWatch, 4> watches;
    static std::atomic<int> numFree = 0;
    const auto useMemory = [] {
        // Volatile keeps the compiler from dropping the pair of calls as useless.
        void* volatile memory = std::malloc(10'000);
        std::free(memory);
    };
    for (HangWatch& watch : watches) {
        std::thread([&watch, useMemory] {
            const bool hasEnded = watch.call([&] {
                while (true) {
                    useMemory();
                    // A short stretch outside of the allocator, where the call can be ended
                    // without leaving one of its locks held.
                    for (volatile int i = 0; i < 50; i = i + 1) {}
                }
            });
            // Would block if the call had been cut off while it held a lock of the allocator. Only
            // threads that get past this are counted.
            useMemory();
            numFree += !hasEnded;
        }).detach();
    }
    EXPECT_TRUE(eventually([] { return numFree == std::ssize(watches); })) << numFree;
}

// Without the dynamic loader, no thread could be started any more.
TEST(HangWatch, leavesTheLoaderToOthers)
{
    const auto compute = [] {
        for (volatile int i = 0; i < 100'000; i = i + 1) {}
    };
    static void (*const uses[])() = {
        // Reading its pages for the first time takes most of the time, also where the loader calls the library.
        [] {
            // Loading and closing a library both take the loader's lock, so a thread that is cut
            // off in here would leave it held.
            if (void* library = dlopen("libutil.so.1", RTLD_NOW))
                dlclose(library);
        },
        [] {
            const auto look = [](dl_phdr_info*, size_t, void*) {
                // The loader holds its lock while it calls this. Computing here makes it likely
                // that the time runs out just then.
                for (volatile int i = 0; i < 100'000; i = i + 1) {}
                return 1;
            };
            dl_iterate_phdr(look, nullptr);
        },
    };
    // Should one of the threads fail, it stays behind.
    static std::array<HangWatch, std::size(uses)> watches;
    static std::atomic<int> numFree = 0;
    for (size_t i = 0; i < watches.size(); ++i) {
        std::thread([=] {
            // Unlike in the test before, the result is negated here: true means that the watch has
            // ended the call.
            const bool hasEnded = !watches[i].call([=] {
                while (true) {
                    uses[i]();
                    compute();  // can be aborted
                }
            });
            // A new thread has to do this. The loader's lock lets its owner in again, so the old
            // thread would not notice that it was still held.
            std::thread(uses[0]).join();
            numFree += hasEnded;
        }).detach();
    }
    EXPECT_TRUE(eventually([] { return numFree == std::ssize(watches); })) << numFree;
}

TEST(RealTimeThread, OutlivesOverloads)
{
    const auto neverSleep = [] {
        // The microseconds that a real-time thread may compute without sleeping. Past the soft
        // limit the system sends SIGXCPU, past the hard one it kills the process. The loop below
        // computes for 500,000, five times as long.
        constexpr rlimit limit {.rlim_cur = 100'000, .rlim_max = 100'000};
        setrlimit(RLIMIT_RTTIME, &limit);
        outliveOverloads();
        becomeRealTime(1);
        for (const uint64_t end = microsecondsNow() + 500'000; microsecondsNow() < end;) {}
        _exit(0);
    };
    // Runs in a child process, so the limit and the real-time priority do not stay with the test
    // program.
    EXPECT_EXIT(neverSleep(), testing::ExitedWithCode(0), "");
}
#endif

TEST(RealTimeThread, RunsWhenThePriorityIsRefused)
{
    // Linux's highest real-time priority is 99, so 1000 is refused whatever rights the user has.
    EXPECT_FALSE(becomeRealTime(1000));
    bool ran = false;
    {
        RealTimeThread thread("playing", 1000, [&] { ran = true; });
    }
    EXPECT_TRUE(ran);
}

// The number that is handed over is no atomic: the semaphore alone has to order the accesses.
TEST(Semaphore, HandsOverInEitherDirection)
{
    Semaphore asked;
    Semaphore answered;
    int number = 0;
    constexpr int rounds = 10'000;
    std::thread other([&] {
        for (int i = 0; i < rounds; ++i) {
            // The wait may run out after a millisecond if the other thread is slow, so it is
            // repeated until the post arrives.
            while (!asked.waitFor(1'000)) {
            }
            ++number;
            answered.post();
        }
    });
    for (int i = 0; i < rounds; ++i) {
        // Between answered.wait() and asked.post() the other thread leaves the number alone. It
        // has answered i times by now and added 1 each time.
        ASSERT_EQ(number, i);
        asked.post();
        answered.wait();
    }
    other.join();
}

TEST(Semaphore, WaitsNoLongerThanAsked)
{
    // Starts with one post to take, so the first tryWait succeeds and the second finds nothing.
    Semaphore semaphore(1);
    EXPECT_TRUE(semaphore.tryWait());
    EXPECT_FALSE(semaphore.tryWait());
    const auto start = microsecondsNow();
    EXPECT_FALSE(semaphore.waitFor(20'000));
    EXPECT_GE(microsecondsNow() - start, 20'000U);
}

TEST(Clock, CountsSixtyTicksASecond)
{
    const auto ticks = ticksNow();
    const auto start = microsecondsNow();
    sleepTicks(6);
    // Six ticks at sixty a second are 100,000 microseconds. Only lower bounds are checked, as a
    // busy machine may wake the thread later.
    EXPECT_GE(microsecondsNow() - start, 100'000U);
    EXPECT_GE(ticksNow() - ticks, 6U);
}

}  // namespace
