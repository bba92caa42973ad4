/*
 * Checks AIFF and AIFC in both directions against ffmpeg, libsndfile and sox, and against bytes
 * put together by hand. Files of the other programs must decode to the samples ffmpeg finds, and
 * files written here must be readable there. The tests with handmade chunks pin down offsets, byte
 * order and what happens to sizes that do not add up. Files are made in the folder of the fixture,
 * and a stream has to be closed or destroyed before its file is read back.
 */
#include "kxfiles/tests/XStream/Streams.h"

#include <gmock/gmock.h>

using namespace streamtest;
using testing::HasSubstr;
using AIFFStreams = StreamTest;

namespace {

// The big-endian flag is always added, so a caller that passes flags replaces only the default of
// signed samples: 0 means unsigned bytes.
Format bigEndian(uint32_t bits, uint32_t flags = kPCMIsSigned, double rate = 44100)
{
    return linearPCM(rate, 2, bits, flags | kPCMIsBigEndian);
}

Format compressed(uint32_t formatID, uint32_t channels, double rate = 44100)
{
    return {.sampleRate = rate, .formatID = formatID, .channelsPerFrame = channels};
}

}  // namespace

TEST_F(AIFFStreams, filesOfOtherProgramsDecodeToTheirSamples)
{
    // mono.wav is made here for the commands that follow, which convert it with the other
    // programs, so this call must come first.
    encodeWithFFmpeg({"-c:a pcm_s8 s8.aiff", "-c:a pcm_u8 u8.aiff", "-c:a pcm_s16be s16.aiff",
        "-c:a pcm_s16le sowt.aiff", "-c:a pcm_s24be s24.aiff", "-c:a pcm_s32be s32.aiff", "-c:a pcm_f32be f32.aiff",
        "-c:a pcm_f64be f64.aiff", "-c:a pcm_alaw alaw.aiff", "-c:a pcm_mulaw ulaw.aiff", "-c:a adpcm_ima_qt ima4.aiff",
        "-ac 6 six.aiff", "-ac 1 -ar 8000 mono.wav"});
    run("for kind in alaw ulaw ima-adpcm gsm610 float32; do sndfile-convert -$kind mono.wav $kind.aifc; done; sox "
        "mono.wav sox.aifc");
    expectSamplesOfFFmpeg({"s8.aiff", "u8.aiff", "s16.aiff", "sowt.aiff", "s24.aiff", "s32.aiff", "f32.aiff",
        "f64.aiff", "alaw.aiff", "ulaw.aiff", "ima4.aiff", "six.aiff", "alaw.aifc", "ulaw.aifc", "ima-adpcm.aifc",
        "gsm610.aifc", "float32.aifc", "sox.aifc"});

    // Half a second is 22050 frames. A-law has a packet for every frame, IMA4 one for 64 frames,
    // so 344.5 rounds up to 345, and GSM one for 160, so the 4000 frames at 8000 Hz make 25.
    for (const auto& [name, packets] : {std::pair("alaw.aiff", 22050), {"ima4.aiff", 345}, {"gsm610.aifc", 25}})
        EXPECT_EQ(Stream(path(name)).get<int64_t>(kXStreamPacketCount), packets) << name;
    // The file format follows the contents, which are AIFC because they are compressed, while the
    // Finder type stays AIFF.
    EXPECT_EQ(Stream(path("alaw.aiff")).get<uint32_t>(kXStreamFileFormat), fourCC("AIFC"));
    EXPECT_EQ(Stream(path("alaw.aiff")).get<uint32_t>(kXStreamFinderType), fourCC("AIFF"));
    EXPECT_EQ(samplesIn<uint32_t>(Stream(path("six.aiff")).data(kXStreamChannelLayout)).at(0), 121U << 16 | 6);
}

TEST_F(AIFFStreams, writtenFilesAreReadByOtherPrograms)
{
    // The last column is the largest error allowed: one step of the integer formats, nothing for
    // float, and a rough bound for the lossy codecs.
    const std::tuple<std::string, Format, double> cases[] = {
        {"NONE", bigEndian(8), 1.0 / 128},
        {"raw ", bigEndian(8, 0), 1.0 / 128},
        {"twos", bigEndian(16), 1.0 / 32768},
        {"in24", bigEndian(24), 1.0 / (1 << 23)},
        {"fl32", bigEndian(32, kPCMIsFloat), 0},
        {"ulaw", compressed(kFormatULaw, 2), 0.02},
        {"ima4", compressed(kFormatIMA4, 2), 0.2},
    };
    // 3200 frames fill exactly 50 IMA4 packets of 64, so no padding turns up when the samples are
    // read back and compared.
    const auto samples = chirps(64 * 50, 2);
    write("plain.aiff", "AIFF", bigEndian(24), samples);
    EXPECT_THAT(run("sndfile-info plain.aiff"), HasSubstr("Frames      : 3200"));
    std::vector<std::string> names {"plain.aiff"};
    for (const auto& [type, format, tolerance] : cases) {
        names.push_back(type.substr(0, 3) + ".aifc");
        write(names.back(), "AIFC", format, samples);
        // The codec code sits at 50: 12 bytes of container header, 12 for the version chunk, 8 for
        // the header of the description and 18 for its fields up to the rate.
        EXPECT_EQ(contentsOf(path(names.back())).substr(50, 4), type);
        EXPECT_LE(largestDifference(Stream(path(names.back()), floats(44100, 2)).readAll(2), samples), tolerance)
            << type;
    }
    expectSamplesOfFFmpeg(names);
}

TEST_F(AIFFStreams, aNewFileHasItsSoundAt4096AndItsRateExactly)
{
    // The stream is a temporary and is gone at the end of the statement, so the file is finished
    // before its contents are compared.
    Stream(path("a.aiff"), "AIFF", bigEndian(16));
    // Container and description take 12 + 26 = 38 bytes and the filler 8 + 4034, which puts the
    // sound chunk at 4080. Its 16 bytes of header end at 4096.
    EXPECT_EQ(
        contentsOf(path("a.aiff")), aiffFile(aiffCommon(2, 16, 44100) + aiffChunk("FLLR", zeros(4034)) + aiffSound(0)));
    Stream(path("b.aifc"), "AIFC", bigEndian(16, kPCMIsSigned, 22254.5454));
    EXPECT_EQ(contentsOf(path("b.aifc")).substr(4080), aiffSound(0));
    // The rate is stored as an 80-bit float, which holds any double without loss.
    EXPECT_EQ(Stream(path("b.aifc")).get<Format>(kXStreamDataFormat).sampleRate, 22254.5454);
}

TEST_F(AIFFStreams, whatAFileCannotStateIsNotWritten)
{
    EXPECT_EQ(Stream(path("a"), "AIFC", shorts(44100, 2)).status, kXStreamUnsupportedFormat);
    // Plain AIFF has no field for a codec, so only signed big-endian integers can be stated;
    // float, unsigned and compressed sound are refused.
    for (const auto& format : {bigEndian(32, kPCMIsFloat), bigEndian(8, 0), compressed(kFormatALaw, 2)})
        EXPECT_EQ(Stream(path("a"), "AIFF", format).status, kXStreamUnsupportedFormat);
    // A refused format must not leave an empty file behind.
    EXPECT_EQ(run("ls"), "");

    // There is no table for packets of varying size.
    Stream stream(path("a"), "AIFC", compressed(kFormatAAC, 2));
    stream.set(kXStreamClientFormat, floats(44100, 2));
    EXPECT_NE(stream.write(chirps(10000, 2), 2), 0);
}

TEST_F(AIFFStreams, oddHeadersAreReadAsFarAsTheyMakeSense)
{
    const auto sound = aiffChunk("SSND", zeros(8) + big(int16_t(0x0102), int16_t(0x0304)));
    const auto order = [](int16_t isLittle) { return aiffChunk("wave", big(12, "frmaNONE", 10, "enda", isLittle)); };
    // Imitates a recording that was cut off. The frame count at 10 becomes 0, and the sound's
    // size, 20 bytes before the end, becomes 8, which covers just the two fields ahead of the
    // samples. Four samples must still be found.
    auto uncounted = aiffCommon(1, 16, 44100) + aiffChunk("SSND", zeros(8) + big(int64_t(0x0102030405060708)));
    bytes::storeBig(&uncounted[10], uint32_t(0));
    bytes::storeBig(&uncounted[uncounted.size() - 20], uint32_t(8));
    const auto none = aiffCommon(1, 16, 44100, "NONE" + zeros(2));
    // A chunk of odd size may lack its pad byte, the sound may precede the description, and a
    // description after the end of the container must not replace the one inside. In AIFC the
    // cookie's byte order overrules the big-endian default.
    const struct {
        const char* what;
        std::string contents;
        OSStatus status;
        std::vector<int16_t> samples = {0x0102, 0x0304};
    } cases[] = {
        {"a missing pad byte", aiffFile(aiffCommon(1, 16, 44100) + big("NAME", 3, "abc") + sound), 0},
        {"bytes after the container", aiffFile(sound + aiffCommon(1, 16, 44100)) + aiffCommon(2, 8, 8000) + "x", 0},
        {"sound that was never counted", aiffFile(uncounted), 0, {0x0102, 0x0304, 0x0506, 0x0708}},
        {"a cookie that says big-endian", aiffFile(none + order(0) + sound, "AIFC"), 0},
        {"a cookie that says little-endian", aiffFile(none + order(1) + sound, "AIFC"), 0, {0x0201, 0x0403}},
        {"no description", aiffFile(sound), kXStreamInvalidFile},
        {"a cut description", aiffFile(sound + aiffCommon(1, 16, 44100).substr(0, 20)), kXStreamInvalidFile},
        {"an unknown codec", aiffFile(aiffCommon(1, 16, 44100, "what" + zeros(2)) + sound, "AIFC"),
            kXStreamUnsupportedFormat},
    };
    for (const auto& c : cases) {
        Stream stream(folder.write("a.aif", c.contents), shorts(44100, 1));
        EXPECT_EQ(stream.status, c.status) << c.what;
        if (stream.status == 0)
            EXPECT_EQ(stream.readAll<int16_t>(1), c.samples) << c.what;
    }
}

TEST_F(AIFFStreams, markersAndTheLayoutAreStoredBigEndian)
{
    const AudioChannelLayout quad {.tag = 108 << 16 | 4};
    Stream stream(path("a.aiff"), "AIFF", linearPCM(44100, 4, 16, kPCMIsSigned | kPCMIsBigEndian), &quad);
    ASSERT_EQ(stream.write(std::vector<int16_t>(400), 4), 0);
    // Positions are stored as whole frames, so 9.5 becomes 10 and 20.4 becomes 20. A name has a
    // single byte for its length, so 256 characters do not fit, and like a missing name it comes
    // back as a question mark.
    const XStreamMarkerList list {
        0, {{9.5, "Solo", 1}, {20.4, "Été", -2}, {30, {}, 3}, {40, std::string(256, 'x'), 4}}};
    ASSERT_EQ(stream.set(kXStreamMarkerList, &list), 0);
    ASSERT_EQ(stream.close(), 0);

    EXPECT_THAT(contentsOf(path("a.aiff")), HasSubstr(aiffChunk("CHAN", big(quad.tag, 0, 0))));
    EXPECT_THAT(run("sndfile-info a.aiff"), HasSubstr("Name     : Solo"));
    EXPECT_EQ(Stream(path("a.aiff")).object<XStreamMarkerList>(kXStreamMarkerList).markers,
        (std::vector<XStreamMarker> {{10, "Solo", 1}, {20, "Été", -2}, {30, "?", 3}, {40, "?", 4}}));
}

TEST_F(AIFFStreams, textsComeFromChunksAndTags)
{
    encodeWithFFmpeg(
        {"-metadata title=Träume -metadata author=Ada -metadata copyright=Us -metadata comment=First chunks.aiff",
            "-write_id3v2 1 -metadata album=Nächte -metadata artist=Ada tags.aiff"});
    const Stream chunks(path("chunks.aiff")), tags(path("tags.aiff"));
    EXPECT_EQ(chunks.tag("title") + chunks.tag("artist") + chunks.tag("copyright") + chunks.tag("comments"),
        "TräumeAdaUsFirst");
    // The duration is a text, and its decimal sign may be a point or a comma.
    EXPECT_THAT(chunks.tag("approximate duration in seconds"), testing::MatchesRegex("0[.,]5"));
    EXPECT_EQ(tags.tag("album") + tags.tag("artist"), "NächteAda");

    // The length is stated apart from the text, so 300 claims more than the chunk holds. Such a
    // comment is dropped without losing the annotation before it.
    const auto comment = [](uint16_t length) {
        return aiffChunk("COMT", big(uint16_t(1), 0, uint16_t(0), length, "Two"));
    };
    const auto start = aiffCommon(1, 16, 44100) + aiffSound(2) + aiffChunk("ANNO", "One");
    EXPECT_EQ(Stream(folder.write("a.aif", aiffFile(start + comment(3)))).tag("comments"), "One\n\nTwo");
    EXPECT_EQ(Stream(folder.write("a.aif", aiffFile(start + comment(300)))).tag("comments"), "One");
}
