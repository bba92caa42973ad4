// The values of a sampler's controls. The host's thread sets them; the real-time thread takes them over between two
// stretches of sound, and makes of them what it needs.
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
    // A MIDI controller that takes this value now, and after each reset. Controller 0 means none.
    struct alignas(2) PresetController {
        uint8_t number = 0;
        uint8_t value = 0;
        friend bool operator==(const PresetController&, const PresetController&) = default;
    };
    std::atomic<PresetController> presetController { PresetController { 0, 0 } };

    // Counts changes; to be asked before the values are read. Call didChange() after setting one of the words above.
    uint32_t numChanges() const { return m_numChanges.load(std::memory_order_acquire); }
    void didChange() { m_numChanges.fetch_add(1, std::memory_order_release); }

private:
    std::array<Relaxed<Long>, kNumSamplerControls> m_values;
    std::atomic<uint32_t> m_numChanges = 1;
};

}  // namespace kxaudioengine
