// The state behind WsShelf, for the files that define it.
#pragma once

#include "corvina/Source/Workspace/Standard/Render/Items/WsRTShelfItem.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsShelf.h"

struct WsShelf::Lines {
    // The guides may be others than those in the item.
    std::atomic<bool> linesChanged = true;
    // Where the item that is being dragged onto the stage would land.
    Guarded<std::optional<QPointF>> hitPoint;

    // For the rest. The view items' lock and the key elements' come before it.
    std::mutex lock;
    WsRTShelfItem shelfItem;
    bool hasBeenInserted = false;
    QRectF lastTryRect;
    QSizeF lastDrawSize;
    float oldCurrHeight = 0;
};

// From a press on an edge to the release. Of the thread that delivers these.
struct WsShelf::Gesture {
    std::atomic<WsShelfManipulation> manipulation = WsShelfManipulation::None;
    float startRotationAngle = 0;  // the true one

    // A rotation: from the pointer to the row, in blocks.
    float startDragDelta = 0;

    // A move. The shelf whose row it has taken waits on its old one, until it moves on. A shelf that is being dragged
    // onto the stage takes nobody's row.
    bool takesRows = false;
    float oldRow = 0;
    bool didRecordAngle = false;
    std::weak_ptr<WsShelf> otherShelf;
    float lastReplacedRow = 0;
    float otherShelfRow = 0;
};
