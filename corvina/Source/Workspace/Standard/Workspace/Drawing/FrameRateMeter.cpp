/*
 * Counts frames in draw() and turns the count into a rate in advance(), at most once for each
 * second of added intervals. The text is made at the first rate for which the meter has a size.
 * The lock guards only the pointer: both methods copy it and then work unlocked, so neither waits
 * for the other's work on the text.
 */
#include "corvina/Source/Workspace/Standard/Workspace/Drawing/FrameRateMeter.h"

#include <algorithm>
#include <utility>

#include "corvina/Source/Workspace/Standard/Render/GL/WsGLDeallocHelper.h"
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextAutoSizing.h"

bool FrameRateMeter::advance(double interval, const QPointF& place, const QSizeF& pixels)
{
    m_deltaTime += interval;
    if (m_deltaTime < 1)
        return false;
    // Reading and resetting the count in one step loses no frame drawn meanwhile. 90 frames in 1.5
    // seconds give 60.
    const double frameRateDisplay = m_frame.exchange(0) / std::exchange(m_deltaTime, 0);
    m_peakFrameDisplay = std::max(m_peakFrameDisplay.load(), frameRateDisplay);
    if (pixels.isEmpty())
        return false;

    std::unique_lock lock(m_lock);
    if (!m_fpsMeterText) {
        m_fpsMeterText = std::make_shared<WsTextAutoSizing>(TextureTarget::Rectangle, QSizeF(256, 256));
        m_fpsMeterText->setTextLines(2);
    }
    const auto text = m_fpsMeterText;
    lock.unlock();
    text->setTargetRectTextureSize({place, size}, pixels);
    text->setString(QString::asprintf("%.1f\n%.1f", frameRateDisplay, m_peakFrameDisplay.load()));
    return true;
}

void FrameRateMeter::draw(GLContext& gl)
{
    ++m_frame;
    std::unique_lock lock(m_lock);
    const auto text = m_fpsMeterText;
    lock.unlock();
    if (!text)
        return;
    text->updateInContextObj(gl);
    text->bindAndDrawInContextObj(gl);
}

void FrameRateMeter::freeGL(WsGLDeallocHelper& helper)
{
    const std::lock_guard lock(m_lock);
    helper.addAndReleaseObject(std::move(m_fpsMeterText));
}
