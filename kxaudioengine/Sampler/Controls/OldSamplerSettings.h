// Settings of older samplers, which had other controls: some of what now are modulation slots had ids of their own.
#pragma once

#include <functional>

#include "kxaudioengine/Sampler/Controls/SamplerValues.h"

inline namespace kxaudioengine {

// Reads the values of one record, in their order.
class OldSamplerSettings {
public:
    using Set = std::function<void(int control, Long value)>;
    OldSamplerSettings(const SamplerValues& values, Set set) : m_values(values), m_set(std::move(set)) {}

    // Turns an old id and its value into present ones, and sets controls for which one value is not enough. Ids that no
    // control has afterwards mean nothing.
    void ConvertOldControlValue(Long& id, Long& value);

private:
    void keep(Long id, Long value);
    void keepSecond(Long id, Long value);
    bool isKept(Long first, Long second) const { return m_kept.id == first && m_kept.secondID == second; }
    void setSlot(int slot, SlotControl control, Long value) { m_set(slotControl(slot, control), value); }
    Long lfoSource() const;
    void convertPan(Long& id, Long& value);
    void convertOldMatrix(Long id, Long value);

    const SamplerValues& m_values;
    const Set m_set;
    // Values that mean something only together with a later one.
    struct {
        Long id = 0;
        Long value = 0;
        Long secondID = 0;
        Long secondValue = 0;
    } m_kept;
};

}  // namespace kxaudioengine
