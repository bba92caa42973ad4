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

bool isListed(const QFileInfo& entry, WsChannelType type)
{
    // "#Default Audio" defines new strips, and is not a setting to choose.
    return entry.isFile() && !entry.fileName().startsWith('#')
        && entry.suffix().compare("cst", Qt::CaseInsensitive) == 0 && channelStripFileFits(entry.filePath(), type);
}

// Adds the settings in a folder, with a submenu for each subfolder.
void addSettings(
    WsRadioMenu& menu, const QString& folder, WsChannelType type, const Choose& choose, int depth = 0)
{
    constexpr int deepest = 8;  // limits the recursion, as links can be circular
    auto entries = QDir(folder).entryInfoList(QDir::Files | QDir::Dirs | QDir::NoDotAndDotDot);
    std::ranges::sort(entries, nameCollator(), &QFileInfo::fileName);
    std::ranges::stable_partition(entries, &QFileInfo::isDir);
    for (const auto& entry : entries) {
        if (entry.isDir() && depth < deepest) {
            auto* submenu = new WsRadioMenu({}, &menu);
            submenu->setShowsIndicatorItem(false);
            addSettings(*submenu, entry.filePath(), type, choose, depth + 1);
            if (!submenu->items().isEmpty())
                addMenuItem(menu, entry.fileName())->setMenu(submenu);
        } else if (isListed(entry, type)) {
            const auto path = entry.filePath();
            addMenuItem(menu, entry.completeBaseName(), 0, [=](QAction*) { choose(path); });
        }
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
    for (const auto& folder : WsPreferences::channelSettingsFolders(channel->type())) {
        menu->addSeparator();
        addSettings(*menu, folder, channel->type(), choose);
    }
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
