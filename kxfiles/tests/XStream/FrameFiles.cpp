// MP3, AAC in ADTS frames, AC-3 and DTS.
#include <fcntl.h>
#include <sys/stat.h>

#include <cinttypes>
#include <random>

#include "kxfiles/Source/CAudioFileIO.h"
#include "kxfiles/Source/XStream/Files/XStreamFormatRegistry.h"
#include "kxfiles/Source/XStream/Formats/MP3AudioFile.h"
#include "kxfiles/tests/XStream/Streams.h"
#include "platform/base/Descriptor.h"
#include "platform/testing/HangingServer.h"

using namespace streamtest;
using FrameStreams = StreamTest;

namespace {

// A frame size of zero bytes and no flags are left in the description, because a compressed format
// has no fixed layout that a caller could state.
Format compressed(uint32_t formatID, uint32_t channels = 2)
{
    return {.sampleRate = 44100, .formatID = formatID, .channelsPerFrame = channels};
}

// Goes around the opening calls and makes the file object of one named format directly, so a test
// sees how that format cuts a file into packets. The type must be registered, since the result of
// FindByKey is used unchecked.
std::unique_ptr<XStreamFile> fileObject(const char (&type)[5])
{
    return XStreamFormatRegistry::Shared().FindByKey(fourCC(type))->NewFileObject();
}

// An ID3 tag with what players need to play without gaps.
std::string gaplessTag(uint32_t delay, uint32_t drain, uint32_t frames)
{
    // The text is 44 characters long: a space and 8 digits three times, then a space and 16
    // digits. With the zero byte, the 11 letters and the second zero byte the comment has 57
    // bytes, and its 10-byte frame header makes that 67.
    char numbers[64];
    std::snprintf(numbers, sizeof numbers, " 00000000 %08X %08X %016X", delay, drain, frames);
    // The zero bytes are added as strings of length one, because a literal with a zero inside
    // would be cut off there. The first selects the text encoding, the second ends the
    // description.
    const auto comment = std::string(1, '\0') + "engMirtSMPB" + std::string(1, '\0') + numbers;
    const auto frame = big("COMM", uint32_t(comment.size()), uint16_t(0)) + comment;
    // The literal holds nine bytes: ID3, version 3, revision, flags and three zero bytes of the
    // size. The frame's length then fills the fourth size byte. Each size byte carries seven bits,
    // so this works up to 127; the frame has 67.
    return std::string("ID3\3\0\0\0\0\0", 9) + char(frame.size()) + frame;
}

// Lets a file open whose length can only be estimated. MP3s without an exact length are refused
// unless this is passed.
constexpr uint32_t kAllReadings = kXStreamAcceptsEstimates;

}  // namespace

// Compares packets with those that ffprobe lists, in number, size and place. The place is checked
// through the first 20 bytes of each packet, since a packet description counts from the start of
// the buffer and not from the start of the file.
TEST_F(FrameStreams, packetsLieWhereFFprobeFindsThem)
{
    // With -write_xing 0 ffmpeg leaves out the leading frame that describes the stream.
    // variable.mp3 keeps it, so that file also shows that such a frame is not counted as a packet
    // of sound.
    encodeWithFFmpeg({"-b:a 128k -write_xing 0 -id3v2_version 0 constant.mp3", "-q:a 4 variable.mp3",
        "-ar 22050 -ac 1 -b:a 64k -write_xing 0 low.mp3", "-b:a 128k a.aac", "-b:a 192k a.ac3",
        "-ar 48000 -strict -2 -c:a dca a.dts"});
    const struct {
        const char* name;
        const char (&type)[5];
        // Bytes at the start of a frame that ffprobe counts and our packets leave out. An ADTS
        // frame without a checksum has a header of 7 bytes, so a frame of 371 bytes is a packet of
        // 364.
        uint32_t header = 0;
    } cases[] = {{"constant.mp3", "MPG3"}, {"variable.mp3", "MPG3"}, {"low.mp3", "MPG3"}, {"a.aac", "adts", 7},
        {"a.ac3", "ac-3"}, {"a.dts", "dts "}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        // ffprobe prints the fields in its own order, size before position, whatever order is
        // asked for. That is why the sscanf below reads the size first.
        std::stringstream theirs(
            run(std::string("ffprobe -v error -of csv=p=0 -show_entries packet=pos,size ") + c.name));
        const auto file = fileObject(c.type);
        ASSERT_EQ(file->Open(path(c.name), kAllReadings, kXStreamRead), 0);
        std::vector<uint8_t> buffer(1 << 20);
        std::vector<AudioStreamPacketDescription> found(1000);
        // Asks for more packets than these short files have. ReadPackets lowers numPackets to what
        // it delivered, which is then the number of packets in the file.
        XStreamFile::PacketRead read {.numPackets = 1000, .buffer = buffer, .descriptions = found.data()};
        // A status other than 0 is accepted when the packets have one fixed size; the checks that
        // follow still hold such a read to the right count and bytes.
        EXPECT_TRUE(file->ReadPackets({}, read) == 0 || file->DataFormat().bytesPerPacket > 0);
        EXPECT_EQ(read.numPackets, file->GetNumPackets());
        EXPECT_GT(read.numPackets, 10U);
        const auto contents = contentsOf(path(c.name));
        uint32_t count = 0, begin = 0;
        int64_t size = 0, position = 0;
        for (std::string line; std::getline(theirs, line);) {
            if (std::sscanf(line.c_str(), "%" SCNd64 ",%" SCNd64, &size, &position) != 2)
                continue;  // what belongs to a packet
            ASSERT_LT(count, read.numPackets);
            // Packets of one size need no descriptions, so their place is worked out from the
            // running sum in begin. For the others, the descriptions that were read are used.
            const bool isOfOneSize = file->DataFormat().bytesPerPacket > 0;
            const auto packet =
                isOfOneSize ? AudioStreamPacketDescription {begin, 0, file->DataFormat().bytesPerPacket} : found[count];
            EXPECT_EQ(packet.dataByteSize + c.header, size) << count;
            EXPECT_EQ(std::string(buffer.begin() + packet.startOffset, buffer.begin() + packet.startOffset + 20),
                contents.substr(size_t(position) + c.header, 20))
                << count;
            begin += packet.dataByteSize;
            ++count;
        }
        // Catches packets that we found and ffprobe did not; the ASSERT_LT in the loop catches the
        // reverse.
        EXPECT_EQ(count, read.numPackets);
    }
}

TEST_F(FrameStreams, filesDecodeToTheSamplesOfFFmpeg)
{
    // a.mp3 is written without a header frame, so its length is an estimate and it cannot go
    // through expectSamplesOfFFmpeg with the others. It is opened by hand below with kAllReadings.
    encodeWithFFmpeg(
        {"-b:a 128k -write_xing 0 a.mp3", "-b:a 128k a.aac", "-b:a 192k a.ac3", "-ar 48000 -strict -2 -c:a dca a.dts",
            "-ac 6 -b:a 256k six.aac", "-ac 6 -b:a 384k six.ac3", "-strict -2 -profile:a aac_main -b:a 128k main.aac"});
    expectSamplesOfFFmpeg({"a.aac", "main.aac", "a.ac3", "a.dts", "six.aac", "six.ac3"}, 1e-4);

    XStreamRef opened = nullptr;
    const auto format = floats(44100, 2);
    ASSERT_EQ(XStreamOpen(path("a.mp3").c_str(), kAllReadings, kXStreamRead, 0, &format, nullptr, &opened), 0);
    const auto theirs = samplesIn<float>(decodeWithFFmpeg({{"a.mp3", "-f f32le"}})[0]);
    std::vector<float> ours(theirs.size());
    // Counts are in frames and the buffer holds interleaved stereo, so half the number of floats
    // is requested.
    XStreamFrameRequest request {.requestCount = uint32_t(ours.size() / 2), .buffer = ours.data()};
    EXPECT_EQ(XStreamReadFrames(opened, &request), 0);
    EXPECT_LT(largestDifference(ours, theirs), 1e-4);
    XStreamClose(opened);
}

TEST_F(FrameStreams, anMP3PlaysExactlyWhenItSaysItsLength)
{
    constexpr uint32_t kFrames = 22050, kDelayOfEncoder = 1105;
    encodeWithFFmpeg({"-b:a 192k -write_xing 0 -id3v2_version 0 plain.mp3", "-q:a 2 variable.mp3",
        "-b:a 128k constant.mp3", "-q:a 0 -write_xing 0 -af \"volume=0:enable='lt(t,0.2)'\" quietAtFirst.mp3",
        "-q:a 0 -write_xing 0 -af \"volume=0:enable='gt(t,0.3)'\" quietAtLast.mp3", "original.wav"});
    const auto frames = contentsOf(path("plain.mp3"));
    // The tag is put before frames that carry no length themselves. The stream then opens without
    // kAllReadings, because the tag makes the length exact.
    folder.write("tagged.mp3", gaplessTag(kDelayOfEncoder, 500, kFrames) + frames);
    Stream tagged(path("tagged.mp3"), floats(44100, 2));
    ASSERT_EQ(tagged.status, 0);
    EXPECT_EQ(tagged.get<int64_t>(kXStreamFrameCount), kFrames);
    const auto original = Stream(path("original.wav"), floats(44100, 2)).readAll(2);
    // A loose limit is enough here: it allows for what the compression changes, while sound that
    // starts at the wrong frame differs by more. The second comparison does the same after a seek;
    // frame 9000 of stereo is sample 18000.
    EXPECT_LT(largestDifference(tagged.read(0, kFrames, 2), original), 0.1);
    EXPECT_LT(largestDifference(tagged.read(9000, 3000, 2), std::span(original).subspan(18000, 6000)), 0.1);

    // As the first frame of most others says.
    for (const auto* name : {"variable.mp3", "constant.mp3"}) {
        Stream said(path(name), floats(44100, 2), kXStreamRead, kAllReadings);
        EXPECT_EQ(said.get<int64_t>(kXStreamFrameCount), kFrames) << name;
        const auto added =
            said.get<uint32_t>(kXStreamEncodingDelay) + said.get<uint32_t>(XStreamProperty(kXStreamEncodingDrain));
        // The encoder fills up its last packet of 1152 frames, so sound, delay and drain together
        // give whole packets. If 2142 frames are added, for example, 22050 + 2142 = 24192 is 21
        // packets.
        EXPECT_EQ((kFrames + added) % 1152, 0) << name << " has whole packets";
        EXPECT_LT(largestDifference(said.read(0, kFrames, 2), original), 0.1) << name;
        EXPECT_LT(largestDifference(said.read(9000, 3000, 2), std::span(original).subspan(18000, 6000)), 0.1) << name;
    }

    // A file cannot have more frames than bytes.
    auto damaged = contentsOf(path("constant.mp3"));
    // Four bytes of flags follow the word Info, then the number of packets with its highest byte
    // first. Writing V, 0x56, into that byte claims more than 1.4 thousand million packets, which
    // the small file cannot hold.
    damaged[damaged.find("Info") + 8] = 'V';
    AudioFileInfo counted;
    folder.write("damaged.mp3", damaged);
    EXPECT_EQ(GetAudioFileInfo(CFileRef(path("damaged.mp3").c_str()), kAcceptsEstimatedLength, &counted), 0);
    EXPECT_LE(counted.numFrames, int32_t(kFrames) + 4 * 1152);

    // Of two files that were joined, the first one's header tells its own length only.
    folder.write("joined.mp3", contentsOf(path("constant.mp3")) + frames);
    // frames comes from plain.mp3, so the second half has no header of its own. Trusting the first
    // header would give about 22050 frames where 44100 are needed.
    AudioFileInfo joined;
    EXPECT_EQ(GetAudioFileInfo(CFileRef(path("joined.mp3").c_str()), kAcceptsEstimatedLength, &joined), 0);
    EXPECT_GE(joined.numFrames, int32_t(2 * kFrames));

    // Others only open for those who accept an estimate.
    for (const auto* name : {"plain.mp3", "variable.mp3", "constant.mp3", "quietAtFirst.mp3", "quietAtLast.mp3"}) {
        // variable.mp3 and constant.mp3 are in this list although their first frame tells a
        // length: without kAllReadings that does not count as exact, only the tag in tagged.mp3
        // did.
        EXPECT_EQ(Stream(path(name)).status, kXStreamUnsupportedFormat) << name;
        EXPECT_EQ(XStreamGetRefusal(path(name)), XStreamRefusal::UnknownLength) << name;
        AudioFileInfo info;
        EXPECT_NE(GetAudioFileInfo(CFileRef(path(name).c_str()), &info), 0) << name;
        ASSERT_EQ(GetAudioFileInfo(CFileRef(path(name).c_str()), kAcceptsEstimatedLength, &info), 0) << name;
        // No sound may be missing at the end.
        EXPECT_GE(info.numFrames, int32_t(kFrames)) << name;
        // An estimate may be too long by up to four packets, 4608 frames, but not too short. The
        // quiet files make this hard, as their frames differ in size between the silent and the
        // loud part.
        EXPECT_LE(info.numFrames, int32_t(kFrames) + 4 * 1152) << name;
        CAudioFileIO audio(CFileRef(path(name).c_str()), kAcceptsEstimatedLength);
        std::vector<float> samples(2 * 2000);
        // Frames 10000 to 12000 are loud in every one of these files: the silence of
        // quietAtFirst.mp3 ends at 0.2 s, frame 8820, and that of quietAtLast.mp3 begins at 0.3 s,
        // frame 13230. A seek that lands far off would find silence there.
        EXPECT_EQ(audio.Read(samples.data(), 10000, 2000), 0) << name;
        EXPECT_GT(std::ranges::max(samples), 0.3) << name;
    }
    // The tag gives an exact length, so the refusal cannot come from an unknown length and must
    // come from the bit rate in the frame header.
    const auto low = gaplessTag(0, 0, 1000) + big(uint32_t(0xFFFB1004)) + zeros(2000);  // 32 kbit/s
    EXPECT_EQ(XStreamGetRefusal(folder.write("low.mp3", low)), XStreamRefusal::BitRate);
}

// Pictures contain bytes that look like the header of a frame. Played as one, they would be loud noise.
TEST_F(FrameStreams, onlyFramesOfAnMP3ArePlayed)
{
    encodeWithFFmpeg({"-b:a 128k -write_xing 0 -id3v2_version 0 song.mp3"});
    // At 128 kbit/s and 44100 Hz a frame without padding has 144 * 128000 / 44100 bytes, rounded
    // down to 417, so this is exactly the first frame.
    const auto song = contentsOf(path("song.mp3")), frame = song.substr(0, 417);
    // Gives the number of packets, or -1 if the contents do not open. The sample rate is checked
    // too, since taking a header from the picture could change the rate of the whole file.
    const auto packetsOf = [&](const std::string& contents) {
        const auto file = fileObject("MPG3");
        const OSStatus status = file->Open(folder.write("a.mp3", contents), kAllReadings, kXStreamRead);
        EXPECT_EQ(file->DataFormat().sampleRate, 44100);
        return status != 0 ? -1 : file->GetNumPackets();
    };
    const int64_t count = packetsOf(song);
    ASSERT_GT(count, 10);

    std::string picture(400000, '\0');
    // The generator starts from its default seed, so the picture has the same bytes in each run
    // and a failure can be repeated.
    std::ranges::generate(picture, [random = std::minstd_rand()]() mutable { return char(random() >> 8); });
    const auto emptyTag = std::string("ID3\3\0\0\0\0\0\0", 10);
    // 20 MiB of zeros, far more than may be searched for the next frame. The song behind them is
    // therefore not counted.
    const std::string farAway(20 << 20, '\0');
    // Cutting 100 bytes off the song destroys its first frame, hence count - 1. The two cases
    // after it put a false start before that remainder, which must not be taken for a frame. A
    // single frame counts although no second one follows to confirm it.
    const struct {
        const char* name;
        std::string contents;
        int64_t packets;
    } cases[] = {{"behind the sound", song + picture, count},
        {"in a second tag", emptyTag + "ID3" + picture + song, count},
        {"between songs", song + picture + song, 2 * count}, {"a recorded stream", song.substr(100), count - 1},
        {"a stream that begins with padding", "\xFF\xFF\xFF\xFB" + song.substr(100), count - 1},
        {"a stream that begins like a frame", frame.substr(0, 4) + song.substr(100), count - 1},
        {"one frame", frame, 1}, {"one frame and a picture", emptyTag + frame + picture, 1},
        {"no endless search", song + farAway + song, count}};
    for (const auto& c : cases)
        EXPECT_EQ(packetsOf(c.contents), c.packets) << c.name;
}

// The second song has to be converted from 48000 to 44100 Hz within one stream. Lengths may differ
// by one frame, as the conversion may round differently when the parts are played alone.
TEST_F(FrameStreams, joinedMP3sOfTwoRatesPlayAsTheirParts)
{
    encodeWithFFmpeg({"-b:a 128k -write_xing 0 -id3v2_version 0 one.mp3",
        "-b:a 128k -ar 48000 -write_xing 0 -id3v2_version 0 other.mp3"});
    folder.write("joined.mp3", contentsOf(path("one.mp3")) + contentsOf(path("other.mp3")));
    const auto open = [&](const char* name) {
        return Stream(path(name), floats(44100, 2), kXStreamRead, kAllReadings);
    };
    auto parts = open("one.mp3").readAll(2);
    const auto second = parts.size();
    const auto other = open("other.mp3").readAll(2);
    parts.insert(parts.end(), other.begin(), other.end());
    Stream joined = open("joined.mp3");
    EXPECT_NEAR(double(joined.get<int64_t>(kXStreamFrameCount)), double(parts.size()) / 2, 1);
    const auto whole = joined.readAll(2);
    EXPECT_NEAR(double(whole.size()) / 2, double(parts.size()) / 2, 1);
    const auto length = std::min(whole.size(), parts.size());
    EXPECT_LT(largestDifference(std::span(whole).first(length), std::span(parts).first(length)), 0.01);
    // second counts samples, two per frame, but from is a frame. If the first song has 24000
    // frames, second is 48000 and the seeks go to frame 12000, the middle of the first song, and
    // frame 36000, inside the second.
    for (const size_t from : {second / 4, second * 3 / 4})
        EXPECT_LT(
            largestDifference(joined.read(int64_t(from), 3000, 2), std::span(whole).subspan(2 * from, 6000)), 0.03)
            << "a seek is right to a frame";
}

TEST_F(FrameStreams, aFirstFrameWithoutSoundDoesNotTellTheBitRate)
{
    // The leading frame that ffmpeg adds has a bit rate of its own, which says nothing about the
    // sound. Only opening is checked, because a rate that is too low makes a file be refused, as
    // low.mp3 shows above.
    encodeWithFFmpeg({"-ar 16000 -q:a 0 variable.mp3"});
    EXPECT_EQ(Stream(path("variable.mp3"), {}, kXStreamRead, kAllReadings).status, 0);
}

// The program then plays a copy, or says that the song is missing.
TEST_F(FrameStreams, anMP3DoesNotEndEarlyWhenItsDiskIsUnplugged)
{
    const HangingServer server(folder);
    if (!server.isThere)
        GTEST_SKIP() << "nothing can be mounted here";
    run("ffmpeg -v error -f lavfi -i sine=d=20 -ac 2 real/song.mp3");
    const auto song = server.path + "/song.mp3";
    // A second descriptor on the same file, kept apart from the stream, so that the test can ask
    // whether the file is gone without touching the stream's state.
    const Descriptor file(::open(song.c_str(), O_RDONLY));
    Stream stream(song, floats(44100, 2), kXStreamRead, kAllReadings);
    EXPECT_EQ(stream.read(0, 3000, 2).size(), 6000U);
    server.end();
    struct stat state {};
    // The server's end may take a moment to show. Without this wait the next read could still
    // succeed and the test would prove nothing.
    ASSERT_TRUE(eventually([&] { return ::fstat(file.get(), &state) != 0; }));
    // Frame 441000 is 10 s into a song of 20 s, well past what the first read needed. The failure
    // must keep its own status: kFileEnd would look like a song that is simply over.
    stream.read(441000, 3000, 2);
    EXPECT_NE(stream.status, 0);
    EXPECT_NE(stream.status, kFileEnd);
}

TEST_F(FrameStreams, tagsDoNotKeepAACFromPlaying)
{
    encodeWithFFmpeg({"-b:a 128k plain.aac", "-b:a 128k plain.m4a"});
    // This tag claims a length of one frame. The expected result is the whole sound, so the tag in
    // front of an AAC file must be skipped and its length not applied.
    folder.write("tagged.aac", gaplessTag(0, 0, 1) + contentsOf(path("plain.aac")));
    // TAG and 125 more bytes make the 128 bytes of an ID3v1 tag at the end of the file.
    folder.write("tagged.m4a", contentsOf(path("plain.m4a")) + "TAG" + std::string(125, 'x'));
    for (const std::string extension : {".aac", ".m4a"}) {
        const auto plain = Stream(path("plain" + extension), floats(44100, 2)).readAll(2);
        // Keeps the comparison below from passing with two empty results.
        EXPECT_GT(plain.size(), 40000U) << extension;
        EXPECT_EQ(Stream(path("tagged" + extension), floats(44100, 2)).readAll(2), plain) << extension;
    }
}

TEST_F(FrameStreams, writtenFilesPlayInOtherPrograms)
{
    const auto samples = chirps(20000, 2);
    const struct {
        std::string name;
        const char (&type)[5];
        uint32_t formatID;
    } cases[] = {{"new.mp3", "MPG3", kFormatMP3}, {"new.aac", "adts", kFormatAAC}, {"new.ac3", "ac-3", kFormatAC3}};
    for (const auto& c : cases) {
        write(c.name, c.type, compressed(c.formatID), samples);
        const auto decoded = samplesIn<float>(decodeWithFFmpeg({{c.name, "-f f32le"}})[0]);
        // Encoders add silence before and after the sound, so the result may be longer by up to
        // 4000 frames, 8000 samples in stereo, but not shorter. The peak shows that the level is
        // kept.
        EXPECT_GE(decoded.size(), samples.size()) << c.name;
        EXPECT_LE(decoded.size(), samples.size() + 2 * 4000) << c.name;
        EXPECT_NEAR(std::ranges::max(decoded), 0.6, 0.1) << c.name;
    }
    Stream dts(path("new.dts"), "dts ", compressed(kFormatDTS));
    EXPECT_NE(dts.set(kXStreamClientFormat, floats(44100, 2)), 0);  // there is no encoder
    EXPECT_EQ(Stream(path("pcm.dts"), "dts ", shorts(44100, 2)).status, kXStreamUnsupportedFormat);
}

TEST_F(FrameStreams, checksumsOfADTSFramesAreNotDecoded)
{
    encodeWithFFmpeg({"-b:a 128k a.aac"});
    const auto plain = contentsOf(path("a.aac"));
    std::string checked;
    for (size_t at = 0; at < plain.size();) {
        auto header = plain.substr(at, 7);
        const auto byte = [&](size_t i) { return uint8_t(header[i]); };
        // The frame length has 13 bits: two in byte 3, eight in byte 4 and three in byte 5. It
        // includes the header, so two more bytes for a checksum make it length + 2. It must be
        // read before the header is changed below.
        const size_t length = (byte(3) & 3U) << 11 | size_t(byte(4)) << 3 | byte(5) >> 5, longer = length + 2;
        // The lowest bit of byte 1 says that there is no checksum; clearing it announces two more
        // bytes behind the header.
        header[1] = char(byte(1) & ~1);
        header[3] = char((byte(3) & ~3) | int(longer >> 11));
        header[4] = char(longer >> 3);
        // The five low bits belong to another field and stay. The cast drops the upper bits, which
        // bytes 3 and 4 already hold. For a length of 373 byte 4 becomes 46 and the top three bits
        // here are 5, as 46 * 8 + 5 = 373.
        header[5] = char((byte(5) & 0x1F) | int(longer << 5));
        // The question marks stand where the checksum goes and do not match the data, so the file
        // plays only if a reader skips them without comparing.
        checked += header + "??" + plain.substr(at + 7, length - 7);
        at += length;
    }
    folder.write("checked.aac", checked);
    const auto expected = Stream(path("a.aac"), floats(44100, 2)).readAll(2);
    EXPECT_GT(expected.size(), 40000U);
    EXPECT_EQ(Stream(path("checked.aac"), floats(44100, 2)).readAll(2), expected);
}

TEST_F(FrameStreams, filesOfTinyFramesDoNotFillTheMemory)
{
    // The length field says 8: a header of 7 bytes and a single byte of data. Such small frames
    // reach the limit on packets with a small file.
    const std::string frame("\xFF\xF1\x50\x80\x01\x1F\xFC\0", 8);
    std::string frames;
    for (int i = 0; i < largest::packetsInSound + 10; ++i)
        frames += frame;
    const auto file = fileObject("adts");
    EXPECT_EQ(file->Open(folder.write("a.aac", frames), 0, kXStreamRead), 0);
    // Reaching the limit is no error: the file opens and the ten frames beyond it are left out.
    EXPECT_EQ(file->GetNumPackets(), largest::packetsInSound);
}

TEST_F(FrameStreams, damagedFilesKeepTheirWholeFrames)
{
    encodeWithFFmpeg({"-b:a 128k -write_xing 0 -id3v2_version 0 a.mp3", "-b:a 128k a.aac", "-b:a 192k a.ac3",
        "-ar 48000 -strict -2 -c:a dca a.dts"});
    const struct {
        std::string name;
        const char (&type)[5];
        // 417 and 834 are the sizes of the first frame in these MP3 and AC-3 files, so the junk
        // splits no frame. Where goesOn is false, nothing is inserted and this value is unused.
        size_t junkAt;  // between two frames
        bool goesOn;    // behind it
    } cases[] = {{"a.mp3", "MPG3", 417, true}, {"a.ac3", "ac-3", 834, true}, {"a.dts", "dts ", 0, false},
        {"a.aac", "adts", 0, false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const auto whole = contentsOf(path(c.name));
        const auto packetsIn = [&](const std::string& contents) {
            const auto file = fileObject(c.type);
            const OSStatus status = file->Open(folder.write("damaged", contents), kAllReadings, kXStreamRead);
            return status != 0 ? -1 : file->GetNumPackets();
        };
        const int64_t count = packetsIn(whole);
        EXPECT_GT(count, 10);
        // Cutting off 10 bytes damages the last frame only, which is then not counted at all.
        EXPECT_EQ(packetsIn(whole.substr(0, whole.size() - 10)), count - 1);
        EXPECT_EQ(packetsIn(whole + "Something else"), count);
        if (c.goesOn)
            EXPECT_EQ(packetsIn(whole.substr(0, c.junkAt) + "Something else" + whole.substr(c.junkAt)), count);
        EXPECT_EQ(packetsIn("Something else"), -1);
        EXPECT_EQ(packetsIn(""), -1);
    }
    const auto sound = contentsOf(path("a.ac3"));
    const auto file = fileObject("ac-3");
    // One byte more than the search covers, so the frames behind the gap are not found and only
    // the one before it counts.
    const auto gap = zeros(kLongestSearch + 1);
    EXPECT_EQ(file->Open(folder.write("gap.ac3", sound.substr(0, 834) + gap + sound), 0, kXStreamRead), 0);
    EXPECT_EQ(file->GetNumPackets(), 1) << "it is not searched for minutes";
    // Frames without a length, and too short ones.
    folder.write("a.mp3", big(uint32_t(0xFFFB0004)) + zeros(1000));
    // Here the length field says 1, less than the 7 bytes of the header itself, so there is no
    // packet to count.
    folder.write("a.aac", std::string("\xFF\xF9\x50\x80\x00\x20\x00", 7) + zeros(100));
    EXPECT_NE(Stream(path("a.mp3")).status, 0);
    EXPECT_EQ(Stream(path("a.aac")).get<int64_t>(kXStreamPacketCount), 0);
}
