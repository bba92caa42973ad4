// Recognises automatic key repeats that Qt reports as new presses.
//
// X11 reports a repeat as a release and a press at the same time. Qt only recognises it if both have arrived together,
// which often fails on a busy machine. While a KeyRepeatDetector exists, these releases are omitted, and Qt recognises
// no repeat.
#pragma once

#include <QKeyEvent>
#include <memory>
#include <optional>

class KeyRepeats {
public:
    // Call it once for each event that a window gets. Returns the event to deliver instead, or null.
    std::unique_ptr<QKeyEvent> correctionOf(const QEvent& event);

private:
    quint32 m_key = 0;                     // the scan code of the last event; 0 if releases may have been missed
    std::optional<quint64> m_releaseTime;  // not set while the key is held
};
