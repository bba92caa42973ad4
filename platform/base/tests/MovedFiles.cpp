#include "platform/base/MovedFiles.h"

#include <gtest/gtest.h>

#include "platform/testing/TemporaryFolder.h"

namespace {

TEST(MovedFiles, keepTheirNewPathWhileTheirDiskIsUnplugged)
{
    const TemporaryFolder folder;
    const auto old = folder.path() / "Ann", disk = folder.path() / "Bert", drawer = folder.path() / "Drawer";
    folder.write("Bert/Song.wav", "la");
    rememberMovedFile(old, disk);
    EXPECT_EQ(presentPath(old / "Song.wav"), disk / "Song.wav");
    rename(disk, drawer);
    EXPECT_EQ(presentPath(old / "Song.wav"), disk / "Song.wav");
    EXPECT_EQ(presentPath(old / "Other.wav"), old / "Other.wav") << "it was never seen on the disk";
    rename(drawer, old);
    EXPECT_EQ(presentPath(old / "Song.wav"), old / "Song.wav");
}

}  // namespace
