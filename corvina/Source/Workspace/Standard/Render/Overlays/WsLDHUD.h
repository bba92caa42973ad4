// The heads-up display: the tuner, which takes the place of the layout while it is switched on. It is not part of the
// render tree, but draws itself; WsLDHUD never draws and calculates it at the same time.
#pragma once

#include <functional>
#include <memory>
#include <mutex>

class GLContext;
class WsGLRenderer;
struct WsMatrix;

// The interface of what the heads-up display can show.
class WsHUDObject {
public:
    virtual ~WsHUDObject() = default;

    // The calculate thread. The interval is in seconds.
    virtual void calculateDynamicsWithIntervalTransformMatrixRegenerate(
        double interval, const WsMatrix& transform, bool regenerate) = 0;
    // The draw thread.
    virtual void draw(GLContext& gl, WsGLRenderer& renderer) = 0;
};

class WsLDHUD {
public:
    // Returns null when it fails.
    using MakeTuner = std::function<std::shared_ptr<WsHUDObject>()>;

    // Creates the tuner on the first call; a failure is logged and not retried. Main thread, before the display is
    // shown.
    void initHUD(const MakeTuner& makeTuner);
    // Releases the tuner for good, while it can still pass its names to the WsGLDeallocHelper.
    void teardown();

    // Both do nothing without a tuner.
    void calculateWithIntervalTransformMatrixRegenerate(double interval, const WsMatrix& transform, bool regenerate);
    void drawInContext(GLContext& gl, WsGLRenderer& renderer);

private:
    bool m_didInit = false;
    std::mutex m_lock;
    std::shared_ptr<WsHUDObject> m_tuner;
};
