// What the calculate tick advances: screen controls, plates and shelves. Called on the calculate thread, or on the main
// thread during a resize, inside the tick's render group and with the view items locked for reading.
#pragma once

#include "corvina/Source/Workspace/Standard/Workspace/Events/LiveClickEventHandlerProtocol.h"

struct WsMatrix;

class WsViewItem : public LiveClickEventHandlerProtocol {
public:
    // Asked only in a tick before which somebody has called WsStandardWorkspace::setNeedsCalculate().
    virtual bool needsCalculate() const { return false; }
    // Fills the item's render items and queues them. `interval` is the time since the last tick in seconds, `transform`
    // the model-view matrix of the stage. With `regenerate` all must be queued anew, changed or not.
    virtual void calculateDynamicsWithIntervalTransformMatrixRegenerate(
        double /*interval*/, const WsMatrix& /*transform*/, bool /*regenerate*/)
    {
    }

protected:
    ~WsViewItem() = default;
};
