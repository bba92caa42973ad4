/*
 * Checks the layers between a stream and the disk: a plain file source, the aligned source that
 * wraps it and reads whole blocks, and the file object on top with its packets, raw bytes and
 * completion calls. Most tests read a 30000-byte file, written by the fixture, through a helper
 * that returns the status with the bytes delivered, and compare both with the matching part of the
 * contents. The tests also cover threads that share one source, the trace, the emptying of a file
 * by initialization, and resource forks kept in a sidecar file.
 */
#include <fcntl.h>

#include <thread>

#include "kxfiles/Source/FileAttributes.h"
#include "kxfiles/Source/ResourceFork.h"
#include "kxfiles/Source/XStream/Formats/WAVEAudioFile.h"
#include "kxfiles/Source/XStream/Sources/XStreamAlignedSource.h"
#include "kxfiles/Source/XStream/Sources/XStreamFileSource.h"
#include "kxfiles/Source/XStream/Utility/XStreamPreferences.h"
#include "kxfiles/tests/XStream/Streams.h"
#include "platform/base/Settings.h"

using namespace streamtest;

namespace {

using Result = std::pair<OSStatus, std::string>;

Result read(XStreamDataSource& source, int64_t offset, size_t count, XStreamAccess access = {})
{
    // The count starts at a wrong value so that a source must set it even when it refuses. If it
    // did not, substr would cut 12345 down to `count` and return zero bytes where an empty string
    // is expected.
    std::string data(count, '\0');
    uint32_t actual = 12345;
    const OSStatus status = source.ReadBytes(access, offset, {reinterpret_cast<uint8_t*>(data.data()), count}, actual);
    return {status, data.substr(0, actual)};
}

class DataSources : public StreamTest {
protected:
    DataSources()
    {
        // Consecutive numbers written one after another make a text in which a read from the wrong
        // offset shows. The length of 30000 is no multiple of 4096: the last block holds only 1328
        // bytes.
        for (int i = 0; contents.size() < 30000; ++i)
            contents += std::to_string(i);
        contents.resize(30000);
        folder.write("a", contents);
    }

    std::unique_ptr<XStreamDataSource> fileSource() const
    {
        // Each call opens a descriptor of its own, so two sources made here share no file
        // position.
        return std::make_unique<XStreamFileSource>(open(path("a").c_str(), O_RDWR), kXStreamReadWrite, true);
    }

    std::string contents;
};

}  // namespace

TEST_F(DataSources, aFileSourceReportsShortReadsAndRefusesOtherModes)
{
    const auto source = fileSource();
    // A read that crosses the end gives what there is, here 10 bytes, and kFileEnd. One that
    // starts exactly at the end gives nothing and status 0.
    EXPECT_EQ(read(*source, 29990, 100), Result(kFileEnd, contents.substr(29990)));
    EXPECT_EQ(read(*source, 30000, 100), Result(0, ""));
    EXPECT_EQ(read(*source, -5, 5, {.positionMode = kXStreamFromEnd}), Result(0, contents.substr(29995)));
    EXPECT_EQ(read(*source, 0, 5, {.positionMode = 3}), Result(kFileBadParameter, ""));
    EXPECT_EQ(read(*source, -1, 5), Result(EINVAL, ""));
    uint32_t size = 0;
    // The cast comes before the shift because 5 << 30 does not fit an int. The size, 5 GiB, does
    // not fit the 32 bits of GetSize32 either.
    ASSERT_EQ(source->SetSize(int64_t(5) << 30), 0);
    EXPECT_EQ(source->GetSize32(size), kXStreamTooLarge);
}

TEST_F(DataSources, anAlignedSourceGivesTheSameBytesWithAndWithoutItsBuffer)
{
    for (const bool isSized : {false, true}) {
        XStreamAlignedSource source(fileSource(), 1);
        if (isSized)
            ASSERT_EQ(source.SetBufferSize(1), 0);
        // The ranges take the last byte of a block, cross a boundary, cover whole blocks, run past
        // the end and start at the end. Here a short read has status 0: 32000 bytes from 100 give
        // the 29900 that exist.
        for (const auto& [offset, count] :
            {std::pair<size_t, size_t>(4095, 1), {1, 4097}, {4096, 8192}, {100, 32000}, {100, 40000}, {30000, 1}})
            EXPECT_EQ(read(source, int64_t(offset), count), Result(0, contents.substr(offset, count))) << offset;
        EXPECT_EQ(read(source, -128, 128, {.positionMode = kXStreamFromEnd}), Result(0, contents.substr(30000 - 128)));
        // Reading directly passes on the status of the file source, so a byte missing at the end
        // is reported.
        EXPECT_EQ(read(source, 29999, 2, {.flags = kXStreamReadDirectly}).first, kFileEnd);
    }
}

TEST_F(DataSources, theTraceShowsWholeBlocksBeingRead)
{
    XStreamAlignedSource source(fileSource(), 1);
    source.SetBufferSize(1);
    settings::setValue("XSTREAM_TRACE", 1);
    // The setting takes effect when the preferences are loaded, which therefore has to come before
    // the read.
    xstream::preferences::load();
    testing::internal::CaptureStdout();
    read(source, 4097, 4097);
    const auto trace = testing::internal::GetCapturedStdout();
    settings::setValue("XSTREAM_TRACE", 0);
    // The request covers bytes 4097 to 8193, which lie in the blocks at 4096 and 8192. Both are
    // read whole, so the trace shows 8192 bytes from 4096.
    EXPECT_NE(trace.find("    8192 000000004096 000000000000 "), std::string::npos) << trace;
}

TEST_F(DataSources, threadsDoNotMixTheirPositions)
{
    XStreamAlignedSource source(fileSource(), 1);
    source.SetBufferSize(1);
    const auto readAt = [&](size_t offset) {
        for (int i = 0; i < 2000; ++i)
            ASSERT_EQ(read(source, int64_t(offset), 50).second, contents.substr(offset, 50));
    };
    // The two offsets lie in different blocks, so the threads keep replacing what the one shared
    // buffer holds. They are joined at the end of the scope, before the lambda and the source they
    // use are destroyed.
    const std::jthread first(readAt, 100), second(readAt, 20000);
}

TEST_F(DataSources, aFileObjectReadsToTheEndOfItsSoundAndCallsTheCompletion)
{
    WAVEAudioFile file;
    // The sound is three 16-bit packets, aa, bb and cc. The chunk after it would show up as xx if
    // a read went beyond the sound.
    ASSERT_EQ(
        file.Open(folder.write("a.wav",
                      waveFile(waveFormat(1, 1, 16, 44100) + waveChunk("data", "aabbcc") + waveChunk("junk", "xx"))),
            0, kXStreamReadWrite),
        0);
    int completions = 0;
    // `room` is the size of the buffer and is separate from the number of packets, so a request
    // can ask for more than fits.
    const auto readPackets = [&](int64_t packet, uint32_t count, uint32_t room = 100) {
        std::string data(room, '\0');
        XStreamFrameRequest request {.position = packet,
            .requestCount = count,
            .completion = [](void* counter) { ++*static_cast<int*>(counter); },
            .refCon = &completions,
            .byteCount = room,
            .buffer = data.data()};
        const OSStatus status = XStreamReadPackets(&file, &request, nullptr);
        return Result(status, data.substr(0, 2 * request.actualCount));
    };
    EXPECT_EQ(readPackets(1, 2), Result(0, "bbcc"));
    EXPECT_EQ(readPackets(1, 3), Result(kFileEnd, "bbcc"));
    EXPECT_EQ(readPackets(3, 1), Result(kFileEnd, ""));
    // Five bytes hold two whole packets of 2 bytes; the third is left out and the status stays 0.
    EXPECT_EQ(readPackets(0, 3, 5), Result(0, "aabb"));
    EXPECT_EQ(readPackets(0, 0), Result(kFileBadParameter, ""));
    // Each of the five reads above has called the completion once, including those that ended
    // early or were refused.
    EXPECT_EQ(completions, 5);

    char data[4] = {};
    // Byte reads count from the start of the file, not of the sound: offset 8 is behind the RIFF
    // tag and its size.
    XStreamFrameRequest request {.position = 8, .requestCount = 4, .buffer = data};
    EXPECT_EQ(XStreamReadBytes(&file, &request), 0);
    EXPECT_EQ(std::string(data, 4), "WAVE");
    EXPECT_EQ(XStreamWriteBytes(&file, &request), kXStreamNotOptimized);
    request.position = UINT32_MAX;
    EXPECT_EQ(XStreamWriteBytes(&file, &request), kXStreamTooLarge);
    EXPECT_EQ(file.Optimize(), EBADF);

    // Once the gate has been passed for closing, later reads are turned away with kXStreamClosing.
    EXPECT_EQ(file.Gate().passForClosing([&] { return file.Close(); }), 0);
    EXPECT_EQ(readPackets(0, 1), Result(kXStreamClosing, ""));
}

TEST_F(DataSources, initializingEmptiesAFileUnlessTheFormatIsRefused)
{
    // The refused format comes first because the file must still have its old contents afterwards;
    // the second call replaces them.
    EXPECT_EQ(
        WAVEAudioFile().Initialize(path("a"), {.formatID = kFormatAAC}, 0, kXStreamWrite), kXStreamUnsupportedFormat);
    EXPECT_EQ(contentsOf(path("a")), contents);
    EXPECT_EQ(WAVEAudioFile().Initialize(path("a"), shorts(44100, 2), 0, kXStreamWrite), 0);
    // The filler puts the sound at 4096: 12 bytes of RIFF header, 24 of format chunk, 8 + 4044 of
    // filler and 8 of data header.
    EXPECT_EQ(contentsOf(path("a")),
        waveFile(waveFormat(1, 2, 16, 44100) + waveChunk("FLLR", zeros(4044)) + waveChunk("data", "")));
}

TEST_F(DataSources, aFileIsCreatedWithItsResourceFork)
{
    FSRef item;
    EXPECT_EQ(XStreamFile::CreateResourceFileAtPath(path("a"), item), kFileExists);
    ASSERT_EQ(XStreamFile::CreateResourceFileAtPath(path("b"), item), 0);
    // The header is 4 + 4 + 16 + 2 bytes and two entries of 12, which is 50. Entry 9, the Finder
    // information, starts there with 32 bytes, and entry 2, the resource fork, follows at 82 and
    // is empty.
    EXPECT_EQ(contentsOf(sidecarPath(item.path)),
        big(0x00051607, 0x00020000, zeros(16), uint16_t(2), 9, 50, 32, 2, 82, 0, zeros(32)));
    XStreamForkSource fork(open(item.path.c_str(), O_RDONLY), kXStreamRead, true);
    int64_t position = 1;
    EXPECT_EQ(fork.GetPhysicalPos(position), -1);
    EXPECT_LT(fork.WriteExactly(0, xstream::bytesOf(position)), 0);
}
