/*
 * Checks where a loop's transients come from: from a chunk in the file if that is valid, otherwise
 * from detection in the sound or from a grid. The helpers build the chunks for AIFF and WAVE files
 * byte by byte, and transientsOf writes such a file, sets its time, parses it in two steps and
 * returns the positions. The last test compares detected transients with the onsets that aubio
 * finds in a drum loop made by sox.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <sstream>

#include "kxloopmanagement/tests/Files/LoopFiles.h"
#include "platform/testing/Command.h"

using namespace loop;

namespace {

using Positions = std::vector<uint32_t>;

constexpr uint32_t kChanged = 1'000'000'000;

// The chunk carries the file's modification time, seconds and then 7 nanoseconds, and is believed
// only if both match the file. Each marker takes 2 + 2 + 4 + 16 = 24 bytes, and their number
// stands in front.
std::string trns(const Positions& positions, uint32_t seconds = kChanged, uint16_t version = 1)
{
    auto data = big(version, int16_t(50), int16_t(16), int16_t(0), seconds, 7, zeros(56), int32_t(positions.size()));
    for (const auto position : positions)
        data += big(uint16_t(1), uint16_t(0), position, zeros(16));
    return aiffChunk("trns", data);
}

// No number of places is written here, so it has to follow from the chunk's length, at 2 + 6 + 4 +
// 20 = 32 bytes for each.
std::string strc(const Positions& positions)
{
    auto data = zeros(20) + little(50, 9);
    for (const auto position : positions)
        data += little(uint16_t(0), zeros(6), position, zeros(20));
    return waveChunk("strc", data);
}

// The file's own transients; none when they had to be detected.
Positions transientsOf(const std::string& name, const std::string& contents, double targetRate = 0)
{
    const OpenLoop loop(name, contents);
    // Set after the file is written, which would change its time again, and before the parser that
    // compares it is made.
    const timespec times[] = {{kChanged, 7}, {kChanged, 7}};
    ::utimensat(AT_FDCWD, loop.path.c_str(), times, 0);
    const auto file = IFile::createFile(loop.path);
    auto& parser = *file->parser();
    parser.parse(ParseFlag::BasicInfo | ParseFlag::TransientCheck);
    // Kept before the full parse, so that it tells the result of the check alone. It is expected
    // to be true only where the file's own markers are returned.
    const bool isCurrent = parser.areTransientsValid();
    parser.parse(ParseFlag::Transients);
    EXPECT_EQ(parser.targetDataLength(), parser.dataLength());
    if (targetRate > 0) {
        parser.setTargetSampleRate(targetRate);
        EXPECT_EQ(parser.targetDataLength(), int64_t(double(parser.dataLength()) * targetRate / kRate));
    }
    Positions positions;
    for (const auto& marker : parser.getTransients()) {
        if (marker.isDetected)
            return {};
        positions.push_back(marker.position);
    }
    EXPECT_TRUE(isCurrent) << name;
    return positions;
}

}  // namespace

TEST(Transients, AreReadFromTheFile)
{
    const auto aiff = [](const std::string& chunk) {
        return transientsOf("loop.aif", aiffLoop(2, basc(4, 0, 0, 4, 4, 1) + chunk));
    };
    // In this chunk a position that repeats or goes back is skipped and reading goes on: 50 is
    // dropped after 100, yet 2000 is taken. A position equal to the sound's length is still
    // allowed, one more is not.
    EXPECT_EQ(aiff(trns({0, 100, 100, 50, 2000})), (Positions {0, 100, 2000}));
    EXPECT_EQ(aiff(trns({0})), Positions()) << "one is none";
    EXPECT_EQ(aiff(trns({0, 2001})), Positions()) << "behind the sound's end";
    EXPECT_EQ(aiff(trns({0, 100}, kChanged - 1)), Positions()) << "of an older state of the file";
    EXPECT_EQ(aiff(trns({0, 100}, kChanged, 2)), Positions()) << "of another version";
    EXPECT_EQ(aiff(""), Positions());

    const auto wave = [](const Positions& positions) { return transientsOf("loop.wav", waveLoop(2, strc(positions))); };
    EXPECT_EQ(wave({0, 0, 500, 1000}), (Positions {0, 500, 1000}));
    EXPECT_EQ(wave({0, 500, 1000, 0}), (Positions {0, 500, 1000})) << "an unused place at the end";
    // Unlike in the AIFF chunk, going back ends the list here, so 1500 is lost although it is
    // larger than 1000.
    EXPECT_EQ(wave({0, 500, 1000, 700, 1500}), (Positions {0, 500, 1000})) << "until they go back";
    EXPECT_EQ(wave({0}), Positions());
    EXPECT_EQ(wave({0, 500, 2001}), Positions());
    // Positions follow the target rate and are rounded, not cut off: 250.5 becomes 251 and 999.5
    // becomes 1000.
    EXPECT_EQ(transientsOf("loop.wav", waveLoop(2, strc({0, 501, 1999})), 500), (Positions {0, 251, 1000}));
}

TEST(Transients, ComeWithTheSettingsThatFoundThem)
{
    const OpenLoop loop("loop.wav", waveLoop(2, strc({0, 500})));
    loop.parser.parse(ParseFlag::Transients);
    EXPECT_EQ(loop.parser.sensitivity(), 50);
    EXPECT_EQ(loop.parser.division(), 8) << "for a code that is not known";
}

TEST(Transients, StandOnTheGridWhereNothingSounds)
{
    constexpr int kFrames = 2 * 44100;
    const OpenLoop loop("loop.wav", waveFile(waveFormat(1, 2, 16, 44100) + waveChunk("data", zeros(4 * kFrames))));
    loop.parser.parse(ParseFlag::BasicInfo | ParseFlag::Transients);
    const auto markers = loop.parser.getTransients();
    ASSERT_EQ(markers.size(), 17U);
    // The step is cut to a whole number before it is multiplied: 352800 / 64 = 5512. The 17th
    // marker therefore stands at 88192, 8 frames before the end.
    for (size_t i = 0; i < markers.size(); ++i)
        EXPECT_EQ(markers[i].position, i * (kFrames * 4 / (16 * 4)));
}

TEST(Transients, OfALoopWithoutMeasureAreOnlyItsBeginning)
{
    const OpenLoop loop("loop.aif", aiffLoop(2, basc(8, 0, 0, 0, 0, 1)));
    loop.parser.parse(ParseFlag::BasicInfo | ParseFlag::Transients);
    EXPECT_EQ(loop.parser.getTransients().size(), 1U);
}

// A drum loop whose beats are not on the grid.
TEST(Transients, AreWhereAubioHearsThem)
{
    const TemporaryFolder folder;
    const auto path = (folder.path() / "drums.wav").string();
    // The hits begin at 0, 0.49, 0.90, 1.31 and 1.80 seconds.
    outputOf("cd " + folder.path().string()
        + " && sox -n -r 44100 -c 2 -b 16 hit.wav synth 0.2 whitenoise fade l 0 0.2 0.19"
          " && sox hit.wav a.wav pad 0 0.29 && sox hit.wav b.wav pad 0 0.21 && sox a.wav b.wav b.wav a.wav b.wav "
          "drums.wav");
    std::istringstream heard(outputOf("aubioonset -i " + path + " 2>/dev/null"));
    const std::vector<double> onsets {std::istream_iterator<double>(heard), {}};
    ASSERT_GE(onsets.size(), 4U);

    const auto file = IFile::createFile(path);
    auto& parser = *file->parser();
    parser.parse(ParseFlag::BasicInfo);
    parser.setSensitivity(50);
    parser.detectTransients();
    for (const double onset : onsets) {
        // Starts far above the limit, so an onset fails if there is no marker off the grid at all.
        double nearest = 1;
        for (const auto& marker : parser.getTransients()) {
            if (!marker.isOnGrid)
                nearest = std::min(nearest, std::abs(marker.position / 44100.0 - onset));
        }
        EXPECT_LT(nearest, 0.02) << onset;
    }
}
