// Passes error codes from the engine's threads to the host thread, which handles them in CDriver::Idle. Holds up to 15
// codes; further ones are dropped.
#pragma once

#include <array>
#include <atomic>
#include <optional>

#include "kxaudioengine/Engine/EngineTypes.h"

inline namespace kxaudioengine {

class ErrorRing {
public:
    // Reports a code and returns it; 0 is ignored. Real-time safe.
    Long write(Long code);

    // Host thread.
    std::optional<Long> peek() const;
    std::optional<Long> take();
    void clear();

private:
    static constexpr uint32_t kSize = 16;
    std::array<std::atomic<int16_t>, kSize> m_codes {};  // 0: empty
    std::atomic<uint32_t> m_write = 0;
    std::atomic<uint32_t> m_read = 0;
};

}  // namespace kxaudioengine
