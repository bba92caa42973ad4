// The engine's sound buffers. Their size is counted for the host's memory display.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "kxaudioengine/Engine/EngineTypes.h"

// Total size of all engine buffers in bytes. Thread-safe.
int64_t engineMemoryInUse();

inline namespace kxaudioengine {

// A zeroed buffer of floats, aligned for SIMD; empty if the allocation has failed.
class SoundBuffer {
public:
    SoundBuffer() = default;
    explicit SoundBuffer(Long frames);

    explicit operator bool() const { return m_data != nullptr; }
    float* data() const { return m_data.get(); }
    Long size() const { return m_data.get_deleter().frames; }
    void clear();

private:
    struct Free {
        Long frames;
        void operator()(float* data) const;
    };
    std::unique_ptr<float[], Free> m_data { nullptr, Free { 0 } };
};

}  // namespace kxaudioengine
