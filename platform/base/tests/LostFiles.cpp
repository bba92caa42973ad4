/*
 * Tests the search for files that are no longer found under the path that was noted for them.
 * likeNamed goes through a path and gives the spelling that is on the disk, whichever way its
 * accents are encoded, while find also tries other mount points and the present home folder. Both
 * work with real files in temporary folders. Two of the tests put thousands of lookups through one
 * LostFiles against the clock.
 */
#include "platform/base/LostFiles.h"

#include <gtest/gtest.h>

#include <chrono>

#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/TemporaryFolder.h"

TEST(LostFiles, areFoundInEitherFormOfTheirAccents)
{
    const TemporaryFolder folder;
    const auto findEquivalent = [](const std::filesystem::path& path) { return LostFiles().likeNamed(path).path; };
    // Composed, ö is the one character U+00F6. Decomposed, it is an o followed by U+0308. The ß
    // and the dash have a single form and are the same in both.
    const std::string composedName = "Gr\u00F6\u00DFe \u2013 \u00C9t\u00E9",
                      decomposed = "Gro\u0308\u00DFe \u2013 E\u0301te\u0301";
    // The folder and the file in it both carry the name, so each part of the path has to be
    // matched by itself, in either direction.
    for (const auto& [stored, wanted] : {std::pair {composedName, decomposed}, {decomposed, composedName}}) {
        const std::filesystem::path file = folder.write(stored + "/" + stored + ".wav", "sound");
        EXPECT_EQ(findEquivalent(folder.path() / wanted / (wanted + ".wav")), file);
        EXPECT_EQ(findEquivalent(file), file);
        // No such file exists, but its folder does: the folder gets its stored spelling and the
        // last part stays as it was asked for.
        EXPECT_EQ(findEquivalent(folder.path() / wanted / "Ete.wav"), file.parent_path() / "Ete.wav");
        // Otherwise the next round would find both spellings side by side, and the path it asks
        // for would exist as it is.
        std::filesystem::remove_all(file.parent_path());
    }
    // A lone FF byte is not valid UTF-8. It has to pass through unchanged.
    EXPECT_EQ(composed("\xFF"), "\xFF");
    EXPECT_EQ(findEquivalent("\u00E9"), "\u00E9");
    EXPECT_EQ(findEquivalent(""), "");
}

// As a stranger's concert can have them in a few kilobytes. They would take minutes.
TEST(LostFiles, areSoonMissedThousandsOfTimesAmongThousandsOfOthers)
{
    constexpr int numFiles = 5000;
    const TemporaryFolder folder;
    for (int i = 0; i < numFiles; ++i)
        folder.write("Se\u0301rie " + std::to_string(i), "");
    const auto start = std::chrono::steady_clock::now();
    // One object answers all the lookups. Comparing each of the 50,000 names with each of the
    // 5,000 files would take 250 million comparisons.
    LostFiles files;
    for (int i = 0; i < 10 * numFiles; ++i)
        files.likeNamed(folder.path() / ("\u00C9t\u00E9 " + std::to_string(i)));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
    const auto last = "rie " + std::to_string(numFiles - 1);
    lookAnew();
    EXPECT_EQ(files.likeNamed(folder.path() / ("S\u00E9" + last)).path, folder.path() / ("Se\u0301" + last));
}

TEST(LostFiles, areSoonMissedInThousandsOfFolders)
{
    const auto start = std::chrono::steady_clock::now();
    LostFiles files;
    // The number in front gives each path a first folder of its own within a round. With the
    // accent, a path has 1300 times 3 bytes and up to 3 more, 3903 at most, which is still below
    // Linux's limit of 4096.
    for (const std::string name : {"/a", "/\u00E9"}) {
        for (int i = 0; i < 100; ++i) {
            std::string path = "/" + std::to_string(i);
            for (int depth = 0; depth < 1300; ++depth)
                path += name;
            EXPECT_EQ(files.likeNamed(path).path, path);
        }
    }
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
}

TEST(LostFiles, areFoundOnADiskThatAnotherUserHasPluggedIn)
{
    const TemporaryFolder folder;
    const auto song = folder.write("bert/Stick/Songs/Last Bus.wav", "la");
    // The disks are passed in, so the result does not depend on what is mounted here. An empty
    // path stands for a miss.
    const auto find = [&](const char* path) {
        return LostFiles({folder.path() / "bert/Stick"}).find(path, "", "").value_or("");
    };
    EXPECT_EQ(find("/media/ann/Stick/Songs/Last Bus.wav"), song);
    EXPECT_EQ(find("/run/media/ann/Stick/Songs/Last Bus.wav"), song);
    EXPECT_EQ(find("/media/ann/Stick/Songs/First Bus.wav"), "");
    // The user's name in the path may differ, but the disk's name has to be the same: Other is not
    // Stick.
    EXPECT_EQ(find("/media/ann/Other/Songs/Last Bus.wav"), "");
    EXPECT_EQ(find("/home/ann/Stick/Songs/Last Bus.wav"), "") << "it was on no disk of its own";
}

TEST(LostFiles, areFoundInTheHomeFolderOfTheSameUserWithAnotherName)
{
    const TemporaryFolder home;
    const EnvironmentVariable moved {"HOME", home.path()};
    lookAnew();
    const auto song = home.write("Music/Songs/Last Bus.wav", "la");
    // With an empty list of disks, a hit can only come from the home folder.
    const auto find = [](const char* path) { return LostFiles({}).find(path, "", "").value_or(""); };
    EXPECT_EQ(find("/home/ann/Music/Songs/Last Bus.wav"), song);
    const auto summer = home.write("Music/E\u0301te\u0301.wav", "la");
    EXPECT_EQ(find("/home/ann/Music/\u00C9t\u00E9.wav"), summer) << "copied by way of a Mac's disk";
    // The home folder is exchanged and the rest of the path is kept. Songs lies in Music here, so
    // it is not found directly below home.
    EXPECT_EQ(find("/home/ann/Songs/Last Bus.wav"), "");
    EXPECT_EQ(find("/home/Last Bus.wav"), "");
}
