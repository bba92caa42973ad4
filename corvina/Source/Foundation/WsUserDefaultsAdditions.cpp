/*
 * Keeps a color in the settings as an archive in a byte array; missing or unreadable data reads as
 * an invalid QColor.
 */
#include "corvina/Source/Foundation/WsUserDefaultsAdditions.h"

#include "platform/model/application/UserSettings.h"
#include "platform/model/archives/KeyedArchiver.h"
#include "platform/model/archives/KeyedUnarchiver.h"

void setColorForKey(UserSettings& settings, const QColor& color, const QString& key)
{
    settings.setValue(KeyedArchiver::archivedData(color), key);
}

QColor colorForKey(const UserSettings& settings, const QString& key)
{
    const auto data = settings.value(key).toByteArray();
    if (data.isEmpty())
        return {};
    try {
        // An object that cannot be converted to a color gives an invalid QColor without an
        // exception.
        return KeyedUnarchiver::unarchivedObject(data).value<QColor>();
    } catch (const ArchiveError&) {
        return {};
    }
}
