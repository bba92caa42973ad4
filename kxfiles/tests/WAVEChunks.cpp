/*
 * Builds small WAVE files in memory and checks what describe makes of them. The helpers at the top
 * return finished chunks as strings, so a test can join them in any order, wrap them with waveFile
 * and compare the status and info that come back. Most tests add kSound, whose 10000 frames are
 * the measure for loops, cues and regions. Where the info holds just a count, listOf fetches the
 * entries from the same bytes.
 */
#include <gtest/gtest.h>

#include "kxfiles/tests/AudioChunks.h"

namespace {

// The tag 0xFFFE sends the reader on to 22 extra bytes: 2 for the valid bits, 4 for the speaker
// mask and 16 for the sub-format, which begins with the real tag. The other 14 bytes stay zero, so
// the cases pass only if the tag alone decides.
std::string extensible(uint16_t channels, uint16_t bits, uint16_t validBits, uint32_t channelMask, uint16_t tag)
{
    // Bytes in a whole frame: 6 channels of 24 bits give 18, so the 144 bytes used below hold 8
    // frames.
    const auto blockAlign = uint16_t(channels * bits / 8);
    return waveChunk("fmt ", little(uint16_t(0xFFFE), channels, uint32_t(48000), uint32_t(48000 * blockAlign), blockAlign,
                                    bits, uint16_t(22), validBits, channelMask, tag, zeros(14)));
}

// One loop record is written whatever numLoops says. With a count of 0 the reader must go by the
// count, not by the bytes that follow it.
std::string sampler(uint32_t note, uint32_t fraction, uint32_t numLoops, uint32_t type, uint32_t start, uint32_t end)
{
    return waveChunk("smpl", little(zeros(12), note, fraction, zeros(8), numLoops, uint32_t(0), uint32_t(0), type, start,
                                    end, zeros(8)));
}

std::string loopDescription(uint32_t flags, uint8_t rootNote, uint32_t beats)
{
    return waveChunk("acid", little(flags, rootNote, zeros(7), beats, zeros(8)));
}

// The 28 bytes in front are zero and state no count, so the number of entries can come only from
// the chunk's size: three positions make 28 + 3 * 32 = 124 bytes.
std::string transients(const std::vector<uint32_t>& positions)
{
    std::string data = zeros(28);
    for (const auto position : positions)
        data += little(zeros(8), position, zeros(20));
    return waveChunk("strc", data);
}

// A record has two fields for a position and both get the same value, so the tests hold whichever
// of them is read.
std::string cues(const std::vector<std::pair<uint32_t, uint32_t>>& idsAndPositions)
{
    std::string data = little(uint32_t(idsAndPositions.size()));
    for (const auto& [id, position] : idsAndPositions)
        data += little(id, position, "data", uint32_t(0), uint32_t(0), position);
    return waveChunk("cue ", data);
}

std::string label(uint32_t cue, const std::string& text) { return waveChunk("labl", little(cue, text, uint8_t(0))); }

std::string length(uint32_t cue, uint32_t frames, const std::string& purpose = "rgn ", const std::string& text = {})
{
    return waveChunk("ltxt", little(cue, frames, purpose, zeros(8), text));
}

// 10000 frames of 16 bits in mono.
const std::string kFormat = waveFormat(1, 1, 16, 44100);
const std::string kSound = kFormat + waveChunk("data", zeros(20000));

TEST(WAVEChunks, formats)
{
    // Files that cannot be read give -50, and readError tells an unsupported encoding (-2, with
    // its tag still reported) from a description that is bad or missing (-3). The masks 0x3F and
    // 0x60F put the surround pair at the back and at the sides, yet must lead to the same bus and
    // IDs.
    const struct {
        const char* name;
        std::string format;
        int32_t status, readError;
        uint32_t dataFormat;
        int numFrames;
        bool isFloat;
        TAudioBusFormat busFormat;
        std::vector<int32_t> channelIDs;
    } cases[] = {
        {"8 bits", waveFormat(1, 1, 8, 8000), 0, 0, 0, 144, false, kBusMono, {0, 0, 0, 0, 0, 0, 0, 0}},
        {"float", waveFormat(3, 2, 32, 8000), 0, 0, 3, 18, true, kBusStereo, {0, 1, 0, 0, 0, 0, 0, 0}},
        {"three channels", waveFormat(1, 3, 16, 8000), 0, 0, 0, 24, false, kBusUnknown, {11, 11, 11, 0, 0, 0, 0, 0}},
        {"5.1", extensible(6, 24, 24, 0x3F, 1), 0, 0, 0, 8, false, kBus5_1, {0, 1, 7, 8, 4, 5, 11, 11}},
        {"5.1 with side speakers", extensible(6, 32, 32, 0x60F, 3), 0, 0, 3, 6, true, kBus5_1, {0, 1, 7, 8, 4, 5, 11, 11}},
        {"7.1", extensible(8, 16, 16, 0x63F, 1), 0, 0, 0, 9, false, kBus7_1, {0, 1, 7, 8, 4, 5, 2, 3}},
        {"compressed", waveFormat(17, 1, 4, 8000), -50, -2, 17, 0, false, kBusMono, {0, 0, 0, 0, 0, 0, 0, 0}},
        {"too many channels", waveFormat(1, 257, 16, 8000), -50, -3, 0, 0, false, kBusMono, {0, 0, 0, 0, 0, 0, 0, 0}},
        {"short", waveChunk("fmt ", zeros(14)), -50, -3, 0, 0, false, kBusMono, {0, 0, 0, 0, 0, 0, 0, 0}},
        {"missing", "", -50, -3, 0, 0, false, kBusMono, {0, 0, 0, 0, 0, 0, 0, 0}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // 144 is a multiple of every frame size in the readable cases (1, 6, 8, 16, 18 and 24
        // bytes), so no case depends on how a partial frame is rounded.
        const auto [status, info] = describe(waveFile(c.format + waveChunk("data", zeros(144))));
        EXPECT_EQ(status, c.status);
        EXPECT_EQ(info.readError, c.readError);
        EXPECT_EQ(info.dataFormat, c.dataFormat);
        EXPECT_EQ(info.isFloat, c.isFloat);
        EXPECT_EQ(info.busFormat, c.busFormat);
        EXPECT_EQ(std::vector<int32_t>(info.channelIDs, info.channelIDs + 8), c.channelIDs);
        if (status == 0) {
            EXPECT_EQ(info.numFrames, c.numFrames);
            EXPECT_TRUE(info.swapped);
        }
    }
}

TEST(WAVEChunks, soundOfUnknownLengthGoesToTheEnd)
{
    // Both sizes are the largest number, so the length must come from the bytes that are there:
    // 200 / 2 = 100 frames.
    const auto file = "RIFF" + little(uint32_t(0xFFFFFFFF)) + "WAVE" + kFormat + "data" + little(uint32_t(0xFFFFFFFF))
        + zeros(200);
    EXPECT_EQ(describe(file).info.numFrames, 100);
}

TEST(WAVEChunks, timeReference)
{
    // Both halves are set and differ, so losing the upper 32 bits or swapping the halves would
    // show.
    const auto time = int64_t(5) << 32 | 7;
    EXPECT_EQ(describe(waveFile(waveChunk("bext", little(zeros(338), time, zeros(256))) + kSound)).info.timestamp, time);
}

// A recorder that lost power has written them as they were at its start, or not at all.
TEST(WAVEChunks, soundIsWholeWhateverTheSizesSay)
{
    for (const uint32_t size : {0U, 4U, 8U, 36U, 1000U, UINT32_MAX}) {
        for (const uint32_t soundSize : {20000U, 0U}) {
            auto file = waveFile(kSound);
            bytes::storeLittle(&file[4], size);
            // The sound is the last 20000 bytes and its size field the 4 before them, hence the
            // 20004.
            bytes::storeLittle(&file[file.size() - 20004], soundSize);
            const auto [status, info] = describe(file);
            EXPECT_EQ(status, 0) << size;
            EXPECT_EQ(info.numFrames, 10000) << size << " " << soundSize;
        }
    }
    // A size of zero is believed when another chunk follows. Stretching the sound to the end here
    // would turn the junk chunk into frames.
    EXPECT_EQ(describe(waveFile(kFormat + waveChunk("data", "") + waveChunk("junk", zeros(100)))).info.numFrames, 0);
}

TEST(WAVEChunks, keysAndLoops)
{
    const auto instrument = waveChunk("inst", little(uint8_t(50), int8_t(-7), zeros(5)));
    const auto loop = loopDescription(2, 57, 8) + transients({0, 5});
    // The sampler's fraction divides a semitone into 2^32 parts, and fineTune has the opposite
    // sign in cents. 0x80000000 is half a semitone and gives note 60 with -50; 0xC0000000 is 75
    // cents, nearer to the next note, and gives 61 with +25.
    const struct {
        const char* name;
        std::string chunks;
        uint8_t rootKey;
        int8_t fineTune;
        // A sampler loop names its last frame, so 100 to 900 is 801 frames long. An end of 10000
        // equals the frame count and is taken as the frame after the last; 10001 fits neither
        // reading and drops the loop.
        int32_t loopStart, loopLength;
    } cases[] = {
        {"instrument", instrument, 50, -7, 0, 0},
        {"loop before instrument", loop + instrument, 57, 0, 0, 0},
        {"sampler before instrument", instrument + sampler(60, 0x80000000, 1, 0, 100, 900), 60, -50, 100, 801},
        {"nearer to the next note", sampler(60, 0xC0000000, 0, 0, 100, 900), 61, 25, 0, 0},
        {"loop to the end", sampler(60, 0, 1, 2, 0, 9999), 60, 0, 0, 10000},
        {"loop that counts the end as the next frame", sampler(60, 0, 1, 2, 0, 10000), 60, 0, 0, 10000},
        {"loop beyond the end", sampler(60, 0, 1, 0, 0, 10001), 60, 0, 0, 0},
        {"loop that ends before it begins", sampler(60, 0, 1, 0, 900, 100), 60, 0, 0, 0},
        {"loop of another type", sampler(60, 0, 1, 3, 100, 900), 60, 0, 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // The chunks stand before the sound, so a loop can be held against the number of frames
        // only after the data chunk has been found.
        const auto info = describe(waveFile(c.chunks + kSound)).info;
        EXPECT_EQ(info.rootKey, c.rootKey);
        EXPECT_EQ(info.fineTune, c.fineTune);
        EXPECT_EQ(info.loopStart, c.loopStart);
        EXPECT_EQ(info.loopLength, c.loopLength);
    }
}

TEST(WAVEChunks, loopDescriptions)
{
    const auto loop = waveFile(kSound + loopDescription(0, 0, 8) + transients({0, 500, 900}));
    // 8 beats are 16 eighths.
    EXPECT_EQ(describe(loop).info.numEighths, 16);
    EXPECT_EQ(describe(loop).info.numTransients, 3);
    EXPECT_EQ(listOf<uint32_t>(loop, eGetTransients, 3, &AudioFileInfo::numTransients),
              (std::vector<uint32_t> {0, 500, 900}));

    // Without transients the beats do not count, and a one-shot in turn gives up its transients.
    EXPECT_EQ(describe(waveFile(kSound + loopDescription(0, 0, 8))).info.numEighths, 0);
    const auto oneShot = describe(waveFile(kSound + loopDescription(1, 0, 8) + transients({0}))).info;
    EXPECT_TRUE(oneShot.isOneShot);
    EXPECT_EQ(oneShot.numTransients, 0);
}

TEST(WAVEChunks, cuesAreMarkersTempiAndRegions)
{
    // Cue 1 becomes a tempo by its text and cue 2 a marker. Cues 3 and 4 have lengths and become
    // regions, where a name in the length chunk wins over a label. Cue 5 has another purpose, cue
    // 6 would end at 2 + 9999 = 10001, cue 7 has neither label nor length, and cue 8 lies beyond
    // the sound, so these four leave nothing.
    const auto list = label(1, "Tempo: 120") + label(2, "Verse") + length(3, 441) + label(3, "Chorus")
        + length(4, 100, "rgn ", "Own name") + label(4, "ignored") + length(5, 10, "beat") + length(6, 9999)
        + label(8, "beyond");
    // A stored region has a start and an end, not a length: 50 and 60 must come out as 50+10. Its
    // name is a length byte and text in a field of 32 bytes.
    const auto stored = little(uint32_t(1)) + little(zeros(16), int64_t(50), int64_t(60), int64_t(50), int64_t(0), int64_t(0))
        + std::string("\5First") + zeros(26);
    const auto file = waveFile(waveChunk("regn", stored)
                               + cues({{1, 0}, {2, 7}, {3, 1000}, {4, 2000}, {5, 3000}, {6, 2}, {7, 5}, {8, 10001}})
                               + waveChunk("LIST", "adtl" + list) + kSound);
    const auto info = describe(file).info;
    EXPECT_EQ(info.tempo, 120);
    EXPECT_EQ(info.numTempoEvents, 1);
    EXPECT_EQ(info.numMarkers, 1);
    EXPECT_EQ(info.numRegions, 3);
    // These two describe the first region made from a cue, although the stored one at 50 comes
    // first in the list.
    EXPECT_EQ(info.regionStart, 1000);
    EXPECT_EQ(info.regionLength, 441);

    const auto kept = listOf<AudioFileMarker>(file, eGetMarkers, 1, &AudioFileInfo::numMarkers);
    ASSERT_EQ(kept.size(), 1U);
    EXPECT_EQ(kept[0].position, 7);
    EXPECT_STREQ(kept[0].text, "Verse");

    std::string regions;
    for (const auto& region : listOf<AudioFileRegion>(file, eGetRegions, 5, &AudioFileInfo::numRegions))
        regions += std::to_string(region.start) + "+" + std::to_string(region.length) + " " + region.name + ", ";
    EXPECT_EQ(regions, "50+10 First, 1000+441 Chorus, 2000+100 Own name, ");
}

}  // namespace
