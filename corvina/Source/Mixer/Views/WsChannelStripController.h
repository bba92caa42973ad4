// What a strip of the mixer shows and changes: a channel. Main thread only.
#pragma once

#include "corvina/Source/Mixer/Views/WsChannelStripEditor.h"

class WsChannelStripController {
public:
    explicit WsChannelStripController(const std::shared_ptr<WsAbstractChannel>& channel)
        : m_channel(channel), m_editor(channel)
    {
    }

    const std::shared_ptr<WsAbstractChannel>& channel() const { return m_channel; }
    WsChannelStripEditor& currentEditor() { return m_editor; }

    // The name of the loaded setting; empty without one.
    QString channelStripTitle() const;
    // The place in the node or, for channels that have none, their label where the name does not say it already.
    QString numberString() const;

private:
    std::shared_ptr<WsAbstractChannel> m_channel;
    WsChannelStripEditor m_editor;
};
