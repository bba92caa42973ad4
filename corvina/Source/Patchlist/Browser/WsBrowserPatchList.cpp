/*
 * Fills the patch browser, moves its selection to what the patch list shows, and loads the patch
 * file that is chosen. reload() takes the controller out of the browser's object and keeps it for
 * action(), so until a reload has found a patch list, choosing a row loads nothing. The rows for
 * channel strips build their folder column when they are opened, and also answer to the folders
 * inside it, which lets reload() select a row by a folder path.
 */
#include "corvina/Source/Patchlist/Browser/WsBrowserPatchList.h"

#include <QFileInfo>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/Patchlist/Browser/SettingFolders.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserFileSystemItem.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserMainController.h"
#include "corvina/Source/Patchlist/Models/WsPatch.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "resources/KxResources/KxResources.h"

bool WsBrowserPatchList::isValidForObject(const QVariant& object)
{
    return browserObjectIn<WsPatchListController>(object) != nullptr;
}

void WsBrowserPatchList::reload(const QVariant& object)
{
    m_patchSelectorController = browserObjectIn<WsPatchListController>(object);
    const auto* document = parent()->document();
    if (!m_patchSelectorController || !document)
        return;
    const auto selected = m_patchSelectorController->selectedNodes();
    // The last selected node counts. A set or the concert fails the cast and gives null, so the
    // paths of the document are tried next.
    const auto patch = std::dynamic_pointer_cast<WsPatch>(selected.isEmpty() ? nullptr : selected.last());
    const auto select = [&](const QString& path) {
        parent()->setSelectionWithTagAndReference(settingFolders::fileTag, path);
    };
    // Goes from the most specific path to the most general. Only the last fallback looks at the
    // present row first, so that it does not move a selection that is already there.
    if (patch && !patch->patchPath().isEmpty())
        select(patch->patchPath());
    else if (const auto current = document->currentPatchPath(); !current.isEmpty())
        select(QFileInfo(current).path());
    else if (const auto folder = document->templatePatchesPath(); !folder.isEmpty())
        select(folder);
    else if (!parent()->selectedRow())
        select(WsPreferences::userChannelSettingsFolder(WsChannelType::Instrument));  // with the sounds that come along
}

WsBrowserItems WsBrowserPatchList::childrenAtIndex(int)
{
    using settingFolders::fileTag;
    WsBrowserItems items;
    const auto folders =
        WsPreferences::buildSupportFolderListWithDocumentCreateUserFolder("Corvina Patches", true, true);
    // Without folders the row is left out, and the two channel strip rows still appear.
    if (!folders.isEmpty())
        items.append(std::make_shared<WsBrowserFileSystemItem>(parent(),
            WsBrowserFileSystemItem::Configuration {.tag = fileTag, .basePaths = folders, .extensions = {"patch"}}));
    const auto icon = PelionImageFromName("Icon_Folder");
    items.append(std::make_shared<WsBrowserChannelStripSettingsItem>(
        parent(), tr("Audio Channel Strips"), fileTag, icon, WsChannelType::Audio));
    items.append(std::make_shared<WsBrowserChannelStripSettingsItem>(
        parent(), tr("Instrument Channel Strips"), fileTag, icon, WsChannelType::Instrument));
    return items;
}

bool WsBrowserPatchList::action(const WsBrowserRow& row)
{
    const auto path = row.reference.toString();
    // Folders and vanished files also arrive here; they just stay selected. The selection goes
    // back only if an existing file could not be loaded.
    const bool isFile = QFileInfo::exists(path) && !isDirectory(path);
    if (m_patchSelectorController && isFile && !m_patchSelectorController->loadPatch(path))
        parent()->returnSelection();
    return true;
}

WsBrowserItems WsBrowserChannelStripSettingsItem::childrenAtIndex(int)
{
    const auto files = settingFolders::channelStripItem(parent(), m_channelType);
    return files ? WsBrowserItems {files} : WsBrowserItems();
}

bool WsBrowserChannelStripSettingsItem::isEqualWithTagAndReferenceAtIndex(
    int tag, const QVariant& reference, int index)
{
    // With the user's instrument folder as reference, the instrument row matches and the audio row
    // compares its own folders instead. The test for an empty reference keeps it from matching a
    // settings folder that is itself empty.
    const auto folder = reference.toString();
    return WsBrowserItem::isEqualWithTagAndReferenceAtIndex(tag, reference, index)
        || (tag == this->tag() && !folder.isEmpty()
            && (folder == WsPreferences::userChannelSettingsFolder(m_channelType)
                || WsPreferences::channelSettingsFolders(m_channelType).contains(folder)));
}
