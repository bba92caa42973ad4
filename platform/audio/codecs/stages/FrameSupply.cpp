/*
 * Delivers converted frames by repeating three steps: convert what is decoded, decode more when
 * nothing is left, and adapt the resampler if the decoded format has changed. The steps share
 * m_decoded, whose planes point to memory owned elsewhere; it must be used up before the decoder
 * is asked again. New frames are mended and cut to the range before the resampler sees them. Once
 * m_hasEnded is set, the converter is only asked for what its filter still holds, until reset()
 * starts a new range.
 */
#include "platform/audio/codecs/stages/FrameSupply.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <span>
#include <utility>

#include "platform/audio/codecs/stages/MixingMatrix.h"
#include "platform/base/UsableSample.h"

extern "C" {
#include <libswresample/swresample.h>
}

namespace codecs {

namespace {

// Without named speakers, the library has nothing to derive a mix from. The gains come from
// mixingMatrix() instead.
AVChannelLayout unnamedChannels(int count)
{
    AVChannelLayout layout {};
    layout.order = AV_CHANNEL_ORDER_UNSPEC;
    layout.nb_channels = count;
    return layout;
}

// Replaces damaged samples by silence, in a copy in `mended`: the caller's input stays as it is.
template <typename Float>
void mend(Samples& samples, std::vector<uint8_t>& mended)
{
    // Samples in one plane: 100 frames of interleaved stereo have 200 in their single plane, but
    // planar ones 100 in each of two.
    const size_t count = samples.frames * size_t(samples.format.samplesPerPlaneFrame());
    const auto planes = std::span(samples.planes).first(size_t(samples.format.numPlanes()));
    const auto isWhole = [=](const uint8_t* plane) {
        bool allUsable = true;  // without an early end, the loop is vectorised
        for (size_t i = 0; i < count; ++i) {
            Float sample;
            std::memcpy(&sample, plane + i * sizeof sample, sizeof sample);
            // Also false for NaN, which fails every comparison of this kind.
            allUsable &= std::abs(sample) <= Float(kLoudestStored);
        }
        return allUsable;
    };
    if (std::ranges::all_of(planes, isWhole))
        return;
    mended.resize(planes.size() * count * sizeof(Float));
    auto* to = mended.data();
    for (auto& plane : planes) {
        // The plane now points to the copy, while its old address is read. The copies of all
        // planes follow each other in `mended`.
        const auto* from = std::exchange(plane, to);
        for (size_t i = 0; i < count; ++i, from += sizeof(Float), to += sizeof(Float)) {
            Float sample;
            std::memcpy(&sample, from, sizeof sample);
            sample = usableSample(sample);
            std::memcpy(to, &sample, sizeof sample);
        }
    }
}

}  // namespace

void FrameSupply::ContextDeleter::operator()(SwrContext* context) const { swr_free(&context); }

FrameSupply::FrameSupply(std::unique_ptr<Decoder> decoder, const AudioStreamBasicDescription& source)
    : m_decoder(std::move(decoder)), m_source(source)
{
}

OSStatus FrameSupply::read(
    const AudioConverter::Input& input, Samples room, uint32_t framesWanted, uint32_t& framesRead)
{
    // Packets of the source for one output frame. From 44100 to 22050 Hz with 1024 frames in a
    // packet, 4096 output frames need 4096 * 2 / 1024 = 8 packets. An unstated packet length of 0
    // counts as 1.
    const double packetsPerFrame = m_source.sampleRate / room.format.rate / std::max(1U, m_source.framesPerPacket);
    framesRead = 0;
    while (room.frames > 0) {
        const int converted = convert(room);
        if (converted < 0)
            return kAudioUnsupportedFormat;
        room.dropFirst(uint32_t(converted));
        framesRead += uint32_t(converted);
        // Converting goes on until it yields nothing, because decodeMore() overwrites m_decoded.
        if (converted > 0)
            continue;
        if (m_hasEnded)
            break;
        // At least one packet is requested, and the limit keeps the conversion to an integer
        // defined.
        const double packets = std::ceil((framesWanted - framesRead) * packetsPerFrame);
        if (const OSStatus status = decodeMore(input, uint32_t(std::clamp<double>(packets, 1, UINT32_MAX))))
            return status;
        if (const OSStatus status = prepareContext(room.format)) {
            // Otherwise the same frames would fail once more at the end of the input, when no new
            // ones replace them.
            m_decoded.frames = 0;
            return status;
        }
    }
    return 0;
}

void FrameSupply::reset(AudioConverter::Range range)
{
    m_decoder->reset();
    // Fractions are needed as soon as the decoded rate is not a multiple of the stated one; see
    // cutToRange().
    m_framesToSkip = double(range.skip);
    m_framesLeft = double(range.length);
    m_decoded.frames = 0;
    m_hasEnded = false;
    // Only the filter of a rate conversion has a past. Initialising it again keeps its coefficients.
    if (m_context && changesRate() && swr_init(m_context.get()) < 0)
        m_context.reset();
}

void FrameSupply::setInputSpeakers(audioformat::Speakers speakers) { m_inputSpeakers = std::move(speakers); }

void FrameSupply::setOutputSpeakers(audioformat::Speakers speakers) { m_outputSpeakers = std::move(speakers); }

// Either puts one piece of frames into m_decoded or sets m_hasEnded. The decoder is asked before
// the input, since one delivery of packets can yield several pieces. When the range is used up, no
// more input is requested.
OSStatus FrameSupply::decodeMore(const AudioConverter::Input& input, uint32_t packetsWanted)
{
    while (m_framesLeft > 0) {
        if (m_decoder->next(m_decoded)) {
            silenceDamage();
            cutToRange();
            return 0;
        }
        AudioPackets packets;
        if (const OSStatus status = input(packetsWanted, packets))
            return status;
        // No packets and no error: the input has ended.
        if (packets.count == 0)
            break;
        if (const OSStatus status = m_decoder->put(packets))
            return status;
    }
    m_hasEnded = true;
    return 0;
}

// Before the resampler, which would spread a damaged sample over its neighbours.
void FrameSupply::silenceDamage()
{
    // The packed equivalent, so that planar and interleaved samples take the same path. Integers
    // have no damaged values to look for.
    const auto type = av_get_packed_sample_fmt(m_decoded.format.type);
    if (type == AV_SAMPLE_FMT_FLT)
        mend<float>(m_decoded, m_mended);
    else if (type == AV_SAMPLE_FMT_DBL)
        mend<double>(m_decoded, m_mended);
}

void FrameSupply::cutToRange()
{
    // The range counts frames at the rate that the file states. AAC with spectral band replication decodes to twice
    // this rate, and joined MP3 files change their rate.
    const double scale = double(m_decoded.format.rate) / wholeRateOf(m_source);
    // Takes up to `left` frames from the piece and returns their number at the decoded rate. With
    // a stated rate of 22050 Hz and a decoded one of 44100 Hz, skipping 1000 means 2000 decoded
    // frames: a piece of 1024 leaves 1000 - 512 = 488 to skip. A finished count becomes exactly 0,
    // as a rounding remainder would keep decodeMore() running.
    const auto take = [&](double& left) {
        const double wanted = std::round(left * scale);
        const auto taken = uint32_t(std::min<double>(wanted, m_decoded.frames));
        left = taken == wanted ? 0 : left - taken / scale;
        return taken;
    };
    // Skipping comes first, so that skipped frames do not count towards the length.
    m_decoded.dropFirst(take(m_framesToSkip));
    m_decoded.frames = take(m_framesLeft);
}

OSStatus FrameSupply::prepareContext(const SampleFormat& output)
{
    // Without new frames the context must survive: it may still hold the tail of the filter.
    if (m_decoded.frames == 0 || (m_context && m_input == m_decoded.format && m_output == output))
        return 0;
    m_context.reset();
    m_input = m_decoded.format;
    m_output = output;

    auto from = unnamedChannels(m_input.channels), to = unnamedChannels(m_output.channels);
    SwrContext* made = nullptr;
    if (swr_alloc_set_opts2(&made, &to, m_output.type, m_output.rate, &from, m_input.type, m_input.rate, 0, nullptr)
        < 0)
        return kAudioUnsupportedFormat;
    std::unique_ptr<SwrContext, ContextDeleter> context(made);
    // Empty means that the channels pass through. The matrix must be set before swr_init(), which
    // prepares the mixing.
    const auto matrix = mixingMatrix(m_input.channels, m_inputSpeakers, m_output.channels, m_outputSpeakers);
    if ((!matrix.empty() && swr_set_matrix(made, matrix.data(), m_input.channels) < 0) || swr_init(made) < 0)
        return kAudioUnsupportedFormat;
    m_context = std::move(context);
    return 0;
}

// Returns the number of frames put into `room`. With 0, all decoded frames have been taken.
int FrameSupply::convert(Samples& room)
{
    // Without a rate conversion, nothing is held back inside the context. With one, it is called
    // even without new frames, to fetch what did not fit before.
    if (!m_context || (m_decoded.frames == 0 && !changesRate()))
        return 0;
    auto** from = const_cast<const uint8_t**>(m_decoded.planes.data());
    if (m_hasEnded)
        from = nullptr;  // asks for the filter's tail
    // A larger room is filled by further rounds in read().
    const uint32_t space = std::min(room.frames, 4 * kPieceFrames);
    // The resampler buffers frames that do not fit. New frames are only decoded when that buffer is empty.
    const uint32_t taken = changesRate() ? m_decoded.frames : std::min(m_decoded.frames, space);
    const int converted = swr_convert(m_context.get(), room.planes.data(), int(space), from, int(taken));
    m_decoded.dropFirst(taken);
    return converted;
}

}  // namespace codecs
