// An animation from 0 to 1 that calls its delegate to draw each step. Main thread only.
#pragma once

#include <QVariantAnimation>
#include <functional>

class WsGLAnimationCallback : public QVariantAnimation {
public:
    WsGLAnimationCallback()
    {
        setStartValue(0.0F);
        setEndValue(1.0F);
    }

    void setDelegate(std::function<void()> animateFrame) { m_animateFrame = std::move(animateFrame); }
    float currentProgress() const { return currentValue().toFloat(); }
    void setCurrentProgress(float progress) { setCurrentTime(qRound(progress * float(duration()))); }

protected:
    void updateCurrentTime(int milliseconds) override
    {
        QVariantAnimation::updateCurrentTime(milliseconds);
        if (m_animateFrame)
            m_animateFrame();
    }

private:
    std::function<void()> m_animateFrame;
};
