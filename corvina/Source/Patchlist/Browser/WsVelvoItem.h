// The channel strip settings of installed content packs: their libraries, below each its categories, and in these the
// settings. Main thread only.
#pragma once

#include "corvina/Source/Patchlist/Browser/WsBrowserItem.h"

// What these items ask of the content packs.
// TODO(DfVelvoManager): derive it from this, and have it call setShared() when it is made.
class VelvoSettings {
public:
    virtual ~VelvoSettings() = default;
    // Null without a manager of content packs.
    static VelvoSettings* shared() { return s_shared; }
    static void setShared(VelvoSettings* settings) { s_shared = settings; }

    // The track type is that of WsPreferences::velvoChannelSettingsFolderName(). Libraries are records that only the
    // manager knows.
    virtual QStringList allTrackSettingsFoldersForTrackType(const QString& trackType) = 0;
    virtual QVariantList sortedInstrumentLibrariesForTrackType(const QString& trackType) = 0;
    virtual QString velvoDisplayNameOfLibrary(const QVariant& library) = 0;
    virtual QString velvoKeyNameOfLibrary(const QVariant& library) = 0;
    virtual QStringList categoryNamesForTrackTypeAndVelvoKeyName(const QString& trackType, const QString& keyName) = 0;
    // Full paths.
    virtual QStringList channelStripsForTrackTypeAndCategoryAndVelvoKeyName(
        const QString& trackType, const QString& category, const QString& keyName) = 0;

private:
    inline static VelvoSettings* s_shared = nullptr;
};

class WsVelvoItem : public WsBrowserItem {
public:
    // Without a track type there are no libraries.
    WsVelvoItem(WsBrowserMainController* parent, const QString& title, const QString& trackType);

    int count() override { return int(m_velvos.size()); }
    bool isLeafAtIndex(int /*index*/) override { return false; }
    WsBrowserItems childrenAtIndex(int index) override;
    void updateCellAtIndex(WsBrowserCell& cell, int index) override;
    // Only asks the packs for a path that lies in one.
    std::shared_ptr<WsBrowserItem> setSelectionWithTagAndReferenceAndReturnPath(
        int tag, const QVariant& reference, WsBrowserPath& path, int* index) override;

private:
    QString m_trackType;
    QStringList m_trackSettingsFolders;
    QVariantList m_velvos;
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
