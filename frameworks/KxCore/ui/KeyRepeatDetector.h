// Distinguishes automatic key repeats from real presses and releases, for playing notes with the computer keyboard.
// Main thread only.
//
// X11 reports a repeat as a release followed by a press. Qt only recognises it if both have arrived together, which
// often fails on a busy machine. While a detector exists, the X server omits these releases.
#pragma once

#include <QSet>

#include "frameworks/KxCore/ui/JxKeyCodeConverter.h"

class KeyRepeatDetector {
public:
    KeyRepeatDetector();
    ~KeyRepeatDetector();
    KeyRepeatDetector(const KeyRepeatDetector&) = delete;
    KeyRepeatDetector& operator=(const KeyRepeatDetector&) = delete;

    // Call it exactly once for each press and release.
    bool isRepeat(const QKeyEvent& event);
    // Call it when releases may have been missed.
    void forgetHeldKeys() { m_heldKeys.clear(); }

private:
    QSet<KeyCode> m_heldKeys;
};
