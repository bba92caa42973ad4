// Files read in another format than their own.
#include "kxfiles/tests/XStream/Streams.h"

#include <bit>
#include <cmath>
#include <random>
#include <tuple>

#include "kxfiles/Source/CAudioFileIO.h"

using namespace streamtest;
using ConvertedStreams = StreamTest;

namespace {

// The fields not named here keep their defaults, so a compressed format states no packet or frame
// sizes. The rate is fixed at 44100, which the tests rely on when they compare lengths.
Format compressed(uint32_t formatID, uint32_t channels)
{
    return {.sampleRate = 44100, .formatID = formatID, .channelsPerFrame = channels};
}

// Gives the value's bytes as they lie in memory, in the byte order of the machine, so that a
// sample can be found and replaced in the contents of a file.
std::string bytesOf(auto value) { return {reinterpret_cast<const char*>(&value), sizeof value}; }

}  // namespace

TEST_F(ConvertedStreams, everySampleWidthGivesTheBytesOfFFmpeg)
{
    // Seven kinds of file are each read as six client formats, which makes 42 jobs. FFmpeg gets
    // them in two batches, one that encodes and one that decodes.
    const std::string kinds[] = {"u8", "s16le", "s24le", "s32le", "f32le", "f64le", "alaw"};
    const std::pair<std::string, Format> clients[] = {{"u8", linearPCM(44100, 2, 8, 0)},
        {"s8", linearPCM(44100, 2, 8, kPCMIsSigned)},
        {"s16be", linearPCM(44100, 2, 16, kPCMIsSigned | kPCMIsBigEndian)},
        {"s24le", linearPCM(44100, 2, 24, kPCMIsSigned)}, {"s32le", linearPCM(44100, 2, 32, kPCMIsSigned)},
        {"f64be", linearPCM(44100, 2, 64, kPCMIsFloat | kPCMIsBigEndian)}};
    std::vector<std::string> files;
    std::vector<std::pair<std::string, std::string>> jobs;
    for (const auto& kind : kinds) {
        files.push_back("-c:a pcm_" + kind + " " + kind + ".wav");
        for (const auto& client : clients)
            jobs.emplace_back(kind + ".wav", "-f " + client.first);
    }
    encodeWithFFmpeg(files);
    const auto decoded = decodeWithFFmpeg(jobs);
    // The jobs were added file by file with the clients in the inner loop, so the remainder finds
    // the client again. Job 8 is the second file, s16le, with client 8 % 6 = 2, s16be. Changing
    // the nesting above would pair jobs with the wrong formats.
    for (size_t i = 0; i < jobs.size(); ++i) {
        const auto& format = clients[i % std::size(clients)].second;
        // Samples are read as single bytes, with bytesPerFrame of them to a frame, so one
        // comparison serves all widths. For s16be that is 22050 frames of 4 bytes, 88200 in all.
        const auto ours = Stream(path(jobs[i].first), format).readAll<char>(format.bytesPerFrame);
        EXPECT_EQ(ours.size(), 22050 * format.bytesPerFrame);
        EXPECT_TRUE(ours == samplesIn<char>(decoded[i])) << jobs[i].first << " " << jobs[i].second;
    }
}

TEST_F(ConvertedStreams, otherRatesAndChannelsAreCloseToFFmpeg)
{
    encodeWithFFmpeg({"two.wav", "-ac 1 one.wav", "-af 'pan=5.1|c0=c0|c1=c1|c2=c1|c3=c0|c4=0.5*c1|c5=0.3*c0' six.wav"});
    const std::tuple<std::string, uint32_t, uint32_t> cases[] = {{"two.wav", 48000, 2}, {"two.wav", 8000, 2},
        {"two.wav", 44100, 1}, {"one.wav", 96000, 1}, {"six.wav", 44100, 2}};
    std::vector<std::pair<std::string, std::string>> jobs;
    for (const auto& [name, rate, channels] : cases)
        jobs.emplace_back(name, "-ar " + std::to_string(rate) + " -ac " + std::to_string(channels) + " -f s16le");
    // The counter lives in the loop's header and is raised at the end of the body, so that each
    // decoded output meets the case that asked for it.
    for (size_t i = 0; const auto& decoded : decodeWithFFmpeg(jobs)) {
        const auto& [name, rate, channels] = cases[i];
        std::vector<float> theirs;
        for (const int16_t sample : samplesIn<int16_t>(decoded))
            theirs.push_back(float(sample) / 32768);
        // FFmpeg's output is 16-bit and is scaled by 32768 to match our floats. The limit of 0.001
        // is about 33 steps of such a sample, enough for two different filters and for rounding.
        EXPECT_LT(largestDifference(Stream(path(name), floats(rate, channels)).readAll(channels), theirs), 0.001)
            << name << " " << jobs[i].second;
        ++i;
    }
    // Mono keeps its level on both channels, where ffmpeg lowers it.
    const auto mono = Stream(path("one.wav"), floats(44100, 1)).read(50, 1, 1);
    // Frame 50 read as stereo has to be exactly two copies of the mono sample. If the mono read
    // came back empty, at() would throw instead of comparing rubbish.
    EXPECT_EQ(Stream(path("one.wav"), floats(44100, 2)).read(50, 1, 2), std::vector(2, mono.at(0)));
}

TEST_F(ConvertedStreams, channelsAreOrderedAsTheClientLayoutSays)
{
    // Both layouts have 6 channels, the number in the low half of the tag, and differ only in the
    // order that the high half selects.
    const AudioChannelLayout leftFirst {.tag = 121 << 16 | 6}, centreFirst {.tag = 124 << 16 | 6};
    const auto format = shorts(44100, 6);
    ASSERT_EQ(
        Stream(path("a.wav"), "WAVE", format, &leftFirst).write(std::vector<int16_t> {10, 20, 30, 40, 50, 60}, 6), 0);
    // This stream only lends its ref: the open below is called directly because it has to pass a
    // channel layout along with the client format.
    Stream stream(path("none"));
    ASSERT_EQ(XStreamOpen(path("a.wav").c_str(), 0, kXStreamRead, 0, &format, &centreFirst, &stream.ref), 0);
    // Each sample tells which channel it was written to. The third one written, 30, comes first
    // for the centre-first client, and the fourth, 40, moves to the end.
    EXPECT_EQ(stream.readAll<int16_t>(6), (std::vector<int16_t> {30, 10, 20, 50, 60, 40}));

    // A layout of six channels contradicts a client format of one, so the open has to fail.
    const auto mono = shorts(44100, 1);
    XStreamRef refused = nullptr;
    EXPECT_EQ(
        XStreamOpen(path("a.wav").c_str(), 0, kXStreamRead, 0, &mono, &centreFirst, &refused), kXStreamUnspecified);
}

TEST_F(ConvertedStreams, separateChannelsOfAnotherRateAreWritten)
{
    // Separate channels are described by the sizes of one channel. Starting from mono keeps
    // bytesPerFrame at 4 when the channel count is raised to 2; starting from floats(48000, 2)
    // would leave the size of an interleaved frame.
    auto planar = floats(48000, 1);
    planar.formatFlags |= kPCMIsNonInterleaved;
    planar.channelsPerFrame = 2;
    // The two channels lie one after the other: 4800 samples of 0.25 for the first, then 4800 of
    // -0.5 for the second.
    std::vector<float> samples(4800, 0.25F);
    samples.resize(9600, -0.5F);
    Stream stream(path("a.wav"), "WAVE", shorts(44100, 2));
    ASSERT_EQ(stream.set(kXStreamClientFormat, planar), 0);
    ASSERT_EQ(stream.write(samples, 2), 0);
    // The file is read back only after the close has succeeded, so that everything still held for
    // conversion has been written.
    ASSERT_EQ(stream.close(), 0);
    const auto written = Stream(path("a.wav"), shorts(44100, 2)).readAll<int16_t>(2);
    // 4800 frames at 48000 last a tenth of a second, which is 4410 frames at 44100, with two
    // samples each.
    ASSERT_EQ(written.size(), 2 * 4410U);
    // Samples 4000 and 4001 are the two channels of frame 2000, far from the edges where the
    // filter would still be settling. 0.25 * 32768 is 8192 and -0.5 * 32768 is -16384.
    EXPECT_NEAR(written[4000], 8192, 1);
    EXPECT_NEAR(written[4001], -16384, 1);
}

TEST_F(ConvertedStreams, aSeekGivesTheSameFramesAsAStraightRead)
{
    encodeWithFFmpeg({"-c:a pcm_s24le s24.wav", "-c:a pcm_f32le f32.wav", "-c:a pcm_alaw alaw.wav",
        "-c:a adpcm_ms ms.wav", "-c:a adpcm_ima_qt ima4.aiff", "-c:a mp3 mp3.caf", "-c:a ac3 ac3.caf"});
    write("aac.caf", "caff", compressed(kFormatAAC, 2), chirps(22050, 2));
    // The noise that two codecs add is random, and IMA 4:1 stores only the upper bits of a packet's first sample.
    const std::pair<const char*, double> cases[] = {{"s24.wav", 0}, {"f32.wav", 0}, {"alaw.wav", 0}, {"ms.wav", 0},
        {"mp3.caf", 1e-6}, {"ima4.aiff", 0.005}, {"ac3.caf", 0.005}, {"aac.caf", 0.02}};
    // Between rates with almost no common divisor, the filter's coefficients are interpolated.
    const auto roundingAt = [](double rate) { return rate == 44101 ? 1e-5 : 0; };
    // The generator has its default seed, so every run tries the same positions and a failure can
    // be repeated.
    std::minstd_rand random;
    for (const auto& [name, tolerance] : cases)
        for (const double rate : {44100, 48000, 22050, 44101}) {
            Stream stream(path(name), floats(rate, 2));
            // The straight read goes first and is the reference. The seeks that follow use the
            // same stream, so they also have to cope with what earlier reads left in its
            // converter.
            const auto whole = stream.readAll(2);
            const size_t numFrames = whole.size() / 2;
            // The sound lasts half a second, and one frame may be lost to rounding: at 44101 the
            // limit is 22049.5.
            ASSERT_GE(double(numFrames), rate / 2 - 1) << name;
            // The fixed starts are the first two frames, the last one, and one from which only 700
            // of the 900 requested frames are left.
            for (const size_t start : {size_t(0), size_t(1), numFrames - 1, numFrames - 700, random() % numFrames,
                     random() % numFrames, random() % numFrames}) {
                // Frames become samples by doubling, as there are two channels, and the length is
                // cut at the end of the sound just as the read is.
                const auto expected = std::span(whole).subspan(2 * start, 2 * std::min<size_t>(900, numFrames - start));
                EXPECT_LE(
                    largestDifference(stream.read(int64_t(start), 900, 2), expected), tolerance + roundingAt(rate))
                    << name << " " << rate << " " << start;
            }
        }
}

TEST_F(ConvertedStreams, anImpulseStaysOnItsFrameWhateverTheCodecAddsBeforeIt)
{
    // An odd length fills no whole number of packets, so padding after the sound would show as
    // surely as frames added before it.
    constexpr int64_t kFrames = 30001, kImpulse = 17777;
    std::vector<float> samples(kFrames);
    samples[kImpulse] = 0.9F;
    for (const uint32_t formatID : {kFormatAAC, kFormatMP3, kFormatAC3}) {
        // The name begins with the four bytes of the format ID, which gives each codec a file of
        // its own.
        const auto name = big(formatID, ".caf");
        write(name, "caff", compressed(formatID, 1), samples);
        Stream stream(path(name), floats(44100, 1));
        // The starts go forwards and backwards on one open stream, and 0 comes again at the end,
        // when the decoder has already been further on.
        for (const int64_t start : {int64_t(0), kImpulse - 1, int64_t(100), kImpulse, int64_t(16 * 1024), int64_t(0)}) {
            // More is requested than the file holds, so every read runs to the end. From 100 it
            // has to give 29901 frames with the loudest at index 17677, which add up to 30001 and
            // 17777 again.
            const auto frames = stream.read(start, kFrames + 5000, 1);
            EXPECT_EQ(start + std::ssize(frames), kFrames) << name;
            EXPECT_EQ(start + (std::ranges::max_element(frames) - frames.begin()), kImpulse) << name << " " << start;
        }
    }
}

TEST_F(ConvertedStreams, theLastPacketIsNotPaddedWhereTheFileCanSaySo)
{
    // IMA 4:1 packs 64 frames into a packet, so 100 frames need two packets with room for 128. The
    // file has to record that the last 28 are not sound.
    write("a.caf", "caff", compressed(kFormatIMA4, 1), chirps(100, 1));
    EXPECT_EQ(Stream(path("a.caf"), floats(44100, 1)).readAll(1).size(), 100U);
}

TEST_F(ConvertedStreams, aDamagedPacketIsSilenceAndMovesNoOtherFrame)
{
    write("a.caf", "caff", compressed(kFormatAAC, 1), chirps(20000, 1));
    const auto sound = Stream(path("a.caf"), floats(44100, 1)).readAll(1);
    auto contents = contentsOf(path("a.caf"));
    // The damage starts a third of the way into the bytes after the first 4096 and overwrites 700
    // bytes with as many others. The file keeps its size, so no other packet moves.
    contents.replace(4096 + (contents.size() - 4096) / 3, 700, 700, '\x5A');
    const auto damaged = Stream(folder.write("b.caf", contents), floats(44100, 1)).readAll(1);
    ASSERT_EQ(damaged.size(), sound.size());
    // Samples that are exactly zero are the silence put in place of what could not be decoded;
    // more than 1000 of them are close to a whole AAC packet of 1024 frames.
    EXPECT_GT(std::ranges::count(damaged, 0.0F), 1000);
    // The last 3000 frames lie behind the damage and must be at their old places. They may differ
    // slightly because the decoder adds random noise.
    EXPECT_LT(largestDifference(std::span(damaged).last(3000), std::span(sound).last(3000)), 0.02);
}

// Whoever plays a file reads it with CAudioFileIO or an AudioConverter.
TEST_F(ConvertedStreams, damagedSamplesAreSilenceAndLoudOnesStay)
{
    // 0.375 is exact in binary, so the float and the double made from it are the same value and
    // its bytes can be searched for at either width.
    constexpr float marked = 0.375F;
    auto expected = chirps(4000, 1);
    // -9 is far beyond full scale but still has to come through unchanged, while -900 below counts
    // as damage.
    expected[50] = -9;
    expected[2000] = marked;
    write("32.wav", "WAVE", linearPCM(44100, 1, 32, kPCMIsFloat), expected);
    write("64.wav", "WAVE", linearPCM(44100, 1, 64, kPCMIsFloat), expected);
    // Both files already contain the mark. From here on the same samples are the expected result,
    // with silence where the damage will be.
    expected[2000] = 0;
    for (const float damage : {1e30F, -900.0F, INFINITY, NAN}) {
        for (const auto& [name, mark, bad] : {std::tuple {"32.wav", bytesOf(marked), bytesOf(damage)},
                 std::tuple {"64.wav", bytesOf(double(marked)), bytesOf(double(damage))}}) {
            SCOPED_TRACE(name + (" with " + std::to_string(damage)));
            auto contents = contentsOf(path(name));
            // The mark and its replacement have the same width, so only this one sample changes
            // and the header stays valid.
            contents.replace(contents.rfind(mark), bad.size(), bad);
            const auto file = folder.write("damaged.wav", contents);
            // A client that differs from the 32-bit file only in byte order is tested as well. The
            // results are compared as integers, bit for bit, so neither rounding nor a NaN can
            // blur the comparison.
            const auto bigEndian = linearPCM(44100, 1, 32, kPCMIsFloat | kPCMIsBigEndian);
            std::vector<uint32_t> converted;
            for (const float sample : expected)
                converted.push_back(__builtin_bswap32(std::bit_cast<uint32_t>(sample)));
            EXPECT_EQ(Stream(file, bigEndian).readAll<uint32_t>(1), converted);
            const auto resampled = Stream(file, floats(48000, 1)).readAll(1);
            // The loud frame 50 lands near 54 at the new rate and is skipped with the first 1000.
            // The damaged frame 2000 lands near 2177, inside the rest, where nothing may reach
            // full scale.
            const auto later = std::span(resampled).subspan(1000);
            EXPECT_LT(largestDifference(later, std::vector<float>(later.size())), 1);
            if (bad.size() == sizeof(float)) {  // CAudioFileIO refuses the wider ones
                std::vector<float> samples(4000);
                EXPECT_EQ(CAudioFileIO(CFileRef(file.c_str()), 0).Read(samples.data(), 0, 4000), 0);
                EXPECT_EQ(samples, expected);
            }
        }
    }
}

TEST_F(ConvertedStreams, aCodecThatStatesAnAbsurdRateGivesSilenceOfTheFilesLength)
{
    // Each atom's size counts itself: 12 is 4 bytes of size and 8 of text, 36 is size, name and
    // seven numbers, and 8 is size and name alone. The rate in the cookie is 2,000,001, while the
    // common chunk says 44100.
    const auto cookie = big(12, "frmaQDM2", 36, "QDCA", 1, 1, 2'000'001, 86, 2048, 256, 64, 8, "QDCP");
    const auto file =
        aiffFile(aiffCommon(1, 16, 44100, "QDM2" + zeros(2)) + aiffChunk("wave", cookie) + aiffSound(128), "AIFC");
    EXPECT_EQ(Stream(folder.write("a.aifc", file), floats(44100, 1)).readAll(1), std::vector<float>(2 * 2048));
}

TEST_F(ConvertedStreams, compressedFilesAreDescribedAndReadLikeOthers)
{
    // The first file is stored at 48000 but has to be described like the others, with 22050 frames
    // at 44100.
    encodeWithFFmpeg({"-ar 48000 -c:a pcm_alaw a.aiff", "-c:a pcm_mulaw b.caf"});
    write("c.caf", "caff", compressed(kFormatAAC, 2), chirps(22050, 2));
    const auto expected = chirps(22050, 2);
    for (const auto* name : {"a.aiff", "b.caf", "c.caf"}) {
        SCOPED_TRACE(name);
        CAudioFileIO file(CFileRef(path(name).c_str()), 0);
        ASSERT_TRUE(file.info().isCompressed);
        EXPECT_EQ(file.info().sampleRate, 44100);
        ASSERT_EQ(file.info().numFrames, 22050);
        std::vector<float> samples(2 * 20000);
        // Frames 2050 to 22050 are read, up to the very end, so the position and the length are
        // both checked at the rate that info() reports.
        EXPECT_EQ(file.Read(samples.data(), 2050, 20000), 0);
        EXPECT_LT(largestDifference(samples, std::span(expected).subspan(2 * 2050)), 0.2);
    }
}

TEST_F(ConvertedStreams, samplesWithoutAHeaderAreStillDescribedAsRaw)
{
    // The second starts as a frame of AAC does.
    for (const auto& start : {zeros(8), std::string("\xFF\xF1\x50\x80\x01\x7F\xFC\x01")}) {
        // 8 + 1992 bytes make 1000 frames of 2 bytes.
        const auto [status, info] = describe(start + zeros(1992));
        EXPECT_EQ(status, 0);
        EXPECT_FALSE(info.isCompressed);
        EXPECT_EQ(info.numFrames, 1000);
    }
}
