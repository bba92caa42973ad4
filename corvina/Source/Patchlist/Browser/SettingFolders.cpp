/*
 * Builds the browser item for channel strip settings from two switches in the user settings, and
 * shows the alert for a file that failed to load. The chosen folders are handed to a single file
 * system item, with the user's folder last.
 */
#include "corvina/Source/Patchlist/Browser/SettingFolders.h"

#include <QApplication>

#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserFileSystemItem.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/values/InOneLine.h"
#include "platform/ui/Alert.h"

namespace settingFolders {

bool showsFactory() { return UserSettings::standard().boolForKey("channelStrip_ShowFactory"); }
bool showsUser() { return UserSettings::standard().boolForKey("channelStrip_ShowUser"); }

std::shared_ptr<WsBrowserItem> channelStripItem(
    WsBrowserMainController* parent, WsChannelType type, const std::function<bool(const QString& path)>& accepts)
{
    const auto ofUser = WsPreferences::userChannelSettingsFolder(type);
    QStringList folders;
    if (showsFactory()) {
        folders = WsPreferences::channelSettingsFolders(type);
        // The user's folder depends on its own switch. Left in here, it would appear although that
        // switch is off, or twice if both are on.
        folders.removeOne(ofUser);
        // Included even if it does not exist yet, because content packs may create it.
        if (const auto ofMachine = WsPreferences::factoryChannelSettingsFolder(type); !folders.contains(ofMachine))
            folders.prepend(ofMachine);
    }
    if (showsUser())
        folders.append(ofUser);
    // Happens only if both switches are off, because the factory branch always leaves at least one
    // folder in the list.
    if (folders.isEmpty())
        return nullptr;
    return std::make_shared<WsBrowserFileSystemItem>(parent,
        WsBrowserFileSystemItem::Configuration {
            .tag = fileTag, .basePaths = folders, .extensions = {"cst"}, .accepts = accepts});
}

void tellNotLoaded(const QString& name, const QString& reason, QWidget* window)
{
    // The empty handler is enough, as nothing depends on how the alert is closed. The active
    // window may be null as well.
    Alert(Alert::Warning,
        QCoreApplication::translate("SettingFolders", "“%1” could not be loaded.").arg(nameInText(name)), reason)
        .openFor(window ? window : QApplication::activeWindow(), [](auto) {});
}

}  // namespace settingFolders
