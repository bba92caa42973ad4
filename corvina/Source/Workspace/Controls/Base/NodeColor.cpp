#include "corvina/Source/Workspace/Controls/Base/NodeColor.h"

#include "corvina/Source/Patchlist/Models/WsMaskedDictionary.h"
#include "corvina/Source/UI/Foundation/WsColorSource.h"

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

bool overrides(const std::shared_ptr<WsMaskedDictionary>& settings) { return settings && settings->containsForKey(key); }

bool setOwnColor(const std::shared_ptr<WsMaskedDictionary>& settings, const QColor& color,
    const std::function<void()>& willChange, bool dependsOnMapping)
{
    if (!settings || settings->objectForKey(key) == QVariant(color))
        return false;
    willChange();
    settings->setContainsBasedOnExistenceOfMappingForKey(dependsOnMapping, key);
    settings->setObjectForKey(color, key);
    return true;
}

bool setOverrides(const std::shared_ptr<WsMaskedDictionary>& settings, bool isOverriding,
    const std::function<void()>& willChange, bool dependsOnMapping)
{
    if (!settings || isOverriding == overrides(settings))
        return false;
    willChange();
    settings->setContainsBasedOnExistenceOfMappingForKey(dependsOnMapping, key);
    settings->setContainsForKey(isOverriding, key);
    return true;
}

}  // namespace nodeColor
