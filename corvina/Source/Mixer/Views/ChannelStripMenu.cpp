/*
 * Builds a channel's settings menu, saves its strip as a setting and answers the bracket keys. The
 * menu is filled once, when it is made: commands, recent settings, then the tree of setting
 * folders, which addSettings walks recursively on a budget. Picking a setting, whether recent or
 * from the tree, goes through one function that loads it and records it as recent, or reports its
 * name on failure. Saving adds to the same recent list, which the next menu reads.
 */
#include "corvina/Source/Mixer/Views/ChannelStripMenu.h"

#include <QFileInfo>
#include <QKeyEvent>

#include "corvina/Source/Controllers/Document/DiskWaiting.h"
#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "corvina/Source/Mixer/Models/SettingFiles.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/UI/Menus/MenuItems.h"
#include "corvina/Source/UI/Menus/WsRadioMenu.h"
#include "platform/base/FilesBelow.h"
#include "platform/base/LargestSizes.h"
#include "platform/model/files/DiskWork.h"
#include "platform/model/files/LinkedFolders.h"
#include "platform/model/values/InOneLine.h"
#include "platform/model/values/NameCollator.h"
#include "platform/ui/Alert.h"
#include "platform/ui/FilePanels.h"

namespace {

using Choose = std::function<void(const QString& path)>;

// Adds the settings in the folders as if these were one, with a submenu for each name of a subfolder. Goes through as
// many of them as `room` says, and subtracts these.
void addSettings(
    WsRadioMenu& menu, const QStringList& folders, WsChannelType type, const Choose& choose, int& room, int depth = 0)
{
    // The top level is depth 0, so submenus nest eight deep: at depth 8 the files are still
    // listed, but the subfolders are not.
    constexpr int deepest = 8;
    QMap<QString, QStringList> subfolders;
    QSet<QString> links;
    for (const auto& folder : folders) {
        for (const auto& item : visibleItemsIn(folder.toStdString())) {
            std::error_code gone;
            const QFileInfo entry(QString::fromStdString(item.path()));
            if (!item.is_directory(gone) || leadsBack(entry))
                continue;
            subfolders[entry.fileName()].append(entry.filePath());
            if (entry.isSymLink())
                links.insert(entry.fileName());
        }
    }
    auto names = subfolders.keys();
    // The order also decides what is shown: the budget is spent name by name, so the last names
    // are dropped when it runs out.
    std::ranges::sort(names, nameCollator());
    for (const auto& name : depth < deepest ? names : QStringList()) {
        // A name that is a link in at least one of the folders gets a limited share, so that it
        // cannot use up the whole budget. With room 10 and a link limit of 4, the name itself
        // takes 1 and passes on 3; if 1 of these is left, room falls by 3 to 7.
        const int most = links.contains(name) ? std::min(room, largest::linkedSettingFolders) : room;
        if (most <= 0)
            break;
        int left = most - 1;
        auto* submenu = new WsRadioMenu({}, &menu);
        submenu->setShowsIndicatorItem(false);
        addSettings(*submenu, subfolders[name], type, choose, left, depth + 1);
        room -= most - left;
        // A submenu without items is not shown, but what it took from the budget stays subtracted.
        if (!submenu->items().isEmpty())
            addMenuItem(menu, name)->setMenu(submenu);
    }
    for (const auto& path : channelStripFilesIn(folders)) {
        if (channelStripFileFits(path, type))
            addMenuItem(menu, QFileInfo(path).completeBaseName(), 0, [=](QAction*) { choose(path); });
    }
}

}  // namespace

std::unique_ptr<QMenu> newChannelStripMenu(
    const std::shared_ptr<WsAbstractChannel>& channel, const std::function<void(const QString& name)>& failed)
{
    // The copies captured here keep the channel alive as long as an item of the menu can still
    // call this.
    const auto choose = [=](const QString& path) {
        if (channel->loadChannelStripWithContentsOfFileRestoreInputMonitoring(path, false))
            WsPreferences::addRecentChannelStripSettingForChannelType(path, channel->type());
        else
            failed(QFileInfo(path).completeBaseName());
    };
    auto menu = std::make_unique<WsRadioMenu>();
    menu->setShowsIndicatorItem(false);
    const auto add = [&](const QString& title, const auto& perform) {
        addMenuItem(*menu, title, 0, [=](QAction*) { perform(*channel); });
    };
    using Channel = WsAbstractChannel;
    add(Channel::tr("Next Channel Strip Setting"), [](Channel& strip) { strip.channelStripNextAction(nullptr); });
    add(Channel::tr("Previous Channel Strip Setting"),
        [](Channel& strip) { strip.channelStripPreviousAction(nullptr); });
    menu->addSeparator();
    add(Channel::tr("Save Channel Strip Setting as..."), channelStripSaveAction);
    add(Channel::tr("Reset Channel Strip"), [](Channel& strip) { strip.resetChannelStrip(); });

    menu->addSeparator();
    for (const auto& stored : WsPreferences::recentChannelStripSettingsForChannelType(channel->type())) {
        // The disk is asked first, as isFile() has to access it. Entries whose file is missing are
        // left out here but stay in the preferences.
        if (const auto path = expandPath(stored, {}); doesDiskAnswer(path) && QFileInfo(path).isFile())
            addMenuItem(*menu, QFileInfo(path).completeBaseName(), 0, [=](QAction*) { choose(path); });
    }
    menu->addSeparator();
    int room = largest::settingFolders;
    addSettings(*menu, WsPreferences::channelSettingsFolders(channel->type()), channel->type(), choose, room);
    return menu;
}

// Compares the typed text, not the key, so the brackets work wherever the keyboard layout puts
// them. True means that the key was used, not that a setting was loaded.
bool plugInChannelStripMenuKeyEquivalent(WsAbstractChannel& channel, const QKeyEvent& event)
{
    if (!channel.hasChannelStripSetting() || (event.text() != "]" && event.text() != "["))
        return false;
    event.text() == "]" ? channel.channelStripNextAction(nullptr) : channel.channelStripPreviousAction(nullptr);
    return true;
}

void channelStripSaveAction(WsAbstractChannel& channel)
{
    // A changed strip no longer matches its setting, so the channel's name is suggested instead of
    // the title, which would invite overwriting that setting.
    const bool hasTitle = !channel.isChannelStripDirty() && !channel.channelStripTitle().isEmpty();
    const QFileInfo suggested(
        WsPreferences::userChannelSettingPath(hasTitle ? channel.channelStripTitle() : channel.name(), channel.type()));
    if (doesDiskAnswer(suggested.path()))
        QDir().mkpath(suggested.path());
    const auto path = askWhereToSaveFile(nullptr, WsAbstractChannel::tr("Save Channel Strip Setting as..."),
        suggested.filePath(), WsAbstractChannel::tr("Channel Strip Settings"), "cst");
    if (path.isEmpty() || !waitForDiskOf(path, nullptr))
        return;
    // A value here describes the error, so only a file that was saved becomes a recent setting.
    if (const auto problem = channel.saveChannelStripToFile(path))
        Alert(Alert::Warning, WsAbstractChannel::tr("\"%1\" could not be saved.").arg(fileNameInText(path)), *problem)
            .runModal();
    else
        WsPreferences::addRecentChannelStripSettingForChannelType(path, channel.type());
}
