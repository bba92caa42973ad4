/*
 * Turns a file's linear PCM into another sample format in blocks, on demand. The constructor
 * checks the formats, creates the AudioConverter and works out the frame counts. read() then calls
 * convert(), whose fill() calls pull source frames from the file through supply(). The next source
 * frame and the next output frame are kept between calls, so consecutive reads continue, while a
 * jump resets the converter.
 */
#include "kxloopmanagement/loop/Files/SampleConverter.h"

#include <algorithm>
#include <utility>

#include "kxloopmanagement/ztcore/CException.h"
#include "platform/audio/codecs/AudioFormats.h"

using ztcore::CParamException;

namespace loop {
namespace {

constexpr uint32_t kFramesAtOnce = 4096;

// Rounds up to whole bytes: a 12-bit sample takes (12 + 7) / 8 = 2.
uint32_t bytesPerSample(const AudioStreamBasicDescription& format) { return (format.bitsPerChannel + 7) / 8; }

// The format with samples that fill their bytes: the lowest bits of a 12-bit sample are 0.
AudioStreamBasicDescription packed(const AudioStreamBasicDescription& format)
{
    return audioformat::linearPCM(format.sampleRate, format.channelsPerFrame, 8 * bytesPerSample(format),
        format.formatFlags & (kPCMIsFloat | kPCMIsBigEndian | kPCMIsSigned));
}

void refuseUnsupported(const AudioStreamBasicDescription& source, const AudioStreamBasicDescription& destination)
{
    const auto channels = source.channelsPerFrame, wantedChannels = destination.channelsPerFrame;
    // Mono to stereo is the one change of channel count that is accepted.
    if (channels != wantedChannels && !(channels == 1 && wantedChannels == 2))
        CParamException(
            "Unsupported channel conversion. Source %u channels, dest %u channels.", channels, wantedChannels)
            .raise();
    // The width may stay as it is or become 2 or 4 bytes: 24-bit to 16-bit passes, 16-bit to
    // 24-bit is refused.
    const auto width = bytesPerSample(source), wantedWidth = bytesPerSample(destination);
    if (source.formatID != kLinearPCM || (wantedWidth != width && wantedWidth != 2 && wantedWidth != 4))
        CParamException("this is not a supported conversion (%u to %u)", width, wantedWidth).raise();
}

}  // namespace

SampleConverter::SampleConverter(IFileData& file, const SampleConversion& conversion)
    : m_file(file), m_source(packed(conversion.source)), m_dataOffset(conversion.dataOffset)
{
    refuseUnsupported(conversion.source, conversion.destination);
    if (AudioConverter::make(m_source, packed(conversion.destination), m_converter) != 0)
        CParamException("error: IFileData::convertSampleRates: could not create audio converter.").raise();
    // An offset beyond the end of the file gives 0 bytes, not a negative size.
    const int64_t bytesThere = std::max<int64_t>(file.size() - m_dataOffset, 0);
    // The frame count given by the caller is cut to the whole frames that the file really holds.
    m_sourceFrames = std::clamp<int64_t>(conversion.frameCount, 0, bytesThere / m_source.bytesPerFrame);
    m_frameCount = int64_t(double(m_sourceFrames) * m_converter->outputFormat().sampleRate / m_source.sampleRate);
}

void SampleConverter::read(int64_t firstFrame, std::span<uint8_t> frames)
{
    // The position is unknown during the conversion: if reading fails, the next call starts again.
    if (firstFrame != std::exchange(m_nextFrame, -1)) {
        // The converter can't start at just any output frame, so it starts at an earlier point,
        // and the frames before `firstFrame` are converted and thrown away.
        const auto start = m_converter->startingPointFor(firstFrame);
        m_converter->reset();
        m_nextSourceFrame = start.sourceFrame;
        std::vector<uint8_t> discarded(size_t(start.framesToDiscard) * bytesPerFrame());
        convert(discarded);
    }
    const size_t converted = size_t(convert(frames)) * bytesPerFrame();
    audioformat::fillWithSilence(m_converter->outputFormat(), frames.subspan(converted));
    // Counts the silent frames too, so that a following read past the end continues without a
    // reset.
    m_nextFrame = firstFrame + int64_t(frames.size() / bytesPerFrame());
}

// Returns the number of converted frames.
uint32_t SampleConverter::convert(std::span<uint8_t> frames)
{
    const auto wanted = uint32_t(frames.size() / bytesPerFrame());
    uint32_t done = 0;
    // One fill() may deliver fewer frames than requested; 0 frames means that the source has run
    // out.
    while (done < wanted) {
        const auto rest = frames.subspan(size_t(done) * bytesPerFrame());
        AudioBuffer buffer {m_converter->outputFormat().channelsPerFrame, uint32_t(rest.size()), rest.data()};
        AudioPackets output {{&buffer, 1}, wanted - done};
        const auto input = [this](uint32_t count, AudioPackets& packets) { return supply(count, packets); };
        if (m_converter->fill(input, output) != 0)
            CParamException("error: IFileData::convertSampleRates: could not convert buffer.").raise();
        if (output.count == 0)
            break;
        done += output.count;
    }
    return done;
}

OSStatus SampleConverter::supply(uint32_t wanted, AudioPackets& packets)
{
    // With 10000 source frames, successive calls supply at most 4096, 4096 and 1808 frames, then
    // 0.
    const auto count =
        uint32_t(std::clamp<int64_t>(m_sourceFrames - m_nextSourceFrame, 0, std::min(wanted, kFramesAtOnce)));
    m_input.resize(size_t(count) * m_source.bytesPerFrame);
    m_file.seek(m_dataOffset + m_nextSourceFrame * m_source.bytesPerFrame);
    m_file.read(m_input);
    m_nextSourceFrame += count;
    // The packets point to m_input and m_inputBuffer after this method has returned, so both must
    // be members and not locals.
    m_inputBuffer = {m_source.channelsPerFrame, uint32_t(m_input.size()), m_input.data()};
    packets = {{&m_inputBuffer, 1}, count};
    return 0;
}

}  // namespace loop
