/*
 * Builds the browser of channel strip settings for the mixer's selected channel and loads the
 * chosen file into it. reload() stores the channel and its type, and the rows and action() work
 * from these two, so it has to run before the rows are built. A file that loads joins the recent
 * settings of that type, which a new "Recent" column reads again; one that fails is reported and
 * the selection goes back.
 */
#include "corvina/Source/Patchlist/Browser/WsCSTParentItem.h"

#include <QFileInfo>

#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "corvina/Source/Mixer/Models/SettingFiles.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Browser/SettingFolders.h"
#include "corvina/Source/Patchlist/Browser/WsBrowser.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserMainController.h"
#include "corvina/Source/Patchlist/Browser/WsVelvoItem.h"
#include "platform/base/HangingDisks.h"
#include "platform/model/application/UserSettings.h"
#include "resources/KxResources/KxResources.h"

namespace {

std::shared_ptr<WsAbstractChannel> selectedChannelIn(const QVariant& mixer)
{
    const auto* controller = browserObjectIn<WsMixerViewController>(mixer);
    return controller ? controller->selectedChannel() : nullptr;
}

}  // namespace

bool WsCSTParentItem::isValidForObject(const QVariant& object)
{
    return browserObjectIn<WsMixerViewController>(object) != nullptr;
}

void WsCSTParentItem::reload(const QVariant& object)
{
    const auto channel = selectedChannelIn(object);
    // Stored even when it is null, so that action() cannot load into the channel selected before.
    // The type keeps its last value in that case.
    m_channel = channel;
    if (!channel)
        return;
    m_channelType = channel->type();
    const auto path = channel->channelStripPath();
    // The same path can be listed under two tags: first the ordinary folders are searched, and if
    // these do not have it, the settings in the packs.
    if (!path.isEmpty() && !parent()->setSelectionWithTagAndReference(settingFolders::fileTag, path))
        parent()->setSelectionWithTagAndReference(WsVelvoChannelStripsItem::settingTag, path);
}

WsBrowserItems WsCSTParentItem::childrenAtIndex(int)
{
    WsBrowserItems items {std::make_shared<WsRecentCSTListItem>(
        parent(), tr("Recent"), recentTag, PelionImageFromName("Icon_Recent"))};
    if (UserSettings::standard().boolForKey("channelStrip_displayResetOption"))
        items.append(std::make_shared<WsBrowserItem>(
            parent(), tr("Reset Channel Strip"), resetTag, PelionImageFromName("Icon_CST")));
    // The type is copied into the filter, which therefore keeps to the type the rows were built
    // for, even if a later reload() changes m_channelType.
    const auto accepts = [type = m_channelType](const QString& path) { return channelStripFileFits(path, type); };
    if (const auto files = settingFolders::channelStripItem(parent(), m_channelType, accepts))
        items.append(files);
    if (UserSettings::standard().boolForKey("channelStrip_ShowVelvos"))
        items.append(std::make_shared<WsVelvoItem>(
            parent(), "Velvos", WsPreferences::velvoChannelSettingsFolderName(m_channelType)));
    return items;
}

bool WsCSTParentItem::action(const WsBrowserRow& row)
{
    // The channel is held weakly and may be gone by the time a row is chosen; then nothing
    // happens. The lock keeps it alive while it loads.
    const auto channel = m_channel.lock();
    if (!channel)
        return true;
    // Comes before the test of the path, since a reset needs no file.
    if (row.tag == resetTag) {
        channel->resetChannelStrip();
        return true;
    }
    const auto path = row.reference.toString();
    if (path.isEmpty() || isDirectory(path))
        return true;
    if (channel->loadChannelStripWithContentsOfFileRestoreInputMonitoring(path, false)) {
        // Added after loading has succeeded, so a file that fails never enters the list from here.
        WsPreferences::addRecentChannelStripSettingForChannelType(path, m_channelType);
    } else {
        settingFolders::tellNotLoaded(QFileInfo(path).fileName(), channelStripFileProblem(path, m_channelType));
        parent()->returnSelection();
    }
    return true;
}

// ---- What was used last --------------------------------------------------------------------------------------------

WsBrowserItems WsRecentCSTListItem::childrenAtIndex(int)
{
    return {std::make_shared<WsRecentCSTItem>(parent(), "Recent Channel Strips", tag())};
}

// Reads the list once, for the type of the channel selected at that moment. Without a channel it
// stays empty and the column has no rows.
WsRecentCSTItem::WsRecentCSTItem(WsBrowserMainController* parent, const QString& title, int tag)
    : WsBrowserItem(parent, title, tag)
{
    if (const auto channel = selectedChannelIn(parent->rootInfo())) {
        for (const auto& path : WsPreferences::recentChannelStripSettingsForChannelType(channel->type()))
            m_recentItems.append(expandPath(path, {}));
    }
}

void WsRecentCSTItem::updateCellAtIndex(WsBrowserCell& cell, int index)
{
    const QFileInfo file(m_recentItems[index]);
    // A recent file that was deleted or cannot be read keeps its row but is disabled. isReadable()
    // is asked only after isThere() has found the file.
    cell.isEnabled = isThere(m_recentItems[index].toStdString()) && file.isReadable();
    cell.title = file.completeBaseName();
    cell.setSmallIconForFile(file.filePath());
}

bool WsRecentCSTItem::findInItemAtIndex(const QString& text, int index)
{
    // Searches the name as the cell shows it: "Warm.Pad.cst" is found as "Warm.Pad", because only
    // the last suffix is dropped.
    return QFileInfo(m_recentItems[index]).completeBaseName().contains(text, Qt::CaseInsensitive);
}
