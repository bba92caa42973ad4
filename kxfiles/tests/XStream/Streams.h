// Streams in tests, and ffmpeg as the maker and the judge of their files.
#pragma once

#include <gtest/gtest.h>

#include <cmath>
#include <numbers>
#include <utility>

#include "kxfiles/Source/XStream/Utility/CADictionary.h"
#include "kxfiles/Source/XStream/XStream.h"
#include "kxfiles/tests/AudioChunks.h"
#include "platform/audio/codecs/AudioFormats.h"
#include "platform/testing/Command.h"
#include "platform/testing/ContentsOf.h"

namespace streamtest {

using audioformat::linearPCM;
using bytes::fourCC;
using Format = AudioStreamBasicDescription;

// Neither format asks for separate channels or big-endian order, so buffers are interleaved and in
// the byte order of the vectors that the tests use.
inline Format floats(double rate, uint32_t channels) { return linearPCM(rate, channels, 32, kPCMIsFloat); }
inline Format shorts(double rate, uint32_t channels) { return linearPCM(rate, channels, 16, kPCMIsSigned); }

// Copies the bytes, since a string need not be aligned for T. Bytes at the end that make no whole
// sample are dropped: 10 bytes give two floats.
template <typename T>
std::vector<T> samplesIn(const std::string& data)
{
    std::vector<T> samples(data.size() / sizeof(T));
    std::copy_n(data.data(), samples.size() * sizeof(T), reinterpret_cast<char*>(samples.data()));
    return samples;
}

// A different chirp on each channel.
inline std::vector<float> chirps(size_t frames, size_t channels, double rate = 44100)
{
    std::vector<float> samples;
    for (size_t frame = 0; frame < frames; ++frame)
        for (size_t channel = 0; channel < channels; ++channel) {
            const double time = double(frame) / rate;
            // The phase (200 + 400t)t makes a tone that rises from 200 Hz by 800 Hz a second, 600
            // Hz after half a second. The next channel starts at 330 Hz, so swapped channels are
            // noticed. encodeWithFFmpeg uses the same formula for its two channels.
            samples.push_back(
                float(0.6 * std::sin(2 * std::numbers::pi * (200 + 130 * double(channel) + 400 * time) * time)));
        }
    return samples;
}

// Infinite when the lengths differ.
inline double largestDifference(std::span<const float> a, std::span<const float> b)
{
    // The loop covers the common length only, so the infinity set here survives it and fails
    // whatever bound a test has.
    double largest = a.size() == b.size() ? 0 : INFINITY;
    for (size_t i = 0; i < std::min(a.size(), b.size()); ++i)
        largest = std::max<double>(largest, std::abs(a[i] - b[i]));
    return largest;
}

// An open stream; closed by the destructor.
class Stream {
public:
    explicit Stream(const std::string& path, std::optional<Format> clientFormat = {},
        uint32_t permissions = kXStreamRead, uint32_t flags = 0)
    {
        // A failure is kept in status and not reported, because some tests expect it. Others have
        // to check status themselves.
        status =
            XStreamOpen(path.c_str(), flags, permissions, 0, clientFormat ? &*clientFormat : nullptr, nullptr, &ref);
    }
    // Creates the file.
    Stream(const std::string& path, const char (&type)[5], const Format& format,
        const AudioChannelLayout* layout = nullptr)
    {
        // The array of five characters in the signature admits literals of exactly four letters
        // and their terminator, as a type code needs.
        status = XStreamCreate(path.c_str(), 0, kXStreamWrite, fourCC(type), &format, layout, &ref);
    }
    // A copy would close the same stream a second time.
    Stream(const Stream&) = delete;
    ~Stream() { close(); }

    // The reference is cleared before the call, so the destructor does not pass on a stream that a
    // test has closed already. Tests close explicitly to see the status, which the destructor
    // discards.
    OSStatus close() { return XStreamClose(std::exchange(ref, nullptr)); }

    template <typename T>
    T get(XStreamProperty property) const
    {
        // If the property cannot be read, the test fails but goes on with this zero value.
        T value {};
        EXPECT_EQ(XStreamGetProperty(ref, property, value), 0);
        return value;
    }
    template <typename T>
    T object(XStreamProperty property) const
    {
        // The property hands over an object that the caller owns. It is copied into the result and
        // freed here; a null pointer gives an empty T.
        const auto value = get<std::unique_ptr<T>>(property);
        return value ? *value : T();
    }
    std::string data(XStreamProperty property) const
    {
        uint32_t size = 0;
        // The size is asked for first and then goes in as the room in the buffer. A property that
        // cannot be read fails the expectation below.
        XStreamGetPropertyInfo(ref, property, &size, nullptr);
        std::string value(size, '\0');
        EXPECT_EQ(XStreamGetProperty(ref, property, &size, value.data()), 0);
        return value;
    }
    std::string tag(std::string_view key) const
    {
        // The dictionary is kept in a variable so that it outlives the text found in it.
        const auto tags = object<CADictionary>(kXStreamInfoDictionary);
        return tags.GetString(key) ? *tags.GetString(key) : "(none)";
    }
    OSStatus set(XStreamProperty property, const auto& value) { return XStreamSetProperty(ref, property, value); }

    // The frames that were delivered; `status` is that of the read.
    template <typename T = float>
    std::vector<T> read(int64_t position, uint32_t frames, size_t samplesInFrame)
    {
        // T and samplesInFrame must fit the client format of the stream, because the buffer is
        // sized by them while the request counts frames.
        std::vector<T> samples(frames * samplesInFrame);
        XStreamFrameRequest request {.position = position, .requestCount = frames, .buffer = samples.data()};
        status = XStreamReadFrames(ref, &request);
        samples.resize(request.actualCount * samplesInFrame);
        return samples;
    }
    // To the end, in pieces of an odd size.
    template <typename T = float>
    std::vector<T> readAll(size_t samplesInFrame)
    {
        std::vector<T> samples;
        do {
            // The position follows from what was delivered so far. The 22050 frames of the tests
            // come as seven pieces of 3001 and one of 1043, so the borders of pieces and packets
            // rarely coincide.
            const auto piece = read<T>(int64_t(samples.size() / samplesInFrame), 3001, samplesInFrame);
            // Pieces are added before the status is tested, so frames that arrive together with
            // the end are kept.
            samples.insert(samples.end(), piece.begin(), piece.end());
        } while (status == 0);
        // Any other status means that reading broke off early.
        EXPECT_EQ(status, kFileEnd);
        return samples;
    }

    template <typename T>
    OSStatus write(std::vector<T> samples, size_t samplesInFrame)
    {
        // No position is given: successive calls append, which StreamTest::write relies on. Eight
        // 16-bit values in stereo make 4 frames and 16 bytes.
        XStreamFrameRequest request {.requestCount = uint32_t(samples.size() / samplesInFrame),
            .byteCount = uint32_t(samples.size() * sizeof(T)),
            .buffer = samples.data()};
        return XStreamWriteFrames(ref, &request);
    }

    XStreamRef ref = nullptr;
    // Result of the last open, create or read. The methods close, set and write return theirs and
    // leave this alone.
    OSStatus status = 0;
};

// Starts the library before each test and finishes it afterwards. Streams that are local to a test
// body are closed by then, since the body ends before the fixture is destroyed.
class StreamTest : public testing::Test {
protected:
    StreamTest() { EXPECT_EQ(XStreamInitialize(0), 0); }
    ~StreamTest() override { XStreamFinalize(); }

    std::string path(const std::string& name) const { return folder.path() / name; }
    std::string run(const std::string& command) const
    {
        // The change of folder also holds for further commands after a semicolon, so tests can
        // name files without a path. The result is what the commands print.
        return outputOf("cd " + folder.path().string() + " && " + command);
    }

    // Writes floats through a client format, in pieces of an odd size.
    void write(
        const std::string& name, const char (&type)[5], const Format& format, const std::vector<float>& samples) const
    {
        Stream stream(path(name), type, format);
        // A failed assertion leaves this helper only; the calling test goes on.
        ASSERT_EQ(stream.status, 0) << name;
        // The step is a multiple of the channels, so no frame is split: 1554 floats in stereo. Of
        // 20000 frames, the last piece has 575.
        const size_t channels = format.channelsPerFrame, step = 777 * channels;
        // This must precede the first write, as the floats would otherwise be taken for samples in
        // the file's own format.
        ASSERT_EQ(stream.set(kXStreamClientFormat, floats(format.sampleRate, format.channelsPerFrame)), 0) << name;
        for (size_t at = 0; at < samples.size(); at += step)
            ASSERT_EQ(
                stream.write(std::vector(&samples[at], samples.data() + std::min(at + step, samples.size())), channels),
                0)
                << name;
        // Closing can fail as well, and the destructor would hide that.
        ASSERT_EQ(stream.close(), 0) << name;
    }

    // Has ffmpeg write files of half a second of stereo chirps; each text is a file's options and its name.
    void encodeWithFFmpeg(const std::vector<std::string>& outputs) const
    {
        // The bar separates the two channels. At the source's default rate of 44100 Hz, each file
        // gets 22050 frames unless its options change the rate.
        std::string command =
            "ffmpeg -v error -f lavfi -i 'aevalsrc=0.6*sin(2*PI*(200+400*t)*t)|0.6*sin(2*PI*(330+400*t)*t):d=0.5'";
        for (const auto& output : outputs)
            command += " " + output;
        run(command);
    }

    // What ffmpeg decodes each file to, with output options such as "-f f32le".
    std::vector<std::string> decodeWithFFmpeg(
        const std::vector<std::pair<std::string, std::string>>& namesAndOptions) const
    {
        std::string inputs, outputs;
        for (size_t i = 0; const auto& [name, options] : namesAndOptions) {
            inputs += " -i " + name;
            // Options apply to the file named after them, so each output has its own map and
            // options, and the inputs have to come first in the command.
            outputs += " -map " + std::to_string(i) + " " + options + " decoded" + std::to_string(i);
            ++i;
        }
        // The outputs have the same names in each call, so ffmpeg must be allowed to overwrite
        // those of an earlier one.
        run("ffmpeg -v error -y" + inputs + outputs);
        std::vector<std::string> decoded;
        for (size_t i = 0; i < namesAndOptions.size(); ++i)
            decoded.push_back(contentsOf(path("decoded" + std::to_string(i))));
        return decoded;
    }

    // Each file must give exactly the floats that ffmpeg decodes it to.
    void expectSamplesOfFFmpeg(const std::vector<std::string>& names, double tolerance = 0) const
    {
        std::vector<std::pair<std::string, std::string>> jobs;
        for (const auto& name : names)
            jobs.emplace_back(name, "-f f32le");
        for (size_t i = 0; const auto& decoded : decodeWithFFmpeg(jobs)) {
            SCOPED_TRACE(names[i]);
            Stream stream(path(names[i++]));
            ASSERT_EQ(stream.status, 0);
            const auto format = stream.get<Format>(kXStreamDataFormat);
            // The rate and channels are the file's own, so the samples are converted to floats but
            // neither resampled nor mixed.
            ASSERT_EQ(stream.set(kXStreamClientFormat, floats(format.sampleRate, format.channelsPerFrame)), 0);
            const auto ours = stream.readAll(format.channelsPerFrame), theirs = samplesIn<float>(decoded);
            // Two empty results would differ by 0 and pass the comparison below.
            EXPECT_FALSE(ours.empty());
            EXPECT_LE(largestDifference(ours, theirs), tolerance) << ours.size() << " samples, not " << theirs.size();
        }
    }

    // The framework makes a new fixture for each test, so tests can use the same file names
    // without meeting each other's files.
    const TemporaryFolder folder;
};

}  // namespace streamtest
