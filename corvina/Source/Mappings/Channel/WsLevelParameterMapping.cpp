/*
 * Reads the input or output meters of a channel strip, one by one or combined into a mean and a
 * peak. numLevels() asks the strip for its number of meters and remembers it in m_levels.
 * floatValue() and peakValue() loop over that remembered count, so numLevels() has to be called
 * first, and again when the strip's meters change.
 */
#include "corvina/Source/Mappings/Channel/WsLevelParameterMapping.h"

#include <algorithm>

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Mixer/Models/WsLevelFormatter.h"

std::shared_ptr<WsLevelParameterMapping> WsLevelParameterMapping::levelMappingWithChannelParameterIndex(
    const std::shared_ptr<WsAbstractChannel>& channel, int32_t parameterIndex)
{
    return make<WsLevelParameterMapping>(channel, parameterIndex);
}

WsLevelParameterMapping::WsLevelParameterMapping(
    const std::shared_ptr<WsAbstractChannel>& channel, int32_t parameterIndex)
    : WsAbstractChannelParameterMapping(channel, parameterIndex)
{
}

std::shared_ptr<WsMutableLevelParameterMapping> WsLevelParameterMapping::mutableCopy() const
{
    return construct<WsMutableLevelParameterMapping>(*this);
}

int WsLevelParameterMapping::numLevels() const
{
    int count = 0;
    if (const auto strip = channel(); strip && (index() == Input || index() == Output))
        count = index() == Input ? strip->numChannels() : strip->numLevels();
    m_levels = count;
    return count;
}

// An index that is neither Input nor Output gives -1, whereas a missing strip reads as silence, 0.
float WsLevelParameterMapping::floatValueAtIndex(int meter) const
{
    if (index() != Input && index() != Output)
        return -1;
    const auto strip = channel();
    if (!strip)
        return 0;
    return index() == Input ? strip->inputLevelAtIndex(meter) : strip->levelAtIndex(meter);
}

float WsLevelParameterMapping::peakValueAtIndex(int meter) const
{
    if (index() != Input && index() != Output)
        return -1;
    const auto strip = channel();
    if (!strip)
        return 0;
    return index() == Input ? strip->peakInputLevelAtIndex(meter) : strip->peakLevelAtIndex(meter);
}

float WsLevelParameterMapping::floatValue() const
{
    float mean = 0;
    // A running mean, weighted by the meters already seen: levels 0.2 and 0.6 give 0.2, then (1 *
    // 0.2 + 0.6) / 2 = 0.4. With no meters the result stays 0.
    for (int meter = 0, count = m_levels; meter < count; ++meter)
        mean = (float(meter) * mean + floatValueAtIndex(meter)) / float(meter + 1);
    return mean;
}

float WsLevelParameterMapping::peakValue() const
{
    float peak = 0;
    for (int meter = 0, count = m_levels; meter < count; ++meter)
        peak = std::max(peak, peakValueAtIndex(meter));
    return peak;
}

int32_t WsLevelParameterMapping::longValue() const
{
    // Uses the first meter only. Levels above 1.0 are capped, so 1.3 gives exactly maxLongValue()
    // and the result cannot exceed the range.
    return int32_t(std::min(1.0, double(floatValueAtIndex(0))) * maxLongValue());
}

QString WsLevelParameterMapping::name() const
{
    if (index() == Input)
        return tr("Input Level");
    return index() == Output ? tr("Level") : QString();
}

QString WsLevelParameterMapping::stringForDoubleValue(double level) const
{
    return WsLevelFormatter::sharedFormatter().stringForObjectValue(level);
}

bool WsLevelParameterMapping::isEqual(const Object& other) const
{
    const auto* mapping = dynamic_cast<const WsLevelParameterMapping*>(&other);
    // Besides the base class's comparison, both mappings must currently resolve to the same
    // channel object.
    return mapping && WsAbstractChannelParameterMapping::isEqual(other) && channel() == mapping->channel();
}
