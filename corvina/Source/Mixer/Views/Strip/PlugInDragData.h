// What the drag of a plug-in from a channel strip's slot carries. Only strips of the same window take it. Main thread only.
#pragma once

#include <QMimeData>
#include <QPointer>

#include "corvina/Source/Mixer/Views/Strip/WsChannelStripView.h"

class PlugInDragData : public QMimeData {
    Q_OBJECT
public:
    static constexpr QLatin1StringView type {"Channel Strip Insert"};

    PlugInDragData(WsChannelStripView& strip, int slot);

    // Null once the mixer shows other strips.
    WsChannelStripView* strip() const { return m_strip; }
    int slot() const { return m_slot; }

private:
    QPointer<WsChannelStripView> m_strip;
    const int m_slot;
};
