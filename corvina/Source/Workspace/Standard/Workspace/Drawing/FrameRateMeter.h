// Counts the frames of each second, for the preference "fpsMeter".
#pragma once

#include <QString>
#include <algorithm>
#include <atomic>
#include <optional>

class FrameRateMeter {
public:
    // The draw thread.
    void countFrame() { ++m_frame; }

    // The tick, with the seconds since the last one. Once a second it returns a new text: the rate, and the highest yet.
    std::optional<QString> advance(double interval)
    {
        m_deltaTime += interval;
        if (m_deltaTime < 1)
            return std::nullopt;
        const double frameRateDisplay = m_frame.exchange(0) / m_deltaTime;
        m_peakFrameDisplay = std::max(m_peakFrameDisplay, frameRateDisplay);
        m_deltaTime = 0;
        return QString::asprintf("%.1f\n%.1f", frameRateDisplay, m_peakFrameDisplay);
    }

private:
    std::atomic<int> m_frame = 0;
    double m_deltaTime = 0;
    double m_peakFrameDisplay = 0;
};
