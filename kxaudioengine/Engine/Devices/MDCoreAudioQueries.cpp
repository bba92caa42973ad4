// Queries about the devices.
#include "kxaudioengine/Engine/Devices/InputGain.h"
#include "kxaudioengine/Engine/Devices/MDCoreAudioDriver.h"
#include "kxaudioengine/Engine/Host/HostText.h"
#include "kxaudioengine/Engine/Host/Selectors.h"

Long MDCoreAudioDriver::DrvGetInfo(short selector)
{
    // The answers come from what the driver currently holds, so they change when a side gets
    // another device. Selectors without a case here go on to the base class.
    const Long frames = m_parts.sizes.deviceBlock;
    switch (selector) {
    case kDrvFlag: return m_numInputChannels > 0;
    // A block of 512 frames with a latency of 30 and a safety offset of 20 gives 562.
    case kDrvOutputLatency: return frames + m_output.delay();
    case kDrvInputLatency: return frames + m_input.delay();
    case kDrvDeviceBlock: return frames;
    case kDrvBlockWanted: return m_blockWanted;
    case kDrvInputIsMicrophone: {
        // Without an input device the source is empty. An empty optional equals neither code, so
        // the answer is 0.
        const auto source = m_input.device ? m_input.device->dataSource(AudioSide::Input) : std::nullopt;
        return source == bytes::fourCC("imic") || source == bytes::fourCC("emic");
    }
    case kDrvOutputDevice: return m_output.device ? Long(m_output.device->id()) : 0;
    case kDrvInputDevice: return m_input.device ? Long(m_input.device->id()) : 0;
    case kDrvInputIsMono: return m_numInputChannels == 1;
    case kDrvDeviceOutputs: return channelsOf(m_output.device.get(), AudioSide::Output);
    case kDrvDeviceInputs: {
        const Long channels = channelsOf(m_input.device.get(), AudioSide::Input);
        // A mono input is reported as two channels. kDrvInputIsMono still tells it apart, as it
        // looks at m_numInputChannels.
        return channels == 1 ? 2 : channels;
    }
    default: return MD::DrvGetInfo(selector);
    }
}

Long MDCoreAudioDriver::GetObjectName(short kind, short index, short size, char* name)
{
    // An input index at or above numInputs makes this false. As the kind is not an output either,
    // the query then goes to the base class.
    const bool isInput = kind == kInputStream && index < m_parts.sizes.numInputs;
    const auto& device = isInput ? m_input.device : m_output.device;
    if ((!isInput && kind != kOutputStream) || !device || index < 0)
        return MD::GetObjectName(kind, index, size, name);
    const AudioSide side = isInput ? AudioSide::Input : AudioSide::Output;
    auto text = device->channelName(side, uint32_t(index));
    // An empty channel name counts as missing, but an empty stream name is copied as it is.
    if (!text || text->empty())
        text = device->streamName(side, uint32_t(index));
    if (!text)
        return MD::GetObjectName(kind, index, size, name);
    return copyText(*text, size, name);
}

InputGain MDCoreAudioDriver::gainOf(Long channel) const
{
    // Dereferences the input device without a check, so callers must test m_input.device first.
    return { *m_input.device, uint32_t(channel), m_input.isDuet };
}

Long MDCoreAudioDriver::StreamGetInfo(short kind, short index, short selector)
{
    // gainOf() needs both checks: the device must exist, and the index must belong to a stream of
    // the engine.
    if (kind == kInputStream && m_input.device && GetStream(kind, index)) {
        switch (selector) {
        case kStreamInputGain: return gainOf(index).value();
        case kStreamHasInputGain: return gainOf(index).exists();
        case kStreamInputGainRange: return gainOf(index).range();
        default: break;
        }
    }
    return MD::StreamGetInfo(kind, index, selector);
}

Long MDCoreAudioDriver::StreamSetInfo(short kind, short index, short selector, Long value)
{
    if (kind == kInputStream && selector == kStreamInputGain && m_input.device && GetStream(kind, index))
        return gainOf(index).set(value);
    return MD::StreamSetInfo(kind, index, selector, value);
}
