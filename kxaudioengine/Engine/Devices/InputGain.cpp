/*
 * Reads and sets the gain of one input in two separate ways. A Duet keeps it in vendor properties,
 * as a whole number within a range that the device reports; other devices use their ordinary
 * volume from 0 to 1. Both are scaled to the host's 0 to 10000, and no value is cached.
 */
#include "kxaudioengine/Engine/Devices/InputGain.h"

#include <array>
#include <cmath>
#include <cstring>
#include <optional>

#include "platform/audio/AudioDevice.h"

namespace {

constexpr auto kInput = AudioSide::Input;
constexpr Long kNoMicrophone = -20;

// ---- The Duet's own properties -------------------------------------------------------------------------------------

constexpr uint32_t kMicrophone = bytes::fourCC("AEml");
constexpr uint32_t kGain = bytes::fourCC("AEmg");
constexpr uint32_t kGainRange = bytes::fourCC("AEgr");

template <typename T>
std::optional<T> readProperty(const InputGain& gain, uint32_t code)
{
    const auto data = gain.device.makersProperty(code, kInput, gain.channel);
    // A shorter answer counts as missing, since memcpy would read past its end.
    if (!data || data->size() < sizeof(T))
        return std::nullopt;
    T value;
    std::memcpy(&value, data->data(), sizeof value);
    return value;
}

struct DuetRange {
    double minimum = 0;
    double maximum = 65;
    double span() const { return maximum - minimum; }
};

DuetRange duetRange(const InputGain& gain)
{
    const auto range = readProperty<DuetRange>(gain, kGainRange).value_or(DuetRange());
    // value() divides by the span, so an empty or reversed range is replaced by 0 to 65.
    return range.span() > 0 ? range : DuetRange();
}

// ---- All others ----------------------------------------------------------------------------------------------------

std::optional<float> volumeOf(const InputGain& gain)
{
    const auto volume = gain.device.volume(kInput, gain.channel);
    // A device without a volume for this channel may have one that is not tied to a channel.
    return volume ? volume : gain.device.volume(kInput, std::nullopt);
}

}  // namespace

bool InputGain::exists() const
{
    return isDuet ? readProperty<int32_t>(*this, kMicrophone).value_or(0) != 0 : volumeOf(*this).has_value();
}

Long InputGain::value() const
{
    if (!isDuet)
        return Long(volumeOf(*this).value_or(0.0F) * 10000);
    const DuetRange range = duetRange(*this);
    // A gain of 13 in a range of 0 to 65 gives 2000.
    return Long((readProperty<int32_t>(*this, kGain).value_or(75) - range.minimum) / range.span() * 10000);
}

Long InputGain::range() const
{
    if (isDuet)
        return 0;
    auto range = device.decibels(kInput, channel);
    if (!range)
        range = device.decibels(kInput, std::nullopt);
    return range ? Long((range->maximum - range->minimum) * 2) : 0;
}

Long InputGain::set(Long value) const
{
    if (!isDuet) {
        const float volume = float(value) * 0.0001F;
        const bool isSet = device.setVolume(kInput, channel, volume) || device.setVolume(kInput, std::nullopt, volume);
        return isSet ? 0 : kParamErr;
    }
    if (!exists())
        return kNoMicrophone;
    const DuetRange range = duetRange(*this);
    // Rounded to whole steps: 5000 in a range of 0 to 65 is 32.5 and becomes 33, which value()
    // converts to 5076.
    const auto gain = int32_t(range.minimum + std::round(range.span() * value * 0.0001));
    std::array<uint8_t, sizeof gain> data;
    std::memcpy(data.data(), &gain, sizeof gain);
    return device.setMakersProperty(kGain, kInput, channel, data) ? 0 : kParamErr;
}
