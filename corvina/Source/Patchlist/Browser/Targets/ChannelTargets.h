// What a screen control can drive in the channels of the current node. Main thread only.
#pragma once

#include <QCoreApplication>

#include "corvina/Source/Patchlist/Browser/Targets/TargetFolder.h"
#include "corvina/Source/Patchlist/Browser/Targets/TargetRows.h"

class DfPlugIn;

// The channels, each with its parameters, its MIDI input and its plug-ins.
class WsMappingChannelsItem : public TargetFolder {
    Q_DECLARE_TR_FUNCTIONS(WsMappingChannelsItem)

public:
    WsMappingChannelsItem(WsBrowserMainController* parent, const std::shared_ptr<WsAbstractNode>& node, TargetUser user);
    int count() override;
    void updateCellAtIndex(WsBrowserCell& cell, int index) override;
    WsBrowserItems childrenAtIndex(int index) override;

protected:
    bool mayHoldTagAtIndex(int tag, int index) override;

private:
    const std::weak_ptr<WsAbstractNode> m_node;
    const TargetUser m_user;
};

// Level and mute of the sends that are in use. Its tag is the channel's.
class WsMappingChannelsSendsItem : public TargetFolder {
    Q_DECLARE_TR_FUNCTIONS(WsMappingChannelsSendsItem)

public:
    WsMappingChannelsSendsItem(WsBrowserMainController* parent, const QString& title, int tag, const Picture& image,
        const std::shared_ptr<WsAbstractChannel>& channel)
        : TargetFolder(parent, title, tag, image), m_channel(channel)
    {
    }
    WsBrowserItems childrenAtIndex(int index) override;

private:
    const std::weak_ptr<WsAbstractChannel> m_channel;
};

// The plug-ins of a channel, each with its parameters. Its tag is the channel's.
class WsMappingPluginsItem : public TargetFolder {
    Q_DECLARE_TR_FUNCTIONS(WsMappingPluginsItem)

public:
    WsMappingPluginsItem(WsBrowserMainController* parent, int tag, const WsAbstractChannel& channel);
    int count() override { return int(m_plugins.size()); }
    void updateCellAtIndex(WsBrowserCell& cell, int index) override;
    WsBrowserItems childrenAtIndex(int index) override;

protected:
    bool mayHoldTagAtIndex(int tag, int index) override;

private:
    std::shared_ptr<WsBrowserItem> favoritesOf(const DfPlugIn& plugIn, int tag) const;

    QList<std::shared_ptr<DfPlugIn>> m_plugins;
};

// The channels that play loops, each with the plug-ins that do: for the patch selector and the waveform.
class WsMappingLooperChannelsItem : public TargetFolder {
public:
    WsMappingLooperChannelsItem(WsBrowserMainController* parent, const QString& title, TargetUser user);
    int count() override;
    void updateCellAtIndex(WsBrowserCell& cell, int index) override;
    WsBrowserItems childrenAtIndex(int index) override;

private:
    const TargetUser m_user;
};

// The parameters that the user wants to see by their path and name, as WsBrowserDictionaryItem shows them.
QVariantMap plugInParameterTree(const DfPlugIn& plugIn);
