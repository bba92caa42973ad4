/*
 * Shows the channel strip settings of content packs in three columns: libraries, categories and
 * files. Each item asks the shared pack manager in its constructor and passes the track type and
 * the key or name of the opened row on to the next, so a column keeps its contents until it is
 * built again. Where the manager has no answer for a category or its files, the column is empty.
 * The last column gives file paths as references, under a tag of its own.
 */
#include "corvina/Source/Patchlist/Browser/WsVelvoItem.h"

#include <QFileInfo>
#include <algorithm>

#include "corvina/Source/Patchlist/Browser/WsBrowser.h"
#include "pelionloopbrowser/Packs/DfVelvoManager.h"
#include "platform/base/HangingDisks.h"
#include "resources/KxResources/KxResources.h"

namespace {

DfVelvoManager& packs() { return DfVelvoManager::sharedVelvoManager(); }

// Drops the suffix only if it is exactly "cst": "Pad.v2.cst" becomes "Pad.v2", while "Pad.CST" and
// files of other kinds keep their full name.
QString displayName(const QString& path)
{
    const QFileInfo file(path);
    return file.suffix() == "cst" ? file.completeBaseName() : file.fileName();
}

}  // namespace

// ---- Libraries -----------------------------------------------------------------------------------------------------

WsVelvoItem::WsVelvoItem(WsBrowserMainController* parent, const QString& title, const QString& trackType)
    : WsBrowserItem(parent, title), m_trackType(trackType)
{
    // Both lists then stay empty, so count() is 0 and no path is ever found in here.
    if (trackType.isEmpty())
        return;
    m_trackSettingsFolders = packs().allTrackSettingsFoldersForTrackType(trackType);
    m_velvos = packs().sortedInstrumentLibrariesForTrackType(trackType);
}

WsBrowserItems WsVelvoItem::childrenAtIndex(int index)
{
    // The index is a row of this column and must be below count(). The library's key is passed on,
    // not the name that is displayed.
    return {std::make_shared<WsVelvoCategoryItem>(*this, m_trackType, m_velvos[index].key)};
}

void WsVelvoItem::updateCellAtIndex(WsBrowserCell& cell, int index)
{
    cell.title = DfVelvoManager::velvoDisplayNameOfLibrary(m_velvos[index], VelvoSide::Instruments);
    cell.setSmallImage(PelionImageFromName("Icon_Brimble_Folder"));
}

std::shared_ptr<WsBrowserItem> WsVelvoItem::setSelectionWithTagAndReferenceAndReturnPath(
    int tag, const QVariant& reference, WsBrowserPath& path, int* index)
{
    const auto wanted = reference.toString();
    // The slash makes the folder match as a whole: "/Packs/Audio" contains "/Packs/Audio/Pad.cst"
    // but not "/Packs/Audio 2/Pad.cst". An empty reference matches no folder, and null tells the
    // caller that the path is not here.
    const bool isInPack = std::ranges::any_of(
        m_trackSettingsFolders, [&](const QString& folder) { return wanted.startsWith(folder + '/'); });
    return isInPack ? WsBrowserItem::setSelectionWithTagAndReferenceAndReturnPath(tag, reference, path, index)
                    : nullptr;
}

// ---- Categories ----------------------------------------------------------------------------------------------------

WsVelvoCategoryItem::WsVelvoCategoryItem(
    const WsBrowserItem& parentItem, const QString& trackType, const QString& velvoKeyName)
    : WsBrowserItem(parentItem.parent(), parentItem.title(), parentItem.tag()),
      m_trackType(trackType),
      m_velvoKeyName(velvoKeyName),
      m_categoryItems(packs().categoryNamesForTrackTypeAndVelvoKeyName(trackType, velvoKeyName).value_or(QStringList()))
{
}

WsBrowserItems WsVelvoCategoryItem::childrenAtIndex(int index)
{
    // Both keys are needed further down, since the files are looked up by category within one
    // library.
    return {std::make_shared<WsVelvoChannelStripsItem>(*this, m_trackType, m_categoryItems[index], m_velvoKeyName)};
}

void WsVelvoCategoryItem::updateCellAtIndex(WsBrowserCell& cell, int index)
{
    cell.title = m_categoryItems[index];
    cell.setSmallIconForFolder();
}

// ---- Settings ------------------------------------------------------------------------------------------------------

WsVelvoChannelStripsItem::WsVelvoChannelStripsItem(
    const WsBrowserItem& parentItem, const QString& trackType, const QString& category, const QString& velvoKeyName)
    : WsBrowserItem(parentItem.parent(), parentItem.title(), settingTag),
      m_channelStrips(packs()
                          .channelStripsForTrackTypeAndCategoryAndVelvoKeyName(trackType, category, velvoKeyName)
                          .value_or(QStringList()))
{
}

void WsVelvoChannelStripsItem::updateCellAtIndex(WsBrowserCell& cell, int index)
{
    const QFileInfo file(m_channelStrips[index]);
    // A file that is missing or unreadable stays visible but disabled, so the row numbers keep
    // matching the list.
    cell.isEnabled = isThere(m_channelStrips[index].toStdString()) && file.isReadable();
    cell.title = displayName(m_channelStrips[index]);
    cell.setSmallIconForFile(m_channelStrips[index]);
}

bool WsVelvoChannelStripsItem::findInItemAtIndex(const QString& text, int index)
{
    // Compares with the displayed name, so a search for "cst" does not find every setting through
    // its suffix.
    return displayName(m_channelStrips[index]).contains(text, Qt::CaseInsensitive);
}
