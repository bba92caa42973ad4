// Tells echoes of our feedback from the player's own moves, for controllers that send back what they receive. Times are
// in microseconds. Any thread, real-time safe.
#pragma once

#include <array>
#include <atomic>

#include "corvina/Source/Mappings/WsController.h"

namespace mapping {

class EchoGuard {
public:
    void willSend(const WsController& feedback, uint64_t now);
    // A real press can look like an echo. So a button or endless knob that has once failed to echo is not filtered
    // again, unless it comes up without having been down, which is surely an echo. For a fader (`isAbsolute`) filtering
    // is harmless until it moves: the message repeats a known position.
    bool takeEcho(const WsController& message, bool isAbsolute, uint64_t now);
    // Call on release. True if the press was dropped as an echo by mistake (echoes have no release); this button is not
    // filtered again. A controller that restarts also sends a release, but usually long after the last echo.
    bool hidPress(uint64_t now);
    // Starts afresh, as another device may be connected now.
    void forget(uint64_t now);

private:
    bool takeAwaited(const WsController& message, bool isAbsolute, uint64_t now);
    void expire(uint64_t now);

    std::atomic<uint64_t> m_sentAt = 0;
    std::atomic<int> m_awaited = 0;
    std::array<std::atomic<uint64_t>, 2> m_values {};  // a bit for each value that was sent recently
    std::atomic<bool> m_neverEchoes = false;
    std::atomic<bool> m_isDown = false;  // while down, an echo cannot hide a press
    std::atomic<uint64_t> m_hiddenPressEnds = 0;  // at the latest; 0 if no press can have been dropped
};

}  // namespace mapping
