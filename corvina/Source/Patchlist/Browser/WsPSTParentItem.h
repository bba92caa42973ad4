// The root of the browser of plug-in settings: the folders of settings for the plug-in that is selected in the mixer, and
// the presets that are built into it. Choosing one loads it. Main thread only.
#pragma once

#include <QCoreApplication>

#include "corvina/Source/Patchlist/Browser/WsBrowserItem.h"

class DfPlugIn;

class WsPSTParentItem : public WsBrowserItem {
    Q_DECLARE_TR_FUNCTIONS(WsPSTParentItem)

public:
    static constexpr int factoryPresetTag = 101;

    WsPSTParentItem() : WsBrowserItem(nullptr) {}

    // True for a DfPlugIn.
    bool isValidForObject(const QVariant& object) override;
    void reload(const QVariant& object) override;
    bool action(const WsBrowserRow& row) override;
    bool isLeafAtIndex(int /*index*/) override { return false; }
    WsBrowserItems childrenAtIndex(int index) override;
    QString textWithoutRows() const override;

private:
    std::weak_ptr<DfPlugIn> m_currentPlugin;
};

// The row "Factory Presets", and the presets in its column. Their references are their numbers.
class WsFactoryPresetListItem : public WsBrowserItem {
public:
    using WsBrowserItem::WsBrowserItem;
    bool isLeafAtIndex(int /*index*/) override { return false; }
    WsBrowserItems childrenAtIndex(int index) override;
};

class WsFactoryPresetItem : public WsBrowserItem {
public:
    using WsBrowserItem::WsBrowserItem;
    // The object is a DfPlugIn.
    void reload(const QVariant& object) override;
    int count() override;
    QVariant selectionReferenceAtIndex(int index) override { return index; }
    void updateCellAtIndex(WsBrowserCell& cell, int index) override;

private:
    std::shared_ptr<DfPlugIn> currentPlugin() const;

    std::weak_ptr<DfPlugIn> m_currentPlugin;
};
