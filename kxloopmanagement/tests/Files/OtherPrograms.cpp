// Files that sox and ffmpeg write, with loop chunks added, read by libsndfile and ffprobe too.
#include <gtest/gtest.h>
#include <sndfile.h>

#include <fstream>
#include <sstream>

#include "kxloopmanagement/loop/ReadLoopFile.h"
#include "kxloopmanagement/tests/Files/LoopFiles.h"
#include "platform/testing/Command.h"

using namespace loop;

namespace {

// Adds chunks behind a file's last one.
void append(const std::string& path, const std::string& chunks, ByteOrder order)
{
    // The whole file is read first, because opening it for writing below empties it.
    std::stringstream contents;
    contents << std::ifstream(path, std::ios::binary).rdbuf() << chunks;
    auto text = contents.str();
    // Both containers store their size at offset 4, without the first 8 bytes. Unless it grows,
    // the added chunks lie outside the container.
    bytes::store(text.data() + 4, uint32_t(text.size() - 8), order);
    std::ofstream(path, std::ios::binary) << text;
}

}  // namespace

TEST(OtherPrograms, HearTheSameLoop)
{
    const TemporaryFolder folder;
    const auto aiff = (folder.path() / "loop.aif").string(), wave = (folder.path() / "loop.wav").string();
    // Neither program writes beats or a key here; the chunks added below supply them. Both files
    // last 4 s.
    outputOf("sox -n -r 44100 -c 2 -b 24 " + aiff + " synth 4 sine 220; ffmpeg -v error -f lavfi -i sine=duration=4 "
        + wave);
    // 6 beats of 3/4 in A minor, against 8 beats of 4/4 in the WAVE file, so that the signature is
    // compared with two different values.
    append(aiff, basc(6, 57, 1, 3, 4, 1), ByteOrder::Big);
    append(wave, acid(2, 57, 8), ByteOrder::Little);

    for (const auto& path : {aiff, wave}) {
        // sf_open() expects the format to be zeroed when it reads a file.
        SF_INFO format {};
        SF_LOOP_INFO expected {};
        auto* judge = sf_open(path.c_str(), SFM_READ, &format);
        // libsndfile reads the same chunks independently, so a mistake shared by the chunk
        // builders and our parsers shows up here.
        ASSERT_EQ(sf_command(judge, SFC_GET_LOOP_INFO, &expected, sizeof expected), SF_TRUE) << path;
        sf_close(judge);

        const auto loop = readLoopFile(path);
        EXPECT_EQ(loop.additionalFileInfo.numberOfBeats, expected.num_beats) << path;
        EXPECT_EQ(loop.additionalFileInfo.rootNote, expected.root_key) << path;
        EXPECT_EQ(loop.timeSignature, (TimeSignature {expected.time_sig_num, expected.time_sig_den})) << path;
        EXPECT_FLOAT_EQ(loop.duration, float(format.frames) / float(format.samplerate)) << path;
    }
}

TEST(OtherPrograms, HearLoopsOfTheSameLength)
{
    const TemporaryFolder folder;
    // Covers samples of several widths, both byte orders and floating point. The last two codecs
    // store packets, whose length does not follow from the number of bytes alone.
    const std::pair<const char*, const char*> formats[] = {{"a.wav", "pcm_s16le"}, {"b.wav", "pcm_u8"},
        {"a.aif", "pcm_s24be"}, {"b.aif", "pcm_s8"}, {"a.caf", "pcm_s16be"}, {"b.caf", "pcm_f32le"}, {"c.caf", "alac"},
        {"d.caf", "adpcm_ima_qt"}};
    for (const auto& [name, codec] : formats) {
        const auto path = (folder.path() / name).string();
        // 1.2345 s are 54441.45 frames at 44100 Hz, so the length fits neither whole frames nor
        // whole packets and rounding matters.
        outputOf("ffmpeg -v error -f lavfi -i sine=duration=1.2345 -c:a " + std::string(codec) + " " + path);
        const auto seconds = outputOf("ffprobe -v error -show_entries stream=duration -of csv=p=0 " + path);
        // Allows a difference of one frame.
        EXPECT_NEAR(readLoopFile(path).duration, std::atof(seconds.c_str()), 1 / 44100.0) << name << " " << codec;
    }
}
