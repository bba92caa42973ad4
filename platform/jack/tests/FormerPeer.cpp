#include "platform/jack/FormerPeer.h"

#include <gtest/gtest.h>

namespace {

// A port that leaves loses its connections one by one before it has gone, and the client may look in between.
TEST(FormerPeer, mayGetAgainWhatItLostAsItLeft)
{
    constexpr uint64_t second = 1'000'000;
    for (const bool wasLongBefore : {false, true}) {
        FormerPeer recorder({"Corvina:out", "system:capture_1"});
        recorder.update({"Corvina:out"}, {"Corvina:out"}, 60 * second);
        EXPECT_TRUE(recorder.remembersTakenOff());
        if (wasLongBefore) {
            recorder.update({"Corvina:out"}, {"Corvina:out"}, 62 * second);
            EXPECT_FALSE(recorder.remembersTakenOff());
        }
        recorder.leave();
        recorder.update({"system:capture_1"}, {"Corvina:out"}, 70 * second);
        EXPECT_EQ(recorder.hasOtherConnections(), wasLongBefore);
    }
}

}  // namespace
