// How the engine's threads report errors to the host's thread, which acts on them in CDriver::Idle. Keeps 15 codes;
// more are dropped.
#pragma once

#include <array>
#include <atomic>
#include <optional>

#include "kxaudioengine/Engine/EngineTypes.h"

inline namespace kxaudioengine {

class ErrorRing {
public:
    // Reports a code and answers it; 0 is no error. From any thread, playing ones too.
    Long write(Long code);

    // Host's thread.
    std::optional<Long> peek() const;
    std::optional<Long> take();
    void clear();

private:
    static constexpr uint32_t kSize = 16;
    std::array<std::atomic<int16_t>, kSize> m_codes {};  // 0: nothing there yet
    std::atomic<uint32_t> m_write = 0;
    std::atomic<uint32_t> m_read = 0;
};

}  // namespace kxaudioengine
