// Tells the echo of feedback from what the player does, for controllers that send back all that they get. Times are in
// microseconds. Any thread; it neither locks nor allocates.
#pragma once

#include <array>
#include <atomic>

#include "corvina/Source/Mappings/WsController.h"

namespace mapping {

class EchoGuard {
public:
    void willSend(const WsController& feedback, uint64_t now);
    // A press that happens to look like an echo must count, so a button or endless knob that has once failed to echo is
    // believed from then on. From a fader, which `isAbsolute`, such a message says nothing new anyway.
    bool isEcho(const WsController& message, bool isAbsolute, uint64_t now);
    // Call on release. True if the press was dropped as an echo by mistake (echoes have no release); this button is not
    // filtered again.
    bool hidPress();
    // Another device may be there now.
    void forget(uint64_t now);

private:
    bool takeEcho(const WsController& message, bool isAbsolute, uint64_t now);
    void expire(uint64_t now);

    std::atomic<uint64_t> m_sentAt = 0;
    std::atomic<int> m_awaited = 0;
    std::array<std::atomic<uint64_t>, 2> m_values {};  // a bit for each that has been sent lately
    std::atomic<bool> m_neverEchoes = false;
    std::atomic<bool> m_isDown = false;  // then an echo hides no press
    std::atomic<bool> m_mayHidePress = false;
};

}  // namespace mapping
