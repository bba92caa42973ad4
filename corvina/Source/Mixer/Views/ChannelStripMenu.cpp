#include "corvina/Source/Mixer/Views/ChannelStripMenu.h"

#include <QDir>
#include <QFileInfo>
#include <QKeyEvent>

#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "corvina/Source/Mixer/Models/SettingFiles.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/UI/Menus/MenuItems.h"
#include "corvina/Source/UI/Menus/WsRadioMenu.h"
#include "platform/model/values/NameCollator.h"
#include "platform/ui/Alert.h"
#include "platform/ui/FilePanels.h"

namespace {

using Choose = std::function<void(const QString& path)>;

// Adds the settings in the folders as if these were one, with a submenu for each name of a subfolder.
void addSettings(WsRadioMenu& menu, const QStringList& folders, WsChannelType type, const Choose& choose, int depth = 0)
{
    constexpr int deepest = 8;  // limits the recursion, as links can be circular
    QMap<QString, QStringList> subfolders;
    for (const auto& folder : folders) {
        for (const auto& entry : QDir(folder).entryInfoList(QDir::Dirs | QDir::NoDotAndDotDot))
            subfolders[entry.fileName()].append(entry.filePath());
    }
    auto names = subfolders.keys();
    std::ranges::sort(names, nameCollator());
    for (const auto& name : depth < deepest ? names : QStringList()) {
        auto* submenu = new WsRadioMenu({}, &menu);
        submenu->setShowsIndicatorItem(false);
        addSettings(*submenu, subfolders[name], type, choose, depth + 1);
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
    const auto choose = [=](const QString& path) {
        if (channel->loadChannelStripWithContentsOfFileRestoreInputMonitoring(path, false))
            WsPreferences::addRecentChannelStripSettingForChannelType(path, channel->type());
        else
            failed(QFileInfo(path).completeBaseName());
    };
    auto menu = std::make_unique<WsRadioMenu>();
    menu->setShowsIndicatorItem(false);
    const auto add = [&](const QString& title, void (WsAbstractChannel::*perform)(QObject*)) {
        addMenuItem(*menu, title, 0, [=](QAction*) { (*channel.*perform)(nullptr); });
    };
    add(WsAbstractChannel::tr("Next Channel Strip Setting"), &WsAbstractChannel::channelStripNextAction);
    add(WsAbstractChannel::tr("Previous Channel Strip Setting"), &WsAbstractChannel::channelStripPreviousAction);
    menu->addSeparator();
    add(WsAbstractChannel::tr("Save Channel Strip Setting as..."), &WsAbstractChannel::channelStripSaveAction);
    addMenuItem(
        *menu, WsAbstractChannel::tr("Reset Channel Strip"), 0, [=](QAction*) { channel->resetChannelStrip(); });

    menu->addSeparator();
    for (const auto& stored : WsPreferences::recentChannelStripSettingsForChannelType(channel->type())) {
        if (const auto path = expandPath(stored, {}); QFileInfo(path).isFile())
            addMenuItem(*menu, QFileInfo(path).completeBaseName(), 0, [=](QAction*) { choose(path); });
    }
    menu->addSeparator();
    addSettings(*menu, WsPreferences::channelSettingsFolders(channel->type()), channel->type(), choose);
    return menu;
}

int WsAbstractChannel::showChannelStripMenuForViewAtPoint(QWidget* view, const QPoint& point)
{
    constexpr int loaded = 0;
    constexpr int failed = 1;
    int result = loaded;
    const auto menu = newChannelStripMenu(self(this), [&](const QString&) { result = failed; });
    return menu->exec(view ? view->mapToGlobal(point) : point) ? result : channelStripMenuCancelled;
}

bool WsAbstractChannel::plugInChannelStripMenuKeyEquivalent(const QKeyEvent& event)
{
    if (!hasChannelStripSetting() || (event.text() != "]" && event.text() != "["))
        return false;
    event.text() == "]" ? channelStripNextAction(nullptr) : channelStripPreviousAction(nullptr);
    return true;
}

void WsAbstractChannel::channelStripSaveAction(QObject*)
{
    const bool hasTitle = !isChannelStripDirty() && !channelStripTitle().isEmpty();
    const QFileInfo suggested(WsPreferences::userChannelSettingPath(hasTitle ? channelStripTitle() : name(), type()));
    QDir().mkpath(suggested.path());
    const auto path = askWhereToSaveFile(
        nullptr, tr("Save Channel Strip Setting as..."), suggested.filePath(), tr("Channel Strip Settings"), "cst");
    if (path.isEmpty())
        return;
    if (const auto problem = saveChannelStripToFile(path))
        Alert(Alert::Warning, tr("\"%1\" could not be saved.").arg(QFileInfo(path).fileName()), *problem).runModal();
    else
        WsPreferences::addRecentChannelStripSettingForChannelType(path, type());
}
