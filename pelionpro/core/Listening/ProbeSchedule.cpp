#include "pelionpro/core/Listening/ProbeSchedule.h"

#include <algorithm>

#include "pelionpro/core/Listening/FeedbackDetector.h"
#include "pelionpro/core/Listening/ListeningThread.h"

namespace pelion {

// The detector itself finds a howl that stays at the limit of the input, but not while probes move it.
bool ProbeSchedule::isLeftToDetector(const FeedbackDetector& detector) const
{
    constexpr int settling = 6;  // calls after a probe
    const int atLimit = detector.callsAtLimit();
    return atLimit > 0 && std::min(atLimit, m_undisturbed - settling) < FeedbackDetector::kMostCallsAtLimit;
}

bool ProbeSchedule::isDue(const FeedbackDetector& detector, bool isProbing)
{
    constexpr int shortestPause = 5;
    constexpr int longestPause = 30 * ListeningThread::kCallsPerSecond;
    m_undisturbed = isProbing ? 0 : std::min(m_undisturbed + 1, longestPause);
    if (detector.steadyTone() == 0) {
        m_wait = 0;
        m_pause = shortestPause;
        return false;
    }
    if (isProbing)
        return false;
    if (m_wait > 0) {
        --m_wait;
        return false;
    }
    if (isLeftToDetector(detector))
        return false;
    m_wait = m_pause;
    m_pause = std::min(2 * m_pause, longestPause);
    return true;
}

}  // namespace pelion
