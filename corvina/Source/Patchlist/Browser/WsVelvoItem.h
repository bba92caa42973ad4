// The channel strip settings of installed content packs: their libraries, below each its categories, and in these the
// settings. Main thread only.
#pragma once

#include "corvina/Source/Patchlist/Browser/WsBrowserItem.h"
#include "pelionloopbrowser/Packs/VelvoLibrary.h"

class WsVelvoItem : public WsBrowserItem {
public:
    // Without a track type there are no libraries.
    WsVelvoItem(WsBrowserMainController* parent, const QString& title, const QString& trackType);

    int count() override { return int(m_velvos.size()); }
    bool isLeafAtIndex(int /*index*/) override { return false; }
    WsBrowserItems childrenAtIndex(int index) override;
    void updateCellAtIndex(WsBrowserCell& cell, int index) override;
    // Queries the content packs only for a path inside one of them.
    std::shared_ptr<WsBrowserItem> setSelectionWithTagAndReferenceAndReturnPath(
        int tag, const QVariant& reference, WsBrowserPath& path, int* index) override;

private:
    QString m_trackType;
    QStringList m_trackSettingsFolders;
    QList<VelvoLibrary> m_velvos;
};

class WsVelvoCategoryItem : public WsBrowserItem {
public:
    WsVelvoCategoryItem(const WsBrowserItem& parentItem, const QString& trackType, const QString& velvoKeyName);

    int count() override { return int(m_categoryItems.size()); }
    bool isLeafAtIndex(int /*index*/) override { return false; }
    WsBrowserItems childrenAtIndex(int index) override;
    void updateCellAtIndex(WsBrowserCell& cell, int index) override;

private:
    QString m_trackType;
    QString m_velvoKeyName;
    QStringList m_categoryItems;
};

class WsVelvoChannelStripsItem : public WsBrowserItem {
public:
    static constexpr int settingTag = 101;

    WsVelvoChannelStripsItem(const WsBrowserItem& parentItem, const QString& trackType, const QString& category,
        const QString& velvoKeyName);

    int count() override { return int(m_channelStrips.size()); }
    QVariant selectionReferenceAtIndex(int index) override { return m_channelStrips[index]; }
    void updateCellAtIndex(WsBrowserCell& cell, int index) override;
    bool findInItemAtIndex(const QString& text, int index) override;

private:
    QStringList m_channelStrips;
};
