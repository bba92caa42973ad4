// When to probe whether the steady tone of an input is a howl. A tone that was none is probed again, but less and less
// often.
#pragma once

namespace pelion {

class FeedbackDetector;

class ProbeSchedule {
public:
    // Call it 30 times a second, with `isProbing` while any channel of the input is probed. Returns true if the tone
    // that the detector hears is to be probed now.
    bool isDue(const FeedbackDetector& detector, bool isProbing);

private:
    bool isLeftToDetector(const FeedbackDetector& detector) const;

    // In calls
    int m_wait = 0;
    int m_pause = 0;
    int m_undisturbed = 0;  // since the last probe
};

}  // namespace pelion
