/*
 * Runs a WAVE reader and writer against files from other programs, files built byte by byte, and
 * files it has written itself. Stream opens or creates a file and passes properties, samples and
 * chunks to the library, while chunksOf reads the raw bytes, so the layout on disk is judged
 * without the code under test. Chunks that are written first take room from a filler kept before
 * the sound, and the sound moves when that room does not suffice; several expected numbers below
 * follow from this. Some tests look at the file while its stream is still open, so headers have to
 * be right after each change, not just after closing.
 */
#include "kxfiles/tests/XStream/Streams.h"

#include <gmock/gmock.h>

#include "platform/testing/FileSizeLimit.h"

using namespace streamtest;
using testing::HasSubstr;
using testing::Not;
using WAVEStreams = StreamTest;

namespace {

const std::string kMono16 = waveFormat(1, 1, 16, 44100);
// Six bytes of mono sound, which is where the default of 3 packets in the table of odd headers
// comes from.
const std::string kThreeFrames = waveChunk("data", little(int16_t(1), int16_t(2), int16_t(3)));

// The reference to an array of five characters lets only literals of four letters compile. The
// status is returned unchecked, as several tests expect a refusal.
OSStatus writeBlob(Stream& stream, const char (&type)[5], const std::string& data)
{
    return XStreamWriteBlob(stream.ref, fourCC(type), 0, uint32_t(data.size()), data.data());
}

// "fmt :16 FLLR:4044 data:0" for a file's chunks; the walk must end exactly where the container and the file do.
std::string chunksOf(const std::string& path)
{
    const auto file = contentsOf(path);
    std::string list;
    // The first chunk follows "RIFF", the length of the file and "WAVE", 4 bytes each.
    size_t at = 12;
    while (at + 8 <= file.size()) {
        const auto size = bytes::loadLittle<uint32_t>(&file[at + 4]);
        list += (list.empty() ? "" : " ") + file.substr(at, 4) + ":" + std::to_string(size);
        // An odd chunk is followed by a pad byte that its size leaves out: 5001 bytes take 8 +
        // 5001 + 1 = 5010. Widening the size first keeps a huge one from wrapping around in 32
        // bits.
        at += 8 + size_t(size) + size % 2;
    }
    // A chunk that claims more than the file holds carries the position past the end, and one cut
    // short leaves it before the end, so both fail here. The list is still returned for the
    // caller's own comparison.
    EXPECT_EQ(at, file.size());
    // The container's length leaves out the first 8 bytes, its own name and size.
    EXPECT_EQ(bytes::loadLittle<uint32_t>(&file[4]), file.size() - 8);
    return list;
}

}  // namespace

TEST_F(WAVEStreams, filesOfOtherProgramsGiveTheirFormatLengthAndSamples)
{
    // ffmpeg cannot go back in a pipe to fill in the lengths, so piped.wav tests that the 22050
    // frames are found without a usable size in the header.
    encodeWithFFmpeg({"-c:a pcm_u8 u8.wav", "-c:a pcm_s16le s16.wav", "-c:a pcm_s24le s24.wav",
        "-c:a pcm_s32le s32.wav", "-c:a pcm_f32le f32.wav", "-c:a pcm_f64le f64.wav", "-c:a pcm_alaw alaw.wav",
        "-c:a pcm_mulaw ulaw.wav", "-c:a adpcm_ms ms.wav", "-ac 6 -c:a pcm_s24le six.wav", "-f wav - > piped.wav"});
    run("sox s16.wav -b 24 sox.wav; sndfile-convert -float32 s16.wav sndfile.wav; sndfile-convert -ms-adpcm s16.wav "
        "ms2.wav");
    // The numbers of the A-law and µ-law formats are bytes per packet, frames per packet, bytes
    // per frame and channels: two channels of one byte make 2 bytes for a packet of one frame.
    const std::pair<std::string, Format> cases[] = {
        {"u8.wav", linearPCM(44100, 2, 8, 0)},
        {"s16.wav", shorts(44100, 2)},
        {"piped.wav", shorts(44100, 2)},
        {"s24.wav", linearPCM(44100, 2, 24, kPCMIsSigned)},
        {"sox.wav", linearPCM(44100, 2, 24, kPCMIsSigned)},
        {"s32.wav", linearPCM(44100, 2, 32, kPCMIsSigned)},
        {"f32.wav", floats(44100, 2)},
        {"sndfile.wav", floats(44100, 2)},
        {"f64.wav", linearPCM(44100, 2, 64, kPCMIsFloat)},
        {"six.wav", linearPCM(44100, 6, 24, kPCMIsSigned)},
        {"alaw.wav", {44100, kFormatALaw, 0, 2, 1, 2, 2}},
        {"ulaw.wav", {44100, kFormatULaw, 0, 2, 1, 2, 2}},
    };
    // A block of ADPCM holds many frames, so the count of 22050 packets does not apply to these
    // two; just their samples are compared.
    std::vector<std::string> names {"ms.wav", "ms2.wav"};
    for (const auto& [name, format] : cases) {
        const Stream stream(path(name));
        EXPECT_EQ(stream.get<Format>(kXStreamDataFormat), format) << name;
        EXPECT_EQ(stream.get<int64_t>(kXStreamPacketCount), 22050) << name;
        names.push_back(name);
    }
    expectSamplesOfFFmpeg(names);
    // 0x3F has its six lowest bits set, one for each channel of the file.
    EXPECT_EQ(Stream(path("six.wav")).get<AudioChannelLayout>(kXStreamChannelLayout).bitmap, 0x3FU);
}

TEST_F(WAVEStreams, writtenFilesAreReadByOtherPrograms)
{
    // The last value is the largest error allowed, with full scale at 1. For integers it is one
    // step, such as 1/128 for 8 bits; floats must come back exactly, and A-law, whose steps grow
    // with the level, gets 0.02. The 24 bits in 32 take 4 bytes a channel, hence 8 bytes a frame,
    // but are no finer than packed 24 bits.
    const std::tuple<std::string, Format, double> cases[] = {
        {"u8.wav", linearPCM(44100, 1, 8, 0), 1.0 / 128},
        {"s16.wav", shorts(44100, 2), 1.0 / 32768},
        {"s20.wav", linearPCM(44100, 2, 20, kPCMIsSigned), 1.0 / (1 << 19)},
        {"s24.wav", linearPCM(44100, 3, 24, kPCMIsSigned), 1.0 / (1 << 23)},
        {"s24in32.wav", {44100, kLinearPCM, kPCMIsSigned | kPCMIsAlignedHigh, 8, 1, 8, 2, 24}, 1.0 / (1 << 23)},
        {"f32.wav", floats(44100, 2), 0},
        {"alaw.wav", {.sampleRate = 44100, .formatID = kFormatALaw, .channelsPerFrame = 1}, 0.02},
    };
    std::vector<std::string> names;
    for (const auto& [name, format, tolerance] : cases) {
        // The odd number of frames gives odd data where a frame has an odd size: 5001 bytes for
        // mono 8 bits and 45009 for three channels of 24 bits. These files need a pad byte.
        const auto samples = chirps(5001, format.channelsPerFrame);
        write(name, "WAVE", format, samples);
        EXPECT_LE(
            largestDifference(
                Stream(path(name), floats(44100, format.channelsPerFrame)).readAll(format.channelsPerFrame), samples),
            tolerance)
            << name;
        const auto report = run("sndfile-info " + name);
        EXPECT_THAT(report, HasSubstr("Frames      : 5001")) << name;
        // sndfile-info adds this remark to a length in the header that disagrees with the file.
        EXPECT_THAT(report, Not(HasSubstr("(should be"))) << name;
        // The list is not needed here; the call is made for the checks of the lengths inside.
        chunksOf(path(name));
        names.push_back(name);
    }
    expectSamplesOfFFmpeg(names);
}

TEST_F(WAVEStreams, aNewFileHasItsSoundAt4096)
{
    // The low 16 bits of the tag give the number of channels, which has to agree with the 6 of the
    // format it is used with.
    const AudioChannelLayout surround {.tag = 121 << 16 | 6};
    // Each of these streams lives for one statement, so its file is finished before chunksOf reads
    // it.
    Stream(path("a.wav"), "WAVE", shorts(44100, 2));
    Stream(path("b.wav"), "WAVE", shorts(44100, 6), &surround);
    Stream(path("c.wav"), "WAVE", {.sampleRate = 8000, .formatID = kFormatULaw, .channelsPerFrame = 1});
    // The filler makes up for the format's size: 12 + (8 + 16) + (8 + 4044) + 8 = 4096. With the
    // 40 bytes of the format for six channels it shrinks by 24 to 4020.
    EXPECT_EQ(chunksOf(path("a.wav")), "fmt :16 FLLR:4044 data:0");
    EXPECT_EQ(chunksOf(path("b.wav")), "fmt :40 FLLR:4020 data:0");
    EXPECT_EQ(chunksOf(path("c.wav")), "fmt :20 FLLR:4040 data:0");
    // The line break matters, as "5.1(side)", another arrangement of six channels, would pass
    // without it.
    EXPECT_THAT(run("ffprobe -v error -show_entries stream=channel_layout b.wav"), HasSubstr("=5.1\n"));

    // Two bits stand for two speakers, which cannot describe six channels, so the layout is
    // refused.
    const AudioChannelLayout stereo {.tag = kLayoutUsesBitmap, .bitmap = 3};
    EXPECT_EQ(Stream(path("d.wav"), "WAVE", shorts(44100, 6)).set(kXStreamChannelLayout, stereo), kFileBadParameter);
}

TEST_F(WAVEStreams, oddHeadersAreReadAsFarAsTheyMakeSense)
{
    // Sizes that cannot be true give way to what the file holds: 0xFFFFFFFF before 6 bytes gives 3
    // frames, 0 before 20 bytes gives 10, and 0xFFFFFFF8 before 7 bytes gives 3 with a byte left
    // over. The rate 0xFFFFAC44 is 44100, or 0xAC44, with its top bit spread over the upper half.
    // Rests of a header do no harm once the sound is found, but make the file invalid before that,
    // whereas a format with no data at all is an empty sound.
    const struct {
        const char* what;
        std::string contents;
        OSStatus status;
        int64_t packets = 3;
    } cases[] = {
        {"data before the format", waveFile(kThreeFrames + kMono16), 0},
        {"a rate with an extended sign", waveFile(waveFormat(1, 1, 16, 0xFFFFAC44) + kThreeFrames), 0},
        {"a missing pad byte", waveFile(kMono16 + "odd " + little(3U) + "abc" + kThreeFrames), 0},
        {"a pad byte that is not 0", waveFile(kMono16 + "odd " + little(3U) + "abc\xFF" + kThreeFrames), 0},
        {"data of unknown size", waveFile(kMono16 + "data" + little(0xFFFFFFFFU) + zeros(6)), 0},
        {"data that were never counted", waveFile(kMono16 + "data" + little(0U) + zeros(20)), 0, 10},
        {"data beyond the end", waveFile(kMono16 + "data" + little(0xFFFFFFF8U) + zeros(7)), 0},
        {"a cut header after the data", waveFile(kMono16 + kThreeFrames + "LIS"), 0},
        {"no data", waveFile(kMono16), 0, 0},
        {"a cut header before any data", waveFile(kMono16 + "dat"), kXStreamInvalidFile},
        {"no chunks", waveFile(""), kXStreamInvalidFile},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        const Stream stream(folder.write("a.wav", c.contents));
        // A wrong status ends the whole test here, as the properties of a stream that failed to
        // open say nothing.
        ASSERT_EQ(stream.status, c.status);
        if (c.status == 0) {
            EXPECT_EQ(stream.get<Format>(kXStreamDataFormat), shorts(44100, 1));
            EXPECT_EQ(stream.get<int64_t>(kXStreamPacketCount), c.packets);
        }
    }
}

TEST_F(WAVEStreams, aCodecThatIsNotSupportedIsNeverDeliveredAsSamples)
{
    encodeWithFFmpeg({"-c:a adpcm_ima_wav ima.wav"});
    for (const auto& file :
        {path("ima.wav"), folder.write("x.wav", waveFile(waveFormat(0x55, 2, 16, 44100) + kThreeFrames))}) {
        // Asking for samples while opening fails at once. Without that request, as below, the file
        // can be opened for its properties, but then has an empty format, refuses a client format
        // and delivers nothing.
        EXPECT_EQ(Stream(file, shorts(44100, 2)).status, kXStreamUnsupportedFormat);
        Stream stream(file);
        EXPECT_EQ(stream.get<Format>(kXStreamDataFormat), Format());
        EXPECT_NE(stream.set(kXStreamClientFormat, shorts(44100, 2)), 0);
        EXPECT_TRUE(stream.read<int16_t>(0, 1, 2).empty());
    }
    const auto cookie = Stream(path("ima.wav")).data(kXStreamMagicCookie);
    // The cookie is a row of atoms whose sizes include their 8 bytes of header: 12 for a code of 4
    // bytes, 28 for the 20 bytes of the format chunk, and an empty one of 8 as the end. The
    // format's contents start at 20 in the file, after 12 bytes of container and 8 of chunk
    // header.
    EXPECT_EQ(
        cookie, big(12, "frma", 0x6D730011, 28, 0x6D730011) + contentsOf(path("ima.wav")).substr(20, 20) + big(8, 0));
}

TEST_F(WAVEStreams, markersAndTextsAreFoundBeforeAndAfterTheSound)
{
    // A cue point takes 24 bytes, and the marker's position comes from the last field, the frame.
    const auto cue = [](int32_t id, int32_t frame) { return little(id, 0, "data", 0, 0, frame); };
    const auto texts =
        waveChunk("LIST", "INFO" + waveChunk("ICOP", "Us" + zeros(1)) + waveChunk("INAM", "Träume" + zeros(1)));
    // Cue point 7 has both a note and a label, of which the note comes first and gives the name.
    // Cue point 8 has neither, so its marker has an empty name.
    const auto labels = waveChunk(
        "LIST", "adtl" + waveChunk("note", little(7, "Verse", zeros(1))) + waveChunk("labl", little(7, "Other")));
    // The count is more than the chunk holds.
    const Stream stream(folder.write("a.wav",
        waveFile(kMono16 + texts + kThreeFrames + waveChunk("cue ", little(1000) + cue(7, 2) + cue(8, 1)) + labels)));
    // Markers keep the order of the cue chunk, here frame 2 before frame 1, and the false count of
    // 1000 ends with the two that are there.
    EXPECT_EQ(stream.object<XStreamMarkerList>(kXStreamMarkerList).markers,
        (std::vector<XStreamMarker> {{2, "Verse", 7}, {1, {}, 8}}));
    EXPECT_EQ(stream.tag("title"), "Träume");
    EXPECT_EQ(stream.tag("copyright"), "Us");
    EXPECT_EQ(stream.get<uint32_t>(kXStreamIsOptimized), 0U);
    // The IDs come in the order of their codes, capitals first, and LIST stands there once
    // although the file has two.
    EXPECT_EQ(samplesIn<uint32_t>(stream.data(kXStreamChunkIDs)),
        (std::vector {fourCC("LIST"), fourCC("cue "), fourCC("data"), fourCC("fmt ")}));
}

TEST_F(WAVEStreams, markersReplaceTheLabelsAndNotesOfTheirCuePoints)
{
    Stream stream(path("a.wav"), "WAVE", shorts(44100, 1));
    // No marker set below has the ID 9, so this note has to survive, byte for byte.
    const auto other = waveChunk("note", little(9, "Kept"));
    ASSERT_EQ(writeBlob(stream, "LIST",
                  "adtl" + waveChunk("labl", little(1, "Old")) + other + waveChunk("note", little(1, "Old"))),
        0);
    ASSERT_EQ(stream.write(std::vector<int16_t>(100), 1), 0);
    // The third marker has no name. It must still be read back, but gets no label: in the bytes
    // expected below, the kept note follows directly after "Solo".
    const XStreamMarkerList list {0, {{10, "Intro", 1}, {50, "Solo", 2}, {60, {}, 3}}};
    ASSERT_EQ(stream.set(kXStreamMarkerList, &list), 0);
    ASSERT_EQ(stream.close(), 0);

    EXPECT_EQ(Stream(path("a.wav")).object<XStreamMarkerList>(kXStreamMarkerList).markers, list.markers);
    // A text is written with a closing zero, and with a second one if the size would be odd:
    // "Intro" takes 4 + 5 + 1 bytes and "Solo" 4 + 4 + 2. The padding is thus counted in the
    // chunk's size.
    EXPECT_THAT(contentsOf(path("a.wav")),
        HasSubstr("adtl" + waveChunk("labl", little(1, "Intro", zeros(1)))
            + waveChunk("labl", little(2, "Solo", zeros(2))) + other));
    EXPECT_THAT(run("ffprobe -v error -show_chapters a.wav"), HasSubstr("TAG:title=Solo"));
}

TEST_F(WAVEStreams, aChunkGoesIntoTheFillerThatWastesLeast)
{
    Stream stream(path("a.wav"), "WAVE", shorts(44100, 1));
    const auto add = [&](const char(&type)[5], size_t size) {
        EXPECT_EQ(writeBlob(stream, type, std::string(size, 'x')), 0);
    };
    // With header and pad byte these take 22, 10, 16, 24 and 10 bytes. "keep" and "stay" do not
    // move, so the gaps on either side of them cannot join.
    add("aaaa", 14);
    add("keep", 2);
    add("bbbb", 7);
    add("cccc", 15);
    add("stay", 2);
    // These three move away, and leave fillers of 22 bytes, and of 16 and 24 side by side.
    add("aaaa", 100);
    add("bbbb", 100);
    add("cccc", 100);
    // It needs 18 bytes. The gap of 22 would leave 4, and the one of 24 by itself 6, both less
    // than a chunk header. The gaps of 16 and 24 must therefore count as one of 40, which leaves
    // 22, a filler of 14 with its header.
    add("dddd", 10);  // 4 bytes would be too few for a filler
    EXPECT_THAT(chunksOf(path("a.wav")), testing::StartsWith("fmt :16 FLLR:14 keep:2 dddd:10 FLLR:14 stay:2 aaaa:100"));
    // 8 + 13 + 1 = 22 bytes fill the first gap exactly, so no filler remains there.
    add("eeee", 13);
    EXPECT_THAT(chunksOf(path("a.wav")), testing::StartsWith("fmt :16 eeee:13 keep:2 dddd:10 FLLR:14 stay:2"));

    uint32_t size = 0;
    char data[100];
    EXPECT_EQ(XStreamGetBlobSize(stream.ref, fourCC("aaaa"), 0, &size), 0);
    // The size reported includes the 8 bytes of header, while reading below takes the size of the
    // contents alone, 100.
    EXPECT_EQ(size, 108U);
    EXPECT_EQ(XStreamReadBlob(stream.ref, fourCC("aaaa"), 0, &(size = 99), data), kXStreamWrongSize);
    EXPECT_EQ(XStreamReadBlob(stream.ref, fourCC("aaaa"), 0, &(size = 100), data), 0);
    EXPECT_EQ(std::string(data, size), std::string(100, 'x'));
    // The index counts chunks of the same type from 0, and there is just one.
    EXPECT_EQ(XStreamReadBlob(stream.ref, fourCC("aaaa"), 1, &size, data), kXStreamNoChunk);
    // The container and the sound are not to be written as blobs, and the refusal is the same as
    // for a chunk that does not exist.
    EXPECT_EQ(writeBlob(stream, "RIFF", "x"), kXStreamNoChunk);
    EXPECT_EQ(writeBlob(stream, "data", "x"), kXStreamNoChunk);
}

TEST_F(WAVEStreams, aLargeChunkMovesTheSoundWhichGoesOnGrowing)
{
    // The second size leaves 6 bytes before the first place for the sound, too few for a filler.
    for (const auto& [size, chunks] : {std::pair(5001, "fmt :16 big_:5001 FLLR:3130 data:1500001"),
             std::pair(4038, "fmt :16 big_:4038 FLLR:4094 data:1500001")}) {
        const auto file = path(std::to_string(size) + ".wav");
        std::vector<uint8_t> samples(1'500'001);
        // The pattern repeats after 251 bytes, which does not divide 4096, so a block left behind
        // or moved twice shows up as wrong values.
        for (size_t i = 0; i < samples.size(); ++i)
            samples[i] = uint8_t(i % 251);
        Stream stream(file, "WAVE", linearPCM(44100, 1, 8, 0));
        // The last 1000 samples are held back until the sound has moved, to show that writing goes
        // on at the new end.
        ASSERT_EQ(stream.write(std::vector(samples.begin(), samples.end() - 1000), 1), 0);
        ASSERT_EQ(writeBlob(stream, "big_", zeros(size_t(size))), 0);
        EXPECT_EQ(stream.get<int64_t>(kXStreamDataOffset), 8192);
        ASSERT_EQ(stream.write(std::vector(samples.end() - 1000, samples.end()), 1), 0);
        ASSERT_EQ(stream.close(), 0);
        EXPECT_EQ(chunksOf(file), chunks);
        EXPECT_TRUE(Stream(file, linearPCM(44100, 1, 8, 0)).readAll<uint8_t>(1) == samples);
    }
}

TEST_F(WAVEStreams, aFullDiskIsReportedAndTheRecordingIsKept)
{
    const auto samples = chirps(10000, 1);
    Stream stream(path("a.wav"), "WAVE", floats(44100, 1));
    ASSERT_EQ(stream.write(samples, 1), 0);
    {
        // Room for the chunk at the end, but not for the file with the sound moved behind it.
        const FileSizeLimit limit(4096 + 40000 + 4048);
        // The sound ends at 4096 + 40000 = 44096. The chunk takes 4048 of the filler's 4052 bytes,
        // and the 4 left are too few for another filler, so the sound would have to move and end
        // at 48192, beyond the limit of 48144.
        EXPECT_EQ(writeBlob(stream, "big_", zeros(4040)), EFBIG);
        EXPECT_EQ(writeBlob(stream, "more", zeros(4100)), EFBIG);
        // Part of these samples may still fit, but none may be left in the file, as reading it
        // below must give just the first 10000.
        EXPECT_EQ(stream.write(samples, 1), kXStreamUnspecified);
    }
    // The limit ended with its block, so closing can write again.
    EXPECT_EQ(stream.close(), 0);
    chunksOf(path("a.wav"));
    EXPECT_EQ(Stream(path("a.wav"), floats(44100, 1)).readAll(1), samples);
    // Nothing but the recording may remain, so a failed move has to take any file it made with it.
    EXPECT_EQ(run("ls -A"), "a.wav\n");
}

TEST_F(WAVEStreams, theSoundCanBeShortenedButNotLengthened)
{
    Stream stream(path("a.wav"), "WAVE", shorts(44100, 1));
    ASSERT_EQ(stream.write(std::vector<int16_t>(100), 1), 0);
    // There are 100 packets of 2 bytes, so 101 would need sound that was never written.
    EXPECT_EQ(stream.set(kXStreamPacketCount, int64_t(101)), kXStreamUnsupportedOperation);
    EXPECT_EQ(stream.set(kXStreamByteCount, int64_t(80)), 0);
    // Shortening takes effect while the stream is open: 80 bytes, or 40 frames, are left, and
    // chunksOf also finds the file itself cut to that length.
    EXPECT_EQ(chunksOf(path("a.wav")), "fmt :16 FLLR:4044 data:80");
    EXPECT_EQ(stream.set(kXStreamPacketCount, int64_t(10)), 0);
    EXPECT_EQ(stream.close(), 0);
    EXPECT_EQ(chunksOf(path("a.wav")), "fmt :16 FLLR:4044 data:20");
}

TEST_F(WAVEStreams, anOpenedFileIsNeverChanged)
{
    const auto contents = waveFile(kMono16 + kThreeFrames + waveChunk("junk", "ab"));
    // Even when opened for reading and writing, a file that existed before refuses a change of
    // markers, chunks or format with EBADF.
    Stream stream(folder.write("a.wav", contents), {}, kXStreamReadWrite);
    const XStreamMarkerList list {0, {{1, "A", 1}}};
    EXPECT_EQ(stream.set(kXStreamMarkerList, &list), EBADF);
    EXPECT_EQ(writeBlob(stream, "junk", "abcd"), EBADF);
    EXPECT_EQ(stream.set(kXStreamDataFormat, floats(48000, 2)), EBADF);
    // The refused format must not have replaced the one that the stream reports.
    EXPECT_EQ(stream.get<Format>(kXStreamDataFormat), shorts(44100, 1));
    EXPECT_EQ(stream.close(), 0);
    EXPECT_EQ(contentsOf(path("a.wav")), contents);
}
