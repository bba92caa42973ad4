// The root of the browser of patches: patch files, and the channel strip settings that a patch can be made from.
// Choosing one replaces the selected patch. Main thread only.
#pragma once

#include <QCoreApplication>
#include <QPointer>

#include "corvina/Source/Mixer/Models/WsChannelType.h"
#include "corvina/Source/Patchlist/Browser/WsBrowserItem.h"

class WsPatchListController;

class WsBrowserPatchList : public WsBrowserItem {
    Q_DECLARE_TR_FUNCTIONS(WsBrowserPatchList)

public:
    WsBrowserPatchList() : WsBrowserItem(nullptr) {}

    // True for the patch list.
    bool isValidForObject(const QVariant& object) override;
    void reload(const QVariant& object) override;
    bool action(const WsBrowserRow& row) override;
    bool isLeafAtIndex(int /*index*/) override { return false; }
    WsBrowserItems childrenAtIndex(int index) override;

private:
    QPointer<WsPatchListController> m_patchSelectorController;
};

// A row that opens the settings for channels of one type.
class WsBrowserChannelStripSettingsItem : public WsBrowserItem {
public:
    WsBrowserChannelStripSettingsItem(WsBrowserMainController* parent, const QString& title, int tag,
        const Picture& image, WsChannelType channelType)
        : WsBrowserItem(parent, title, tag, image, title), m_channelType(channelType)
    {
    }
    bool isLeafAtIndex(int /*index*/) override { return false; }
    WsBrowserItems childrenAtIndex(int index) override;
    // The row also stands for the folders that it shows.
    bool isEqualWithTagAndReferenceAtIndex(int tag, const QVariant& reference, int index) override;

private:
    WsChannelType m_channelType;
};
