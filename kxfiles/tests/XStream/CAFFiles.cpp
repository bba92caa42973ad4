/*
 * Checks CAF in both directions: files of ffmpeg and libsndfile must decode alike, and files
 * written here must be readable there. The small helpers build chunks by hand, for expected bytes
 * as well as for damaged files. Other tests follow the packet table, which gives size and frames
 * of packets that vary and the silence around AAC, and the chunks that are set during a recording.
 * These share the space with the sound, so the tests watch where the sound starts and what moves
 * when something grows or shrinks.
 */
#include "kxfiles/tests/XStream/Streams.h"

#include <gmock/gmock.h>

#include "kxfiles/Source/XStream/Formats/CAFAudioFile.h"
#include "platform/testing/FileSizeLimit.h"

using namespace streamtest;
using testing::HasSubstr;
using CAFStreams = StreamTest;

namespace {

const Format kAAC {.sampleRate = 44100, .formatID = kFormatAAC, .channelsPerFrame = 2};

// CAF sizes have 64 bits and leave out the 12 bytes of type and size. No pad byte follows.
std::string chunk(const std::string& type, const std::string& content)
{
    return big(type, int64_t(content.size()), content);
}
std::string file(const std::string& chunks) { return big("caff", uint16_t(1), uint16_t(0), chunks); }
// Four bytes for an edit count come before the samples and belong to the chunk's size.
std::string sound(const std::string& data) { return chunk("data", zeros(4) + data); }

const std::string kMono16 = chunk("desc", big(44100.0, "lpcm", 0, 2, 1, 1, 16));
// Zero for the bytes and frames of a packet means that they vary, so such a file cannot be read
// without a packet table.
const std::string kVariable = chunk("desc", big(44100.0, "xyzw", 0, 0, 0, 1, 0));

}  // namespace

TEST_F(CAFStreams, filesOfOtherProgramsDecodeToTheirSamples)
{
    // piped.caf goes through standard output, where ffmpeg cannot go back to fill in the size of
    // the sound. a.wav is the input of the conversions below.
    encodeWithFFmpeg({"-c:a pcm_s8 s8.caf", "-c:a pcm_s16be -metadata title=Träume s16.caf", "-c:a pcm_s24le s24.caf",
        "-c:a pcm_f32le f32.caf", "-c:a pcm_f64be f64.caf", "-c:a pcm_alaw alaw.caf", "-c:a adpcm_ima_qt ima4.caf",
        "-c:a mp3 mp3.caf", "-ac 6 -c:a ac3 ac3.caf", "-ac 6 six.caf", "a.wav", "-f caf - > piped.caf"});
    run("for kind in pcm24 float32 ulaw; do sndfile-convert -$kind a.wav $kind.caf; done");
    expectSamplesOfFFmpeg({"s8.caf", "s16.caf", "s24.caf", "f32.caf", "f64.caf", "alaw.caf", "ima4.caf", "mp3.caf",
        "ac3.caf", "six.caf", "piped.caf", "pcm24.caf", "float32.caf", "ulaw.caf"});
    for (const auto* name : {"s16.caf", "piped.caf", "alaw.caf", "ulaw.caf"})
        EXPECT_EQ(Stream(path(name)).get<int64_t>(kXStreamFrameCount), 22050) << name;
    EXPECT_EQ(Stream(path("s16.caf")).tag("title"), "Träume");
    EXPECT_EQ(samplesIn<uint32_t>(Stream(path("six.caf")).data(kXStreamChannelLayout)).at(0), 121U << 16 | 6);
}

TEST_F(CAFStreams, writtenFilesAreReadByOtherPrograms)
{
    Stream(path("empty.caf"), "caff", shorts(44100, 2));
    // The free chunk is as large as it takes for the sound to start at 4096: 8 bytes of header, 44
    // for the description, 12 + 4016 free, and 16 ahead of the first sample.
    EXPECT_EQ(contentsOf(path("empty.caf")),
        file(chunk("desc", big(44100.0, "lpcm", 2, 4, 1, 2, 16)) + chunk("free", zeros(4016)) + sound("")));

    const auto samples = chirps(5001, 2);
    write("little.caf", "caff", floats(44100, 2), samples);
    write("big.caf", "caff", linearPCM(44100, 2, 24, kPCMIsSigned | kPCMIsBigEndian), samples);
    EXPECT_EQ(Stream(path("little.caf"), floats(44100, 2)).readAll(2), samples);
    EXPECT_THAT(run("sndfile-info big.caf"), HasSubstr("Frames      : 5001"));
    expectSamplesOfFFmpeg({"little.caf", "big.caf"});
    EXPECT_EQ(Stream(path("u8.caf"), "caff", linearPCM(44100, 2, 8, 0)).status, kXStreamUnsupportedFormat);
}

TEST_F(CAFStreams, AACHasNoGapAtEitherEnd)
{
    constexpr int64_t kFrames = 20000;
    const auto samples = chirps(kFrames, 2);
    write("a.caf", "caff", kAAC, samples);
    Stream stream(path("a.caf"), floats(44100, 2));
    const auto table = stream.get<XStreamPacketTableInfo>(kXStreamPacketTableInfo);
    EXPECT_EQ(table.validFrames, kFrames);
    // Packets hold 1024 frames, so the silence in front, the sound and the rest behind must add up
    // to whole packets; 20000 frames alone would not.
    EXPECT_EQ(table.primingFrames + kFrames + table.remainderFrames, 1024 * stream.get<int64_t>(kXStreamPacketCount));
    const auto ours = stream.readAll(2);
    EXPECT_LT(largestDifference(ours, samples), 0.2);

    // Some versions of ffmpeg leave the priming frames in.
    const auto theirs = samplesIn<float>(decodeWithFFmpeg({{"a.caf", "-f f32le"}})[0]);
    // The samples are interleaved in pairs, hence the factor 2. The silence is skipped only if the
    // output is long enough to contain it as well as the sound.
    const size_t priming =
        std::ssize(theirs) >= 2 * (kFrames + table.primingFrames) ? 2 * size_t(table.primingFrames) : 0;
    // Must stop the test here, since subspan beyond the end is undefined.
    ASSERT_GE(theirs.size(), priming + ours.size());
    EXPECT_EQ(largestDifference(ours, std::span(theirs).subspan(priming, ours.size())), 0);
}

TEST_F(CAFStreams, theBitRateCanBeChosenUntilTheFirstWrite)
{
    const auto sizeAt = [&](uint32_t bitRate) {
        Stream stream(path(std::to_string(bitRate)), "caff", kAAC);
        EXPECT_EQ(stream.set(kXStreamClientFormat, floats(44100, 2)), 0);
        EXPECT_EQ(stream.set(kXStreamBitRate, bitRate), 0);
        EXPECT_EQ(stream.write(chirps(22050, 2), 2), 0);
        // Even the rate already in use is refused once packets have been written.
        EXPECT_NE(stream.set(kXStreamBitRate, bitRate), 0);
        return stream.get<int64_t>(kXStreamByteCount);
    };
    // The rates differ by a factor of 6; asking for just 2 leaves the encoder room to depart from
    // them.
    EXPECT_LT(2 * sizeAt(32000), sizeAt(192000));
}

TEST_F(CAFStreams, closingReportsAPacketTableThatCouldNotBeWritten)
{
    Stream stream(path("a.caf"), "caff", kAAC);
    stream.set(kXStreamClientFormat, floats(44100, 2));
    ASSERT_EQ(stream.write(chirps(5000, 2), 2), 0);
    // The file may not grow beyond its present size, so the packet table that is written on
    // closing has no room, and close must pass on the system's error.
    const FileSizeLimit limit(std::filesystem::file_size(path("a.caf")));
    EXPECT_EQ(stream.close(), EFBIG);
}

TEST_F(CAFStreams, packetsOfVaryingSizeAreAppendedAndFoundAgain)
{
    using Description = AudioStreamPacketDescription;
    std::string data = std::string(200, 'a') + "bbb" + "cccc";
    // Offset, frames and bytes. The last packet is short, so the frames add up to 1024 + 1024 + 10
    // = 2058.
    const Description written[] = {{0, 1024, 200}, {200, 1024, 3}, {203, 10, 4}};
    {
        CAFAudioFile created;
        ASSERT_EQ(created.CreateChecked(path("a.caf"),
                      {.sampleRate = 44100, .formatID = fourCC("xyzw"), .channelsPerFrame = 1}, 0, kXStreamWrite),
            0);
        XStreamFrameRequest request {
            .position = 1, .requestCount = 3, .byteCount = uint32_t(data.size()), .buffer = data.data()};
        // Packets can only be appended. Position 1 in an empty file would leave a gap, while 0 is
        // the end and works.
        EXPECT_EQ(XStreamWritePackets(&created, &request, written), kXStreamInvalidPacket);
        request.position = 0;
        EXPECT_EQ(XStreamWritePackets(&created, &request, written), 0);
        EXPECT_EQ(request.actualCount, 3U);
        ASSERT_EQ(created.Close(), 0);
    }
    // Table entries are a size and a frame count, in groups of 7 bits whose top bit says that more
    // follow: 200 is 0x81 0x48 and 1024 is 0x88 0x00. The zero byte is added apart because it
    // would end a string literal.
    EXPECT_THAT(contentsOf(path("a.caf")),
        HasSubstr(
            chunk("pakt", big(int64_t(3), int64_t(2058), 0, 0) + big(0x81488800U, "\x03\x88", zeros(1), "\x04\x0A"))));

    CAFAudioFile opened;
    ASSERT_EQ(opened.Open(path("a.caf"), 0, kXStreamRead), 0);
    const auto read = [&](int64_t packet, uint32_t room) {
        std::string buffer(room, '\0');
        std::vector<Description> descriptions(10);
        XStreamFrameRequest request {
            .position = packet, .requestCount = 10, .byteCount = room, .buffer = buffer.data()};
        const OSStatus status = XStreamReadPackets(&opened, &request, descriptions.data());
        descriptions.resize(request.actualCount);
        return std::tuple(status, buffer.substr(0, request.byteCount), descriptions);
    };
    // Offsets count from the start of the buffer and not of the sound, so the packet stored at 200
    // comes back at 0.
    EXPECT_EQ(read(1, 100), std::tuple(0, "bbbcccc", std::vector<Description> {{0, 1024, 3}, {3, 10, 4}}));
    // The two packets need 3 + 4 = 7 bytes. With room for 6 only the first is delivered, and that
    // is no error; room too small for even one packet is.
    EXPECT_EQ(read(1, 6), std::tuple(0, "bbb", std::vector<Description> {{0, 1024, 3}}));
    EXPECT_EQ(std::get<0>(read(0, 199)), kXStreamWrongSize);
    EXPECT_EQ(std::get<0>(read(3, 100)), kFileEnd);

    int64_t packet = 0, frame = 0;
    uint32_t offset = 0;
    EXPECT_EQ(opened.FrameToPacket(1024, packet, offset), 0);
    EXPECT_EQ(std::pair(packet, offset), std::pair(int64_t(1), 0U));
    // The last packet begins at frame 2048, so 2057 is its frame 9, the last there is.
    EXPECT_EQ(opened.FrameToPacket(2057, packet, offset), 0);
    EXPECT_EQ(std::pair(packet, offset), std::pair(int64_t(2), 9U));
    EXPECT_EQ(opened.FrameToPacket(2058, packet, offset), kXStreamInvalidPacket);
    EXPECT_EQ(opened.PacketToFrame(2, frame), 0);
    EXPECT_EQ(frame, 2048);
    EXPECT_EQ(opened.PacketToFrame(3, frame), kXStreamInvalidPacket);
}

TEST_F(CAFStreams, damagedFilesAreReadAsFarAsTheyMakeSense)
{
    // The table claims far too many frames, so the cases pass only if the frames are summed from
    // the entries that hold.
    const auto table = [](int64_t packets, const std::string& entries) {
        return chunk("pakt", big(packets, INT64_MAX, 0, 0, entries));
    };
    // An entry of \1\5 is a packet of 1 byte and 5 frames. Reading stops at the first entry that
    // is incomplete, reaches beyond the 2 bytes of sound or has a number that goes on too long,
    // and what came before it is kept. In the cases with kMono16, 6 bytes make 3 frames.
    const struct {
        const char* what;
        std::string contents;
        OSStatus status;
        int64_t frames = 0;
    } cases[] = {
        {"sound of unknown size", file(kMono16 + big("data", int64_t(-1)) + zeros(4 + 6)), 0, 3},
        {"sound beyond the end", file(kMono16 + big("data", INT64_MAX) + zeros(4 + 6)), 0, 3},
        {"more entries than packets", file(kVariable + table(1, "\1\5\1\5") + sound("ab")), 0, 5},
        {"more packets than entries", file(kVariable + table(INT64_MAX, "\1\5\1") + sound("ab")), 0, 5},
        {"a packet beyond the sound", file(kVariable + table(2, "\1\5\2\5") + sound("ab")), 0, 5},
        {"an endless number", file(kVariable + table(2, "\1\5\x81\x81\x81\x81\x81\1\5") + sound("ab")), 0, 5},
        {"a table beyond the end",
            file(kVariable + sound("ab") + big("pakt", int64_t(1) << 40, int64_t(1), int64_t(5), 0, 0, "\1\5")), 0, 5},
        {"no table", file(kVariable + sound("ab")), kXStreamInvalidFile},
        {"no sound", file(kMono16), kXStreamInvalidFile},
        {"another version", big("caff", uint16_t(2), uint16_t(0)) + kMono16 + sound(""), kXStreamInvalidFile},
    };
    for (const auto& c : cases) {
        const Stream stream(folder.write("a.caf", c.contents));
        EXPECT_EQ(stream.status, c.status) << c.what;
        if (stream.status == 0)
            EXPECT_EQ(stream.get<int64_t>(kXStreamFrameCount), c.frames) << c.what;
    }
}

TEST_F(CAFStreams, packetsWithoutBytesDoNotFillTheMemory)
{
    // An empty packet takes just two bytes of the table and none of the sound, so the sound's size
    // sets no limit to their number. The count must stop at the fixed maximum, and the file still
    // opens.
    constexpr int count = 2 * largest::packetsInSound;
    const auto empty = zeros(2 * size_t(count));  // neither bytes nor frames
    const Stream stream(folder.write(
        "a.caf", file(kVariable + chunk("pakt", big(int64_t(count), int64_t(0), 0, 0, empty)) + sound("ab"))));
    EXPECT_EQ(stream.status, 0);
    EXPECT_EQ(stream.get<int64_t>(kXStreamPacketCount), largest::packetsInSound);
}

TEST_F(CAFStreams, countsAndOffsetsAreBelievedOnlyAsFarAsTheirChunkReaches)
{
    const auto marker = [](int32_t id) { return big(0, 2.5, id, zeros(8), 0); };
    // The counts promise up to INT32_MAX entries, so reading has to end where the chunk does: two
    // markers fit, and the stray byte after them is no third. Text 2 points beyond the strings and
    // leaves its marker without a name.
    const Stream stream(folder.write("a.caf",
        file(kMono16 + sound("") + chunk("info", big(INT32_MAX, "title", zeros(1), "Unended"))
            + chunk("strg", big(2, 1, int64_t(0), 2, int64_t(999), "One"))
            + chunk("mark", big(0, INT32_MAX) + marker(1) + marker(2) + "x")
            + chunk("regn", big(0, INT32_MAX, 1, 0, INT32_MAX) + marker(2)) + chunk("chan", big(0, 0, INT32_MAX)))));
    EXPECT_EQ(stream.tag("title"), "Unended");
    EXPECT_EQ(stream.object<XStreamMarkerList>(kXStreamMarkerList).markers,
        (std::vector<XStreamMarker> {{2.5, "One", 1}, {2.5, {}, 2}}));
    // Names are looked up by ID in one table of strings, so region 1 gets the same name as marker
    // 1.
    EXPECT_EQ(stream.object<XStreamRegionList>(kXStreamRegionList).regions,
        (std::vector<XStreamRegion> {{1, "One", 0, {{2.5, {}, 2}}}}));
    // The descriptions that were promised are not there, so the layout must come back with a count
    // of 0 and not the one in the file.
    EXPECT_EQ(stream.data(kXStreamChannelLayout), zeros(12));
}

TEST_F(CAFStreams, tagsMarkersAndRegionsCanBeSetWhileRecording)
{
    const auto samples = chirps(2000, 1);
    const XStreamMarkerList markers {
        1, {{10.25, "Intro", 1, {1, 2, 3, 4, 5, 6, 7, 8}, fourCC("indx"), 2}, {20, {}, 2}}};
    const XStreamRegionList regions {1, {{5, "Loop", 3, {{100, "Start", 6}, {200, "End", 7}}}, {8, {}, 0, {}}}};
    CADictionary tags;
    tags.SetValue("title", "Draft");
    // A value that is not a text must not make setting the dictionary fail.
    tags.SetSInt32("not a text", 1);

    Stream stream(path("a.caf"), "caff", floats(44100, 1));
    ASSERT_EQ(stream.write(std::vector(samples.begin(), samples.begin() + 1000), 1), 0);
    ASSERT_EQ(stream.set(kXStreamInfoDictionary, &tags), 0);
    ASSERT_EQ(stream.set(kXStreamMarkerList, &markers), 0);
    ASSERT_EQ(stream.set(kXStreamRegionList, &regions), 0);
    tags.SetValue("title", "Final");
    tags.SetValue("comments", std::string(5000, 'x'));  // more than the free space
    ASSERT_EQ(stream.set(kXStreamInfoDictionary, &tags), 0);
    EXPECT_EQ(stream.get<uint32_t>(kXStreamIsOptimized), 0U);
    // The sound has moved by now, so this write must continue at its new end; readAll below would
    // show samples lost or overwritten.
    ASSERT_EQ(stream.write(std::vector(samples.begin() + 1000, samples.end()), 1), 0);
    ASSERT_EQ(stream.close(), 0);

    Stream opened(path("a.caf"), floats(44100, 1));
    // The tags outgrew the space before the sound, which moved from 4096 to the next multiple.
    EXPECT_EQ(opened.get<int64_t>(kXStreamDataOffset), 8192);
    EXPECT_EQ(opened.readAll(1), samples);
    EXPECT_EQ(opened.tag("title"), "Final");
    EXPECT_EQ(opened.object<XStreamMarkerList>(kXStreamMarkerList).markers, markers.markers);
    EXPECT_EQ(opened.object<XStreamRegionList>(kXStreamRegionList).regions, regions.regions);
    EXPECT_THAT(run("ffprobe -v error -show_entries format_tags=title a.caf"), HasSubstr("=Final"));
}

TEST_F(CAFStreams, freeSpaceIsUsedWhenItFitsExactlyOrLeaves13Bytes)
{
    // The free chunk takes 12 + 4016 = 4028 bytes. A blob of 4016 fills it exactly, and one of
    // 4003 leaves 13, enough for the header of a smaller free chunk and one byte. 4015 leaves 1
    // byte and 4004 leaves 12, so those blobs must go elsewhere.
    for (const auto& [size, fits] : {std::pair(4016U, true), {4015U, false}, {4004U, false}, {4003U, true}}) {
        Stream stream(path(std::to_string(size)), "caff", shorts(44100, 1));
        ASSERT_EQ(XStreamWriteBlob(stream.ref, fourCC("blob"), 0, size, zeros(size).data()), 0);
        EXPECT_EQ(stream.get<uint32_t>(kXStreamIsOptimized), fits) << size;
    }
}

TEST_F(CAFStreams, shorteningTheSoundMovesTheChunksAfterItUp)
{
    Stream stream(path("a.caf"), "caff", shorts(44100, 1));
    ASSERT_EQ(stream.write(std::vector<int16_t>(500, 0x0101), 1), 0);
    // 401 + 100 is one more than the 500 frames written, so the table is refused.
    EXPECT_EQ(stream.set(kXStreamPacketTableInfo, XStreamPacketTableInfo {401, 100, 0}), kFileBadParameter);
    const std::string blob(5000, 'x');
    ASSERT_EQ(XStreamWriteBlob(stream.ref, fourCC("blob"), 0, 5000, blob.data()), 0);
    // One packet is 2 bytes of sound. The blob stood behind 1000 bytes and must now follow
    // directly, with no gap and nothing left over at the end of the file.
    ASSERT_EQ(stream.set(kXStreamPacketCount, int64_t(1)), 0);
    ASSERT_EQ(stream.close(), 0);
    EXPECT_EQ(contentsOf(path("a.caf")).substr(4080), chunk("data", big(1, "\1\1")) + chunk("blob", blob));
}
