/*
 * Exercises CFileIO with and without its read and write caches, and PMName, which stores names
 * through it. Many tests look from two sides: at what the open object returns and at what
 * contentsOf finds in the file itself, the difference being what a cache still holds. The current
 * position matters throughout, since calls without a position go on from it. A limit on file size
 * stands in for a full disk.
 */
#include "kxfiles/Offered/PMName.h"
#include "kxfiles/Source/CFileIO.h"
#include "platform/testing/ContentsOf.h"
#include "platform/testing/FileSizeLimit.h"
#include "platform/testing/TemporaryFolder.h"

#include <gtest/gtest.h>

#include <numeric>
#include <optional>
#include <sys/stat.h>

namespace {

class BufferedFiles : public testing::Test {
protected:
    // A file whose bytes count up.
    CFileRef counting(size_t size) const
    {
        // Byte i is i modulo 256, so a value tells its place in the file: byte 105 is 'i'.
        std::string contents(size, '\0');
        std::iota(contents.begin(), contents.end(), '\0');
        return CFileRef(folder.write("counting", contents).c_str());
    }

    // Gives the bytes or the status as text, so that both outcomes compare with a string. A byte
    // that a successful Read did not fill would show as a question mark.
    static std::string read(CFileIO& file, int64_t position, int32_t count)
    {
        std::string result(size_t(count), '?');
        const auto status = file.Read(result.data(), position, count);
        return status == kFileOk ? result : "status " + std::to_string(status);
    }

    TemporaryFolder folder;
};

TEST_F(BufferedFiles, onlyFilesOpen)
{
    CFileIO file;
    EXPECT_EQ(file.OpenRead(CFileRef(folder.path().c_str()), 0), kFileBadParameter);
    EXPECT_FALSE(file.IsValid());
    EXPECT_EQ(file.OpenRead(CFileRef("/dev/zero"), 0), kFileBadParameter) << "it would never end";
    EXPECT_EQ(file.OpenRead(CFileRef((folder.path() / "none").c_str()), 0), kFileNotFound);
    EXPECT_FALSE(file.IsValid());
    char byte = 0;
    EXPECT_NE(file.Read(&byte, 0, 1), kFileOk);
    EXPECT_NE(file.Write(&byte, 1), kFileOk);

    const auto there = counting(10);
    // OpenRead drops the read-write flag and keeps the rest, which leaves mode 2.
    EXPECT_EQ(file.OpenRead(there, CFileIO::kReadWrite | 2), kFileOk);
    EXPECT_EQ(file.openMode(), 2U);
    EXPECT_TRUE(file == there);
    EXPECT_NE(file.Write(&byte, 1), kFileOk) << "open for reading only";
    EXPECT_EQ(file.Open(file, CFileIO::kReadWrite), kFileOk) << "the same file, named by itself";
    EXPECT_EQ(file.Write(&byte, 1), kFileOk);
    EXPECT_EQ(file.Close(), kFileOk);
    EXPECT_FALSE(file.IsValid());
}

TEST_F(BufferedFiles, aNamedPipeKeepsNobodyWaiting)
{
    const auto pipe = folder.path() / "pipe";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    // An ordinary open of a pipe for reading waits until somebody opens it for writing, and nobody
    // does here.
    CFileIO file(CFileRef(pipe.c_str()), CFileIO::kReadOnly);
    char byte = 0;
    EXPECT_NE(file.Read(&byte, 0, 1), kFileOk);
}

TEST_F(BufferedFiles, theReadCacheServesWhatItHolds)
{
    const auto there = counting(4100);
    CFileIO file(there, CFileIO::kReadOnly);
    file.SetCache(4096);
    const auto first = read(file, 100, 10);
    // Changes the file behind the open object, so that old bytes can come from the cache alone and
    // an x from the file.
    std::ofstream(there.GetPath(), std::ios::binary) << std::string(4100, 'x');
    EXPECT_EQ(first[5], char(105));
    EXPECT_EQ(read(file, 105, 10), std::string("ijklmnopqr")) << "from the cache";
    EXPECT_EQ(read(file, 0, 4100), std::string(4100, 'x')) << "past it";

    file.SetCache(4096);
    EXPECT_EQ(read(file, 4000, 100), std::string(100, 'x')) << "near the end";
    EXPECT_EQ(read(file, 4000, 101), "status -39");
    EXPECT_EQ(read(file, 4095, 5), std::string(5, 'x'));
    EXPECT_EQ(read(file, -1, 5), "status -40");

    char own[16];
    // The caller's array now serves as the cache: a read of 3 bytes from 10 fills it to its last
    // place. It goes out of scope before the file object, so it is detached again below.
    file.SetCache(own, sizeof(own));
    EXPECT_EQ(read(file, 10, 3), "xxx");
    EXPECT_EQ(own[15], 'x');
    file.SetCache(nullptr, 0);
    EXPECT_EQ(read(file, 10, 3), "xxx");
}

TEST_F(BufferedFiles, nothingIsReadWithoutABuffer)
{
    CFileIO file(counting(10), CFileIO::kReadOnly);
    EXPECT_EQ(file.Read(nullptr, 4, 0), kFileOk);
}

TEST_F(BufferedFiles, readsSeeWhatWaitsInTheWriteCache)
{
    const auto there = counting(100);
    CFileIO file(there, CFileIO::kReadWrite);
    file.SetCache(64);
    ASSERT_EQ(file.SetWCache(32), kFileOk);
    // Fills the read cache with the old start of the file, which the pending digits have to cover
    // in a later read.
    EXPECT_EQ(read(file, 0, 2), std::string("\0\1", 2));

    EXPECT_EQ(file.Write("0123456789", 10), kFileOk);
    EXPECT_EQ(contentsOf(there.GetPath())[0], '\0') << "still waits";
    EXPECT_EQ(file.position(), 10);
    EXPECT_EQ(read(file, 0, 12), "0123456789\x0A\x0B");
    char next = 0;
    // The positioned read before did not move the current position, which is still 10.
    EXPECT_EQ(file.Read(&next, 1), kFileOk);
    EXPECT_EQ(next, 10) << "reading goes on where writing stopped";

    // The bytes land at 11-13, and Z at 0 leaves the position alone. The 40 dashes exceed the 32
    // bytes of the cache and take 14-53. The last word follows at 54-56, and UnRead(1) steps back
    // so that D replaces its d.
    EXPECT_EQ(file.Write("abc", 3), kFileOk);
    EXPECT_EQ(file.Write("Z", 0, 1), kFileOk);
    EXPECT_EQ(file.Write(std::string(40, '-').data(), 40), kFileOk) << "does not fit";
    EXPECT_EQ(file.Write("end", 3), kFileOk);
    EXPECT_EQ(file.UnRead(1), kFileOk);
    EXPECT_EQ(file.Write("D", 1), kFileOk);
    EXPECT_EQ(file.Close(), kFileOk);
    EXPECT_EQ(contentsOf(there.GetPath()).substr(0, 58),
        "Z123456789\x0A"
        "abc"
            + std::string(40, '-') + "enD\x39");

    EXPECT_EQ(file.Open(there, 0), kFileOk);
    EXPECT_EQ(file.Read(&next, 1), kFileOk);
    // One byte was read, so two steps back would lead to -1; the position stops at 0.
    EXPECT_EQ(file.UnRead(2), kFileBeforeStart);
    EXPECT_EQ(file.position(), 0);
}

TEST_F(BufferedFiles, theLengthCountsPendingBytesAndCutsAfterThem)
{
    const auto there = counting(4);
    CFileIO file(there, CFileIO::kReadWrite);
    file.SetWCache(32);
    file.Write("abcdefgh", 8);
    EXPECT_EQ(file.GetEOF(), 8);
    // The cut falls among the pending bytes and takes the position back from 8 to 6. X becomes
    // byte 6, and growing to 10 adds three zeros.
    EXPECT_EQ(file.SetEOF(6), kFileOk);
    EXPECT_EQ(file.Write("X", 1), kFileOk) << "at the new end";
    EXPECT_EQ(file.SetEOF(10), kFileOk);
    EXPECT_EQ(file.Close(), kFileOk);
    EXPECT_EQ(contentsOf(there.GetPath()), std::string("abcdefX\0\0\0", 10));
}

TEST_F(BufferedFiles, bytesThatCannotBeWrittenAreReported)
{
    const auto there = counting(10), other = CFileRef(folder.write("other", "other").c_str());
    // Leaves 15 bytes waiting for places 1 to 15; with a limit of 10 bytes the last six of them
    // cannot be written.
    const auto pend = [&](CFileIO& file) {
        file.Open(there, CFileIO::kReadWrite);
        file.SetWCache(32);
        char first = 0;
        file.Read(&first, 1);
        file.Write("123456789abcdef", 15);
    };
    CFileIO closed, reopened, positioned;
    pend(closed);
    pend(reopened);
    pend(positioned);

    std::optional<FileSizeLimit> fullDisk(10);
    // The calls run in this order. Each one has to write pending bytes and reports that failure,
    // yet still does its own work: one file closes, another opens, and Z is written.
    const auto closeStatus = closed.Close(), openStatus = reopened.Open(other, 0), writeStatus = positioned.Write("Z", 0, 1);
    const auto growStatus = positioned.SetEOF(100);
    fullDisk.reset();

    EXPECT_EQ(closeStatus, kFileTooLarge);
    EXPECT_FALSE(closed.isOpen());
    EXPECT_EQ(openStatus, kFileTooLarge);
    EXPECT_TRUE(reopened == other);
    EXPECT_EQ(writeStatus, kFileTooLarge);
    EXPECT_EQ(contentsOf(there.GetPath())[0], 'Z') << "written all the same";
    EXPECT_EQ(growStatus, kFileTooLarge);
    // The pending bytes stayed in the cache through the failures, so Close can still write them.
    EXPECT_EQ(positioned.Close(), kFileOk) << "the disk has room again";
    EXPECT_EQ(contentsOf(there.GetPath()), "Z123456789abcdef");
}

TEST_F(BufferedFiles, theTailMovesBothWays)
{
    constexpr int kSize = 200'000;  // more than one block
    const auto there = counting(kSize);
    const auto before = contentsOf(there.GetPath());
    CFileIO file(there, CFileIO::kReadWrite);
    // The old and new places of the tail overlap across blocks. Moving up has to copy from the end
    // and moving down from the start, or bytes would be overwritten before they are read. A shift
    // of 50 cannot go unseen, since the contents repeat after 256.
    EXPECT_EQ(file.BlockMove(100, 150), kFileOk);
    EXPECT_EQ(file.GetEOF(), kSize + 50);
    EXPECT_EQ(contentsOf(there.GetPath()).substr(0, 100) + contentsOf(there.GetPath()).substr(150), before);
    EXPECT_EQ(file.BlockMove(150, 100), kFileOk);
    EXPECT_TRUE(contentsOf(there.GetPath()) == before);

    EXPECT_EQ(file.BlockMove(kSize + 7, kSize - 10), kFileOk);
    EXPECT_EQ(file.GetEOF(), kSize - 10) << "a tail that would begin past the end is empty";
    file.Open(there, 0);
    EXPECT_EQ(file.BlockMove(1, 0), kFileNotOpenForWriting);
}

TEST_F(BufferedFiles, theChecksumCoversTheFileFromItsStart)
{
    const CFileRef there(folder.write("check", "123456789").c_str());
    CFileIO file(there, 0);
    // This is the well-known CRC-32 of the nine digits. The call leaves the position at the end,
    // which is why the next one gives no sum.
    EXPECT_EQ(file.CRC(), 0xCBF43926U);
    EXPECT_EQ(file.CRC(), 0xFFFFFFFFU) << "not from anywhere else";
    file.Open(CFileRef(folder.write("empty").c_str()), 0);
    EXPECT_EQ(file.CRC(), 0U);
}

TEST_F(BufferedFiles, namesKeepTheirLength)
{
    const CFileRef there(folder.write("names").c_str());
    CFileIO file(there, CFileIO::kReadWrite);
    // With true the length takes two bytes, with false four, highest byte first. 65536 is one more
    // than two bytes can hold, and that name adds nothing to the file.
    EXPECT_EQ(PMName("ab").ToFile(file, true), kFileOk);
    EXPECT_EQ(PMName("long").ToFile(file, false), kFileOk);
    EXPECT_EQ(PMName().ToFile(file, false), kFileOk);
    EXPECT_EQ(PMName(std::string(65536, 'x')).ToFile(file, true), kFileBadParameter);
    EXPECT_EQ(contentsOf(there.GetPath()), std::string("\0\2ab\0\0\0\4long\0\0\0\0", 16));

    file.Open(there, 0);
    PMName name;
    EXPECT_EQ(name.FromFile(file, true), kFileOk);
    EXPECT_EQ(name.name(), "ab");
    EXPECT_EQ(name.FromFile(file, false), kFileOk);
    EXPECT_EQ(name.FromFile(file, false), kFileOk);
    EXPECT_EQ(name.name(), "long") << "an empty name leaves it";

    // The literal is split because the last \x escape would take a and b as further hex digits.
    file.Open(CFileRef(folder.write("huge", std::string("\x7F\xFF\xFF\xFF" "ab\xFF\xFF\xFF\xFF", 10)).c_str()), 0);
    EXPECT_EQ(name.FromFile(file, false), kFileEnd) << "longer than the file";
    // The failure left the position behind the length. Four steps back reach the start, and 6
    // bytes lead to the second length, 0xFFFFFFFF, which throws instead of giving a status.
    file.UnRead(4);
    char skipped[6];
    file.Read(skipped, 6);
    EXPECT_THROW(name.FromFile(file, false), PMNameException);
}

TEST(Names, fallIntoElements)
{
    // A separator at the start is dropped, one at the end adds nothing, and two in a row enclose
    // an empty element. In "//" the first is dropped and the second ends an empty element.
    const auto split = [](std::string_view name) {
        std::vector<PMName> elements;
        PMName(name).GetElements('/', elements);
        std::string joined;
        for (const auto& element : elements)
            joined += "[" + element.name() + "]";
        return joined;
    };
    EXPECT_EQ(split("/a//b/"), "[a][][b]");
    EXPECT_EQ(split("a"), "[a]");
    EXPECT_EQ(split("//"), "[]");
    EXPECT_EQ(split("/"), "");
}

}  // namespace
