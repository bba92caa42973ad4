/*
 * Keeps the user's settings for driving a target, and converts between the target's value and a
 * position from 0 to 1. Derived classes supply the value and its limits; rangeLow() and
 * rangeHigh() narrow these limits, floatValue() places the value within them, and
 * inverseFloatValue() goes back through the flip or the graph to the input position, which
 * generateController() puts into a controller. Numbers and flags are atomics, while the accessors
 * of the graph and the preset path take m_valueLock.
 */
#include "corvina/Source/Mappings/WsParameterMapping.h"

#include <QCoreApplication>
#include <algorithm>
#include <typeinfo>

#include "corvina/Source/Foundation/WsTypeAdditions.h"
#include "corvina/Source/Models/Archives/NamesInArchives.h"
#include "platform/base/Log.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/archives/Coder.h"
#include "platform/model/values/Formatter.h"

namespace {

QString tr(const char* text) { return QCoreApplication::translate("WsParameterMapping", text); }

}  // namespace

// Atomics cannot be copied, so their values are loaded one by one. momentaryType() is virtual and
// yields what the other mapping's class reports, which may differ from its stored flag. The
// relation type and the preset path are among the members left at their defaults.
WsParameterMapping::WsParameterMapping(const WsParameterMapping& other)
    : WsMapping(other),
      m_rangeLow(other.m_rangeLow.load()),
      m_rangeHigh(other.m_rangeHigh.load()),
      m_rangeIsFlipped(other.m_rangeIsFlipped.load()),
      m_momentaryType(other.momentaryType()),
      m_wasAutoset(other.m_wasAutoset.load()),
      m_graphFollowsFirstTarget(other.m_graphFollowsFirstTarget.load())
{
    const std::lock_guard lock(other.m_valueLock);
    m_scalingGraph = other.m_scalingGraph;
}

void WsParameterMapping::init()
{
    m_relationType = UserSettings::standard().intForKey("DefaultMappingRelationType");
}

int32_t WsParameterMapping::rangeLow() const
{
    // Limits the bound on reading and leaves the stored one alone: a stored 20 reads as 30 while
    // the target's minimum is 30, and as 20 again once the minimum drops.
    return isRangeLowSet() ? std::max<int32_t>(minLongValue(), m_rangeLow) : minLongValue();
}

int32_t WsParameterMapping::rangeHigh() const
{
    return isRangeHighSet() ? std::min<int32_t>(maxLongValue(), m_rangeHigh) : maxLongValue();
}

void WsParameterMapping::setRangeLow(int32_t low)
{
    willChange("rangeLow");
    m_rangeLow = low;
    // In a range from 20 to 50, a low bound of 60 moves the high bound to 60 as well. An unset
    // high bound is -1 and would compare as lower, so it has to be ruled out first.
    if (isRangeHighSet() && low > m_rangeHigh) {
        willChange("rangeHigh");
        m_rangeHigh = low;
        didChange("rangeHigh");
    }
    didChange("rangeLow");
}

void WsParameterMapping::setRangeHigh(int32_t high)
{
    willChange("rangeHigh");
    m_rangeHigh = high;
    // The high bound has just been assigned, so the test for it catches a call with -1: that
    // unsets the bound and must not drag the low one down with it.
    if (isRangeLowSet() && isRangeHighSet() && high < m_rangeLow) {
        willChange("rangeLow");
        m_rangeLow = high;
        didChange("rangeLow");
    }
    didChange("rangeHigh");
}

void WsParameterMapping::setRangeIsFlipped(bool isFlipped)
{
    willChange("rangeIsFlipped");
    m_rangeIsFlipped = isFlipped;
    didChange("rangeIsFlipped");
}

float WsParameterMapping::floatValue() const
{
    const auto low = static_cast<float>(rangeLow()), high = static_cast<float>(rangeHigh());
    const auto value = static_cast<float>(longValue());
    // Prevents a division by zero. A range of one value therefore has position 0, and boolValue()
    // treats it separately.
    if (high == low)
        return 0;
    // The bounds can cross if the target's limits have shrunk below a stored low bound. With low
    // 90 and high 50, a value of 70 gives 20 / 40 = 0.5.
    return high < low ? (value - high) / (low - high) : (value - low) / (high - low);
}

float WsParameterMapping::floatRangeLow() const { return positionInTarget(rangeLow()); }

float WsParameterMapping::floatRangeHigh() const { return positionInTarget(rangeHigh()); }

float WsParameterMapping::positionInTarget(int32_t bound) const
{
    const auto least = static_cast<float>(minLongValue());
    const float span = static_cast<float>(maxLongValue()) - least;
    // For limits of -127 and 127, a bound of 0 gives 127 / 254 = 0.5. If the limits coincide, the
    // bound itself is returned instead of dividing by zero.
    return span == 0 ? static_cast<float>(bound) : (static_cast<float>(bound) - least) / span;
}

bool WsParameterMapping::boolValue() const
{
    if (m_rangeIsFlipped)
        return floatValue() < 0.5F;
    // A range of 64 to 64 is on exactly while the value is 64; a wider one is on from its middle
    // upwards.
    return rangeLow() == rangeHigh() ? longValue() == rangeHigh() : floatValue() >= 0.5F;
}

float WsParameterMapping::inverseFloatValue() const
{
    // In a flipped range of 0 to 100, a value of 25 comes from input 0.75. The graph plays no part
    // here; it is inverted only for an unflipped mapping, and an empty one counts as a straight
    // line.
    if (m_rangeIsFlipped)
        return 1 - floatValue();
    const auto graph = scalingGraph();
    return graph.isEmpty() ? floatValue() : inverseValueForValue(floatValue(), graph);
}

TransformGraph WsParameterMapping::scalingGraph() const { return m_rangeIsFlipped ? defaultGraph() : storedGraph(); }

TransformGraph WsParameterMapping::storedGraph() const
{
    const std::lock_guard lock(m_valueLock);
    return m_scalingGraph;
}

void WsParameterMapping::setScalingGraph(const TransformGraph& graph)
{
    const std::lock_guard lock(m_valueLock);
    m_scalingGraph = graph;
}

QString WsParameterMapping::graphPresetPath() const
{
    const std::lock_guard lock(m_valueLock);
    return m_graphPresetPath;
}

void WsParameterMapping::setGraphPresetPath(const QString& path)
{
    willChange("graphPresetPath");
    {
        // The inner block releases the lock before didChange(), so that an observer can call
        // graphPresetPath() from the notification without deadlocking.
        const std::lock_guard lock(m_valueLock);
        m_graphPresetPath = path;
    }
    didChange("graphPresetPath");
}

void WsParameterMapping::setMomentaryType(bool isMomentary)
{
    willChange("momentaryType");
    m_momentaryType = isMomentary;
    didChange("momentaryType");
}

void WsParameterMapping::setRelationType(int32_t type)
{
    willChange("relationType");
    m_relationType = type;
    didChange("relationType");
}

std::optional<WsController> WsParameterMapping::generateController() const
{
    WsController controller;
    controller.setObjectValue(inverseFloatValue());
    return controller;
}

QString WsParameterMapping::stringForLongValue(int32_t value) const { return QString::number(value); }

QString WsParameterMapping::stringValue() const
{
    // A range of one value shows that value, whatever the target's current one: 64 to 64 reads as
    // 64 even while the target is at 0. A range that collapses to -1 shows the current value,
    // since -1 also means unset.
    const bool hasOneValue = rangeLow() == rangeHigh() && rangeLow() != unset;
    return stringForLongValue(hasOneValue ? rangeLow() : longValue());
}

std::optional<int32_t> WsParameterMapping::longValueForString(const QString& string) const
{
    satisfied(canConvertStringValue(), "self.canConvertStringValue");
    if (!hasLeadingNumber(string))
        return std::nullopt;
    // With a maximum of 127, "200" becomes 127 and "-5" becomes 0. The lower limit is 0 here, not
    // minLongValue().
    return std::max(0, std::min(leadingInteger(string), maxLongValue()));
}

QString WsParameterMapping::targetName() const { return tr("None"); }

QString WsParameterMapping::name() const { return tr("None"); }

QString WsParameterMapping::missingName() const { return tr("Missing"); }

QString WsParameterMapping::description() const
{
    return QStringLiteral("<%1 0x%2>: %3 -- %4")
        .arg(ClassRegistry::nameOf(*this), QString::number(reinterpret_cast<quintptr>(this), 16), targetName(), name());
}

// A deleted strip or plug-in has no name.
QString WsParameterMapping::accessibilityDescription() const
{
    const auto target = targetName();
    return target.isEmpty() ? name() : tr("%1 in %2").arg(name(), target);
}

bool WsParameterMapping::isEqual(const Object& other) const
{
    if (typeid(*this) != typeid(other))
        return false;
    const auto& mapping = static_cast<const WsParameterMapping&>(other);
    return destination() == mapping.destination() && slot() == mapping.slot() && index() == mapping.index();
}

void WsParameterMapping::encodeWithCoder(Coder& coder) const
{
    WsMapping::encodeWithCoder(coder);
    // The bounds are saved as they were set, not as limited by rangeLow() and rangeHigh(), so
    // saving does not lose a bound that the target cannot reach at the moment.
    encodeLongForKey(coder, m_rangeLow, "rangeLow");
    encodeLongForKey(coder, m_rangeHigh, "rangeHigh");
    coder.encodeBoolForKey(m_rangeIsFlipped, "rangeIsFlipped");
    coder.encodeBoolForKey(momentaryType(), "momentaryType");
    coder.encodeBoolForKey(m_wasAutoset, "wasAutoset");
    // scalingGraph() would return the class's default graph while the mapping is flipped, and its
    // own graph would be lost on saving.
    if (const auto graph = storedGraph(); !graph.isEmpty())
        coder.encodeObjectForKey(graphToList(graph), "scalingGraph");
    if (m_graphFollowsFirstTarget)
        coder.encodeBoolForKey(true, "graphFollowsFirstTarget");
    if (const auto path = graphPresetPath(); !path.isEmpty())
        coder.encodeObjectForKey(path, "graphPresetPath");
}

std::shared_ptr<Object> WsParameterMapping::initWithCoder(Coder& coder)
{
    int32_t low = decodeLongForKey(coder, "rangeLow"), high = decodeLongForKey(coder, "rangeHigh");
    // Bounds stored in reverse are turned into an ordered range with the flip set: 100 and 20
    // become 20 to 100, flipped. A high bound of -1 is unset rather than small, so 100 and -1 stay
    // as they are.
    const bool isSwapped = low > high && high != unset;
    if (isSwapped)
        std::swap(low, high);
    m_rangeLow = low;
    m_rangeHigh = high;
    m_rangeIsFlipped = isSwapped || coder.decodeBoolForKey("rangeIsFlipped");
    m_momentaryType = coder.decodeBoolForKey("momentaryType");
    m_wasAutoset = coder.decodeBoolForKey("wasAutoset");
    m_scalingGraph = graphFromList(coder.decodeObjectForKey("scalingGraph"));
    m_graphFollowsFirstTarget = coder.decodeBoolForKey("graphFollowsFirstTarget");
    m_graphPresetPath = decodePath(coder, "graphPresetPath");
    // Comes last because it may generate an input controller, whose position depends on the range,
    // flip and graph assigned above.
    return WsMapping::initWithCoder(coder);
}
