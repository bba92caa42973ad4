// Changes a channel for its strip in the mixer. Each change can be undone. Main thread only.
#pragma once

#include <QCoreApplication>
#include <memory>

#include "corvina/Source/Mixer/Models/WsAbstractChannel.h"

class QMenu;

class WsChannelStripEditor {
    Q_DECLARE_TR_FUNCTIONS(WsChannelStripEditor)

public:
    explicit WsChannelStripEditor(const std::shared_ptr<WsAbstractChannel>& channel) : m_channel(channel) {}

    void setVolume(qint32 volume) { m_channel->setLongVolume(volume); }
    void setPan(int pan) { m_channel->setIntPan(pan); }
    void setMuted(bool muted) { m_channel->setMuted(muted); }
    // `exclusively`: no other channel of the current node is soloed any more.
    void setSoloedExclusively(bool soloed, bool exclusively);
    void setName(const QString& name) { m_channel->setName(name); }

    // Menus that the strip shows: what the slot can hold, and the sounds of the instrument in it.
    std::unique_ptr<QMenu> plugInMenuForSlot(int slot) const;
    std::unique_ptr<QMenu> settingMenuForSlot(int slot) const;

private:
    std::shared_ptr<WsAbstractChannel> m_channel;
};
