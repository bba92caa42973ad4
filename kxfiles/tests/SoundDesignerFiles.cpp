/*
 * Checks how Sound Designer files and the resources beside them are read and written. One test
 * exchanges files with libsndfile; the others build their bytes by hand, so that each field can be
 * given a value that is easy to recognise or deliberately wrong. Resources are put in place with
 * addResource before the sound is opened or its information is read. Damaged or oversized sidecars
 * have to be refused, and the kind with a header of its own is described without any resources.
 */
#include "kxfiles/Source/CAudioFileIO.h"
#include "kxfiles/Source/ResourceFork.h"
#include "kxfiles/tests/XStream/Streams.h"

using bytes::fourCC;

using namespace streamtest;

namespace {

// Loads the fork that is there, sets one resource and saves, so that repeated calls add up. The
// assertion needs a function that returns nothing, and ends only this function, not the test.
void addResource(const std::string& path, uint32_t type, int16_t id, const std::string& data)
{
    ResourceFork fork(path);
    fork.set(type, id, {}, std::vector<uint8_t>(data.begin(), data.end()));
    ASSERT_EQ(fork.save(), kFileOk);
}

TEST(SoundDesignerFiles, libsndfileAndWeReadEachOthersPairs)
{
    const TemporaryFolder folder;
    const auto at = [&](const char* name) { return CFileRef((folder.path() / name).c_str()); };
    const auto samples = chirps(500, 2);
    CAudioFileIO file;
    ASSERT_EQ(file.CreateAndOpen(at("ours.sd2"), 500, kBusStereo, 24, 48000, fourCC("Sd2f")), kFileOk);
    EXPECT_EQ(file.Write(samples.data(), 0, 500), kFileOk);
    EXPECT_EQ(file.Close(), kFileOk);
    // The first conversion shows that libsndfile can read our pair, and the second makes a pair of
    // its own for us to read.
    outputOf("cd " + folder.path().string() + " && sndfile-convert ours.sd2 a.wav && sndfile-convert a.wav theirs.sd2");

    // A resource of ours joins theirs.
    addResource(std::string(at("theirs.sd2")), fourCC("STR "), 2356, "\00264");
    ASSERT_EQ(file.Open(at("theirs.sd2"), 0), kFileOk);
    const auto& info = file.info();
    EXPECT_EQ(std::tuple(info.sampleRate, info.bitDepth, info.numChannels, info.rootKey), std::tuple(48000, 24, 2, 64));
    ASSERT_EQ(info.numFrames, 500);
    EXPECT_FALSE(info.isRaw);
    std::vector<float> read(samples.size());
    EXPECT_EQ(file.Read(read.data(), 0, 500), kFileOk);
    // One step of 24 bits is about 1.2e-7, so this allows for rounding but not for a lost byte.
    EXPECT_LT(largestDifference(read, samples), 1e-6);
}

TEST(SoundDesignerFiles, resourcesGiveLoopsMarkersAndRegions)
{
    for (const auto order : {ByteOrder::Big, ByteOrder::Little}) {
        const TemporaryFolder folder;
        const auto path = folder.write("a.sd2", zeros(2000));
        const auto aiff = folder.write("a.aif", aiffFile(aiffCommon(1, 16, 44100) + aiffSound(2000)));
        // The loop is stored by its ends: 100 to 300 gives a start of 100 and a length of 200.
        addResource(path, fourCC("sdLL"), 1000, packed(order, uint16_t(1), 0, uint16_t(1), 100, 300, zeros(6)));
        // Three markers are announced, but only two follow. The first is taken as a tempo and not
        // as a marker. The second claims 5000 letters where nine are left, so its text has to end
        // with the data.
        addResource(path, fourCC("sdML"), 1000,
            big(zeros(6), uint16_t(3), 0, 5, zeros(8), 9, "Tempo: 96", 0, 7, zeros(8), 5000, "Cut short"));
        // The sound has 1000 frames, so the region from 900 to 1100 is cut to a length of 100. Its
        // sync point 950 is given relative to the start, as 50. The name claims 127 letters, but
        // only three follow.
        const auto regions =
            packed(order, uint16_t(1), 4, 28, 0, 1000, 1100, zeros(16), 0, 900, 1100, 950, 33, 0, "\177End");
        addResource(path, fourCC("ddRL"), 1000, regions);
        addResource(aiff, fourCC("ddRL"), 1000, regions);

        AudioFileInfo info;
        AudioFileMarker marker;
        ASSERT_EQ(GetAudioFileInfo(CFileRef(path.c_str()), &info, &marker, sizeof(marker), eGetMarkers), kFileOk);
        EXPECT_EQ(std::tuple(info.loopStart, info.loopLength, info.tempo), std::tuple(100, 200, 96));
        EXPECT_EQ(std::tuple(info.numMarkers, info.numTempoEvents, marker.position), std::tuple(1, 1, 7));
        EXPECT_STREQ(marker.text, "Cut short");
        for (const auto& file : {path, aiff}) {
            AudioFileRegion region;
            GetAudioFileInfo(CFileRef(file.c_str()), &info, &region, sizeof(region), eGetRegions);
            EXPECT_EQ(std::tuple(info.numRegions, region.start, region.length, region.syncOffset, +region.timestamp),
                std::tuple(1, 900, 100, 50, 33));
            EXPECT_STREQ(region.name, "End");
        }
    }
}

TEST(SoundDesignerFiles, aDamagedSidecarIsNotWrittenOver)
{
    const TemporaryFolder folder;
    const auto path = folder.write("a.sd2", zeros(2000));
    folder.write("._a.sd2", "something else");
    EXPECT_EQ(WriteResDigiInfos(CFileRef(path.c_str()), 44100, 1, 16), kFileBadFormat);
    EXPECT_EQ(contentsOf(sidecarPath(path)), "something else");
}

// They share a name and their data: those of a stranger's file would take all memory.
TEST(SoundDesignerFiles, hundredsOfThousandsOfResourcesAreNotRead)
{
    // The list of references begins behind the types, which take 2 bytes for their count and 8 for
    // each type.
    constexpr uint16_t numTypes = 4, mapHeader = 28, references = 2 + numTypes * 8;
    std::string types;
    // Counts are stored less one, so FFFF means 65,536 resources of each type, or 262,144 in all.
    // The types point to the same list.
    for (uint16_t type = 0; type < numTypes; ++type)
        types += big(uint32_t(type), uint16_t(0xFFFF), references);
    const auto map = zeros(24) + big(mapHeader, uint16_t(0)) + big(uint16_t(numTypes - 1)) + types;
    const TemporaryFolder folder;
    const auto path = folder.write("a.sd2", zeros(2000));
    // The four numbers take 16 bytes, so 244 zeros bring the map to offset 260, as the header
    // says.
    folder.write("._a.sd2", big(256, 260, 4, 4) + zeros(244) + map + zeros(numTypes * 12 * 0x10000));
    EXPECT_EQ(ResourceFork(path).save(), kFileBadFormat);
}

TEST(SoundDesignerFiles, theFirstKindHasAHeader)
{
    auto file = big(uint16_t(1336)) + zeros(1334 + 2000);
    file.replace(184, 4, big(1800)).replace(752, 8, big(200, 600)).replace(1020, 4, big(22050));
    file[1332] = 1;
    EXPECT_EQ(describe(file).status, kFileBadParameter);  // samples of 0 bits
    file[1029] = 16;
    const auto [status, info] = describe(file);
    // The header counts in bytes. At two bytes a frame, 1800 give 900 frames, and the loop from
    // 200 to 600 starts at frame 100 and is 200 frames long.
    EXPECT_EQ(std::tuple(status, info.dataOffset, info.sampleRate, info.numFrames, info.loopStart, info.loopLength),
        std::tuple(0, 1336, 22050, 900, 100, 200));

    const TemporaryFolder folder;
    AudioFileInfo updated;
    UpdateAudioFileHeader(CFileRef(folder.write("a", file).c_str()), 100, 0, 32000, &updated);
    EXPECT_EQ(std::tuple(updated.numFrames, updated.sampleRate), std::tuple(950, 32000));
}

}  // namespace
