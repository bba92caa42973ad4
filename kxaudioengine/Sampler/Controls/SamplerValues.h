// The values of a sampler's controls. Set on the host thread; the real-time thread applies changes between two segments
// of sound.
#pragma once

#include <array>
#include <atomic>

#include "kxaudioengine/Engine/Handoff/Relaxed.h"
#include "kxaudioengine/Sampler/Controls/SamplerControls.h"

inline namespace kxaudioengine {

class SamplerValues {
public:
    Long operator[](int control) const { return m_values[size_t(control)]; }
    Long ofSlot(int slot, SlotControl control) const { return (*this)[slotControl(slot, control)]; }
    void set(int control, Long value)
    {
        m_values[size_t(control)] = value;
        m_numChanges.fetch_add(1, std::memory_order_release);
    }

    Relaxed<float> tempo = 120.0F;
    Relaxed<Long> velocityCurve = 0;  // see CalcVelocityTable
    // A MIDI controller with its preset value, which is applied now and after each controller reset. Controller 0:
    // none.
    struct alignas(2) PresetController {
        uint8_t number = 0;
        uint8_t value = 0;
        friend bool operator==(const PresetController&, const PresetController&) = default;
    };
    std::atomic<PresetController> presetController { PresetController { 0, 0 } };

    // The number of changes; read it before the values. Call didChange() after setting any of the members above.
    uint32_t numChanges() const { return m_numChanges.load(std::memory_order_acquire); }
    void didChange() { m_numChanges.fetch_add(1, std::memory_order_release); }

private:
    std::array<Relaxed<Long>, kNumSamplerControls> m_values;
    std::atomic<uint32_t> m_numChanges = 1;
};

}  // namespace kxaudioengine
