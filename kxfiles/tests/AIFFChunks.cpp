/*
 * Checks how AIFF and AIFC files are described. Each test joins chunks into a file, has it
 * described and compares the fields, and some also fetch a list of markers, regions or transients.
 * The small builders below make the records inside chunks, so that tests can reorder, shorten or
 * contradict them. Many tests share one sound of 10000 frames, which is the limit that their
 * positions and lengths are measured against.
 */
#include <gtest/gtest.h>

#include "kxfiles/tests/AudioChunks.h"
#include "platform/base/Log.h"

namespace {

// The length byte and the name together take an even number of bytes: "Start" needs 1 + 5 and no
// padding, "End " needs 1 + 4 and one zero.
std::string marker(uint16_t id, uint32_t position, const std::string& name)
{
    return big(id, position, uint8_t(name.size()), name) + zeros((name.size() + 1) % 2);
}

std::string markers(const std::vector<std::string>& all)
{
    std::string data = big(uint16_t(all.size()));
    for (const auto& one : all)
        data += one;
    return aiffChunk("MARK", data);
}

// The loop's begin and end are the IDs of markers, not positions. The fixed values are the key
// range 20 to 90, the velocity range 30 to 100 and a gain of 0; the last 6 bytes are an empty
// release loop.
std::string instrument(uint8_t note, int8_t cents, uint16_t loopMode, uint16_t loopBegin, uint16_t loopEnd)
{
    return aiffChunk("INST", big(note, cents, uint8_t(20), uint8_t(90), uint8_t(30), uint8_t(100), uint16_t(0), loopMode,
                                 loopBegin, loopEnd, zeros(6)));
}

// A record always has 88 bytes: 16 + 5 * 8 + 1 + 31. The length byte still states the full length
// of a longer name, so a name of 40 characters claims more than the record holds.
std::string region(int64_t start, int64_t end, int64_t sync, int64_t source, int64_t time, const std::string& name)
{
    return big(zeros(16), start, end, sync, source, time, uint8_t(name.size()), (name + zeros(31)).substr(0, 31));
}

// 10000 frames of 16 bits in mono.
const std::string kSound = aiffCommon(1, 16, 44100) + aiffSound(20000);

TEST(AIFFChunks, soundIsDescribedByItsOwnSize)
{
    // The stored frame count is 0, and the first 6 bytes are not samples.
    const auto sound = aiffChunk("SSND", big(uint32_t(6), uint32_t(0), zeros(6 + 3 * 6 * 10)));
    const auto [status, info] = describe(aiffFile(aiffCommon(6, 24, 96000) + sound));
    EXPECT_EQ(status, 0);
    EXPECT_EQ(info.fileType, bytes::fourCC("AIFF"));
    EXPECT_EQ(info.dataFormat, bytes::fourCC("NONE"));
    EXPECT_EQ(info.numFrames, 10);
    EXPECT_EQ(info.bitDepth, 24);
    EXPECT_EQ(info.sampleRate, 96000);
    // The file's header, the common chunk, the sound chunk's header, its offset and block size,
    // and the 6 bytes that are skipped.
    EXPECT_EQ(info.dataOffset, 12 + 26 + 8 + 8 + 6);
    EXPECT_FALSE(info.swapped);
}

TEST(AIFFChunks, compressionTypes)
{
    // The common chunk says 32 bits in each case, yet "in24" has 3 bytes per sample, so 60 bytes
    // of stereo must still give 10 frames.
    const struct {
        const char* type;
        int32_t status;
        bool swapped;
        bool isFloat;
        int bytes = 4;
    } cases[] = {{"NONE", 0, false, false}, {"twos", 0, false, false}, {"sowt", 0, true, false},
        {"in24", 0, false, false, 3}, {"fl32", 0, false, true}, {"ima4", -50, false, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.type);
        LogCapture log;
        const auto [status, info] =
            describe(aiffFile(aiffCommon(2, 32, 44100, c.type) + aiffSound(2 * c.bytes * 10), "AIFC"));
        EXPECT_EQ(status, c.status);
        EXPECT_EQ(info.readError, status == 0 ? 0 : -1);
        EXPECT_EQ(log.take(), status == 0 ? "" : "unhandled compressionType: ima4\n");
        if (status != 0)
            continue;
        EXPECT_EQ(info.fileType, bytes::fourCC("AIFF"));
        EXPECT_EQ(info.numFrames, 10);
        EXPECT_EQ(info.swapped, c.swapped);
        EXPECT_EQ(info.isFloat, c.isFloat);
    }
}

// The common chunk says 16 bits each time. Believing it for "in24" would turn the 30 bytes into 15
// frames instead of 10.
TEST(AIFFChunks, theFormatDeterminesTheWidthOfSamples)
{
    const struct {
        const char* type;
        int8_t bits;
    } cases[] = {{"in24", 24}, {"fl32", 32}, {"twos", 16}};
    for (const auto& c : cases) {
        const auto info =
            describe(aiffFile(aiffCommon(1, 16, 44100, c.type) + aiffSound(c.bits / 8 * 10), "AIFC")).info;
        EXPECT_EQ(info.bitDepth, c.bits) << c.type;
        EXPECT_EQ(info.numFrames, 10) << c.type;
    }
}

TEST(AIFFChunks, oddChunksWithAndWithoutTheirPadByte)
{
    // The three files have no pad byte, a zero, and a pad byte that is not zero. A reader that
    // always skipped one would miss the first letter of the next chunk's ID in the first file.
    const std::string odd = "NAME" + big(uint32_t(3)) + "abc";
    for (const auto& chunks : {odd + kSound, odd + zeros(1) + kSound, odd + "\xFF" + kSound})
        EXPECT_EQ(describe(aiffFile(chunks)).info.numFrames, 10000);
}

// A recorder that lost power has written them as they were at its start, or not at all.
TEST(AIFFChunks, soundIsWholeWithoutItsSizes)
{
    // The correct size, that of a sound still empty (only its offset and block size), and none at
    // all. The file's own size is 0 in all three.
    for (const uint32_t soundSize : {20008U, 8U, 0U}) {
        auto file = aiffFile(kSound);
        bytes::storeBig(&file[4], uint32_t(0));
        // The sound chunk comes last, so its size field is 4 + 8 + 20000 bytes before the end.
        bytes::storeBig(&file[file.size() - 20012], soundSize);
        EXPECT_EQ(describe(file).info.numFrames, 10000) << soundSize;
    }
}

TEST(AIFFChunks, markersByName)
{
    // Marker 6 is one frame past the end of the sound and marker 7 exactly at it. The timestamp
    // belongs to frame 100, so the sound's start has 5100 - 100 = 5000.
    const auto file = aiffFile(kSound + markers({marker(1, 7, "Tempo: 96.5"), marker(2, 8, "Tempo: 1200"),
                                                 marker(3, 9, "Time Signature: 4/4"), marker(4, 10, "Generic: Verse"),
                                                 marker(5, 100, "Timestamp: 5100"), marker(6, 10001, "beyond"),
                                                 marker(7, 10000, "")}));
    const auto info = describe(file).info;
    EXPECT_EQ(info.tempo, 96.5);
    EXPECT_EQ(info.timestamp, 5000);
    EXPECT_EQ(info.numTempoEvents, 2);
    EXPECT_EQ(info.numMarkers, 2);

    const auto events = listOf<AudioFileTempoEvent>(file, eGetTempoEvents, 2, &AudioFileInfo::numTempoEvents);
    ASSERT_EQ(events.size(), 2U);
    EXPECT_EQ(+events[0].position, 7);
    EXPECT_EQ(+events[0].tempo, 96.5);
    EXPECT_EQ(+events[1].tempo, 0);

    // There is room for one marker only, though two are counted.
    const auto kept = listOf<AudioFileMarker>(file, eGetMarkers, 1, &AudioFileInfo::numMarkers);
    ASSERT_EQ(kept.size(), 1U);
    EXPECT_EQ(kept[0].position, 10);
    EXPECT_STREQ(kept[0].text, "Verse");
}

TEST(AIFFChunks, regionBetweenNamedMarkers)
{
    // The end marker's frame is part of the region: 5000 - 1000 + 1 = 4001. With an end of 10000
    // that would be 9001, one more than there is, so 9000 remain. Markers in the wrong order leave
    // the whole sound.
    const struct {
        uint32_t start, end;
        int32_t regionStart, regionLength;
    } cases[] = {{1000, 5000, 1000, 4001}, {1000, 10000, 1000, 9000}, {5000, 1000, 0, 10000}};
    for (const auto& c : cases) {
        // The name "End " counts despite its space, and the first "Start" wins over the later one
        // at frame 1. The markers precede the sound, so their limits cannot be checked against its
        // length as they are read.
        const auto info = describe(aiffFile(markers({marker(1, c.end, "End "), marker(2, c.start, "Start"),
                                                     marker(3, 1, "Start")}) + kSound)).info;
        EXPECT_EQ(info.regionStart, c.regionStart);
        EXPECT_EQ(info.regionLength, c.regionLength);
        EXPECT_EQ(info.numMarkers, 0);
    }
}

TEST(AIFFChunks, instrumentAndItsLoop)
{
    // Unlike a region, a loop excludes its end: 900 - 200 = 700. Two frames are still a loop,
    // while one frame or a reversed pair gives length 0 but keeps the start. Mode 0 means no loop,
    // whatever the markers say.
    const struct {
        uint16_t mode;
        uint32_t begin, end;
        int32_t loopStart, loopLength;
    } cases[] = {{1, 200, 900, 200, 700}, {2, 200, 202, 200, 2}, {1, 200, 201, 200, 0}, {1, 900, 200, 900, 0},
                 {0, 200, 900, 0, 0}};
    for (const auto& c : cases) {
        // The instrument comes before the markers it refers to, so their IDs can only be resolved
        // later.
        const auto info = describe(aiffFile(instrument(61, -20, c.mode, 5, 6) + kSound
                                            + markers({marker(5, c.begin, "in"), marker(6, c.end, "out")}))).info;
        EXPECT_EQ(info.loopStart, c.loopStart);
        EXPECT_EQ(info.loopLength, c.loopLength);
        EXPECT_EQ(info.numMarkers, 0);
        EXPECT_EQ(info.rootKey, 61);
        EXPECT_EQ(info.fineTune, -20);
        // The chunk's key range of 20 to 90 is not taken over, but its velocity range is.
        EXPECT_EQ(info.lowKey, 0);
        EXPECT_EQ(info.highKey, 127);
        EXPECT_EQ(info.lowVelocity, 30);
        EXPECT_EQ(info.highVelocity, 100);
    }
}

TEST(AIFFChunks, loopDescriptions)
{
    const auto some = loopTransients({0, 500, 900}, 3);
    // Eighths are beats * 8 / denominator: 8 beats in 4/4 give 16, 6 beats in 6/8 give 6. A key of
    // -1 leaves the instrument's 60. Without usable transients or a denominator the description
    // has no effect, so the key stays 60 too. The last case claims 0x7FFFFFFF transients but holds
    // two.
    const struct {
        const char* name;
        std::string chunks;
        float numEighths;
        bool isOneShot;
        int32_t numTransients;
        uint8_t rootKey;
    } cases[] = {
        {"loop", loopDescription(8, 57, 4, 4, 1) + some, 16, false, 3, 57},
        {"six eighths", loopDescription(6, -1, 6, 8, 1) + some, 6, false, 3, 60},
        {"no transients", loopDescription(8, 57, 4, 4, 1), 0, false, 0, 60},
        {"one-shot", loopDescription(8, 57, 4, 4, 2) + some, 0, true, 0, 60},
        {"no denominator", loopDescription(8, 57, 4, 0, 1) + some, 0, false, 0, 60},
        {"other version", loopDescription(8, 57, 4, 4, 1) + loopTransients({0, 5}, 2, 2), 0, false, 0, 60},
        {"more than there are", loopDescription(8, 57, 4, 4, 1) + loopTransients({0, 5}, 0x7FFFFFFF), 16, false, 2, 57},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto info = describe(aiffFile(instrument(60, 0, 0, 0, 0) + c.chunks + kSound)).info;
        EXPECT_EQ(info.numEighths, c.numEighths);
        EXPECT_EQ(info.isOneShot, c.isOneShot);
        EXPECT_EQ(info.numTransients, c.numTransients);
        EXPECT_EQ(info.rootKey, c.rootKey);
    }

    const auto file = aiffFile(kSound + loopDescription(8, 57, 4, 4, 1) + some);
    EXPECT_EQ(listOf<uint32_t>(file, eGetTransients, 2, &AudioFileInfo::numTransients), (std::vector<uint32_t> {0, 500}));
    EXPECT_EQ(listOf<uint32_t>(file, eGetTransients, 9, &AudioFileInfo::numTransients),
              (std::vector<uint32_t> {0, 500, 900}));
}

TEST(AIFFChunks, regionRecords)
{
    // The second record starts before the sound and the fourth at its end, so both are dropped.
    // The third is cut to 10000 - 9000 = 1000 frames; its sync point lies before its start and its
    // times are negative, so these become 0.
    const auto records = region(100, 400, 150, 77, 0, "Verse") + region(-1, 400, 0, 0, 0, "before")
        + region(9000, 20000, 1, -5, -6, std::string(40, 'x')) + region(10000, 10001, 0, 0, 0, "after");
    const auto file = aiffFile(aiffChunk("regn", big(uint32_t(4), records)) + kSound);
    EXPECT_EQ(describe(file).info.numRegions, 2);

    const auto regions = listOf<AudioFileRegion>(file, eGetRegions, 2, &AudioFileInfo::numRegions);
    ASSERT_EQ(regions.size(), 2U);
    EXPECT_EQ(regions[0].start, 100);
    EXPECT_EQ(regions[0].length, 300);
    EXPECT_EQ(regions[0].syncOffset, 50);
    EXPECT_EQ(+regions[0].timestamp, 77);
    EXPECT_STREQ(regions[0].name, "Verse");
    EXPECT_EQ(regions[1].length, 1000);
    EXPECT_EQ(regions[1].syncOffset, 0);
    EXPECT_EQ(+regions[1].timestamp, 0);
    EXPECT_STREQ(regions[1].name, std::string(31, 'x').c_str()) << "a record has room for 31 characters";

    // A count of 3 disagrees with the four records present, and none is used.
    EXPECT_EQ(describe(aiffFile(aiffChunk("regn", big(uint32_t(3), records)) + kSound)).info.numRegions, 0);
}

TEST(AIFFChunks, embeddedDataAreHandedOut)
{
    // "CHSU" is expected to win although "CHST" follows it, so the outcome is not simply that of
    // the last chunk.
    const auto file = aiffFile(aiffChunk("CHSU", "second") + aiffChunk("CHST", "first") + aiffChunk("ANNO", "a note")
                               + aiffChunk(".mid", "MThd") + aiffChunk("APPL", "REX etc.") + kSound);
    const auto info = describe(file).info;
    EXPECT_TRUE(info.isRex);
    EXPECT_EQ(file.substr(size_t(info.chsOffset), size_t(info.chsSize)), "second");
    EXPECT_EQ(file.substr(size_t(info.annotationOffset), size_t(info.annotationSize)), "a note");
    EXPECT_EQ(file.substr(size_t(info.midiOffset), size_t(info.midiSize)), "MThd");

    const auto note = listOf<char>(file, eGetAnnotation, 20, &AudioFileInfo::annotationSize);
    EXPECT_EQ(std::string(note.begin(), note.end()), "a note") << "and nothing of what follows it";
}

TEST(AIFFChunks, channelLayouts)
{
    // The bitmap, the tag and the labels describe the same six channels. The labels list them in
    // another order, centre first, and the IDs follow that order: label 3 gives 7, label 1 gives
    // 0. Unused places hold 11 when a layout was read, and 0 when the chunk is empty and the six
    // channels alone decide.
    const struct {
        const char* name;
        std::string layout;
        TAudioBusFormat busFormat;
        std::vector<int32_t> channelIDs;
    } cases[] = {
        {"bitmap", big(uint32_t(1 << 16), uint32_t(0x3F), uint32_t(0)), kBus5_1, {0, 1, 7, 8, 4, 5, 11, 11}},
        {"tag", big(uint32_t(121 << 16 | 6), uint32_t(0), uint32_t(0)), kBus5_1, {0, 1, 7, 8, 4, 5, 11, 11}},
        {"labels",
         big(uint32_t(0), uint32_t(0), uint32_t(6), uint32_t(3), zeros(16), uint32_t(1), zeros(16), uint32_t(2), zeros(16),
             uint32_t(5), zeros(16), uint32_t(6), zeros(16), uint32_t(4), zeros(16)),
         kBus5_1, {7, 0, 1, 4, 5, 8, 11, 11}},
        {"none", "", kBus5_1, {0, 1, 7, 8, 4, 5, 0, 0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto info = describe(aiffFile(aiffCommon(6, 16, 44100) + aiffChunk("CHAN", c.layout) + aiffSound(12))).info;
        EXPECT_EQ(info.busFormat, c.busFormat);
        EXPECT_EQ(std::vector<int32_t>(info.channelIDs, info.channelIDs + 8), c.channelIDs);
    }
}

}  // namespace
