#include "corvina/Source/Workspace/Controls/Base/NodeColor.h"

#include "corvina/Source/Foundation/WsColorSource.h"
#include "corvina/Source/Models/Dictionaries/WsMaskedDictionary.h"

namespace nodeColor {

QColor ownColor(const std::shared_ptr<WsMaskedDictionary>& settings)
{
    const auto own = settings ? settings->objectForKey(key) : QVariant();
    return own.isValid() ? WsColorSource::objectColorFrom(own) : shownColor(settings);
}

QColor shownColor(const std::shared_ptr<WsMaskedDictionary>& settings)
{
    return WsColorSource::objectColorFrom(settings ? settings->effectiveObjectForKey(key) : QVariant());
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
