/*
 * Carries out what a strip asks of its channel where one call is not enough: soloing it alone, and
 * building the menus of a slot. Menus are built from the channel's state at the time of the call.
 * Their actions hold the channel and not the editor, so they still work if the editor is gone
 * before an item is chosen.
 */
#include "corvina/Source/Mixer/Views/WsChannelStripEditor.h"

#include <QApplication>
#include <QFileDialog>
#include <QFileInfo>

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Views/PlugInMenu.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/UI/Menus/MenuItems.h"
#include "corvina/Source/UI/Menus/WsRadioMenu.h"
#include "platform/ui/Alert.h"

void WsChannelStripEditor::setSoloedExclusively(bool soloed, bool exclusively)
{
    m_channel->setSoloed(soloed);
    // The channel itself is set before this, so without a document or current node a plain solo
    // remains. An exclusive call with `soloed` false leaves no other channel of the node soloed
    // either.
    const auto node = exclusively && m_channel->document() ? m_channel->document()->currentNode() : nullptr;
    if (!node)
        return;
    for (const auto& other : node->channels())
        if (other != m_channel)
            other->setSoloed(false);
}

std::unique_ptr<QMenu> WsChannelStripEditor::plugInMenuForSlot(int slot) const
{
    return newPlugInMenu(m_channel->sortedPlugInsFromSlot(slot), m_channel->currentPlugInForSlot(slot),
        [channel = m_channel, slot](const auto& plugIn) { channel->setCurrentPlugInForSlot(plugIn, slot); });
}

std::unique_ptr<QMenu> WsChannelStripEditor::settingMenuForSlot(int slot) const
{
    auto menu = std::make_unique<WsRadioMenu>();
    const auto plugIn = m_channel->currentPlugInForSlot(slot);
    // An empty slot gives a menu without items, not null, as the strip uses the result unchecked.
    if (!plugIn)
        return menu;
    const auto load = [channel = m_channel, slot](const QString& path) {
        const auto name = QFileInfo(path).completeBaseName();
        if (!channel->loadSettingFromFileForSlot(path, slot))
            Alert(Alert::Warning, tr("“%1” could not be loaded.").arg(name)).runModal();
    };
    for (const auto& path : plugIn->settingPaths()) {
        auto* item = addMenuItem(
            *menu, QFileInfo(path).completeBaseName(), 0, [load, path](QAction*) { load(path); });
        if (path == plugIn->fullSettingPath())
            menu->setSelectedItem(item);
    }
    menu->addSeparator();
    addMenuItem(*menu, tr("Load…"), 0, [load, plugIn](QAction*) {
        // The dialog starts at the current setting. Cancelling it gives an empty path and changes
        // nothing.
        const auto path = QFileDialog::getOpenFileName(
            QApplication::activeWindow(), tr("Load"), plugIn->fullSettingPath());
        if (!path.isEmpty())
            load(path);
    });
    return menu;
}
