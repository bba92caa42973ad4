/*
 * Checks that a search for the next setting gives up when rejecting files takes long, and that the
 * next press goes on behind those already tried.
 */
#include "pelionpro/core/PlugIns/NeighbourSetting.h"

#include <gtest/gtest.h>

#include <chrono>
#include <string>
#include <thread>
#include <vector>

// As large files in a folder to which others can write.
TEST(NeighbourSetting, isFoundBehindManyThatAreSlowlyRejected)
{
    const std::vector<std::string> paths {"First", "a", "b", "c", "d", "e", "Last"};
    int loads = 0;
    const auto load = [&](const std::string& path) {
        ++loads;
        std::this_thread::sleep_for(std::chrono::milliseconds(path == "Last" ? 0 : 400));
        return path == "Last";
    };
    int presses = 1;
    while (!loadNeighbourSetting(paths, "First", 1, load) && presses < 10)
        ++presses;
    EXPECT_GT(presses, 1);
    // a to e and Last are six; First is where the search starts.
    EXPECT_EQ(loads, 6) << "none is tried again";
}
