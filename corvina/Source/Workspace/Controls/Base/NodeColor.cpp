#include "corvina/Source/Workspace/Controls/Base/NodeColor.h"

#include "corvina/Source/Patchlist/Models/WsMaskedDictionary.h"
#include "corvina/Source/UI/Drawing/WsColorSource.h"

namespace nodeColor {

namespace {

QColor colorOrDefault(const QVariant& stored)
{
    const auto color = stored.value<QColor>();
    return color.isValid() ? color : defaultColor();
}

}  // namespace

// It comes from a file, which the calculate thread must not read with every event.
QColor defaultColor()
{
    static const auto color = WsColorSource::defaultColorForType(0);
    return color;
}

QColor ownColor(const std::shared_ptr<WsMaskedDictionary>& settings)
{
    const auto own = settings ? settings->objectForKey(key) : QVariant();
    return own.isValid() ? colorOrDefault(own) : shownColor(settings);
}

QColor shownColor(const std::shared_ptr<WsMaskedDictionary>& settings)
{
    return colorOrDefault(settings ? settings->effectiveObjectForKey(key) : QVariant());
}

}  // namespace nodeColor
