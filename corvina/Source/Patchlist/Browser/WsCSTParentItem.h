// The root of the browser of channel strip settings: what was used last, and the folders of settings for the type of the
// channel that is selected in the mixer. Choosing one loads it. Main thread only.
#pragma once

#include <QCoreApplication>

#include "corvina/Source/Mixer/Models/WsChannelType.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserItem.h"

class WsAbstractChannel;

class WsCSTParentItem : public WsBrowserItem {
    Q_DECLARE_TR_FUNCTIONS(WsCSTParentItem)

public:
    static constexpr int recentTag = 102;
    static constexpr int resetTag = 103;

    WsCSTParentItem() : WsBrowserItem(nullptr) {}

    // True for the mixer.
    bool isValidForObject(const QVariant& object) override;
    void reload(const QVariant& object) override;
    bool action(const WsBrowserRow& row) override;
    bool isLeafAtIndex(int /*index*/) override { return false; }
    WsBrowserItems childrenAtIndex(int index) override;

private:
    std::weak_ptr<WsAbstractChannel> m_channel;
    WsChannelType m_channelType = WsChannelType::Audio;
};

// The row "Recent", and the settings in its column.
class WsRecentCSTListItem : public WsBrowserItem {
public:
    using WsBrowserItem::WsBrowserItem;
    bool isLeafAtIndex(int /*index*/) override { return false; }
    WsBrowserItems childrenAtIndex(int index) override;
};

class WsRecentCSTItem : public WsBrowserItem {
public:
    // The settings for channels like the one that is selected in the mixer.
    WsRecentCSTItem(WsBrowserMainController* parent, const QString& title, int tag);
    int count() override { return int(m_recentItems.size()); }
    QVariant selectionReferenceAtIndex(int index) override { return m_recentItems[index]; }
    void updateCellAtIndex(WsBrowserCell& cell, int index) override;
    bool findInItemAtIndex(const QString& text, int index) override;

private:
    QStringList m_recentItems;  // full paths
};
