/*
 * Checks the reading and writing of AAC and lossless sound in MPEG-4 files, with ffmpeg, ffprobe
 * and faad as outside makers and readers. Tests typically have the fixture make files in its
 * temporary folder, open them through Stream or CAudioFileIO, and compare the floats with those
 * that ffmpeg decodes. Where packets, cookies or refused calls matter, a test drives
 * MPEG4AudioFile itself, in the order create, cookie, packets, close. Files that a plain open
 * refuses are also opened with the flag that accepts any movie.
 */
#include <fstream>
#include <random>

#include "kxfiles/Source/CAudioFileIO.h"
#include "kxfiles/Source/XStream/Formats/MPEG4AudioFile.h"
#include "kxfiles/tests/XStream/Streams.h"

using namespace streamtest;
using MPEG4Streams = StreamTest;

namespace {

// Frames per packet and the byte sizes stay zero here, although a stream opened from an AAC file
// reports 1024 frames per packet.
const Format kAAC {.sampleRate = 44100, .formatID = kFormatAAC, .formatFlags = 2, .channelsPerFrame = 2};

// The frames that ffmpeg decodes to, as many as there should be: it leaves in those that the encoder has added at the
// end.
std::vector<float> withoutEnd(const std::string& decoded, size_t samples)
{
    auto all = samplesIn<float>(decoded);
    // This does not stop the test. If too little was decoded, the resize below pads with zeros, so
    // the result still has the length that the comparison needs.
    EXPECT_GE(all.size(), samples);
    all.resize(samples);
    return all;
}

}  // namespace

TEST_F(MPEG4Streams, filesOfFFmpegDecodeToTheirSamples)
{
    // With faststart the index stands ahead of the sound instead of behind it, so both orders are
    // read. The capitals in the last name check that the extension is matched regardless of case.
    encodeWithFFmpeg({"-b:a 128k a.m4a", "-b:a 128k -movflags faststart a.mp4", "-b:a 96k -ac 1 mono.M4A"});
    // Half a second at 44100 Hz is 22050 frames, which is no whole number of packets: 22 packets
    // of 1024 would be 22528. The count must therefore leave out what the encoder added.
    for (const auto* name : {"a.m4a", "a.mp4", "mono.M4A"})
        EXPECT_EQ(Stream(path(name)).get<int64_t>(kXStreamFrameCount), 22050) << name;
    for (const auto& [name, channels] : std::map<std::string, size_t> {{"a.m4a", 2}, {"a.mp4", 2}, {"mono.M4A", 1}}) {
        const auto ours = Stream(path(name), floats(44100, uint32_t(channels))).readAll(channels);
        EXPECT_EQ(ours.size(), 22050 * channels) << name;
        // A fresh stream starts in the middle, at a frame that is no multiple of 1024, so the
        // decoder has to begin before the wanted frame and drop the surplus. The result must agree
        // with the same stretch of the continuous read.
        const auto later = Stream(path(name), floats(44100, uint32_t(channels))).read(9000, 5000, channels);
        EXPECT_LT(largestDifference(later, std::span(ours).subspan(9000 * channels, later.size())), 1e-4) << name;
        // The comparison is exact, without a tolerance, so even a rounding that differs from
        // ffmpeg's fails here.
        EXPECT_EQ(ours, withoutEnd(decodeWithFFmpeg({{name, "-f f32le"}})[0], ours.size())) << name;
    }

    const Stream stream(path("mono.M4A"));
    EXPECT_EQ(stream.get<Format>(kXStreamDataFormat),
        (Format {.sampleRate = 44100,
            .formatID = kFormatAAC,
            .formatFlags = 2,
            .framesPerPacket = 1024,
            .channelsPerFrame = 1}));
    // The layout starts with its tag, whose low 16 bits are the number of channels: 1 here, 2 in
    // the lossless test below.
    EXPECT_EQ(samplesIn<uint32_t>(stream.data(kXStreamChannelLayout)).at(0), 100U << 16 | 1);
    // Type codes have four characters, hence the space at the end.
    EXPECT_EQ(stream.get<uint32_t>(kXStreamFinderType), fourCC("M4A "));

    // As samplers read it.
    CAudioFileIO audio(CFileRef(path("a.m4a").c_str()), 0);
    const auto& info = audio.info();
    std::vector<float> frames(2 * 1000);
    // Position and count are in frames and the buffer is interleaved, so 1000 stereo frames need
    // the 2000 floats allocated above.
    EXPECT_EQ(audio.Read(frames.data(), 5000, 1000), 0);
    EXPECT_LT(largestDifference(frames, Stream(path("a.m4a"), floats(44100, 2)).read(5000, 1000, 2)), 1e-4);
    EXPECT_EQ((std::tuple(info.dataFormat, info.numFrames, info.numChannels)), (std::tuple(fourCC("COMP"), 22050, 2)));
}

TEST_F(MPEG4Streams, anImpulseStaysWhereItWas)
{
    constexpr size_t kFrames = 30000, kImpulse = 12345;
    // Silence alone would give a file of too few bits.
    std::vector<float> samples(kFrames);
    // The generator keeps its default seed, so each run encodes the same noise.
    std::minstd_rand random;
    std::ranges::generate(samples, [&] { return std::uniform_real_distribution(-0.1F, 0.1F)(random); });
    // The noise stays within 0.1, so the impulse remains the clear maximum even after lossy
    // coding.
    samples[kImpulse] = 1;
    write("impulse.wav", "WAVE", floats(44100, 1), samples);
    run("ffmpeg -v error -i impulse.wav -b:a 128k impulse.m4a");
    Stream stream(path("impulse.m4a"), floats(44100, 1));
    const auto read = stream.readAll(1);
    ASSERT_EQ(read.size(), kFrames);
    // An encoder delay that was not removed, or removed twice, would move the peak away from frame
    // 12345.
    EXPECT_EQ(size_t(std::ranges::max_element(read) - read.begin()), kImpulse);
}

TEST_F(MPEG4Streams, writtenFilesPlayInOtherPrograms)
{
    // 20000 frames fill 19 packets of 1024 and part of a twentieth, so the files must also record
    // where the sound ends.
    constexpr size_t kFrames = 20000;
    const auto samples = chirps(kFrames, 2);
    write("new.m4a", "m4af", kAAC, samples);
    write("new.mp4", "mp4f", kAAC, samples);
    for (const std::string name : {"new.m4a", "new.mp4"}) {
        SCOPED_TRACE(name);
        const auto decoded = withoutEnd(decodeWithFFmpeg({{name, "-f f32le"}})[0], samples.size());
        // The coding is lossy, so the bound is wide. It still catches sound that is displaced by a
        // packet, because the chirps would then be out of phase.
        EXPECT_LT(largestDifference(decoded, samples), 0.2);
        EXPECT_EQ(Stream(path(name), floats(44100, 2)).readAll(2), decoded);
        // Here faad writes raw 16-bit samples. Its messages go to a log, which the assertion below
        // prints if too few samples come out.
        run("faad -q -f 2 -b 1 -o faad.raw " + name + " 2> faad.log");
        const auto byFaad = samplesIn<int16_t>(contentsOf(path("faad.raw")));
        // Extra frames at the end are allowed. This has to be an assertion that ends the test,
        // since the maximum of an empty range is undefined.
        ASSERT_GE(byFaad.size(), samples.size()) << contentsOf(path("faad.log"));
        // The chirps peak at 0.6 of full scale, so a maximum above half shows that sound came
        // through and not silence.
        EXPECT_GT(std::ranges::max(byFaad), 0.5 * INT16_MAX);
    }
    // The duration is counted in units of the sample rate, so it must equal the 20000 frames
    // written, without the encoder's additions.
    EXPECT_EQ(run("ffprobe -v error -of csv=p=0 -show_entries stream=duration_ts:format_tags=major_brand new.m4a"),
        "20000\nM4A \n");
}

// Such packets come from other encoders. The frames at the end that are no sound must not come back.
TEST_F(MPEG4Streams, soundThatBeginsAtOnceKeepsItsLength)
{
    encodeWithFFmpeg({"-b:a 128k a.m4a"});
    MPEG4AudioFile from(fourCC("m4af")), to(fourCC("m4af"));
    ASSERT_EQ(from.Open(path("a.m4a"), 0, kXStreamRead), 0);
    std::vector<uint8_t> packets(100000), cookie(1000);
    std::vector<AudioStreamPacketDescription> descriptions(10);
    // The descriptions vector has room for exactly the ten packets asked for; the two numbers must
    // change together.
    XStreamFile::PacketRead read {.numPackets = 10, .buffer = packets, .descriptions = descriptions.data()};
    ASSERT_EQ(from.ReadPackets({}, read), 0);
    // The size goes in as the room in the buffer and serves afterwards as the length of the
    // cookie.
    auto size = uint32_t(cookie.size());
    ASSERT_EQ(from.GetProperty(kXStreamMagicCookie, {size, cookie.data()}), 0);

    ASSERT_EQ(to.CreateChecked(path("new.m4a"), from.DataFormat(), 0, kXStreamWrite), 0);
    // The cookie has to come before the packets; once packets are written it is refused, as the
    // lossless test shows.
    ASSERT_EQ(to.SetProperty(kXStreamMagicCookie, std::span(cookie).first(size)), 0);
    XStreamFile::PacketWrite write {0, 10, packets, descriptions.data()};
    ASSERT_EQ(to.WritePackets({}, write), 0);
    // Ten packets of 1024 frames are 10240, which is 10000 valid frames plus 240 at the end. No
    // priming frames are given, so the sound begins with the first frame.
    const XStreamPacketTableInfo sound {.validFrames = 10000, .remainderFrames = 240};
    ASSERT_EQ(to.SetProperty(kXStreamPacketTableInfo, xstream::bytesOf(sound)), 0);
    ASSERT_EQ(to.Close(), 0);
    EXPECT_EQ(Stream(path("new.m4a")).get<int64_t>(kXStreamFrameCount), 10000);
}

TEST_F(MPEG4Streams, soundOfOtherKindsIsRefused)
{
    encodeWithFFmpeg(
        {"-b:a 56k low.m4a", "-b:a 128k -ar 48000 rate.m4a", "-c:a libmp3lame mp3.mp4", "-c:a alac other.m4a"});
    // These are a movie with a picture only, a text under an MPEG-4 name, and an MPEG-4 file under
    // the name of a WAVE file.
    run("ffmpeg -v error -f lavfi -i color -t 0.2 -c:v mpeg4 picture.mp4; echo none > empty.m4a; cp rate.m4a wave.wav");
    // The last file has the same bytes as rate.m4a, yet its status is that of an unknown type and
    // not of an unsupported format.
    for (const auto& [name, status] : std::map<std::string, OSStatus> {{"low.m4a", kXStreamUnsupportedFormat},
             {"rate.m4a", kXStreamUnsupportedFormat}, {"mp3.mp4", kXStreamUnsupportedFormat},
             {"other.m4a", kXStreamUnsupportedFormat}, {"picture.mp4", -6}, {"empty.m4a", -8},
             {"wave.wav", kXStreamUnknownFileType}})
        EXPECT_EQ(Stream(path(name)).status, status) << name;
    // The first four files share one status, so only the refusal tells a low bit rate from a
    // foreign sample rate or codec.
    EXPECT_EQ(XStreamGetRefusal(path("low.m4a")), XStreamRefusal::BitRate);
    EXPECT_EQ(XStreamGetRefusal(path("rate.m4a")), XStreamRefusal::SampleRate);
    EXPECT_EQ(XStreamGetRefusal(path("other.m4a")), XStreamRefusal::Codec);
    EXPECT_EQ(XStreamGetRefusal(path("mp3.mp4")), XStreamRefusal::Codec);
    EXPECT_EQ(XStreamGetRefusal(path("picture.mp4")), XStreamRefusal::NoSound);
    EXPECT_EQ(XStreamGetRefusal(path("empty.m4a")), XStreamRefusal::Unknown);
    // Uncompressed sound is refused as soon as the file is created, before any samples are
    // written.
    EXPECT_EQ(Stream(path("pcm.m4a"), "m4af", shorts(44100, 2)).status, kXStreamUnsupportedFormat);
}

// Musicians play along with what they have.
TEST_F(MPEG4Streams, soundOfAnyMovieIsReadWhereItIsAccepted)
{
    // The chapter runs from 0 to 5 tenths of a second, the whole length of the sound. The
    // temporary stream closes at the end of the statement, so the text is on disk before ffmpeg
    // reads it.
    std::ofstream(path("chapters.txt")) << ";FFMETADATA1\n[CHAPTER]\nTIMEBASE=1/10\nSTART=0\nEND=5\ntitle=Verse\n";
    // The two fragmented files describe their sound piece by piece along the file. Since
    // fragments.mp4 is compared with whole.m4a sample by sample, both need the same bit rate.
    encodeWithFFmpeg({"-b:a 56k low.m4a", "-b:a 128k -ar 48000 rate.m4a", "-b:a 32k -ar 22050 slow.m4a",
        "-b:a 128k -movflags frag_keyframe+empty_moov+default_base_moof+delay_moov fragments.mp4",
        "-b:a 128k whole.m4a", "-b:a 128k -movflags frag_keyframe+empty_moov withoutEdits.m4a"});
    // The sound is copied without encoding, so these files differ from rate.m4a only by the added
    // chapters or picture. They too have 48000 Hz, but OtherContent is reported ahead of the
    // sample rate.
    run("ffmpeg -v error -i rate.m4a -i chapters.txt -c copy chapters.m4a;"
        "ffmpeg -v error -f lavfi -i color=s=64x64 -i rate.m4a -c:v mpeg4 -c:a copy -shortest video.mp4");
    for (const auto& [name, rate, refusal] :
        {std::tuple("low.m4a", 44100, XStreamRefusal::BitRate), {"rate.m4a", 48000, XStreamRefusal::SampleRate},
            {"slow.m4a", 22050, XStreamRefusal::BitRate}, {"chapters.m4a", 48000, XStreamRefusal::OtherContent},
            {"video.mp4", 48000, XStreamRefusal::OtherContent}}) {
        SCOPED_TRACE(name);
        EXPECT_EQ(XStreamGetRefusal(path(name)), refusal);
        EXPECT_EQ(XStreamGetRefusal(path(name), kXStreamAcceptsAnyMovie), XStreamRefusal::None);
        // The client format has the file's own rate, so no rate conversion blurs the comparison
        // with ffmpeg.
        const auto sound = Stream(path(name), floats(rate, 2), kXStreamRead, kXStreamAcceptsAnyMovie).readAll(2);
        // Half a second of two channels has as many floats as the rate has frames: 48000 * 0.5 * 2
        // = 48000. The tolerance of 2 is one stereo frame.
        EXPECT_NEAR(double(sound.size()), rate, 2) << "half a second";
        // Pictures and data tracks such as chapter text are left out, so the raw output has the
        // sound alone.
        EXPECT_LT(largestDifference(sound, withoutEnd(decodeWithFFmpeg({{name, "-vn -dn -f f32le"}})[0], sound.size())),
            1e-4);

        CAudioFileIO audio(CFileRef(path(name).c_str()), kAcceptsAnyMovie);
        std::vector<float> frames(2 * 1000);
        EXPECT_EQ(audio.Read(frames.data(), 5000, 1000), 0);
        EXPECT_GT(std::ranges::max(frames), 0.01);
        // Without the flag the same file cannot be read, which shows that acceptance is opt-in
        // here too.
        EXPECT_NE(CAudioFileIO(CFileRef(path(name).c_str()), 0).Read(frames.data(), 5000, 1000), 0);

        CAudioFileIO atItsRate(CFileRef(path(name).c_str()), kAcceptsAnyMovie | kKeepsSampleRate);
        const int fullRate = rate < 24000 ? 2 * rate : rate;  // a slow file may hold sound of twice its rate
        EXPECT_EQ(atItsRate.info().sampleRate, fullRate);
        // For slow.m4a, 22050 is below 24000, so the rate becomes 44100 and half a second has
        // 22050 frames.
        EXPECT_NEAR(atItsRate.info().numFrames, fullRate / 2, 2);
        EXPECT_EQ(atItsRate.Read(frames.data(), 5000, 1000), 0);
        // The stream is asked for the doubled rate too, so that frame 5000 means the same moment
        // in both readers.
        auto whole = Stream(path(name), floats(fullRate, 2), kXStreamRead, kXStreamAcceptsAnyMovie).read(5000, 1000, 2);
        for (float& sample : whole)
            sample = std::clamp(sample, -1.0F, 1.0F);  // 16 bits hold no more
        EXPECT_LT(largestDifference(frames, whole), 1e-4);
    }
    Stream fragments(path("fragments.mp4"), floats(44100, 2), kXStreamRead, kXStreamAcceptsAnyMovie);
    EXPECT_EQ(fragments.readAll(2), Stream(path("whole.m4a"), floats(44100, 2)).readAll(2));
    EXPECT_EQ(XStreamGetRefusal(path("fragments.mp4")), XStreamRefusal::OtherContent);
    Stream withoutEdits(path("withoutEdits.m4a"), floats(44100, 2), kXStreamRead, kXStreamAcceptsAnyMovie);
    // No fixed length is expected here. What counts is that the reported number agrees with the
    // frames that reading delivers, two floats each.
    EXPECT_EQ(withoutEdits.get<int64_t>(kXStreamFrameCount), std::ssize(withoutEdits.readAll(2)) / 2);
}

// Its two channels may be stored as one and a description of the other, which only the decoder finds.
TEST_F(MPEG4Streams, slowSoundOfOneChannelIsReadAsStereo)
{
    encodeWithFFmpeg({"-b:a 32k -ar 22050 -ac 1 slow.m4a", "-b:a 64k -ac 1 fast.m4a"});
    // Both flags are needed: with kAcceptsAnyMovie alone the same file is reported with one
    // channel further below.
    constexpr uint32_t kAsForPlayback = kAcceptsAnyMovie | kKeepsSampleRate;
    CAudioFileIO slow(CFileRef(path("slow.m4a").c_str()), kAsForPlayback);
    // The buffer below is sized for two channels, so the test must stop if there are not two.
    ASSERT_EQ(slow.info().numChannels, 2);
    std::vector<float> frames(2 * 1000);
    EXPECT_EQ(slow.Read(frames.data(), 5000, 1000), 0);
    EXPECT_GT(std::ranges::max(frames), 0.1);
    // The source had one channel, so left and right of each interleaved pair must be identical,
    // not merely close.
    for (size_t i = 0; i < frames.size(); i += 2)
        ASSERT_EQ(frames[i], frames[i + 1]);
    EXPECT_EQ(CAudioFileIO(CFileRef(path("slow.m4a").c_str()), kAcceptsAnyMovie).info().numChannels, 1);
    EXPECT_EQ(CAudioFileIO(CFileRef(path("fast.m4a").c_str()), kAsForPlayback).info().numChannels, 1);
}

TEST_F(MPEG4Streams, losslessPacketsKeepTheirConfiguration)
{
    // These 24 bytes are the decoder's configuration: 4096 frames per packet, 16 bits, 2 channels
    // and 44100 Hz, with zeros in the fields between.
    const auto config = big(4096, uint8_t(0), uint8_t(16), zeros(3), uint8_t(2), zeros(10), 44100);
    const auto layout = big(24, "chan", 0, 101 << 16 | 2, 0, 0);
    // Each part starts with its own size in bytes, which must be right: 12 for the first, 12 + 24
    // = 36 for the one around the configuration, 24 for the layout and 8 for the terminator, 80 in
    // all.
    const auto cookie = big(12, "frma", "klac", 36, "klac", 0) + config + layout + big(8, 0);
    const Format format {.sampleRate = 44100,
        .formatID = kFormatLossless,
        .formatFlags = 1,
        .framesPerPacket = 4096,
        .channelsPerFrame = 2};
    // The second packet says that it is shorter.
    const auto packets = big(0, 0) + big(0x00001000, 0x004E2000, 0);
    // The first packet is all zeros and counts as 4096 frames. In the second, the bit 0x1000
    // announces a frame count of its own, whose 32 bits end 9 bits before the end of the second
    // word: 0x004E2000 >> 9 = 10000.
    const AudioStreamPacketDescription descriptions[] = {{0, 0, 8}, {8, 0, 12}};
    const std::span<const uint8_t> data(reinterpret_cast<const uint8_t*>(packets.data()), packets.size());
    const std::span<const uint8_t> cookieBytes(reinterpret_cast<const uint8_t*>(cookie.data()), cookie.size());

    MPEG4AudioFile file(fourCC("m4af"));
    ASSERT_EQ(file.CreateChecked(path("new.m4a"), format, 0, kXStreamWrite), 0);
    EXPECT_EQ(file.SetProperty(kXStreamMagicCookie, cookieBytes), 0);
    XStreamFile::PacketWrite write {0, 2, data, descriptions};
    EXPECT_EQ(file.WritePackets({}, write), 0);
    // Even the same cookie is refused once packets have been written.
    EXPECT_EQ(file.SetProperty(kXStreamMagicCookie, cookieBytes), kXStreamUnspecified);
    EXPECT_EQ(file.WriteBlob(fourCC("name"), 0, data), 0);
    // Writing under the same code again adds a second blob and does not replace the first; the
    // count below is 2.
    EXPECT_EQ(file.WriteBlob(fourCC("name"), 0, data), 0);
    XStreamFile::PacketWrite again {0, 2, data, descriptions};
    // After the first two packets, a write that starts at packet 0 again is refused.
    EXPECT_EQ(file.WritePackets({}, again), -1);
    EXPECT_EQ(file.Close(), 0);

    // Emptied, the file gets the same content again.
    const auto content = contentsOf(path("new.m4a"));
    MPEG4AudioFile emptied(fourCC("m4af"));
    // Initialize takes the file that exists at this path, whereas CreateChecked above made a new
    // one. The old content has to be read before this call.
    ASSERT_EQ(emptied.Initialize(path("new.m4a"), format, 0, kXStreamWrite), 0);
    EXPECT_EQ(emptied.SetProperty(kXStreamMagicCookie, cookieBytes), 0);
    write = {0, 2, data, descriptions};
    EXPECT_EQ(emptied.WritePackets({}, write), 0);
    EXPECT_EQ(emptied.WriteBlob(fourCC("name"), 0, data), 0);
    EXPECT_EQ(emptied.WriteBlob(fourCC("name"), 0, data), 0);
    EXPECT_EQ(emptied.Close(), 0);
    EXPECT_EQ(contentsOf(path("new.m4a")).size(), content.size());

    const Stream stream(path("new.m4a"));
    ASSERT_EQ(stream.status, 0);
    EXPECT_EQ(stream.data(kXStreamMagicCookie), cookie);
    EXPECT_EQ(stream.get<Format>(kXStreamDataFormat), format);
    EXPECT_EQ(samplesIn<uint32_t>(stream.data(kXStreamChannelLayout)).at(0), 101U << 16 | 2);
    // The second packet's own count is used in place of the 4096 of the format.
    EXPECT_EQ(stream.get<int64_t>(kXStreamFrameCount), 4096 + 10000);
    uint32_t count = 0, size = 100;
    std::string blob(size, '\0');
    EXPECT_EQ(XStreamGetBlobCount(stream.ref, fourCC("name"), &count), 0);
    EXPECT_EQ(count, 2U);
    // Blobs are numbered from 0, so this is the second one. The size goes in as room for 100 bytes
    // and comes back as the length of the blob.
    EXPECT_EQ(XStreamReadBlob(stream.ref, fourCC("name"), 1, &size, blob.data()), 0);
    EXPECT_EQ(blob.substr(0, size), packets);

    MPEG4AudioFile reader(fourCC("m4af"));
    ASSERT_EQ(reader.Open(path("new.m4a"), 0, kXStreamRead), 0);
    std::vector<uint8_t> buffer(100);
    AudioStreamPacketDescription found[3];
    XStreamFile::PacketRead read {.startPacket = 1, .numPackets = 3, .buffer = buffer, .descriptions = found};
    EXPECT_EQ(reader.ReadPackets({}, read), 0);
    // Three packets are asked for from packet 1 on, but only one is left. The request is updated
    // to what was delivered, 1 packet of 12 bytes, and this is no error.
    EXPECT_EQ((std::pair(read.numPackets, read.numBytes)), (std::pair(1U, 12U)));
    // Offsets count from the start of the buffer, so the packet is at 0 although 8 bytes precede
    // it in the file.
    EXPECT_EQ(found[0], (AudioStreamPacketDescription {0, 0, 12}));
    // Packet 2 is just past the last, so nothing can be delivered and the end of the file is
    // reported.
    read = {.startPacket = 2, .numPackets = 1, .buffer = buffer};
    EXPECT_EQ(reader.ReadPackets({}, read), kFileEnd);
}
