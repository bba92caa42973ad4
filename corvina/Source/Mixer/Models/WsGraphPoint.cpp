#include "corvina/Source/Mixer/Models/WsGraphPoint.h"

#include <algorithm>
#include <cmath>

#include "platform/model/application/UserSettings.h"
#include "platform/model/archives/Coder.h"

namespace {

double decodeBetween(double low, double high, Coder& coder, const char* key)
{
    const double value = coder.decodeDoubleForKey(key);
    return std::isfinite(value) ? std::clamp(value, low, high) : 0;
}

}  // namespace

QString WsGraphPoint::description() const
{
    return QString::asprintf("GraphPoint (%f, %f)", x, y);
}

bool WsGraphPoint::isGraphDebugOn()
{
    static const bool isOn = UserSettings::standard().boolForKey("Graph Debug");
    return isOn;
}

void WsGraphPoint::encodeWithCoder(Coder& coder) const
{
    coder.encodeDoubleForKey(x, "x");
    coder.encodeDoubleForKey(y, "y");
    coder.encodeBoolForKey(isCurve, "isCurve");
    coder.encodeDoubleForKey(cpx, "cpx");
    coder.encodeDoubleForKey(cpy, "cpy");
}

// Graphs can come from third-party files, and their values end up in tables for playing. For a curve that stays inside
// the graph, the control point is always between -1 and 2.
void WsGraphPoint::initWithCoder(Coder& coder)
{
    x = decodeBetween(0, 1, coder, "x");
    y = decodeBetween(0, 1, coder, "y");
    isCurve = coder.decodeBoolForKey("isCurve");
    cpx = decodeBetween(-2, 3, coder, "cpx");
    cpy = decodeBetween(-2, 3, coder, "cpy");
}
