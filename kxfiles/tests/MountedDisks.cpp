/*
 * Checks that a path recorded under another user's mount folder is mapped to the mounted disk of
 * the same name, with a made-up list of disks so that nothing has to be mounted.
 */
#include "kxfiles/Source/MountedDisks.h"

#include <gtest/gtest.h>

#include "platform/testing/TemporaryFolder.h"

namespace {

TEST(MountedDisks, haveTheFilesThatAnotherUserHadOnThem)
{
    const TemporaryFolder folder;
    const auto song = folder.write("bert/Stick/Songs/Last Bus.wav", "la");
    const std::vector<kxfiles::Volume> disks {
        {.name = "System", .root = "/"}, {.name = "Stick", .root = folder.path() / "bert/Stick"}};
    // An empty string stands for no match, so one comparison covers both outcomes.
    const auto found = [&](const char* path) { return filesystem::pathOnDiskOfSameName(path, disks).value_or(""); };
    EXPECT_EQ(found("/media/ann/Stick/Songs/Last Bus.wav"), song);
    EXPECT_EQ(found("/run/media/ann/Stick/Songs/Last Bus.wav"), song);
    EXPECT_EQ(found("/media/ann/Stick/Songs/First Bus.wav"), "");
    EXPECT_EQ(found("/media/ann/Other/Songs/Last Bus.wav"), "");
    EXPECT_EQ(found("/home/ann/Stick/Songs/Last Bus.wav"), "") << "it was on no disk of its own";
}

}  // namespace
