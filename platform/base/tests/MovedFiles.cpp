/*
 * Tests how a path that a file once had leads to the one it has now. presentPath gives the answer
 * from two sources: moves that rememberMovedFile was told of, and files that a FollowedFile
 * follows through their open descriptor. What they learn is kept outside of these objects, so it
 * also holds for later calls. A file that exists at the path asked for comes before any remembered
 * move.
 */
#include "platform/base/MovedFiles.h"

#include <fcntl.h>
#include <gtest/gtest.h>

#include "platform/base/OpenFile.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

TEST(MovedFiles, keepTheirNewPathWhileTheirDiskIsUnplugged)
{
    const TemporaryFolder folder;
    const auto old = folder.path() / "Ann", disk = folder.path() / "Bert", drawer = folder.path() / "Drawer";
    folder.write("Bert/Song.wav", "la");
    rememberMovedFile(old, disk);
    // This lookup does more than check: it sees the song on the disk, and the answer after the
    // disk has gone rests on that.
    EXPECT_EQ(presentPath(old / "Song.wav"), disk / "Song.wav");
    rename(disk, drawer);
    EXPECT_EQ(presentPath(old / "Song.wav"), disk / "Song.wav");
    EXPECT_EQ(presentPath(old / "Other.wav"), old / "Other.wav") << "it was never seen on the disk";
    // Now a song lies at the old path again, and it wins over the remembered move.
    rename(drawer, old);
    EXPECT_EQ(presentPath(old / "Song.wav"), old / "Song.wav");
}

TEST(MovedFiles, areNotMistakenForThoseThatHadTheirPathBefore)
{
    const TemporaryFolder folder;
    const auto fresh = folder.path() / "New Folder", may = folder.path() / "May", june = folder.path() / "June";
    folder.write("New Folder/Intro.wav", "la");
    folder.write("New Folder/Song.wav", "la");
    rename(fresh, may);
    rememberMovedFile(fresh, may);
    folder.write("New Folder/Song.wav", "la la");
    rename(fresh, june);
    // The same old path now has two moves. Song.wav is in both folders and the later move counts,
    // whereas Intro.wav is only in May, so the earlier move must not be forgotten.
    rememberMovedFile(fresh, june);
    EXPECT_EQ(presentPath(fresh / "Song.wav"), june / "Song.wav");
    EXPECT_EQ(presentPath(fresh / "Intro.wav"), may / "Intro.wav");
}

TEST(MovedFiles, areFollowedWhileTheyAreOpen)
{
    const TemporaryFolder folder;
    const auto old = folder.write("Take.wav", "la"), solo = (folder.path() / "Solo.wav").string();
    struct stat status {};
    const Descriptor open(openFile(old, O_RDONLY, status));
    {
        const FollowedFile followed(old, open.get());
        EXPECT_EQ(presentPath(old), old);
        std::filesystem::rename(old, solo);
        EXPECT_EQ(presentPath(old), solo);
        // A new file has taken the old path, so the path means this one and no longer the open
        // file.
        folder.write("Take.wav", "another one");
        EXPECT_EQ(presentPath(old), old);
        // With nothing left at the old path, the answer below has to come from what was remembered
        // while the file was followed.
        std::filesystem::remove(old);
    }
    EXPECT_EQ(presentPath(old), solo) << "undo can open it again";

    // A new mix has replaced the file, which still fades out. Its descriptor gets a lower number.
    const auto song = folder.write("Song.wav", "la"), tour = (folder.path() / "Tour.wav").string();
    Descriptor lower(openFile(solo, O_RDONLY, status));
    const Descriptor former(openFile(song, O_RDONLY, status));
    const FollowedFile fading(song, former.get());
    std::filesystem::remove(song);
    folder.write("Song.wav", "la la");
    // Opening a file takes the lowest free descriptor number. Closing this one frees a number
    // below former's, which mix then gets.
    lower = Descriptor(-1);
    const Descriptor mix(openFile(song, O_RDONLY, status));
    ASSERT_LT(mix.get(), former.get());
    const FollowedFile playing(song, mix.get());
    std::filesystem::rename(song, tour);
    // Two files are followed under the same path, and the one that was opened later decides,
    // whatever the order of their descriptors.
    EXPECT_EQ(presentPath(song), tour);

    const auto deleted = folder.write("Deleted.wav", "la");
    const Descriptor rest(openFile(deleted, O_RDONLY, status));
    const FollowedFile followed(deleted, rest.get());
    std::filesystem::remove(deleted);
    // Linux shows the path of an open file that was deleted with " (deleted)" at its end. A real
    // file of that name must not be taken for the new place.
    folder.write("Deleted.wav (deleted)", "not as the system means it");
    EXPECT_EQ(presentPath(deleted), deleted);
}

}  // namespace
