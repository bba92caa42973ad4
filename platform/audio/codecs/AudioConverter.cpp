/*
 * Joins a decoding side and an encoding side into one converter. fill() asks the encoder for
 * packets; it draws frames from the supply, which holds the decoder and is given the caller's
 * input. make() builds both sides and sets default speakers, while the other methods pass settings
 * to the side concerned. The prime info is kept here, because it also shifts the range given to
 * the supply.
 */
#include "platform/audio/codecs/AudioConverter.h"

#include <algorithm>
#include <numeric>

#include "platform/audio/codecs/AudioFormats.h"
#include "platform/audio/codecs/stages/Codecs.h"
#include "platform/audio/codecs/stages/FrameSupply.h"
#include "platform/audio/codecs/stages/MixingMatrix.h"

using audioformat::Speakers;

namespace {

// An upper bound for the length of the resampler's filter, in frames at the lower of the two rates.
constexpr int64_t kFilterReach = 128;

bool isWithinReason(const AudioStreamBasicDescription& format)
{
    return codecs::isWithinReason(format.sampleRate, format.channelsPerFrame);
}

bool namesSpeakers(const AudioStreamBasicDescription& format)
{
    const auto* codec = codecs::codecFor(format.formatID);
    return codec && codec->namesSpeakers;
}

// The order in which the codec has these speakers.
Speakers inCodecOrder(const AudioStreamBasicDescription& format, const Speakers& speakers)
{
    if (!namesSpeakers(format))
        return speakers;
    // A bitmap keeps no order, so going through it sorts the speakers by their bits. A list that
    // does not match the channel count, such as the empty default, is replaced by the codec's
    // usual speakers.
    return speakers.size() == format.channelsPerFrame ? audioformat::speakersOfBitmap(audioformat::bitmapOf(speakers))
                                                      : codecs::usualSpeakers(int(format.channelsPerFrame));
}

}  // namespace

OSStatus AudioConverter::make(const AudioStreamBasicDescription& source, const AudioStreamBasicDescription& destination,
    std::unique_ptr<AudioConverter>& converter)
{
    auto output = destination;
    if (output.sampleRate == 0)
        output.sampleRate = source.sampleRate;
    if (output.channelsPerFrame == 0)
        output.channelsPerFrame = source.channelsPerFrame;
    // complete() comes last because it computes packet sizes from the channel count filled in
    // above. Only the destination is completed; the source must arrive complete.
    if (!isWithinReason(source) || !isWithinReason(output) || audioformat::complete(output) != 0)
        return kAudioUnsupportedFormat;

    auto decoder = source.formatID == kLinearPCM ? codecs::makePCMDecoder(source) : codecs::makeCodecDecoder(source);
    auto encoder = output.formatID == kLinearPCM ? codecs::makePCMEncoder(output) : codecs::makeCodecEncoder(output);
    if (!decoder || !encoder)
        return kAudioUnsupportedFormat;
    // The constructor is private, so std::make_unique cannot be used.
    converter.reset(new AudioConverter(source, output));
    converter->m_supply = std::make_unique<codecs::FrameSupply>(std::move(decoder), source);
    converter->m_encoder = std::move(encoder);
    converter->setInputSpeakers({});
    // An empty list does not match the channel count, so this chooses the default order without
    // touching the encoder's settings.
    return converter->setOutputSpeakers({});
}

AudioConverter::AudioConverter(
    const AudioStreamBasicDescription& source, const AudioStreamBasicDescription& destination)
    : m_source(source), m_destination(destination)
{
}

AudioConverter::~AudioConverter() = default;

OSStatus AudioConverter::fill(const Input& input, AudioPackets& output)
{
    return m_encoder->fill(*m_supply, input, output);
}

void AudioConverter::reset(Range range)
{
    // The priming frames come before the sound, so they are skipped in addition to the caller's
    // range: skipping 1000 frames with 2112 leading ones skips 3112.
    if (m_source.formatID == kFormatAAC || m_source.formatID == kFormatMP3)
        range.skip += m_primeInfo.leadingFrames;
    m_supply->reset(range);
    m_encoder->reset();
}

// Goes back far enough for the filter to settle, then further to an instant where both rates have
// a frame. From 44100 to 48000 Hz the periods are 147 and 160 frames and the reach is 256. Frame
// 10000 gives (10000 - 256) / 160 = 60 periods: decoding starts at source frame 8820, and 10000 -
// 9600 = 400 output frames are discarded.
AudioConverter::StartingPoint AudioConverter::startingPointFor(int64_t destinationFrame) const
{
    const int64_t sourceRate = codecs::wholeRateOf(m_source), destinationRate = codecs::wholeRateOf(m_destination);
    if (sourceRate == destinationRate)
        return {destinationFrame, 0};
    // The filter has the same phase wherever a frame of the source and one of the destination fall on the same instant.
    const int64_t sourcePeriod = sourceRate / std::gcd(sourceRate, destinationRate);
    const int64_t destinationPeriod = destinationRate / std::gcd(sourceRate, destinationRate);
    // Converts the reach to output frames, rounding the rate ratio up. When the destination has
    // the lower rate, the quotient is 0 and the reach stays 128.
    const int64_t reach = kFilterReach * (destinationRate / sourceRate + 1);
    // Positions within the reach start at source frame 0 and discard everything before them.
    const int64_t periods = std::max<int64_t>(destinationFrame - reach, 0) / destinationPeriod;
    return {periods * sourcePeriod, uint32_t(destinationFrame - periods * destinationPeriod)};
}

uint32_t AudioConverter::maximumOutputPacketSize() const { return m_encoder->maximumPacketSize(); }

void AudioConverter::setInputSpeakers(const Speakers& speakers)
{
    m_supply->setInputSpeakers(inCodecOrder(m_source, speakers));
}

OSStatus AudioConverter::setOutputSpeakers(const Speakers& speakers)
{
    // The encoder comes first: if it refuses the bitmap, the supply keeps its previous speakers
    // and both sides still agree.
    if (namesSpeakers(m_destination) && speakers.size() == m_destination.channelsPerFrame) {
        auto settings = m_encoder->settings();
        settings.channelBitmap = audioformat::bitmapOf(speakers);
        if (const OSStatus status = m_encoder->setSettings(settings))
            return status;
    }
    m_supply->setOutputSpeakers(inCodecOrder(m_destination, speakers));
    return 0;
}

OSStatus AudioConverter::setDecompressionCookie(std::span<const uint8_t> cookie)
{
    return m_supply->decoder().setCookie(cookie);
}

void AudioConverter::setPrimeInfo(PrimeInfo info)
{
    m_primeInfo = info;
    // Makes the new leading frames count at once, but also returns to the full range, so a limited
    // range must be set afterwards with reset(range).
    reset();
}

AudioConverter::PrimeInfo AudioConverter::primeInfo() const
{
    return m_destination.formatID == kLinearPCM ? m_primeInfo : m_encoder->primeInfo();
}

std::vector<uint8_t> AudioConverter::compressionCookie() const { return m_encoder->cookie(); }

OSStatus AudioConverter::setBitRate(uint32_t bitsPerSecond)
{
    // Settings are replaced as a whole, so the current ones are read first to keep the others.
    auto settings = m_encoder->settings();
    settings.bitRate = bitsPerSecond;
    return m_encoder->setSettings(settings);
}

OSStatus AudioConverter::setBitRateMode(BitRateMode mode)
{
    auto settings = m_encoder->settings();
    settings.mode = mode;
    // Rejects numbers beyond the enumeration that were cast to BitRateMode, such as 4.
    return mode <= BitRateMode::Variable ? m_encoder->setSettings(settings) : kAudioUnsupportedOperation;
}
