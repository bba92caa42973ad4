/*
 * Lists the setting files and built-in presets of one plug-in and loads the chosen one. reload()
 * keeps a weak reference to the plug-in, which each later call locks again, so a plug-in removed
 * in the meantime gives no rows and loads nothing. The switches for factory and user settings
 * decide which folders are joined into one file column. The tag of a row tells action() whether
 * its reference is a file path or a preset number.
 */
#include "corvina/Source/Patchlist/Browser/WsPSTParentItem.h"

#include <QFileInfo>

#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Browser/SettingFolders.h"
#include "corvina/Source/Patchlist/Browser/WsBrowser.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserFileSystemItem.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserMainController.h"
#include "platform/base/Log.h"
#include "resources/KxResources/KxResources.h"

namespace {

// All folders but the user's. Instruments for samplers also come with the program, in packs and with the concert.
QStringList factorySettingPaths(const DfPlugIn& plugIn)
{
    // The plug-in's own folder comes first, because the caller judges the whole list by its first
    // entry.
    QStringList folders {plugIn.factorySettingPath()};
    if (plugIn.isSampler()) {
        folders += WsPreferences::buildSupportFolderListWithDocumentCreateUserFolder(
            WsPreferences::samplerInstrumentFolderName, true, false);
        // The user's folder has a switch of its own. If it stayed in this list, it would still be
        // shown with user settings switched off.
        folders.removeAll(plugIn.userSettingPath());
        folders.removeDuplicates();
    }
    return folders;
}

}  // namespace

bool WsPSTParentItem::isValidForObject(const QVariant& object) { return objectIn<DfPlugIn>(object) != nullptr; }

void WsPSTParentItem::reload(const QVariant& object)
{
    if (!object.isValid())
        logMessage("reload without an object");
    const auto plugIn = objectIn<DfPlugIn>(object);
    // Without a plug-in the previous one stays current, and the selection is left alone.
    if (!plugIn)
        return;
    m_currentPlugin = plugIn;
    if (const auto path = plugIn->fullSettingPath(); !path.isEmpty())
        parent()->setSelectionWithTagAndReference(settingFolders::fileTag, path);
}

WsBrowserItems WsPSTParentItem::childrenAtIndex(int)
{
    const auto plugIn = m_currentPlugin.lock();
    if (!plugIn) {
        logMessage("currentPlugin not set");
        return {};
    }
    QStringList folders;
    // Expects a list with at least one entry, as first() needs one. An empty first path drops the
    // whole group and is logged, even when the group is hidden.
    const auto add = [&](const QStringList& some, bool isShown, const char* name) {
        if (some.first().isEmpty())
            logMessage("%s not defined", name);
        else if (isShown)
            folders.append(some);
    };
    add(factorySettingPaths(*plugIn), settingFolders::showsFactory(), "factorySettingPath");
    QStringList userFolders {plugIn->userSettingPath(), plugIn->windowSettingPath()};
    // Both paths may be the same folder, which would otherwise be listed twice. The first
    // occurrence is kept, so the user's path stays in front for the check in add().
    userFolders.removeDuplicates();
    add(userFolders, settingFolders::showsUser(), "userSettingPath");

    WsBrowserItems items;
    if (!folders.isEmpty())
        items.append(std::make_shared<WsBrowserFileSystemItem>(parent(),
            WsBrowserFileSystemItem::Configuration {.tag = settingFolders::fileTag,
                .basePaths = folders,
                .extensions = plugIn->requiredFileExtension()}));
    // Built-in presets follow the switch for factory settings, just as the factory folders do.
    if (plugIn->numFactoryPresets() > 0 && settingFolders::showsFactory())
        items.append(std::make_shared<WsFactoryPresetListItem>(
            parent(), "Factory Presets", factoryPresetTag, PelionImageFromName("Icon_Folder")));
    return items;
}

// With both groups hidden, the switches are given as the reason, whatever the plug-in. Otherwise
// the name is cut at two spaces and a bracket, which makes "OVT24  (Sampler)" into "OVT24" and
// leaves a name without a remark whole.
QString WsPSTParentItem::textWithoutRows() const
{
    const auto plugIn = m_currentPlugin.lock();
    if (!settingFolders::showsFactory() && !settingFolders::showsUser())
        return tr("Neither factory nor user settings are shown.");
    // The menu adds a remark to some names: "OVT24  (Sampler)".
    return plugIn ? tr("There are no settings for “%1” yet.").arg(plugIn->menuName().section("  (", 0, 0)) : QString();
}

bool WsPSTParentItem::action(const WsBrowserRow& row)
{
    const auto plugIn = m_currentPlugin.lock();
    if (!plugIn) {
        logMessage("currentPlugin not set");
        return true;
    }
    if (!row.reference.isValid())
        return true;
    // Starts as true, so a row with nothing to load, such as a folder, is not reported as a
    // failure.
    bool isLoaded = true;
    QString name;
    if (row.tag == settingFolders::fileTag) {
        const QFileInfo file(row.reference.toString());
        const auto channel = plugIn->channel();  // loading through the channel registers undo
        name = file.fileName();
        // The suffix is lowered before it is compared, so "Pad.PST" counts as "pst". With another
        // suffix, or without a channel, nothing is loaded and no message appears.
        if (channel && plugIn->requiredFileExtension().contains(file.suffix().toLower()))
            isLoaded = channel->chooseFileForSlot(file.filePath(), plugIn->slot());
    } else if (row.tag == factoryPresetTag) {
        name = plugIn->factoryPresetName(row.reference.toInt());
        // Here 0 means success, unlike the bool that the channel returns above.
        isLoaded = plugIn->setFactoryPreset(row.reference.toInt()) == 0;
    }
    if (!isLoaded) {
        settingFolders::tellNotLoaded(name);
        parent()->returnSelection();
    }
    return true;
}

WsBrowserItems WsFactoryPresetListItem::childrenAtIndex(int)
{
    const auto presets =
        std::make_shared<WsFactoryPresetItem>(parent(), "Factory Presets", tag(), PelionImageFromName("Icon_PST"));
    // Gives the new item its plug-in before it is handed over; until then its count() would be 0.
    presets->reload(parent()->rootInfo());
    return {presets};
}

void WsFactoryPresetItem::reload(const QVariant& object)
{
    if (const auto plugIn = objectIn<DfPlugIn>(object))
        m_currentPlugin = plugIn;
}

// The caller gets a strong reference that keeps the plug-in alive while it is used. Null means
// that it was never set or is gone, which count() turns into no rows.
std::shared_ptr<DfPlugIn> WsFactoryPresetItem::currentPlugin() const
{
    auto plugIn = m_currentPlugin.lock();
    if (!plugIn)
        logMessage("currentPlugin not set");
    return plugIn;
}

int WsFactoryPresetItem::count()
{
    const auto plugIn = currentPlugin();
    return plugIn ? plugIn->numFactoryPresets() : 0;
}

void WsFactoryPresetItem::updateCellAtIndex(WsBrowserCell& cell, int index)
{
    if (const auto plugIn = currentPlugin())
        cell.title = plugIn->factoryPresetName(index);
    cell.setSmallImage(PelionImageFromName("Icon_PST"));
}
