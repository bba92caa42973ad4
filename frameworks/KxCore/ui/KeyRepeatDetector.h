// Recognises automatic key repeats for the whole program. Main thread only.
//
// X11 reports a repeat as a release followed by a press. Qt only recognises it if both have arrived together, which
// often fails on a busy machine. So the X server is told to omit these releases, and a key that is pressed while it is
// held repeats.
#pragma once

#include <QKeyEvent>
#include <QSet>
#include <memory>

class KeyRepeatDetector {
public:
    KeyRepeatDetector();

    // Call it once for each event that a window gets. Returns the event to deliver instead, marked as a repeat, or
    // null.
    std::unique_ptr<QKeyEvent> correctionOf(const QEvent& event);

private:
    void forgetReleasedKeys();

    // Scan codes. Each press is offered to shortcuts (ShortcutOverride) before the window gets it.
    QSet<quint32> m_heldKeys;
    QSet<quint32> m_offeredKeys;
};
