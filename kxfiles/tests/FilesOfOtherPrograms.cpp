// What ffmpeg and libsndfile put into audio files besides samples.
#include "kxfiles/Source/AudioFileInfo.h"

#include <gtest/gtest.h>

#include "kxfiles/Source/CFileRef.h"
#include "kxfiles/Source/XStream/XStreamRefusal.h"
#include "platform/base/Bytes.h"
#include "platform/testing/Command.h"
#include "platform/testing/TemporaryFolder.h"

namespace {

// Failures are reported with EXPECT because ASSERT cannot be used in a function that returns a
// value. The caller goes on with whatever the call left in the info.
AudioFileInfo describe(const std::string& path)
{
    AudioFileInfo info;
    EXPECT_EQ(GetAudioFileInfo(CFileRef(path.c_str()), 0, &info), 0) << path;
    return info;
}

std::string speakersOf(const AudioFileInfo& info)
{
    std::string labels;
    for (int i = 0; i < info.numChannels; ++i)
        labels += std::string(i > 0 ? " " : "") + GetChannelLabel(info.channelIDs[i]);
    return labels;
}

// A file of 1000 frames whose 'smpl' chunk has a key and a loop.
std::string loopedFile()
{
    ByteWriter writer(ByteOrder::Little);
    // The size in a chunk's head covers the fields and the zeros, but not the 8 bytes of type and
    // size themselves.
    const auto chunk = [&](const char* type, std::initializer_list<uint32_t> fields, uint32_t numZeros) {
        writer.writeText(type);
        writer.write<uint32_t>(uint32_t(4 * fields.size()) + numZeros);
        for (const auto field : fields)
            writer.write<uint32_t>(field);
        writer.writeZeros(numZeros);
    };
    writer.writeText("RIFF");
    // The size is that of "WAVE" (4) and of three chunks with their heads: 8 + 16, 8 + 60 and 8 +
    // 2000 bytes. It must change with any field that is added below.
    writer.write<uint32_t>(4 + 24 + 68 + 2008);
    writer.writeText("WAVE");
    // Two 16-bit fields share a number, the first in the lower half: format 1 with 1 channel, and
    // 2 bytes a frame with 16 bits a sample.
    chunk("fmt ", { 1 | 1 << 16, 44100, 88200, 2 | 16 << 16 }, 0);
    // The key is 61, and 0x40000000 is a quarter of 2^32, so the pitch lies 25 cents above it.
    // There is one loop, from frame 100 to frame 900.
    chunk("smpl", { 0, 0, 22675, 61, 0x40000000, 0, 0, 1, 0, 0, 0, 100, 900, 0, 0 }, 0);
    // 4 + 1996 = 2000 bytes are 1000 frames of 2 bytes.
    chunk("data", { 0x2000 }, 1996);
    return { writer.data().begin(), writer.data().end() };
}

}  // namespace

TEST(FilesOfOtherPrograms, nameTheirSpeakers)
{
    // The layouts have ffmpeg's names, which also become the names of the files. "5.1" and
    // "5.1(side)" place their surround speakers differently but must give the same format and
    // labels.
    const struct {
        const char* layout;
        TAudioBusFormat busFormat;
        const char* speakers;
    } cases[] = {
        { "stereo", kBusStereo, "L R" },
        { "quad", kBusQuad, "L R Ls Rs" },
        { "4.0", kBusLCRS, "L R C Cs" },
        { "5.1", kBus5_1, "L R C LFE Ls Rs" },
        { "5.1(side)", kBus5_1, "L R C LFE Ls Rs" },
        { "6.1", kBus6_1, "L R C LFE Cs Ls Rs" },
        { "7.1", kBus7_1, "L R C LFE Ls Rs Lss Rss" },
        { "7.1(wide)", kBus7_1Front, "L R C LFE Ls Rs Lc Rc" },
    };
    const TemporaryFolder folder;
    const auto pathOf = [&](const auto& c) { return (folder.path() / c.layout).string() + ".wav"; };
    // One run of ffmpeg writes all the files, since each output has its own filter in front of its
    // path. The quotes keep the shell from reading the parentheses in the names.
    std::string command = "ffmpeg -v error -f lavfi -i sine=duration=0.01";
    for (const auto& c : cases)
        command += std::string(" -af 'aformat=channel_layouts=") + c.layout + "' '" + pathOf(c) + "'";
    outputOf(command);
    for (const auto& c : cases) {
        const auto info = describe(pathOf(c));
        EXPECT_EQ(info.busFormat, c.busFormat) << c.layout;
        EXPECT_EQ(speakersOf(info), c.speakers);
    }
}

TEST(FilesOfOtherPrograms, keepKeysLoopsAndFloats)
{
    const TemporaryFolder folder;
    const auto base = folder.write("base.wav", loopedFile());
    const auto wave = (folder.path() / "24.wav").string(), aiff = (folder.path() / "float.aiff").string();
    outputOf("sndfile-convert -pcm24 " + base + " " + wave + "; sndfile-convert -float32 " + base + " " + aiff);
    for (const auto& path : { base, wave }) {
        const auto info = describe(path);
        EXPECT_EQ(info.numFrames, 1000);
        EXPECT_EQ(info.rootKey, 61);
        // The file says that the sample sounds 25 cents above its key, and the info says how to
        // tune it, hence the opposite sign.
        EXPECT_EQ(info.fineTune, -25);
        EXPECT_EQ(info.loopStart, 100);
        // The last frame of the loop belongs to it, so the length is 900 - 100 + 1 = 801.
        EXPECT_EQ(info.loopLength, 801);
    }
    const auto info = describe(aiff);
    EXPECT_TRUE(info.isFloat && !info.swapped);
    EXPECT_EQ(info.numFrames, 1000);
}

TEST(FilesOfOtherPrograms, areNotTakenForRawSamples)
{
    const TemporaryFolder folder;
    // The last one is an ordinary WAVE file outside but has A-law samples, so the type of the file
    // alone does not settle the matter.
    const auto names = { "a.mp3", "a.m4a", "a.aac", "a.ac3", "a.flac", "a.ogg", "a.w64", "a.wav" };
    std::string command = "ffmpeg -v error -f lavfi -i sine=duration=0.1";
    for (const std::string name : names)
        command += std::string(name == "a.wav" ? " -c:a pcm_alaw " : " ") + (folder.path() / name).string();
    outputOf(command);
    for (const auto* name : names) {
        const auto path = folder.path() / name;
        // A file that ffmpeg failed to write would be refused, too, and the test would pass for
        // the wrong reason.
        ASSERT_TRUE(std::filesystem::exists(path)) << name;
        AudioFileInfo info;
        const auto status = GetAudioFileInfo(CFileRef(path.c_str()), 0, &info);
        EXPECT_TRUE(status != 0 || info.isCompressed) << name;
    }
}

TEST(FilesOfOtherPrograms, areRefusedWithAReasonWhenThereIsNoCodec)
{
    const TemporaryFolder folder;
    const auto path = (folder.path() / "lossless.caf").string();
    // The CAF container is one that can be read; it is the ALAC data in it that has no codec.
    outputOf("ffmpeg -v error -f lavfi -i sine=duration=0.1 -c:a alac " + path);
    AudioFileInfo info;
    EXPECT_NE(GetAudioFileInfo(CFileRef(path.c_str()), &info), 0);
    EXPECT_NE(info.readError, 0);
    // The reason is asked for by path after the attempt, and it must name the codec, not just any
    // failure.
    EXPECT_EQ(XStreamGetRefusal(path), XStreamRefusal::Codec);
}

TEST(FilesOfOtherPrograms, areRefusedWhenTheirSamplesCannotBeRead)
{
    const TemporaryFolder folder;
    const std::pair<const char*, const char*> cases[] = {
        { "-b 16 -B", "big-endian.wav" }, { "-e float -b 64", "double.wav" }, { "-e float -b 64", "double.aifc" } };
    for (const auto& [options, name] : cases) {
        const auto path = (folder.path() / name).string();
        // The "ok" appears only if sox succeeded, because outputOf() is compared by its text here.
        ASSERT_EQ(outputOf("sox -n -r 44100 -c 2 " + std::string(options) + " " + path + " synth 0.1 && echo ok"), "ok\n");
        AudioFileInfo info;
        // Two outcomes are right: a refusal that also sets an error, or a file marked as
        // compressed with the correct number of channels. Passing for plain samples is not.
        const bool isRefused = GetAudioFileInfo(CFileRef(path.c_str()), 0, &info) != 0 && info.readError != 0;
        EXPECT_TRUE(isRefused || (info.isCompressed && info.numChannels == 2)) << name << ": or left to a decoder";
    }
}
