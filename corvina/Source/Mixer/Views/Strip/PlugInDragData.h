// The data of a plug-in that is dragged from a slot of a channel strip. Only strips in the same window accept it. Main
// thread only.
#pragma once

#include <QMimeData>
#include <QPointer>

#include "corvina/Source/Mixer/Views/Strip/WsChannelStripView.h"

class PlugInDragData : public QMimeData {
    Q_OBJECT
public:
    static constexpr QLatin1StringView type {"Channel Strip Insert"};

    PlugInDragData(WsChannelStripView& strip, int slot);

    // Null if the mixer shows other strips now. The former ones are hidden, and deleted when the drag has ended.
    WsChannelStripView* strip() const { return m_strip && !m_strip->isHidden() ? m_strip.data() : nullptr; }
    int slot() const { return m_slot; }

private:
    QPointer<WsChannelStripView> m_strip;
    const int m_slot;
};
