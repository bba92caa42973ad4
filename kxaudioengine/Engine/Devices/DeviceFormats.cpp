/*
 * Puts the output device, and then the input device, into a format at one common sample rate, and
 * reports the rates that both offer. A single FormatChoice sees both devices: the first settle()
 * fixes the rate, so the output must come first, and each call adds its side's rates to m_sides.
 * result() reads what these calls have gathered.
 */
#include "kxaudioengine/Engine/Devices/DeviceFormats.h"

#include <algorithm>
#include <map>

#include "platform/audio/AudioDevice.h"

namespace {

constexpr Long kCommonRate = 44100;
constexpr double kLowestRate = 22050;

class FormatChoice {
public:
    // Returns false if the device could not be switched to a common format.
    bool settle(AudioDevice& device, AudioSide side)
    {
        const auto current = device.format(side);
        // The first device decides: the rate stays fixed for the second one. Without a current
        // format it is 44100.
        if (m_rate == 0)
            m_rate = current ? Long(current->rate) : kCommonRate;
        const auto formats = device.formats(side);
        for (const AudioFormat& format : formats) {
            if (format.rate >= kLowestRate)
                m_sides[Long(format.rate)] |= 1 << int(side);
        }
        if (formats.empty())
            return false;

        const AudioFormat* best = nullptr;
        const AudioFormat* likeNow = nullptr;
        for (const AudioFormat& format : formats) {
            if (format.rate != m_rate)
                continue;
            if (!best || format.channels > best->channels)
                best = &format;
            if (!likeNow && current && format.channels == current->channels)
                likeNow = &format;
        }
        // No listed format has this rate. Only a device with a true range of rates that reaches up
        // to m_rate is asked to change; one with fixed rates is left as it is and counts as
        // settled.
        if (!best)
            return (current && current->rate == m_rate) || !canHaveAnyRate(device) || device.setRate(m_rate);

        // A mono input format is a deliberate choice of the user: keep it.
        const bool staysMono = side == AudioSide::Input && current && current->channels == 1;
        const AudioFormat wanted = staysMono ? *current : *best;
        // Stops at the first step that succeeds. The last one returns to the former format if the
        // device has refused the others.
        return wanted == current || device.setFormat(side, wanted) || (likeNow && device.setFormat(side, *likeNow))
            || (current && device.setFormat(side, *current));
    }

    DeviceFormats result() const
    {
        constexpr int output = 1 << int(AudioSide::Output);
        constexpr int both = output | 1 << int(AudioSide::Input);
        // Without an input no rate has both bits, so the output's rates count alone.
        auto rates = ratesOf(both);
        if (rates.empty())
            rates = ratesOf(output);
        if (rates.empty())
            rates.push_back(kCommonRate);
        return { m_rate, rates };
    }

private:
    bool canHaveAnyRate(const AudioDevice& device) const
    {
        const auto ranges = device.rates();
        const auto range = ranges.empty() ? AudioRange<double>() : ranges.front();
        return range.minimum > 0 && range.minimum < range.maximum && range.contains(kCommonRate) && m_rate > 0
            && range.maximum >= m_rate;
    }

    std::vector<Long> ratesOf(int sides) const
    {
        std::vector<Long> rates;
        for (const auto& [rate, offeredBy] : m_sides) {
            if ((offeredBy & sides) == sides)
                rates.push_back(rate);
        }
        return rates;
    }

    Long m_rate = 0;
    std::map<Long, int> m_sides;  // for each rate, one bit per side that supports it
};

}  // namespace

DeviceFormats settleFormats(AudioDevice& output, AudioDevice* input)
{
    FormatChoice choice;
    if (choice.settle(output, AudioSide::Output) && input)
        choice.settle(*input, AudioSide::Input);
    return choice.result();
}
