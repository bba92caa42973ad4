// Recognises automatic key repeats for the whole program. Main thread only.
//
// X11 reports a repeat as a release followed by a press. Qt only recognises it if both have arrived together, which
// often fails on a busy machine. So the X server is told to omit these releases, and a key that is pressed while it is
// held repeats.
#pragma once

#include <QHash>
#include <QKeyEvent>
#include <memory>

class KeyRepeatDetector {
public:
    KeyRepeatDetector();

    // Call it once for each event that a window gets. Returns the event to deliver instead, marked as a repeat, or
    // null.
    std::unique_ptr<QKeyEvent> correctionOf(const QEvent& event);

private:
    void forgetReleasedKeys();

    // When each key was last reported, in milliseconds, by scan code. Each press is offered to shortcuts
    // (ShortcutOverride) before the window gets it.
    using HeldKeys = QHash<quint32, quint64>;
    HeldKeys m_heldKeys;
    HeldKeys m_offeredKeys;
    quint64 m_longestPause = 1000;  // in milliseconds; after it, the release was missed
};
