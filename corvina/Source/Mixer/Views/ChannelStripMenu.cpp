// How the user chooses the setting of a channel strip, and where to save it.
#include <QDir>
#include <QFileDialog>
#include <QKeyEvent>

#include "corvina/Source/Controllers/WsPreferences.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/UI/Foundation/WsStringAdditions.h"
#include "corvina/Source/UI/Menus/MenuItems.h"
#include "corvina/Source/UI/Menus/WsRadioMenu.h"
#include "platform/ui/Alert.h"

namespace {

using Choose = std::function<void(const QString& path)>;

// The settings in a folder, with a submenu for each folder in it.
void addSettings(WsRadioMenu& menu, const QString& folder, const Choose& choose, int depth = 0)
{
    constexpr int deepest = 8;  // a link can lead in a circle
    const auto entries = QDir(folder).entryInfoList(
        QDir::Files | QDir::Dirs | QDir::NoDotAndDotDot, QDir::DirsFirst | QDir::Name | QDir::IgnoreCase);
    for (const auto& entry : entries) {
        if (entry.isDir() && depth < deepest) {
            auto* submenu = new WsRadioMenu({}, &menu);
            submenu->setShowsIndicatorItem(false);
            addSettings(*submenu, entry.filePath(), choose, depth + 1);
            if (!submenu->items().isEmpty())
                addMenuItem(menu, entry.fileName())->setMenu(submenu);
        } else if (entry.isFile() && entry.suffix().compare("cst", Qt::CaseInsensitive) == 0) {
            addMenuItem(menu, entry.completeBaseName(), 0, [choose, path = entry.filePath()](QAction*) { choose(path); });
        }
    }
}

}  // namespace

int WsAbstractChannel::showChannelStripMenuForViewAtPoint(QWidget* view, const QPoint& point)
{
    constexpr int loaded = 0;
    constexpr int failed = 1;
    int result = channelStripMenuCancelled;
    const auto choose = [&](const QString& path) {
        result = loadChannelStripWithContentsOfFileRestoreInputMonitoring(path, false) ? loaded : failed;
        if (result == loaded)
            WsPreferences::addRecentChannelStripSettingForChannelType(path, type());
    };
    WsRadioMenu menu;
    const auto add = [&](const QString& title, const std::function<void()>& perform) {
        return addMenuItem(menu, title, 0, [&result, perform](QAction*) {
            result = loaded;
            perform();
        });
    };
    add(tr("Next Channel Strip Setting"), [this] { channelStripNextAction(nullptr); });
    add(tr("Previous Channel Strip Setting"), [this] { channelStripPreviousAction(nullptr); });
    menu.addSeparator();
    add(tr("Save Channel Strip Setting as..."), [this] { channelStripSaveAction(nullptr); });
    add(tr("Reset Channel Strip"), [this] { resetChannelStrip(); });

    QStringList recent;
    for (const auto& path : WsPreferences::recentChannelStripSettingsForChannelType(type())) {
        if (const auto whole = expandPath(path, {}); QFileInfo(whole).isFile())
            recent.append(whole);
    }
    if (!recent.isEmpty())
        menu.addSeparator();
    for (const auto& path : std::as_const(recent))
        addMenuItem(menu, QFileInfo(path).completeBaseName(), 0, [choose, path](QAction*) { choose(path); });
    for (const auto& folder : WsPreferences::channelSettingsFolders(type())) {
        menu.addSeparator();
        addSettings(menu, folder, choose);
    }
    menu.exec(view ? view->mapToGlobal(point) : point);
    return result;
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
    QFileDialog panel(nullptr, tr("Save Channel Strip Setting as..."), suggested.path(),
        tr("Channel Strip Settings (*.cst)"));
    panel.setAcceptMode(QFileDialog::AcceptSave);
    panel.setDefaultSuffix("cst");
    panel.selectFile(suggested.fileName());
    if (panel.exec() != QDialog::Accepted)
        return;
    const auto path = panel.selectedFiles().first();
    if (const auto problem = saveChannelStripToFile(path))
        Alert(Alert::Warning, tr("\"%1\" could not be saved.").arg(QFileInfo(path).fileName()), *problem).runModal();
    else
        WsPreferences::addRecentChannelStripSettingForChannelType(path, type());
}
