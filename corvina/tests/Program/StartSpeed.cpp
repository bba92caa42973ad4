/*
 * Measures how long a saved concert takes from the program's start until a key is heard, with a
 * thread that plays the key while the program loads.
 */
#include "corvina/tests/Program/RunningProgram.h"
#include "platform/testing/Benchmark.h"

namespace {

using namespace stage;

TEST(StartSpeed, aConcertSoundsAtTheFirstKey)
{
    RunningProgram program;
    program.openConcert();
    const auto path = program.saveAs("Songs.concert");
    ASSERT_EQ(program.quit(), 0);

    // Somebody tries the same key again and again meanwhile.
    Milliseconds time {};
    std::atomic<bool> isHeard = false;
    std::jthread player([&](const std::stop_token& stop) {
        time = timeOf([&] {
            while (program.sound.left() < silence && !stop.stop_requested()) {
                program.keyboard.play({0x90, 69, 100});
                std::this_thread::sleep_for(std::chrono::milliseconds(20));
            }
        });
        // If the assertion below fails, the thread's destructor asks it to stop, and the loop ends
        // without a sound. The time is read only after join().
        isHeard = !stop.stop_requested();
    });
    program.start({path});
    ASSERT_TRUE(eventually([&] { return isHeard.load(); }));
    player.join();
    reportTime("From the start to the first sound", time, std::chrono::seconds(2));
}

}  // namespace
