#include "corvina/Source/Mixer/Views/WsChannelStripEditor.h"

#include <QApplication>
#include <QFileDialog>
#include <QFileInfo>
#include <QRegularExpression>
#include <utility>

#include "corvina/Source/Controllers/WsDocument.h"
#include "corvina/Source/Controllers/WsPreferences.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/UI/Menus/MenuItems.h"
#include "corvina/Source/UI/Menus/WsRadioMenu.h"
#include "platform/ui/Alert.h"

void WsChannelStripEditor::setSoloedExclusively(bool soloed, bool exclusively)
{
    m_channel->setSoloed(soloed);
    const auto node = exclusively && m_channel->document() ? m_channel->document()->currentNode() : nullptr;
    if (!node)
        return;
    for (const auto& other : node->channels())
        if (other != m_channel)
            other->setSoloed(false);
}

std::unique_ptr<QMenu> WsChannelStripEditor::plugInMenuForSlot(int slot) const
{
    auto menu = std::make_unique<WsRadioMenu>();
    const auto current = m_channel->currentPlugInForSlot(slot);
    const auto add = [&](const QString& title, const std::shared_ptr<DfPlugIn>& plugIn) {
        return addMenuItem(*menu, title, plugIn ? plugIn->catalogueIndex() : -1,
            [channel = m_channel, slot, plugIn](QAction*) { channel->setCurrentPlugInForSlot(plugIn, slot); });
    };
    menu->setSelectedItem(add(tr("No Plug-in"), nullptr));
    menu->addSeparator();
    for (const auto& plugIn : m_channel->sortedPlugInsFromSlot(slot)) {
        auto* item = add(plugIn->menuName(), plugIn);
        if (current && current->catalogueIndex() == plugIn->catalogueIndex()
            && current->menuName() == plugIn->menuName())
            menu->setSelectedItem(item);
    }
    return menu;
}

std::unique_ptr<QMenu> WsChannelStripEditor::settingMenuForSlot(int slot) const
{
    auto menu = std::make_unique<WsRadioMenu>();
    const auto plugIn = m_channel->currentPlugInForSlot(slot);
    if (!plugIn)
        return menu;
    const auto load = [channel = m_channel, slot](const QString& path) {
        const auto name = QFileInfo(path).completeBaseName();
        if (!channel->loadSettingFromFileForSlot(path, slot))
            Alert(Alert::Warning, tr("“%1” could not be loaded.").arg(name)).runModal();
    };
    auto paths = plugIn->settingPaths();
    if (plugIn->isSampler())
        paths += WsPreferences::buildSupportFileListWithDocument(WsPreferences::samplerInstrumentFolderName, true)
                     .filter(QRegularExpression("\\.ovt$"));
    for (const auto& path : std::as_const(paths)) {
        auto* item = addMenuItem(
            *menu, QFileInfo(path).completeBaseName(), 0, [load, path](QAction*) { load(path); });
        if (path == plugIn->fullSettingPath())
            menu->setSelectedItem(item);
    }
    menu->addSeparator();
    addMenuItem(*menu, tr("Load…"), 0, [load, plugIn](QAction*) {
        const auto path = QFileDialog::getOpenFileName(
            QApplication::activeWindow(), tr("Load"), plugIn->fullSettingPath());
        if (!path.isEmpty())
            load(path);
    });
    return menu;
}
