// Moves the selected controls with the one that is dragged, within the stage; with Shift along one axis only. When
// some are on the panel and some on shelves, these shelves move up and down with them.
#pragma once

#include "corvina/Source/Workspace/Standard/Manipulation/WsPluginManipulate.h"

class WsPluginMove : public WsPluginManipulate {
public:
    WsPluginMove(Control plugin, Controls objects, const WsMouseEvent& event);

protected:
    void continueWithEvent(const WsMouseEvent& event) override;
    QString undoName() const override { return tr("Move Screen Controls"); }
    bool hasChangedSomething() const override;
    std::vector<WsShelfUndoRecord> movedShelves() const override;
    Control dragPlugin() const override;

private:
    // The controls on one shelf that were selected at the press.
    struct ShelfArea {
        std::shared_ptr<WsShelf> shelf;
        QRectF area;
        WsShelfUndoRecord originalRow;
    };

    bool movesWhole(const WsShelf& shelf) const;
    QPointF unrestrictedMousePointForLocation(const QPointF& location) const;
    QPointF snappedDisplacement(const WsMouseEvent& event);
    QPointF withinStage(QPointF displacement) const;
    void place(WsPluginFactory& control, const QPointF& displacement, bool keepsY) const;

    bool m_isMixed = false;
    std::vector<ShelfArea> m_shelfAreas;
    std::shared_ptr<WsShelf> m_originatingShelf;  // on which the pointer moves
};
