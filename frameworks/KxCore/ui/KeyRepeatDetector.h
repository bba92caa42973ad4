// Tells the repeats of a held key from presses and releases, for whoever plays notes with keys. Main thread only.
//
// X11 repeats a key as a release and a press, and Qt only knows such a pair if both have arrived when it looks at the
// first; on a busy machine it often does not. While a detector lives, the server leaves those releases out.
#pragma once

#include <QSet>

#include "frameworks/KxCore/ui/JxKeyCodeConverter.h"

class KeyRepeatDetector {
public:
    KeyRepeatDetector();
    ~KeyRepeatDetector();
    KeyRepeatDetector(const KeyRepeatDetector&) = delete;
    KeyRepeatDetector& operator=(const KeyRepeatDetector&) = delete;

    // Called once for each press and each release.
    bool isRepeat(const QKeyEvent& event);
    // Called when releases may get lost.
    void forgetHeldKeys() { m_heldKeys.clear(); }

private:
    QSet<KeyCode> m_heldKeys;
};
