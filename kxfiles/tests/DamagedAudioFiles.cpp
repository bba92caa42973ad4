/*
 * Checks that damaged sound files are either refused or described with positions inside the file.
 * Two builders put together a complete AIFF-C and a complete WAVE file in memory, and the
 * parameterized tests cut them at each length or change bytes at random. The fixture writes the
 * outcome over one file on disk, and expectSoundDescription then reads its description, asks for
 * its lists and rewrites its header. Since that header may have changed, the next contents must
 * replace the last ones in full.
 */
#include <gtest/gtest.h>

#include <random>

#include "kxfiles/Source/CFileUtil.h"
#include "kxfiles/tests/AudioChunks.h"
#include "platform/base/Log.h"

namespace {

// Files with every chunk that is read.
std::string fullAIFF()
{
    // The name is a count byte and its text, padded to an even length: "in" takes 1 + 2 bytes and
    // gets one zero.
    const auto marker = [](uint16_t id, uint32_t position, const std::string& name) {
        return big(id, position, uint8_t(name.size()), name) + zeros((name.size() + 1) % 2);
    };
    // INST names its loop ends by marker id. Its loop from marker 1 to marker 2 thus runs from
    // frame 2 to frame 9, known only once MARK behind the sound is read.
    return aiffFile(
        aiffCommon(2, 16, 44100, "sowt")
        + aiffChunk("CHAN", big(uint32_t(0), uint32_t(0), uint32_t(2), uint32_t(1), zeros(16), uint32_t(2), zeros(16)))
        + aiffChunk("INST", big(uint8_t(60), zeros(7), uint16_t(1), uint16_t(1), uint16_t(2), zeros(6)))
        + aiffChunk("basc", big(uint32_t(1), uint32_t(8), int16_t(57), zeros(2), int16_t(4), int16_t(4), int16_t(1), zeros(66)))
        + aiffChunk("trns", big(uint16_t(1), zeros(70), uint32_t(2), uint16_t(1), zeros(22), uint16_t(1), zeros(22)))
        + aiffChunk("regn", big(uint32_t(1), zeros(16), int64_t(2), int64_t(9), int64_t(3), zeros(16), "\5Verse", zeros(26)))
        + aiffChunk("ANNO", "text") + aiffChunk(".mid", "midi") + aiffChunk("CHST", "data") + aiffChunk("CHTR", "data")
        + aiffSound(80)
        + aiffChunk("MARK", big(uint16_t(6)) + marker(1, 2, "in") + marker(2, 9, "out") + marker(3, 1, "Tempo: 120")
                                + marker(4, 3, "Start") + marker(5, 8, "End ") + marker(6, 4, "Timestamp: 99")),
        "AIFC");
}

std::string fullWAVE()
{
    // The ids tie the cue points to the notes in the LIST chunk: labl 1 and 2 name the cues at 2
    // and 3, and ltxt 3 gives the cue at 4 a length of 4.
    const auto cue = [](uint32_t id, uint32_t position) { return little(id, position, "data", zeros(12)); };
    const auto notes = waveChunk("labl", little(uint32_t(1), "Verse")) + waveChunk("labl", little(uint32_t(2), "Tempo: 99"))
        + waveChunk("ltxt", little(uint32_t(3), uint32_t(4), "rgn ", zeros(8), "Region"));
    return waveFile(
        waveChunk("fmt ", little(uint16_t(0xFFFE), uint16_t(2), uint32_t(44100), uint32_t(176400), uint16_t(4), uint16_t(16),
                                 uint16_t(22), uint16_t(16), uint32_t(3), uint16_t(1), zeros(14)))
        + waveChunk("bext", little(zeros(338), int64_t(5), zeros(10))) + waveChunk("inst", zeros(7))
        + waveChunk("acid", little(uint32_t(2), uint32_t(57), uint32_t(0), uint32_t(8), zeros(8)))
        + waveChunk("strc", zeros(28 + 2 * 32))
        + waveChunk("smpl", little(zeros(12), uint32_t(60), zeros(12), uint32_t(1), zeros(12), uint32_t(2), uint32_t(9), zeros(8)))
        + waveChunk("regn", little(uint32_t(1), zeros(16), int64_t(2), int64_t(9), int64_t(3), zeros(16), "\5Verse", zeros(26)))
        + waveChunk("data", zeros(80)) + waveChunk("cue ", little(uint32_t(3)) + cue(1, 2) + cue(2, 3) + cue(3, 4))
        + waveChunk("LIST", "adtl" + notes));
}

// An empty range at the very end passes, as 20 + 0 of 20.
void expectWithin(int64_t start, int64_t length, int64_t end)
{
    EXPECT_TRUE(start >= 0 && length >= 0 && start + length <= end) << start << " + " << length << " of " << end;
}

// All positions in the description must be within the file, and lists must not overflow their buffer.
void expectSoundDescription(const CFileRef& file, int64_t size)
{
    AudioFileInfo info;
    if (GetAudioFileInfo(file, &info) == 0) {
        // Bits are rounded up to whole bytes, so 12 bits count as 2. The undamaged files have 20
        // frames of 2 channels with 2 bytes, which are their 80 bytes of sound. The product is
        // made in 64 bits because a damaged header can claim huge counts.
        expectWithin(info.dataOffset, int64_t(info.numFrames) * info.numChannels * ((info.bitDepth + 7) / 8), size);
        expectWithin(info.regionStart, info.regionLength, info.numFrames);
        expectWithin(info.loopStart, info.loopLength, info.numFrames);
        expectWithin(info.midiOffset, info.midiSize, size);
        expectWithin(info.annotationOffset, info.annotationSize, size);
        EXPECT_LE(std::max({info.numTransients, info.numMarkers, info.numTempoEvents, info.numRegions}), size);
    }
    for (const auto type : {eGetTransients, eGetMidi, eGetChs, eGetAnnotation, eGetChtr, eGetMarkers, eGetTempoEvents,
                            eGetRegions}) {
        // The statuses don't matter here, just that no list is written past these 300 bytes. A
        // buffer on the heap lets a memory checker notice that.
        std::vector<uint8_t> room(300);
        GetAudioFileInfo(file, &info, room.data(), int32_t(room.size()), type);
    }
    UpdateAudioFileHeader(file, 8, 1, 48000, &info);
    EXPECT_EQ(CFileUtilFileSize(file, false), size) << "only the header is written";
}

class DamagedAudioFiles : public testing::TestWithParam<std::string (*)()> {
protected:
    // The one file, with other contents: a new file for each of thousands would take long.
    const CFileRef& withContents(const std::string& contents)
    {
        // Opening for reading and writing doesn't truncate, so a longer old file keeps its tail
        // until resize_file cuts it. The stream is a temporary that is closed at the end of this
        // statement, which puts the bytes on disk before the size is set.
        std::fstream(file.GetPath(), std::ios::in | std::ios::out | std::ios::binary) << contents;
        std::filesystem::resize_file(file.GetPath(), contents.size());
        return file;
    }

    // The order of these members matters: the file is written from the whole contents into the
    // folder, so both must exist before it.
    const std::string whole = GetParam()();
    const TemporaryFolder folder;
    const CFileRef file {folder.write("sound", whole).c_str()};
    LogCapture log;  // refusals are logged
};

TEST_P(DamagedAudioFiles, cutAnywhere)
{
    AudioFileInfo info;
    // Were the undamaged file not read in full, the cuts below would pass without testing much.
    ASSERT_EQ(GetAudioFileInfo(file, &info), 0);
    ASSERT_EQ(info.numFrames, 20);
    ASSERT_TRUE(info.loopLength && info.regionLength && info.numTransients && info.numRegions && info.tempo != 0);
    for (size_t length = whole.size(); length > 0 && !HasFailure();) {
        // The length is lowered here, before its use, so the cuts run from one byte less than the
        // whole down to an empty file.
        SCOPED_TRACE(--length);
        expectSoundDescription(withContents(whole.substr(0, length)), int64_t(length));
    }
}

TEST_P(DamagedAudioFiles, changedAnywhere)
{
    // A fixed seed gives the same changes in each run, so the round in a failure message is enough
    // to repeat it.
    std::mt19937 random(1);
    for (int round = 0; round < 3000 && !HasFailure(); ++round) {
        SCOPED_TRACE(round);
        auto changed = whole;
        for (auto count = 1 + random() % 4; count > 0; --count) {
            constexpr char kTelling[] = {0, 1, 127, char(128), char(255)};
            // The first 12 bytes, which name the format, stay whole. Otherwise many rounds would
            // end at the first check.
            const auto at = 12 + random() % (changed.size() - 12);
            changed[at] = random() % 2 ? kTelling[random() % std::size(kTelling)] : char(random());
        }
        expectSoundDescription(withContents(changed), int64_t(changed.size()));
    }
}

// The names follow the order of the values: index 0 is fullAIFF.
INSTANTIATE_TEST_SUITE_P(Formats, DamagedAudioFiles, testing::Values(fullAIFF, fullWAVE),
                         [](const auto& format) { return format.index == 0 ? "AIFF" : "WAVE"; });

}  // namespace
