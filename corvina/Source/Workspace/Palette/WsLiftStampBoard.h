// Copies the look of one screen control onto others: "Lift" takes its colours, text options, frame and size, and "Stamp"
// gives them to the selected controls, as far as these have them. There is one board for all concerts. Main thread only.
//
//     auto& board = WsLiftStampBoard::sharedInstance();
//     board.setPluginObjects(controller.selectedObjects());
//     board.stamp();
#pragma once

#include <QList>
#include <QVariantMap>

#include "frameworks/KxCore/ui/JxSingleton.h"

class WsLiftStampBoard : public JxSingleton<WsLiftStampBoard> {
public:
    // The controls for the next lift() or stamp(): see WsPluginFactory::extendedObjectType().
    void setPluginObjects(const QList<QVariantMap>& objects) { m_pluginObjects = objects; }
    // If several controls are selected, lifts from the first one in reading order.
    void lift();
    // One undo step. A control that has no room for the lifted size keeps its own size.
    void stamp();
    bool isStampAvailable() const { return !m_attributes.isEmpty(); }

private:
    friend JxSingleton;
    WsLiftStampBoard() = default;
    void stampSize() const;

    QVariantMap m_attributes;
    QList<QVariantMap> m_pluginObjects;
};
