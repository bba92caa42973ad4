// The engine's sound buffers. Their size is counted for the host's memory display.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "kxaudioengine/Engine/EngineTypes.h"

// Bytes of all engine buffers of the process. Thread-safe.
int64_t engineMemoryInUse();

inline namespace kxaudioengine {

// A cleared buffer of floats, aligned for vector code; empty when there was no memory for it.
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
