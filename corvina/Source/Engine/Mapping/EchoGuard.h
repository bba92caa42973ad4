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
    // A press soon after feedback looks like an echo. So buttons are only filtered while the controller does echo.
    bool takeEcho(const WsController& message, bool isButton, uint64_t now);
    // Starts afresh: the controller was just switched on, or another one may be connected now.
    void forget(uint64_t now);

private:
    void expire(uint64_t now);

    std::atomic<int> m_awaited = 0;
    std::atomic<uint64_t> m_awaitedSince = 0;
    std::array<std::atomic<uint64_t>, 2> m_values {};  // a bit for each value that was sent since then
    std::atomic<bool> m_isSilent = false;              // an echo has not come
};

}  // namespace mapping
