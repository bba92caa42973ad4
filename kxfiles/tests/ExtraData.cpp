// Chunks, side files and overviews that are kept with audio files.
#include <sys/fsuid.h>
#include <unistd.h>

#include "kxfiles/Offered/CFileUtilData.h"
#include "kxfiles/Offered/OverviewStorage.h"
#include "kxfiles/Source/CFileUtil.h"
#include "kxfiles/Source/CopyFile.h"
#include "kxfiles/Source/MDOverview.h"
#include "kxfiles/Source/ResourceFork.h"
#include "kxfiles/tests/XStream/Streams.h"
#include "platform/testing/FileSizeLimit.h"

using bytes::fourCC;
using namespace std::chrono_literals;
namespace fs = std::filesystem;

using namespace streamtest;

namespace {

constexpr uint32_t kID = fourCC("abcd");
const std::vector<uint8_t> kData {1, 2, 3};
// It has no chunks, so what belongs to it must go into a side file.
const std::string kMP3 = "ID3" + zeros(100);

// The 2000 bytes of sound are 1000 frames of 16 bit mono. They start at 12 + 24 + 8 = 44 if
// nothing is put before them.
std::string wave(const std::string& before = {}, const std::string& after = {})
{
    return waveFile(waveFormat(1, 1, 16, 44100) + before + waveChunk("data", std::string(2000, '\x40')) + after);
}
// The size of the data chunk, 2004, counts the four bytes of the edit count 7 in front of the
// samples. An overview written to this file repeats that 7.
std::string caf(const std::string& chunks = {})
{
    return big("caff", 0x10000, "desc", int64_t(32), 44100.0, "lpcm", 0, 2, 1, 1, 16, chunks, "data", int64_t(2004), 7,
        zeros(2000));
}

class ExtraData : public testing::Test {
protected:
    CFileRef at(const std::string& name) const { return CFileRef((folder.path() / name).c_str()); }
    CFileRef make(const std::string& name, const std::string& contents) const
    {
        return CFileRef(folder.write(name, contents).c_str());
    }
    // Eight bytes of header, then a pair of lowest and highest value for every 256 frames begun:
    // 1000 frames need four pairs.
    static std::vector<char> overviewOf1000() { return {0, 0, 0, 0, 0, 0, 0, 0, -1, 2, -3, 4, -5, 6, -127, 127}; }
    // A missing overview and one without points both give an empty list.
    static std::vector<char> pointsOf(const std::optional<std::vector<char>>& overview)
    {
        return overview ? std::vector(overview->begin() + sizeof(OVERVIEW), overview->end()) : std::vector<char>();
    }

    TemporaryFolder folder;
};

TEST_F(ExtraData, chunksLeaveTheSoundAsFfmpegHearsIt)
{
    // Sound of an odd length, and files that were written without going back to their sizes.
    const std::string names[] = {"a.wav", "a.aif", "a.caf", "streamed.caf", "streamed.wav"};
    // One sound of 0.01 seconds has 441 frames, so with 8 bits in mono its length is odd. The
    // streamed files go through pipes, where ffmpeg can't return to fill in the sizes.
    const auto there = "cd " + folder.path().string() + " && ffmpeg -v error ";
    outputOf(there
        + "-f lavfi -i sine=d=0.01 -c:a pcm_u8 a.wav -c:a pcm_s8 a.aif a.caf -f caf pipe:3 -c:a pcm_u8 -f wav "
          "pipe:4 3>streamed.caf 4>streamed.wav");
    // Gives one line for each file, with the hash of its stream.
    const auto checksums = [&] {
        std::string inputs, maps;
        for (int index = 0; const auto& name : names) {
            inputs += " -i " + name;
            maps += " -map " + std::to_string(index++);
        }
        return outputOf(there + inputs + maps + " -f streamhash -");
    };
    const auto before = checksums();
    // Without this, a failed ffmpeg would print nothing before and after, and the comparisons
    // below would hold for no reason.
    ASSERT_EQ(std::ranges::count(before, '\n'), 5);

    for (const auto& name : names) {
        CAudioFileIO file(at(name), CFileIO::kReadWrite);
        // The second call replaces a chunk of 50 bytes by one of 3, so the file has to cope with a
        // chunk that shrinks. Finding kData afterwards shows that the nines are gone.
        EXPECT_EQ(file.AddChunk(kID, std::vector<uint8_t>(50, 9), true), kChunkDone) << name;
        EXPECT_EQ(file.AddChunk(kID, kData, true), kChunkDone) << name;
        CChunkData chunk;
        EXPECT_EQ(file.FindChunk(kID, chunk), kChunkDone) << name;
        EXPECT_EQ(chunk.data, kData) << name;
    }
    EXPECT_EQ(checksums(), before);
    for (const auto& name : names) {
        CAudioFileIO file(at(name), CFileIO::kReadWrite);
        EXPECT_EQ(file.RemoveChunk(kID), kFileOk) << name;
        CChunkData chunk;
        EXPECT_EQ(file.FindChunk(kID, chunk), kChunkNone) << name;
    }
    EXPECT_EQ(checksums(), before);
}

TEST_F(ExtraData, ofTwoChunksTheLastCountsButInCAFTheFirst)
{
    CChunkData chunk;
    // The first chunk stands before the sound, has an odd length and no pad byte; the second
    // stands behind it. Removing takes out both, and the sound moves back by 9 bytes, from 53 to
    // 44. The open file must know the new offset too, or later reads would start at the wrong
    // place.
    CAudioFileIO file(make("a.wav", wave("abcd" + little(1) + "1", waveChunk("abcd", "2"))), CFileIO::kReadWrite);
    file.FindChunk(kID, chunk);
    EXPECT_EQ(chunk.data, std::vector<uint8_t> {'2'});
    EXPECT_EQ(file.RemoveChunk(kID), kFileOk);
    EXPECT_EQ(contentsOf(file.GetPath()), wave());
    EXPECT_EQ(file.info().dataOffset, 44);

    const auto second = big("abcd", int64_t(1), "2");
    file.Open(make("a.caf", caf(big("abcd", int64_t(1), "1") + second)), CFileIO::kReadWrite);
    file.FindChunk(kID, chunk);
    EXPECT_EQ(chunk.data, std::vector<uint8_t> {'1'});
    // Here just the first chunk goes, and the second one then stands in its place.
    EXPECT_EQ(file.RemoveChunk(kID), kFileOk);
    EXPECT_EQ(contentsOf(file.GetPath()), caf(second));
}

TEST_F(ExtraData, chunksFollowEachOtherWithAndWithoutAPadByte)
{
    // The chunk starts at 38 and has 8 + 3 bytes, so the next one is at 50 with a pad byte and at
    // 49 without. A walk that trusts the rule of even positions would miss the second form.
    const auto aiff = [](const std::string& odd) {
        return aiffFile(aiffCommon(1, 16, 44100) + "odd " + big(3U) + odd + aiffSound(20));
    };
    // It claims 900 bytes that aren't there. The chunk is still reported, and the walk then ends
    // at the end of the file and not beyond it.
    const auto tooLong = aiffFile(aiffCommon(1, 16, 44100) + "odd " + big(900U));
    const struct {
        std::string contents;
        std::vector<std::pair<int64_t, uint32_t>> chunks;
    } cases[] = {
        {wave(waveChunk("odd ", "123")), {{12, fourCC("fmt ")}, {36, fourCC("odd ")}, {48, fourCC("data")}}},
        {wave("odd " + little(3U) + "123"), {{12, fourCC("fmt ")}, {36, fourCC("odd ")}, {47, fourCC("data")}}},
        {aiff("123" + zeros(1)), {{12, fourCC("COMM")}, {38, fourCC("odd ")}, {50, fourCC("SSND")}}},
        {aiff("123"), {{12, fourCC("COMM")}, {38, fourCC("odd ")}, {49, fourCC("SSND")}}},
        {tooLong, {{12, fourCC("COMM")}, {38, fourCC("odd ")}}},
    };
    for (const auto& c : cases) {
        CAudioFileIO file(make("a", c.contents), CFileIO::kReadOnly);
        std::vector<std::pair<int64_t, uint32_t>> chunks;
        CAudioFileIO::ChkHeader header {};
        int32_t error = 0;
        // Position 0 starts the walk. After that each call needs the position and header of the
        // chunk before, from which it works out the next place; one header can serve as input and
        // output.
        int64_t position = file.NextChunkHeader(0, header, &header, &error);
        for (; error == kFileOk; position = file.NextChunkHeader(position, header, &header, &error))
            chunks.emplace_back(position, header.id);
        EXPECT_EQ(chunks, c.chunks) << &c - cases;
        EXPECT_EQ(position, std::ssize(c.contents)) << &c - cases;
    }
}

// Either the chunk is added with all else kept, or the file stays byte for byte as it was.
TEST_F(ExtraData, addingAChunkLosesNothing)
{
    const auto added = waveChunk("abcd", "\1\2\3");
    // A tag of 128 bytes at the end of the file. It must stay the last thing there, so the new
    // chunk goes between the sound and the tag.
    const auto tag = "TAG" + zeros(125);
    // The size in the first header is zero, as in a file that was never finished. Its chunks can't
    // be walked with certainty, so nothing is written.
    const auto withoutSize = wave().replace(4, 4, zeros(4));
    const struct {
        std::string before;
        int32_t status;
        std::string after;
    } cases[] = {
        {wave({}, waveChunk("last", "x")), kChunkDone, wave({}, waveChunk("last", "x" + zeros(1)) + added)},
        {wave() + tag, kChunkDone, wave({}, added) + tag},
        {withoutSize, kChunkNoWalk, withoutSize},
        {kMP3, kChunkNone, kMP3},
    };
    for (const auto& c : cases) {
        CAudioFileIO file(make("a", c.before), CFileIO::kReadWrite);
        EXPECT_EQ(file.AddChunk(kID, kData, true), c.status);
        EXPECT_TRUE(contentsOf(file.GetPath()) == c.after) << &c - cases;
    }
    CChunkData chunk;
    // The chunk claims nearly 2 GB but has two bytes. The claim must be held against the file
    // before room is made for the data.
    CAudioFileIO claiming(make("b.wav", wave({}, "abcd" + little(0x7FFFFFF0) + "xx")), CFileIO::kReadOnly);
    EXPECT_EQ(claiming.FindChunk(kID, chunk), kChunkBadData);
    EXPECT_EQ(claiming.AddChunk(kID, kData, false), kChunkNotWritable);
}

TEST_F(ExtraData, aWrongChunkSizeCostsNoSound)
{
    // The chunk claims the rest of the file, with the sound in it.
    for (const auto& damaged : {wave("abcd" + little(5000)), caf(big("abcd", int64_t(5000)))}) {
        // Believing the 5000 bytes would cut away the 2000 bytes of sound behind the chunk's
        // header. So it is neither removed nor replaced, and the file keeps its contents.
        CAudioFileIO file(make("a", damaged), CFileIO::kReadWrite);
        EXPECT_EQ(file.RemoveChunk(kID), kChunkBadData);
        EXPECT_EQ(file.AddChunk(kID, kData, true), kChunkNotReplaced);
        EXPECT_TRUE(contentsOf(file.GetPath()) == damaged);
    }

    // A recording that was cut off has more sound than its header says.
    auto uncounted = wave();
    // With a size of 0 the samples would be taken for the next chunk header, so a chunk must not
    // be put there.
    bytes::storeLittle(&uncounted[uncounted.find("data") + 4], uint32_t(0));
    CAudioFileIO file;
    for (const auto& unfinished : {caf() + std::string(100, '\x90'), uncounted}) {
        file.Open(make("b", unfinished), CFileIO::kReadWrite);
        EXPECT_EQ(file.AddChunk(kID, kData, true), kChunkNoWalk);
        EXPECT_TRUE(contentsOf(file.GetPath()) == unfinished);
    }

    // A chunk behind the sound that was cut off is replaced.
    file.Open(make("c", wave({}, "abcd" + little(5000) + "xx")), CFileIO::kReadWrite);
    // All that this chunk can claim lies behind the sound, so nothing but its own two bytes is
    // lost.
    EXPECT_EQ(file.AddChunk(kID, kData, true), kChunkDone);
    EXPECT_TRUE(contentsOf(file.GetPath()) == wave({}, waveChunk("abcd", "\1\2\3")));
}

TEST_F(ExtraData, dataGoIntoAChunkOrASideFile)
{
    // Stands in for a change of byte order: 1, 2, 3 must lie in the file as 3, 2, 1 and come back
    // as they were given.
    const auto reverse = [](void* data, int32_t size, int8_t) {
        std::ranges::reverse(std::span(static_cast<char*>(data), size_t(size)));
    };
    for (const auto& file : {make("a.wav", wave()), make("b.mp3", kMP3)}) {
        CChunkData chunk {.data = kData, .id = kID}, read {.data = {}, .id = kID};
        EXPECT_EQ(CFileUtilAddData(file, chunk, "xyz", 0, reverse), kFileOk);
        // The side file has the name of the sound with the other extension. It exists just for the
        // MP3; the WAVE file takes the data as a chunk.
        EXPECT_TRUE(
            contentsOf(std::string(at("b.xyz").Exists() ? at("b.xyz") : file)).find("\3\2\1") != std::string::npos);
        EXPECT_EQ(CFileUtilReadData(file, read, "xyz", reverse), kFileOk);
        EXPECT_EQ(read.data, kData);
        EXPECT_EQ(CFileUtilRemoveData(file, kID, "xyz"), kFileOk);
        EXPECT_EQ(CFileUtilReadData(file, read, "xyz", reverse), -1);
    }
    // With this extension the side file would be the sound itself, and removing the data would
    // delete it.
    EXPECT_EQ(CFileUtilRemoveData(at("b.mp3"), kID, "mp3"), kFileBadParameter);

    make("b.xyz", "old");
    CChunkData large {.data = std::vector<uint8_t>(5000), .id = kID};
    // The sound file has 2044 bytes and fits, but 5000 more don't. A failed write must leave the
    // sound as it was and the old side file in place.
    const FileSizeLimit fullDisk(3000);
    EXPECT_EQ(CFileUtilAddData(at("a.wav"), large, "xyz", 0, nullptr), kChunkNotWritten);
    EXPECT_TRUE(contentsOf(std::string(at("a.wav"))) == wave());
    EXPECT_EQ(CFileUtilAddData(at("b.mp3"), large, "xyz", 0, nullptr), kFileTooLarge);
    EXPECT_EQ(contentsOf(std::string(at("b.xyz"))), "old");
}

TEST_F(ExtraData, aBounceKeepsItsOverviewWhenItIsMoved)
{
    fs::create_directory(folder.path() / "elsewhere");
    for (const auto type : {fourCC("WAVE"), fourCC("AIFF"), fourCC("caff"), fourCC("Sd2f")}) {
        for (const int32_t bits : {8, 16}) {
            SCOPED_TRACE(big(type) + std::to_string(bits));
            const auto bounce = at(big(type) + std::to_string(bits));
            std::vector<char> overview(overviewSize(300));
            MDOverview builder(&overview);
            CAudioFileIO file;
            ASSERT_EQ(file.CreateAndOpen(bounce, 0, kBusMono, bits, 44100, type), kFileOk);
            file.setOverview(&builder);
            for (int32_t frame = 0; frame < 300; ++frame) {
                // The value changes at frame 256, where the second pair of the overview starts.
                // The pairs include zero, so they are 0 and 64, then -32 and 0.
                const int8_t narrow = frame < 256 ? 64 : -32;
                // Scaled by 256, so that both widths have the same overview and read the same as
                // 16 bits: 64 becomes 0x4000 and -32 becomes 0xE000.
                const auto wide = int16_t(narrow * 256);
                ASSERT_EQ(file.WriteData(bits == 8 ? static_cast<const void*>(&narrow) : &wide, frame, 1), kFileOk);
            }
            file.Close();
            EXPECT_EQ(WriteOverviewToAudioFile(bounce, *builder.Finalize(), 300), kFileOk);

            CFileRef moved;
            // Both the overview and the sound are read from the new place, so all that belongs to
            // the file has to move with it, wherever its format keeps it.
            EXPECT_EQ(CFileUtilMove(at("elsewhere"), bounce, &moved), kFileOk);
            EXPECT_EQ(pointsOf(ReadOverviewFromAudioFile(moved, 300)), (std::vector<char> {0, 64, -32, 0}));
            file.Open(moved, CFileIO::kReadOnly);
            uint8_t samples[4] = {};
            // Frames 255 and 256 are the last of the first value and the first of the second.
            EXPECT_EQ(file.ReadInt(samples, 255, 2, 16, true), kFileOk);
            EXPECT_EQ(std::string(samples, samples + 4), big(0x4000E000));
        }
    }
}

TEST_F(ExtraData, anOverviewHoldsWhileTheFileKeepsItsDate)
{
    for (const auto& file : {make("a.wav", wave()), make("b.mp3", kMP3), make("c.sd2", zeros(2000))}) {
        const std::string path(file);
        // A date a year back shows whether writing the overview restores it, since a write alone
        // would set it to now.
        const auto date = fs::last_write_time(path) - 24h * 365;
        // From 4 seconds earlier to 6 seconds later the overview holds, and so it does after
        // exactly one hour. The last entry must be a stale one: it removes b.ovw, which may no
        // longer exist when the third file is checked.
        for (const auto& [shift, holds] :
            {std::pair(0s, true), {6s, true}, {7s, false}, {-4s, true}, {-5s, false}, {3600s, true}, {86400s, false}}) {
            SCOPED_TRACE(path + " " + std::to_string(shift.count()));
            fs::last_write_time(path, date);
            auto overview = overviewOf1000();
            EXPECT_EQ(WriteOverviewToAudioFile(file, overview, 1000), kFileOk);
            EXPECT_TRUE(fs::last_write_time(path) == date);
            EXPECT_EQ(at("b.ovw").Exists(), path.ends_with("mp3"));
            fs::last_write_time(path, date + shift);
            EXPECT_EQ(ReadOverviewFromAudioFile(file, 1000) == overview, holds);
            // With the old date back the overview would hold again, so a missing one proves that
            // the read before deleted it.
            fs::last_write_time(path, date);
            EXPECT_EQ(ReadOverviewFromAudioFile(file, 1000).has_value(), holds);  // a stale one was removed
        }
        // Four pairs cover at most 1024 frames, and 2000 need eight.
        auto tooShort = overviewOf1000();
        WriteOverviewToAudioFile(file, tooShort, 2000);
        EXPECT_FALSE(ReadOverviewFromAudioFile(file, 2000));
    }
}

TEST_F(ExtraData, overviewsOfOtherFormsAreConverted)
{
    // The chunk holds 16 bit pairs of lowest and highest value, of which the upper byte is kept:
    // 0xFF000200 is -1 and 2. The three pairs are -1 and 2, -3 and 1, -5 and 6.
    const auto pairs = [](uint32_t framesPerPair) {
        return caf(big("ovvw", int64_t(20), 0, framesPerPair, 0xFF000200, 0xFD000100, 0xFB000600));
    };
    // At 128 frames two pairs join into one: the lower of -1 and -3, the higher of 2 and 1. What
    // the file doesn't cover is zero. At 512 frames a pair is used twice. Zero frames must be
    // refused before anything is divided by them. In "ovwf" the higher value comes first, so the
    // bytes of a pair are swapped, and one pair is too few for 1000 frames.
    const std::pair<std::string, std::vector<char>> cases[] = {
        {pairs(128), {-3, 2, -5, 6, 0, 0, 0, 0}},
        {pairs(512), {-1, 2, -1, 2, -3, 1, -3, 1}},
        {pairs(0), {}},
        {wave(waveChunk("ovwf", zeros(28) + "\2\1\4\3\6\5\7\7")), {1, 2, 3, 4, 5, 6, 7, 7}},
        {wave(waveChunk("ovwf", zeros(28) + "\2\1")), {}},
    };
    for (const auto& [contents, points] : cases)
        EXPECT_EQ(pointsOf(ReadOverviewFromAudioFile(make("a", contents), 1000)), points);

    auto overview = overviewOf1000();
    WriteOverviewToAudioFile(make("a.caf", caf()), overview, 1000);
    // The size 24 is made of the edit count, the 256 frames of a pair and four pairs of 4 bytes.
    EXPECT_EQ(
        contentsOf(std::string(at("a.caf"))).substr(caf().size(), 24), big("ovvw", int64_t(24), 7, 256, 0xFF000200));
    WriteOverviewToAudioFile(make("a.wav", wave()), overview, 1000);
    EXPECT_EQ(contentsOf(std::string(at("a.wav"))).substr(wave().size(), 12), little("PNWV", 16, 1000));
}

TEST_F(ExtraData, aProtectedFileGetsItsOverviewAndItsRightsBack)
{
    constexpr uid_t kNobody = 65534;
    // The folder must be open to all before the identity changes, or the file could not be made in
    // it.
    fs::permissions(folder.path(), fs::perms::all);
    setfsuid(kNobody);  // the administrator lacks no rights; for others this does nothing
    const auto file = make("a.wav", wave());
    fs::permissions(file.GetPath(), fs::perms::owner_read);
    auto overview = overviewOf1000();
    // Starts as true, so that the call has to clear it.
    bool trouble = true;
    EXPECT_EQ(WriteOverviewToAudioFile(file, overview, 1000, &trouble), kFileOk);
    EXPECT_FALSE(trouble);
    EXPECT_EQ(fs::status(file.GetPath()).permissions(), fs::perms::owner_read);
    // The count of 900 differs from the 1000 it was written for, yet the overview is accepted as
    // the file is read-only.
    EXPECT_EQ(ReadOverviewFromAudioFile(file, 900), overview);  // it could not be replaced
    // The identity belongs to the thread and would otherwise stay for the tests that follow.
    setfsuid(geteuid());
}

// It may lie where only its owner can delete it, and lead to any file of the user.
TEST_F(ExtraData, aLinkInPlaceOfCopiedResourcesOpensNoPrivateFile)
{
    constexpr uid_t kUser = 65534, kStranger = 1001;
    const auto sound = make("a.wav", wave()), secret = make("secret", "key");
    ResourceFork fork(sound.GetPath());
    fork.set(kID, 1, {}, kData);
    ASSERT_EQ(fork.save(), kFileOk);
    const auto shared = folder.path() / "shared";
    const auto copy = (shared / "a.wav").string(), link = sidecarPath(copy);
    fs::create_directory(shared);
    fs::create_symlink(secret.GetPath(), link);
    fs::permissions(folder.path(), fs::perms::all);
    // With the sticky bit just the owner of an entry or of the folder may delete it. Both belong
    // to the stranger, so the user can't clear the link away before the copy is written.
    fs::permissions(shared, fs::perms::all | fs::perms::sticky_bit);
    fs::permissions(secret.GetPath(), fs::perms::owner_read);
    // lchown changes the link itself, while chown would follow it to the secret file. That file
    // belongs to the user, who could therefore change its rights and write to it through the link.
    if (lchown(link.c_str(), kStranger, kStranger) != 0 || chown(shared.c_str(), kStranger, kStranger) != 0
        || chown(secret.GetPath(), kUser, kUser) != 0)
        GTEST_SKIP() << "only the administrator can make links for others";
    setfsuid(kUser);
    // The copy has to fail as a whole, since its resources have no place to go. The unchanged
    // rights show that the link was not followed to make its target writable.
    EXPECT_NE(copyFileWithResources(copy, sound.GetPath()), kFileOk);
    setfsuid(geteuid());
    EXPECT_EQ(fs::status(secret.GetPath()).permissions(), fs::perms::owner_read);
}

}  // namespace
