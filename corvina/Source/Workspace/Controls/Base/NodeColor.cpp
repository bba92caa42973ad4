/*
 * Reads and writes a node's colour in its masked settings, where a stored value and the flag that
 * lets it count are separate. objectForKey() gives what the node stores, and
 * effectiveObjectForKey() what is in force. Both setters first check for a change, then call
 * `willChange`, and only then write.
 */
#include "corvina/Source/Workspace/Controls/Base/NodeColor.h"

#include "corvina/Source/Foundation/WsColorSource.h"
#include "corvina/Source/Models/Dictionaries/WsMaskedDictionary.h"

namespace nodeColor {

QColor storedColor(const std::shared_ptr<WsMaskedDictionary>& settings, const char* colorKey)
{
    return settings ? settings->objectForKey(colorKey).value<QColor>() : QColor();
}

QVariant valueToStore(const QColor& color) { return color.isValid() ? QVariant(color) : QVariant(); }

QColor ownColor(const std::shared_ptr<WsMaskedDictionary>& settings)
{
    // The stored value is used even if overrides() is false, so a colour that is switched off can
    // still be presented.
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
    // Compares in stored form, so removing a colour that is not there counts as no change.
    if (!settings || settings->objectForKey(key) == valueToStore(color))
        return false;
    // Has to run before the writes, while the old colour can still be read for undo.
    willChange();
    settings->setContainsBasedOnExistenceOfMappingForKey(dependsOnMapping, key);
    settings->setObjectForKey(valueToStore(color), key);
    return true;
}

bool setOverrides(const std::shared_ptr<WsMaskedDictionary>& settings, bool isOverriding,
    const std::function<void()>& willChange, bool dependsOnMapping)
{
    if (!settings || isOverriding == overrides(settings))
        return false;
    willChange();
    settings->setContainsBasedOnExistenceOfMappingForKey(dependsOnMapping, key);
    // Changes only whether the node's value counts; no colour is passed here.
    settings->setContainsForKey(isOverriding, key);
    return true;
}

}  // namespace nodeColor
