// Descriptions of CAF files.
#include "kxfiles/Source/CAudioFileIO.h"
#include "kxfiles/tests/XStream/Streams.h"

using namespace streamtest;

namespace {

// A CAF chunk has a type of four characters, a 64-bit size that leaves out these 12 bytes, and the
// data. Numbers have the highest byte first.
std::string chunk(const std::string& type, const std::string& data) { return type + big(int64_t(data.size())) + data; }
// The result is 52 bytes long: 8 of file header, 12 of chunk header and 32 of description. A
// packet is one frame of one channel, so the defaults give 2 bytes a frame.
std::string description(uint32_t bytesPerPacket = 2, uint32_t bits = 16)
{
    return "caff" + big(0x10000) + chunk("desc", big(44100.0, "lpcm", 0, bytesPerPacket, 1, 1, bits));
}
// A data chunk begins with 4 bytes of edit count; the 2000 bytes behind it are 1000 frames.
std::string caf(const std::string& chunks) { return description() + chunks + chunk("data", zeros(4 + 2000)); }
// The id refers to a text in the strg chunk. The minutes belong to a time of 8 bytes whose other
// parts are zero.
std::string marker(const std::string& type, double position, uint32_t id = 0, uint8_t minutes = 0, uint32_t channel = 0)
{
    return big(type, position, id, uint8_t(0), minutes, zeros(6), channel);
}
// Closes each text with a zero byte. Where keys and values are given, they alternate, and the
// count before them is that of the pairs.
std::string texts(std::initializer_list<std::string> list)
{
    std::string joined;
    for (const auto& text : list)
        joined += text + '\0';
    return joined;
}

TEST(CAFChunks, filesOfFfmpegGiveItsSamples)
{
    const TemporaryFolder folder;
    const std::string codecs[] = {"s8", "s16be", "s16le", "s24be", "s24le", "s32le", "f32be", "f32le"};
    std::string make = "cd " + folder.path().string() + " && ffmpeg -v error -f lavfi -i sine=r=48000:d=0.05";
    std::string inputs = " && ffmpeg -v error", outputs;
    // The three strings must keep the same order, since -map picks an input by its number. The
    // finished command writes one CAF file per codec and then lets ffmpeg decode them to raw
    // floats for the comparison.
    for (int index = 0; const auto& codec : codecs) {
        make += " -ac 2 -c:a pcm_" + codec + " " + codec + ".caf";
        inputs += " -i " + codec + ".caf";
        outputs += " -map " + std::to_string(index++) + " -f f32le " + codec + ".raw";
    }
    outputOf(make + inputs + outputs);
    for (const auto& codec : codecs) {
        SCOPED_TRACE(codec);
        CAudioFileIO file(CFileRef((folder.path() / (codec + ".caf")).c_str()), 0);
        EXPECT_EQ(file.info().sampleRate, 48000);
        EXPECT_EQ(file.info().busFormat, kBusStereo);
        ASSERT_EQ(file.info().numFrames, 2400);
        std::vector<float> ours(4800), theirs(4800);
        ASSERT_EQ(file.Read(ours.data(), 0, 2400), kFileOk);
        // Puts the raw bytes straight into the floats, which takes a machine whose floats are
        // little-endian like f32le.
        contentsOf(folder.path() / (codec + ".raw")).copy(reinterpret_cast<char*>(theirs.data()), 4 * theirs.size());
        EXPECT_LT(largestDifference(ours, theirs), 1e-6);
    }
}

TEST(CAFChunks, compressedSoundIsDescribedAsDecodedAndSurvivesAChunk)
{
    const TemporaryFolder folder;
    const std::string path = folder.path() / "a.caf";
    XStreamInitialize(0);
    Stream stream(path, "caff", {.sampleRate = 44100, .formatID = kFormatAAC, .channelsPerFrame = 2});
    XStreamSetProperty(stream.ref, kXStreamClientFormat, floats(44100, 2));
    stream.write(chirps(5000, 2), 2);
    ASSERT_EQ(stream.close(), 0);

    CAudioFileIO file(CFileRef(path.c_str()), CFileIO::kReadWrite);
    // Compressed sound is given 16 bits, and its frames are the 5000 that were written, without
    // padding from the codec.
    EXPECT_EQ(
        std::tuple(file.info().isCompressed, file.info().bitDepth, file.info().numFrames), std::tuple(true, 16, 5000));
    std::vector<float> before(10000), after(10000);
    EXPECT_EQ(file.Read(before.data(), 0, 5000), kFileOk);
    // Makes sure that the comparison at the end is not one of silence with silence.
    EXPECT_GT(std::ranges::max(before), 0.1);
    EXPECT_EQ(file.AddChunk(bytes::fourCC("abcd"), std::vector<uint8_t>(3), true), kChunkDone);
    file.Open(file, CFileIO::kReadOnly);
    EXPECT_EQ(file.Read(after.data(), 0, 5000), kFileOk);
    EXPECT_TRUE(after == before);
}

TEST(CAFChunks, positionsInCompressedSoundAreAtTheDecodedRate)
{
    const auto loop = chunk("uuid", big(0x29819273b5bf4aefULL, 0xb78d62d1ef90bb2cULL, 1) + texts({"beat count", "4"}));
    const auto transients =
        chunk("uuid", big(0x0352811b9d5d42e1ULL, 0x882d6af61a6b330cULL, 0, 0x10000, zeros(8), 1, 0x10000, 0, 1600));
    const TemporaryFolder folder;
    const CFileRef file(folder
                            .write("a.caf",
                                "caff" + big(0x10000) + chunk("desc", big(48000.0, "ulaw", 0, 1, 1, 1, 8))
                                    + chunk("mark", big(0, 2) + marker("slbg", 480) + marker("slen", 1440)) + loop
                                    + transients + chunk("data", zeros(4 + 4800)))
                            .c_str());
    // The file counts at 48000 Hz. Without the flag, positions come back at 44100: 480 * 44100 /
    // 48000 = 441, the length 1440 - 480 = 960 becomes 882, and the transient at 1600 becomes
    // 1470.
    for (const auto& [flags, start, length, transient] :
        {std::tuple(0U, 441, 882, 1470U), std::tuple(uint32_t(kKeepsSampleRate), 480, 960, 1600U)}) {
        AudioFileInfo info;
        uint32_t found = 0;
        ASSERT_EQ(GetAudioFileInfo(file, flags, &info, &found, sizeof found, eGetTransients), 0);
        EXPECT_EQ(std::tuple(info.loopStart, info.loopLength, found), std::tuple(start, length, transient));
    }
}

TEST(CAFChunks, framesAreThoseThatTheFileHolds)
{
    // The bytes present decide, whatever a size or table claims. A size of -1 reaches to the end
    // of the file, so 200 bytes are 100 frames, and the 2^30 frames of the packet table give way
    // to the 1000 in the data. 24 bits in packets of 4 bytes are described as 32.
    const struct {
        const char* what;
        std::string contents;
        int32_t frames;
        int bits;
    } cases[] = {
        {"still recording", description() + "data" + big(int64_t(-1)) + zeros(4 + 200), 100, 16},
        {"cut", description() + "data" + big(INT64_MAX) + zeros(4 + 200), 100, 16},
        {"table claims more", caf(chunk("pakt", big(int64_t(0), int64_t(1) << 30, 0, 0))), 1000, 16},
        {"24 bits in 32", description(4, 24) + chunk("data", zeros(4 + 200)), 50, 32},
    };
    for (const auto& c : cases) {
        const auto [status, info] = describe(c.contents);
        EXPECT_EQ(std::tuple(status, info.numFrames, info.bitDepth), std::tuple(0, c.frames, c.bits)) << c.what;
    }
    EXPECT_EQ(describe(description(0) + chunk("data", zeros(204))).status, kFileBadParameter);
    EXPECT_EQ(describe(description()).status, kFileBadParameter);

    const TemporaryFolder folder;
    const auto huge = folder.write("huge.caf", cases[0].contents);
    // 5 GiB at 2 bytes a frame are about 2.68 billion frames, more than an int32_t holds, so the
    // count stops at its maximum.
    std::filesystem::resize_file(huge, int64_t(5) << 30);
    AudioFileInfo info;
    GetAudioFileInfo(CFileRef(huge.c_str()), &info);
    EXPECT_EQ(info.numFrames, INT32_MAX);
}

TEST(CAFChunks, samplesWiderThanFloatsAreNeitherReadNorWritten)
{
    const TemporaryFolder folder;
    const auto contents = description(8, 64) + chunk("data", zeros(4) + std::string(32, '\x40'));
    const auto path = folder.write("wide.caf", contents);
    CAudioFileIO file(CFileRef(path.c_str()), CFileIO::kReadWrite);
    std::vector<float> samples(8, 1);
    // A refused read still silences the four samples asked for and leaves the other four alone.
    EXPECT_EQ(file.Read(samples.data(), 0, 4), -1);
    EXPECT_EQ(samples, (std::vector<float> {0, 0, 0, 0, 1, 1, 1, 1}));
    EXPECT_EQ(file.Write(samples.data(), 0, 4), -1);
    file.Close();
    EXPECT_TRUE(contentsOf(path) == contents);
}

TEST(CAFChunks, anUpdateDescribesAllFrames)
{
    const TemporaryFolder folder;
    for (const int64_t size : {-1, 4 + 200}) {
        // The 40 added bytes are already in the file. Both sizes have to end as 4 + 200 + 40 =
        // 244, although adding 40 to the -1 would give 39. The frames are 240 / 2 = 120.
        const auto path = folder.write("a.caf", description() + "data" + big(size) + zeros(4 + 200 + 40));
        AudioFileInfo info;
        UpdateAudioFileHeader(CFileRef(path.c_str()), 40, 0, 96000, &info);
        EXPECT_EQ(info.numFrames, 120);
        EXPECT_EQ(info.sampleRate, 96000);
        EXPECT_EQ(contentsOf(path).substr(56, 8), big(int64_t(244)));
    }
}

TEST(CAFChunks, markersAndRegionsGetTheirNames)
{
    const auto generic = zeros(4);
    // The marker at 10.6 has the id of a text, the one at 20 has not. slbg and slen are the two
    // ends of the loop, 300 - 100 = 200 frames apart. The rsyc marker gives frame 100 the time of
    // one minute, so the file begins 100 frames earlier.
    const auto lists = chunk("mark",
                           big(3, 6) + marker(generic, 10.6, 1) + marker(generic, 20, 9) + marker("tmpo", 30, 2)
                               + marker("slbg", 100) + marker("slen", 300) + marker("rsyc", 100, 0, 1))
        + chunk("regn",
            big(3, 2) + big(8, 0, 3) + marker("rbeg", 5) + marker("rend", 50, 1) + marker("rsyc", 7, 0, 2)
                + big(9, 0, 3) + marker("rbeg", 60) + marker("rend", 70) + marker("rend", 90, 0, 0, 1))
        + chunk("info", big(1) + texts({"tempo", "120.5"}));
    // Each text is listed with its id and offset: "Verse" and its zero byte take 6 bytes, so "96"
    // begins at 6. As the text of the tempo marker it goes before the 120.5 of the info chunk.
    const auto file = caf(lists + chunk("strg", big(2, 1, int64_t(0), 2, int64_t(6)) + texts({"Verse", "96"})));

    const auto info = describe(file).info;
    EXPECT_EQ(std::tuple(info.numMarkers, info.numTempoEvents, info.numRegions, info.tempo), std::tuple(2, 1, 2, 96));
    EXPECT_EQ(
        std::tuple(info.loopStart, info.loopLength, info.regionStart, info.regionLength), std::tuple(100, 200, 5, 45));
    EXPECT_EQ(info.timestamp, 60 * 44100 - 100);
    const auto unnamed = describe(caf(lists)).info;
    EXPECT_EQ(std::tuple(unnamed.numMarkers, unnamed.numTempoEvents, unnamed.tempo), std::tuple(0, 0, 120.5));

    // The description counted both generic markers. Listing them leaves out the one without a text
    // and corrects the count, by which listOf shortens its result.
    const auto markers = listOf<AudioFileMarker>(file, eGetMarkers, 4, &AudioFileInfo::numMarkers);
    ASSERT_EQ(markers.size(), 1U);
    EXPECT_EQ(markers[0].position, 11);
    EXPECT_STREQ(markers[0].text, "Verse");
    // The first region is named by the id on its rend. Its sync frame 7 lies 2 behind its start
    // and stands for two minutes, counted back to frame 0. In the second region the rend at 90 is
    // of channel 1 and is passed over: 70 - 60 = 10.
    const auto regions = listOf<AudioFileRegion>(file, eGetRegions, 4, &AudioFileInfo::numRegions);
    ASSERT_EQ(regions.size(), 2U);
    EXPECT_STREQ(regions[0].name, "Verse");
    EXPECT_EQ(regions[0].syncOffset, 2);
    EXPECT_EQ(int64_t(regions[0].timestamp), 120 * 44100 - 7);
    EXPECT_STREQ(regions[1].name, "(No name)");
    EXPECT_EQ(regions[1].length, 10);
}

TEST(CAFChunks, packetsKeysAndLoops)
{
    // Each byte of a packet size holds 7 bits, and its high bit says that more follow: 0x64 is
    // 100, 0x81 0x48 is 128 + 72 = 200, and 0x82 0x2c is 256 + 44 = 300. Three packets give four
    // offsets, the last being the end.
    const auto packets = caf(chunk("pakt", big(int64_t(3), zeros(16), "\x64\x81\x48\x82\x2c")));
    EXPECT_EQ(describe(packets).info.numPacketOffsets, 4);
    EXPECT_EQ(listOf<uint32_t>(packets, eGetPacketOffsets, 9, &AudioFileInfo::numPacketOffsets),
        (std::vector<uint32_t> {0, 100, 300, 600}));

    // 60.75 is rounded to key 61, and the missing quarter of a semitone becomes a fine tune of 25.
    const auto keys = describe(caf(chunk("inst", big(60.75F, "\1\2\3\4", zeros(20))))).info;
    EXPECT_EQ(std::tuple(keys.rootKey, keys.fineTune, keys.lowVelocity, keys.highVelocity), std::tuple(61, 25, 3, 4));

    const auto loop = chunk("uuid",
        big(0x29819273b5bf4aefULL, 0xb78d62d1ef90bb2cULL, 3)
            + texts({"beat count", "6", "time signature", "6/8", "key signature", "Eb"}));
    // Six beats in 6/8 are six eighths, and Eb becomes key 51. These values count when a transient
    // chunk is there too; without it the number of eighths stays 0 and the key comes from the inst
    // chunk.
    const auto withTransients = caf(loop
        + chunk("uuid", big(0x0352811b9d5d42e1ULL, 0x882d6af61a6b330cULL, 0, 0x10000, zeros(8), 1, 0x10000, 0, 77)));
    const auto info = describe(withTransients).info;
    EXPECT_EQ(std::tuple(info.numEighths, info.rootKey, info.isOneShot), std::tuple(6, 51, false));
    EXPECT_EQ(listOf<uint32_t>(withTransients, eGetTransients, 2, &AudioFileInfo::numTransients), std::vector {77U});
    EXPECT_EQ(describe(caf(loop)).info.numEighths, 0);

    const auto a4 = chunk("inst", big(69.0F, zeros(24)));
    EXPECT_EQ(describe(caf(a4 + loop)).info.rootKey, 69) << "without transients it is no loop";
    const auto keyless =
        chunk("uuid", big(0x29819273b5bf4aefULL, 0xb78d62d1ef90bb2cULL, 1) + texts({"beat count", "0"}));
    EXPECT_EQ(describe(caf(a4 + keyless)).info.rootKey, 69);
}

}  // namespace
