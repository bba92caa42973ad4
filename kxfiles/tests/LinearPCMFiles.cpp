// CAuFileIO, and sox as the other program.
#include "kxfiles/Offered/Samples/CAuFileIO.h"
#include "kxfiles/Source/CFileUtil.h"
#include "kxfiles/tests/XStream/Streams.h"

using bytes::fourCC;
namespace fs = std::filesystem;

using namespace streamtest;

namespace {

// Has no kPCMIsSigned, unlike the integer cases in the table below. The flags are compared
// exactly, so a float file that also reported itself as signed would fail.
constexpr uint32_t kBigEndianFloat = kPCMIsFloat | kPCMIsBigEndian | kPCMIsPacked;

class LinearPCMFiles : public testing::Test {
protected:
    CFileRef at(const std::string& name) const { return CFileRef((folder.path() / name).c_str()); }
    // What sox reads from the file.
    std::vector<float> heard(const std::string& name) const
    {
        // Raw 32-bit floats have no header, so the output can be taken as interleaved samples
        // straight away. Call this once the writer has closed the file, since sox relies on the
        // sizes in its header.
        return samplesIn<float>(outputOf("cd " + folder.path().string() + " && sox -V1 " + name + " -t f32 -"));
    }
    std::vector<float> all(CAuFileIO& file) const
    {
        // The vector is sized in samples but ReadFloat counts frames: 1001 frames of 5 channels
        // need 5005 floats.
        std::vector<float> samples(size_t(file.NumFrames() * file.NumChannels()));
        EXPECT_EQ(file.ReadFloat(samples.data(), 0, int32_t(file.NumFrames())), kFileOk);
        return samples;
    }

    TemporaryFolder folder;
};

// Odd numbers of bytes and of channels among them.
TEST_F(LinearPCMFiles, soundTheSameInOtherPrograms)
{
    // With 1001 frames, the 8-bit mono case has 1001 bytes of sound and the 24-bit mono one 3003,
    // both odd, which WAVE and AIFF must pad to an even size. WAVE keeps 8-bit samples unsigned,
    // hence the one integer case without kPCMIsSigned.
    const struct {
        uint32_t type;
        const char* name;
        int32_t channels;
        int32_t bits;
        uint32_t flags;
    } cases[] = {
        {fourCC("WAVE"), "a.wav", 2, 24, kPCMIsSigned | kPCMIsPacked},
        {fourCC("WAVE"), "a.wav", 1, 8, kPCMIsPacked},
        {fourCC("WAVE"), "a.wav", 3, 16, kPCMIsSigned | kPCMIsPacked},
        {fourCC("AIFF"), "a.aif", 2, 32, kBigEndianFloat},
        {fourCC("AIFF"), "a.aif", 1, 24, kPCMIsSigned | kPCMIsBigEndian | kPCMIsPacked},
        {fourCC("caff"), "a.caf", 5, 24, kPCMIsSigned | kPCMIsBigEndian | kPCMIsPacked},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.name) + " " + std::to_string(c.bits));
        const auto samples = chirps(1001, size_t(c.channels));
        // Rounding to the nearest step is wrong by at most half a step; 0.51 leaves a little room
        // for float arithmetic. For 8 bits that is 0.51 / 128, about 0.004, and for 16 bits 0.51 /
        // 32768, about 0.000016.
        const double precision = c.bits == 32 ? 1e-7 : 0.51 / double(1 << (c.bits - 1));
        CAuFileIO file;
        ASSERT_EQ(file.CreateAndOpen(at(c.name), c.channels, c.bits, 44100, c.type), kFileOk);
        EXPECT_EQ(file.StreamDescription().formatFlags, c.flags);
        EXPECT_EQ(file.FramesToBytes(10), 10 * c.channels * c.bits / 8);
        EXPECT_EQ(file.WriteFloat(samples.data(), 0, 501), kFileOk);
        // Opening again must neither fail nor disturb what was written, as the next write goes on
        // at frame 501.
        EXPECT_EQ(file.Open(true), kFileOk) << "it is open already";
        // The pointer advances in samples and the position in frames: with 5 channels, frame 501
        // starts at float 2505.
        EXPECT_EQ(file.WriteFloat(samples.data() + 501 * c.channels, 501, 500), kFileOk);
        EXPECT_EQ(file.NumFrames(), 1001);
        EXPECT_LE(largestDifference(all(file), samples), precision);
        EXPECT_EQ(file.Close(), kFileOk);
        EXPECT_LE(largestDifference(heard(c.name), samples), precision);
        // Three cases share the name a.wav, and CreateAndOpen answers kFileExists when there is a
        // file already.
        CFileUtilDelete(at(c.name));
    }
}

TEST_F(LinearPCMFiles, ofOtherProgramsAreReadAndContinued)
{
    // Each ends in something else than its sound, or in an odd byte.
    for (const std::string form : {"-b 24 -c 1 a.wav", "-b 8 -c 1 a.aif", "-b 16 -c 2 a.aiff", "-b 24 -c 1 a.caf",
             "-b 32 -e float -c 2 b.wav", "-b 32 -e signed -c 1 c.wav", "-b 20 -c 1 d.wav"}) {
        SCOPED_TRACE(form);
        // The name is what follows the last space, so it has to stay at the end of each form.
        const auto name = form.substr(form.rfind(' ') + 1);
        // The s in 1001s makes it a number of samples, not seconds. -D turns off dither, which
        // would add noise to the tone.
        outputOf("cd " + folder.path().string() + " && sox -V1 -D -n -r 48000 --comment 'A comment' " + form
            + " synth 1001s sine 441 vol 0.5");
        // Taken before CAuFileIO opens the file for writing, so it serves as the reference both
        // for reading and for what must survive the additions.
        const auto before = heard(name);
        CAuFileIO file;
        ASSERT_EQ(file.Open(at(name), true), kFileOk);
        ASSERT_EQ(file.NumFrames(), 1001);
        EXPECT_EQ(file.SampleRate(), 48000);
        // Not exact equality, because 32-bit integers have more digits than the 24 bits of
        // precision in a float.
        EXPECT_LE(largestDifference(all(file), before), 1e-7);

        // Three bytes, an odd size, added before the sound grows: the later writes must make room
        // without damaging the chunk, which is read back after them.
        CChunkData note;
        note.id = fourCC("note");
        note.data = {1, 2, 3};
        EXPECT_EQ(file.AddChunk(note), 1);
        const auto more = chirps(502, size_t(file.NumChannels()));
        // Counted in samples, and equal to 251 frames whatever the number of channels: 251 floats
        // for mono, 502 for stereo.
        const auto half = more.size() / 2;
        EXPECT_EQ(file.WriteFloat(more.data(), 1001, 251), kFileOk);
        EXPECT_EQ(file.WriteFloat(more.data() + half, 1252, 251), kFileOk);
        // The two writes end at frame 1001 + 502 = 1503, so a start at 1504 would leave a gap of
        // one frame.
        EXPECT_EQ(file.WriteFloat(more.data(), 1504, 1), kFileBadParameter) << "no frames may be left out";
        EXPECT_EQ(file.FindChunk(note.id, note), 1);
        EXPECT_EQ(note.data, (std::vector<uint8_t> {1, 2, 3}));
        file.CloseFileAndInit();

        auto expected = before;
        expected.insert(expected.end(), more.begin(), more.end());
        // The bound for 8 bits, the coarsest of the forms, is used for all of them.
        EXPECT_LE(largestDifference(heard(name), expected), 0.51 / 128);
        // sndfile-info prints this text beside a size in the header that disagrees with the file.
        // grep -c counts such lines, so 0 means that the sizes were brought up to date.
        EXPECT_EQ(outputOf("sndfile-info " + (folder.path() / name).string() + " | grep -c '(should be'"), "0\n");
    }
}

TEST_F(LinearPCMFiles, endInSilence)
{
    CAuFileIO file;
    const auto samples = chirps(100, 1);
    // Without an open file the call is refused for that reason, even with no buffer and no frames.
    EXPECT_EQ(file.ReadFloat(nullptr, 0, 0), kNoAudioFile);
    ASSERT_EQ(file.CreateAndOpen(at("a.aif"), 1, 32, 44100, fourCC("AIFF")), kFileOk);
    ASSERT_EQ(file.WriteFloat(samples.data(), 0, 100), kFileOk);
    // Filled with ones, so that a zero found later must have been put there by ReadFloat.
    std::vector<float> read(20, 1);
    int32_t count = -1;
    // Frames 90 to 99 exist, so 10 of the 20 are read. A partial read is still kFileOk; count
    // tells how many frames are real, and the rest of the buffer is silence.
    EXPECT_EQ(file.ReadFloat(read.data(), 90, 20, &count), kFileOk);
    EXPECT_EQ(count, 10);
    EXPECT_EQ(read[9], samples[99]);
    EXPECT_EQ(read[10], 0);
    // Starting right at the end gives kFileEnd instead, but the buffer is cleared all the same.
    EXPECT_EQ(file.ReadFloat(read.data(), 100, 20, &count), kFileEnd);
    EXPECT_EQ(count, 0);
    EXPECT_EQ(read, std::vector<float>(20, 0));
}

TEST_F(LinearPCMFiles, takeSamplesInTheirOwnForm)
{
    // The two bytes of 0x1234 differ, so a wrong byte order changes the value.
    const std::vector<int16_t> samples {1, -2, 0x1234, -0x1234};
    for (const auto& [name, type] : {std::pair("a.wav", fourCC("WAVE")), {"a.aif", fourCC("AIFF")}}) {
        auto given = samples;
        CAuFileIO file;
        ASSERT_EQ(file.CreateAndOpen(at(name), 2, 16, 44100, type), kFileOk);
        EXPECT_EQ(file.WriteData(given.data(), 0, 2), kFileOk);
        // AIFF is big-endian, so on a little-endian machine the bytes have to be swapped on their
        // way to the file, but not in the caller's buffer.
        EXPECT_EQ(given, samples);
        EXPECT_EQ(file.Close(), kFileOk);
        EXPECT_EQ(samplesIn<int16_t>(outputOf("sox -V1 " + std::string(at(name)) + " -t s16 -")), samples);
    }
}

TEST_F(LinearPCMFiles, areAllThatIsOpened)
{
    // law.wav has the right container but holds mu-law samples, so the format within it must be
    // looked at, not just the file type.
    outputOf("cd " + folder.path().string()
        + " && for name in mp3 flac; do ffmpeg -v error -f lavfi -i sine=d=0.1 a.$name; done;"
          "ffmpeg -v error -f lavfi -i sine=d=0.1 -c:a pcm_mulaw law.wav");
    folder.write("text", "These bytes could be samples.");
    CAuFileIO file;
    for (const char* name : {"a.mp3", "a.flac", "law.wav", "text"}) {
        EXPECT_EQ(file.Open(at(name), false), kFileBadFormat) << name;
        // One object is used for all the attempts; a refused file must leave nothing of its format
        // behind.
        EXPECT_EQ(file.NumChannels(), 0);
    }
    EXPECT_EQ(file.Open(at("gone"), false), kFileNotFound);
    EXPECT_EQ(file.CreateAndOpen(at("text"), 1, 16, 44100, fourCC("WAVE")), kFileExists);

    ASSERT_EQ(file.CreateAndOpen(at("b.wav"), 1, 16, 44100, fourCC("WAVE")), kFileOk);
    int32_t status = 1;
    // The creating object still has the file open, so its header must already be readable before
    // Close.
    CAuFileIO reader(status, at("b.wav"), false);
    EXPECT_EQ(status, kFileOk);
    const float sample = 0;
    EXPECT_EQ(reader.WriteFloat(&sample, 0, 1), kFilePermission);
    EXPECT_EQ(reader.RemoveChunk(fourCC("note")), -1);
}

TEST_F(LinearPCMFiles, haveChunksOfOtherPrograms)
{
    const auto first = aiffChunk("APPL", "onePieces"), second = aiffChunk("APPL", "twoThings");
    const auto wave = waveFormat(1, 1, 16, 44100);
    // In both files the first APPL chunk stands before the sound and the second one after a chunk
    // that is not APPL. The 2000 zero bytes are 1000 frames of 16-bit mono.
    const std::string files[] = {
        aiffFile(first + aiffCommon(1, 16, 44100) + second + aiffSound(2000) + loopDescription(8, 57, 4, 4, 1)),
        waveFile(wave + waveChunk("APPL", "onePieces") + waveChunk("data", zeros(2000)) + waveChunk("APPL", "twoThings")
            + waveChunk("basc", "loop")),
    };
    for (const auto& contents : files) {
        const auto path = CFileRef(folder.write("file", contents).c_str());
        CAuFileIO file;
        ASSERT_EQ(file.Open(path, true), kFileOk);
        const auto textOf = [&file](uint32_t type) {
            CChunkData chunk;
            // Shows whether FindChunk touched the data: a type that is not found leaves the dash,
            // as "none" does below.
            chunk.data = {'-'};
            file.FindChunk(type, chunk);
            return std::string(chunk.data.begin(), chunk.data.end());
        };
        const auto add = [&file](uint32_t type, const std::string& text) {
            return file.AddChunk({.data = {text.begin(), text.end()}, .id = type});
        };
        EXPECT_TRUE(file.IsKorvanLoop());
        EXPECT_EQ(textOf(fourCC("APPL")), "onePieces");
        // Grows from 9 to 25 bytes in front of the sound, which therefore has to move.
        EXPECT_EQ(add(fourCC("APPL"), "one is longer than it was"), 1);
        EXPECT_EQ(textOf(fourCC("APPL")), "one is longer than it was");
        EXPECT_EQ(add(fourCC("APPL"), "one"), 1);
        EXPECT_EQ(file.RemoveChunk(fourCC("basc")), kFileOk);
        // Removing a chunk that does not exist counts as success.
        EXPECT_EQ(file.RemoveChunk(fourCC("none")), kFileOk);
        EXPECT_FALSE(file.IsKorvanLoop());
        EXPECT_EQ(textOf(fourCC("none")), "-");
        // Each refusal gives -1, hence the sum of -2. Both names of sound chunks are refused in
        // both kinds of file.
        EXPECT_EQ(add(fourCC("data"), "x") + add(fourCC("SSND"), "x"), -2) << "that would be the end of its sound";
        const auto samples = chirps(100, 1);
        EXPECT_EQ(file.WriteFloat(samples.data(), 0, 100), kFileOk) << "the sound has moved";
        EXPECT_EQ(file.Close(), kFileOk);
        CChunkData chunk;
        // -1 stands for no open file here; the next test gets -2 from an open file without the
        // chunk.
        EXPECT_EQ(file.FindChunk(fourCC("APPL"), chunk), -1);
        EXPECT_EQ(file.AddChunk(chunk), -1);

        const auto after = contentsOf(std::string(path));
        EXPECT_NE(after.find("twoThings"), after.npos) << "the other program's";
        // Only the first text of the first chunk contained this, so nothing of it may remain after
        // two replacements.
        EXPECT_EQ(after.find("Pieces"), after.npos);
        const auto isAIFF = after[0] == 'F';
        // The size at byte 4 leaves out the 8 bytes of its own header. FORM files store it
        // big-endian, RIFF files little-endian.
        EXPECT_EQ(bytes::load<uint32_t>(&after[4], isAIFF ? ByteOrder::Big : ByteOrder::Little), after.size() - 8);
        auto expected = samples;
        // The file keeps its 1000 frames: the 100 written at its start, then 900 of the old
        // silence.
        expected.resize(1000);
        fs::rename(std::string(path), folder.path() / (isAIFF ? "a.aif" : "a.wav"));
        EXPECT_LE(largestDifference(heard(isAIFF ? "a.aif" : "a.wav"), expected), 1e-4);
    }
}

// Some refuse a file with an empty list of texts.
TEST_F(LinearPCMFiles, areStillReadByOthersWhenAChunkIsRemoved)
{
    const auto list = waveChunk("LIST", "INFO" + waveChunk("ICMT", "comment"));
    const auto path = folder.write("a.wav",
        waveFile(waveFormat(1, 1, 16, 44100) + list + waveChunk("data", zeros(2000)) + waveChunk("APPL", "one")
            + waveChunk("APPL", "two")));
    CAuFileIO file;
    ASSERT_EQ(file.Open(CFileRef(path.c_str()), true), kFileOk);
    EXPECT_EQ(file.RemoveChunk(fourCC("LIST")), kFileOk);
    EXPECT_EQ(file.RemoveChunk(fourCC("APPL")), kFileOk);
    CChunkData chunk;
    // The second APPL chunk remains in the file, as the search for its text at the end shows, yet
    // it is not offered in place of the removed one.
    EXPECT_EQ(file.FindChunk(fourCC("APPL"), chunk), -2) << "the second one does not take its place";
    const auto samples = chirps(100, 1);
    EXPECT_EQ(file.WriteFloat(samples.data(), 1000, 100), kFileOk);
    file.CloseFileAndInit();
    // For this sound the duration counts frames: 1000 from the file and 100 appended at its end.
    EXPECT_EQ(outputOf("ffprobe -v error -show_entries stream=duration_ts -of csv=p=0 " + std::string(path)), "1100\n");
    EXPECT_NE(contentsOf(path).find("two"), std::string::npos);
}

}  // namespace
