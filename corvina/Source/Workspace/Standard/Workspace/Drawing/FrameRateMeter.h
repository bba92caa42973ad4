// Shows the frames of the last second, and the most so far, in the stage's lower right corner (preference "fpsMeter").
#pragma once

#include <QRectF>
#include <atomic>
#include <memory>
#include <mutex>

class GLContext;
class WsGLDeallocHelper;
class WsTextAutoSizing;

class FrameRateMeter {
public:
    static constexpr QSizeF size {100, 100};  // in units of the stage

    // Called in each tick, with the seconds since the last one, the meter's place on the stage and its size in pixels.
    // Returns true when there is a new text to draw, once a second.
    bool advance(double interval, const QPointF& place, const QSizeF& pixels);

    // Any thread.
    void resetPeak() { m_peakFrameDisplay = 0; }

    // The thread that has the context. Drawing counts the frame, and uses the caller's program and matrix.
    void draw(GLContext& gl);
    void freeGL(WsGLDeallocHelper& helper);

private:
    std::mutex m_lock;  // for the pointer
    std::shared_ptr<WsTextAutoSizing> m_fpsMeterText;
    std::atomic<int> m_frame = 0;
    double m_deltaTime = 0;
    std::atomic<double> m_peakFrameDisplay = 0;
};
