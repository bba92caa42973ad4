// The state behind WsShelf, for the source files that implement it.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Items/WsRTShelfItem.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"

struct WsShelf::Lines {
    // The guides may differ from those in the item.
    std::atomic<bool> linesChanged = true;
    // Where the item that is being dragged onto the stage would be dropped.
    Guarded<std::optional<QPointF>> hitPoint;

    // Guards the members below. Lock order: the view items' lock and the key elements' lock come before this one.
    std::mutex lock;
    WsRTShelfItem shelfItem;
    bool hasBeenInserted = false;
    QRectF lastTryRect;
    QSizeF lastDrawSize;
    float oldCurrHeight = 0;
};

// The drag of an edge, from press to release. Used only by the thread that delivers these events.
struct WsShelf::Gesture {
    std::atomic<WsShelfManipulation> manipulation = WsShelfManipulation::None;
    float startRotationAngle = 0;  // the true angle

    // A rotation: from the pointer to the row, in blocks.
    float startDragDelta = 0;

    // A move. If the shelf takes the row of another shelf, that one waits on the row that this shelf has left, until
    // this shelf moves on. A shelf that is being dragged onto the stage never takes the row of another.
    bool takesRows = false;
    float oldRow = 0;
    bool didRecordAngle = false;
    std::weak_ptr<WsShelf> otherShelf;
    float lastReplacedRow = 0;
    float otherShelfRow = 0;
};
