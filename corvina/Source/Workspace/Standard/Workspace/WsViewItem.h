// An object that the calculate tick updates: a screen control, a plate or a shelf. Called on the calculate thread, or
// on the main thread during a resize, inside the tick's render group and with the view items locked for reading.
#pragma once

#include "corvina/Source/Workspace/Standard/Workspace/Events/LiveClickEventHandlerProtocol.h"

struct WsMatrix;

class WsViewItem : public LiveClickEventHandlerProtocol {
public:
    // Called only in a tick for which WsStandardWorkspace::setNeedsCalculate() was called.
    virtual bool needsCalculate() const { return false; }
    // Fills the item's render items and queues them. `interval` is the time since the last tick in seconds, `transform`
    // the model-view matrix of the stage. With `regenerate`, all items must be queued, even if they have not changed.
    virtual void calculateDynamicsWithIntervalTransformMatrixRegenerate(
        double /*interval*/, const WsMatrix& /*transform*/, bool /*regenerate*/)
    {
    }

protected:
    ~WsViewItem() = default;
};
