/*
 * Answers the host's questions about a built-in plug-in from describe(), valueText() and
 * configurations(). Controls listed in the constructor keep their value and default here; the
 * others are passed on to MDPlug. The last part helps plug-ins that work with the device's
 * channels and levels in decibels.
 */
#include "kxaudioengine/Engine/PlugIns/MDBuiltInPlug.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "kxaudioengine/Engine/Host/HostText.h"
#include "kxaudioengine/Engine/MD.h"
#include "kxaudioengine/Engine/Playing/SampleLoops.h"
#include "kxaudioengine/Engine/Playing/StreamInput.h"
#include "kxaudioengine/Sampler/Controls/TextEntry.h"
#include "platform/base/Bytes.h"

MDBuiltInPlug::MDBuiltInPlug(const char* name, uint32_t type, std::initializer_list<std::pair<short, Long>> values)
    : m_name(name)
{
    typeCode = type;
    makerCode = bytes::fourCC("TRVA");
    for (const auto& [control, value] : values) {
        setValue(control, value);
        m_defaults[size_t(control)] = value;
        // One bit per control marks the kept values: control 3 sets the value 8. Control numbers
        // therefore have to be below 32 and within the arrays.
        m_keptValues |= 1U << control;
    }
}

Long MDBuiltInPlug::PlugName(short size, char* name)
{
    copyText(m_name, size, name);
    return 0;
}

Long MDBuiltInPlug::PlugInfo(short selector)
{
    switch (selector) {
    case kInfoNumConfigurations: return Long(configurations().size());
    case 545: return 1;
    default: return MDPlug::PlugInfo(selector);
    }
}

// ---- Controls ------------------------------------------------------------------------------------------------------

Long MDBuiltInPlug::GetControlName(short control, short size, char* name)
{
    copyText(describe(control).name, size, name);
    return 0;
}

Long MDBuiltInPlug::GetControlUnit(short control, short size, char* unit)
{
    copyText(describe(control).unit, size, unit);
    return 0;
}

Long MDBuiltInPlug::GetControlFlags(short control) { return describe(control).flags; }
Long MDBuiltInPlug::GetControlValueLimit(short control) { return describe(control).limit; }

Long MDBuiltInPlug::GetControlValueString(short control, Long value, short size, char* text)
{
    copyText(valueText(control, value), size, text);
    return 0;
}

Long MDBuiltInPlug::GetControlValueFromString(short control, const std::string& text, Long& value)
{
    // The text is compared with the texts of the control's own positions, so whatever valueText()
    // shows can also be typed in. Without a match, the value and the result are both -1.
    const auto found = positionOfText(
        text, GetControlValueLimit(control), [&](Long position) { return valueText(control, position); });
    value = found.value_or(-1);
    return found ? 0 : -1;
}

bool MDBuiltInPlug::keepsValue(short control) const
{
    // The range is checked before the shift, which is undefined for negative numbers. The shift
    // binds tighter than the `&`.
    return control >= 0 && size_t(control) < m_values.size() && (m_keptValues & 1U << control);
}

Long MDBuiltInPlug::GetControlValueDefault(short control)
{
    return keepsValue(control) ? m_defaults[size_t(control)] : MDPlug::GetControlValueDefault(control);
}

Long MDBuiltInPlug::GetControlValue(short control)
{
    return keepsValue(control) ? value(control) : MDPlug::GetControlValue(control);
}

Long MDBuiltInPlug::SetControlValue(short control, Long value)
{
    if (!keepsValue(control))
        return MDPlug::SetControlValue(control, value);
    // The value is stored first, so that controlChanged() already finds the new one.
    setValue(control, value);
    controlChanged(control);
    return 0;
}

std::string MDBuiltInPlug::signedText(Long value) { return (value > 0 ? "+" : "") + std::to_string(value); }

// ---- Buses ---------------------------------------------------------------------------------------------------------

Long MDBuiltInPlug::GetNumBuses(Long, Long) { return 1; }

Long MDBuiltInPlug::GetBusFormat(Long configuration, Long ofInput, Long bus)
{
    const auto all = configurations();
    // There is only bus 0; any other bus or an unknown configuration has format 0.
    if (bus != 0 || configuration < 0 || size_t(configuration) >= all.size())
        return 0;
    return ofInput ? all[size_t(configuration)].input : all[size_t(configuration)].output;
}

// ---- The device ----------------------------------------------------------------------------------------------------

Long MDBuiltInPlug::numChoices(short selectorOfStreams, Long channels) const
{
    MD* engine = GetMD();
    // Incomplete groups are not offered: five mono streams give two choices of two channels.
    // Without an engine there are none.
    return engine && channels > 0 ? engine->DrvGetInfo(selectorOfStreams) / channels : 0;
}

std::string MDBuiltInPlug::channelText(Long value, Long channels)
{
    // Channels count from 0 internally but from 1 in the text: first channel 2 becomes "3", or
    // "3-4" for a pair. A negative channel means that none is chosen.
    const Long first = firstChannel(value, channels) + 1;
    if (first < 1)
        return "---";
    return std::to_string(first) + (channels == 2 ? "-" + std::to_string(first + 1) : "");
}

std::pair<MDStream*, MDStream*> MDBuiltInPlug::deviceStreams(StreamKind kind, Long value, Long channels) const
{
    const MD* engine = GetMD();
    const Long first = firstChannel(value, channels);
    if (!engine || first < 0)
        return {};
    // The second stream is null unless a pair is asked for, so callers have to check each one.
    return { engine->GetStream(kind, first), channels == 2 ? engine->GetStream(kind, first + 1) : nullptr };
}

void MDBuiltInPlug::copyDeviceInputs(
    const MDPlugInputBusList& inputs, const MDPlugOutputBusList& outputs, Long frames, const GainRamp& gain)
{
    const MDPlugBus& output = outputs.buses[0];
    // At most two channels are filled. A side without a stream or samples gets silence, as the
    // output buffer may hold old sound.
    for (int side = 0; side < std::min(channelCount(output.format), 2) && output.channels[side]; ++side) {
        const PlannedStream* stream = inputs.deviceStreams[size_t(side)];
        const float* heard = stream ? ownSignal(*inputs.block, *stream).channels[0] : nullptr;
        if (heard) {
            std::copy_n(heard, frames, output.channels[side]);
            scale(output.channels[side], frames, gain);
        } else {
            std::fill_n(output.channels[side], frames, 0.0F);
        }
    }
}

float DecibelGain::of(Long decibels)
{
    // The power is costly, so it is computed only when the decibels change: 0 gives 1, and -20
    // gives 0.1.
    if (std::exchange(m_decibels, decibels) != decibels)
        m_gain = std::pow(10.0F, float(decibels) / 20);
    return m_gain;
}
