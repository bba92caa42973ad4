/*
 * Turns the host's volume, pan, channel mode and channel mask for a track into calls on its stream
 * and engine. Volume and pan meet in SetVolume(), which multiplies the stored pan gains into the
 * level of each side; SetPan() and SetChannelMode() therefore end by calling it again. Until the
 * first SetPan() both gains are 0, so a volume set earlier is stored but sent as silence.
 */
#include "kxaudioengine/Engine/Streams/MDCDriverTrack.h"

#include <algorithm>
#include <cmath>

#include "kxaudioengine/Engine/Host/CMDConfiguration.h"
#include "kxaudioengine/Engine/MD.h"

PanGains panGains(Long pan, char law)
{
    if (law == 0) {
        return { pan > 64 ? std::max(float(127 - pan) / 64.0F, 0.0F) : 1.0F,
            pan < 64 ? std::max(float(pan) * 0.015625F, 0.0F) : 1.0F };
    }
    // 64 / 127 is slightly more than a half, so the centre is set by hand to make both sides
    // equal. There bend is 0.208 and each gain is the root of 0.708, about 0.84; the factor for
    // law 2 raises that to 1.
    const float x = pan == 64 ? 0.5F : float(pan) * 0.007874016F;
    const float bend = 0.8317831F * x - 0.8317831F * x * x;
    const float power = law == 2 ? 1.4125376F : 1.0F;
    // Rounding can make the result slightly negative at the ends.
    return { std::sqrt(std::max(power * (bend - x + 1.0F), 0.0F)), std::sqrt(std::max(power * (x + bend), 0.0F)) };
}

MDCDriverTrack::MDCDriverTrack(std::shared_ptr<MDStream> stream) : m_stream(std::move(stream)) {}
MDCDriverTrack::~MDCDriverTrack() = default;

int MDCDriverTrack::SetFeederValue(void* value)
{
    m_stream->feederValue = value;
    return 0;
}

int MDCDriverTrack::SetRecordFeederValue(void* value)
{
    m_stream->recordFeederValue = value;
    return 0;
}

int MDCDriverTrack::SetVolume(Long volume)
{
    m_volume = volume;
    // A level below 128 would be interpreted as a 7-bit value, and be loud.
    const auto side = [=](float gain) {
        // Adding 0.5 rounds to the nearest level, and the upper limit keeps the conversion to Long
        // from overflowing.
        const double level = std::clamp(double(fullLevel(volume)) * double(gain) + 0.5, 0.0, double(INT32_MAX));
        return level < 128 ? 0 : Long(level);
    };
    m_stream->engine->MDStreamSetVolume(*m_stream, side(m_panLeft), side(m_panRight));
    return 0;
}

int MDCDriverTrack::SetPan(Long pan, char law)
{
    // m_pan starts at -1, outside the pan range, so the first real position always gets through.
    if (pan == m_pan && law == m_panLaw)
        return 0;
    m_pan = pan;
    m_panLaw = law;
    const PanGains gains = panGains(pan, law);
    m_panLeft = gains.left;
    m_panRight = gains.right;
    return SetVolume(m_volume);
}

int MDCDriverTrack::SetChannelMode(Long mode)
{
    m_stream->engine->SetStreamMode(short(m_stream->kind), short(m_stream->index), TChannelMode(mode));
    return SetVolume(m_volume);
}

void MDCDriverTrack::SetChannelIDMask(Long mask)
{
    auto channels = uint32_t(mask);
    if (channels != 0 && !CMDConfiguration::IsFeatureEnabled(kFeatureSurround))
        channels &= GetChannelIDBitMask(kBusStereo);
    if (channels == 0) {
        // Only a mask of 0 from the host clears the setting. If the mask became empty because
        // surround is off, the old one stays.
        if (mask == 0)
            m_stream->channelIDMask = 0;
        return;
    }
    // Goes on only if there is a new channel: with 7 set, a request for 3 changes nothing.
    if ((channels & ~m_stream->channelIDMask) == 0)
        return;
    m_stream->channelIDMask = channels;
    if (m_stream->memory->addChannels(channels | GetChannelIDBitMask(kBusStereo)))
        m_stream->engine->CompileRouting(Compile::Later);
    else
        m_stream->engine->parts().errors.write(kMemFullErr);
}
