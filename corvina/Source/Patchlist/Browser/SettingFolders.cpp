#include "corvina/Source/Patchlist/Browser/SettingFolders.h"

#include "corvina/Source/Controllers/WsPreferences.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserFileSystemItem.h"
#include "platform/model/UserSettings.h"

namespace settingFolders {

bool showsFactory() { return UserSettings::standard().boolForKey("channelStrip_ShowFactory"); }
bool showsUser() { return UserSettings::standard().boolForKey("channelStrip_ShowUser"); }

std::shared_ptr<WsBrowserItem> channelStripItem(WsBrowserMainController* parent, WsChannelType type)
{
    QStringList folders;
    if (showsFactory())
        folders.append(WsPreferences::factoryChannelSettingsFolder(type));
    if (showsUser())
        folders.append(WsPreferences::userChannelSettingsFolder(type));
    if (folders.isEmpty())
        return nullptr;
    return std::make_shared<WsBrowserFileSystemItem>(
        parent, WsBrowserFileSystemItem::Configuration {.tag = fileTag, .basePaths = folders, .extensions = {"cst"}});
}

}  // namespace settingFolders
