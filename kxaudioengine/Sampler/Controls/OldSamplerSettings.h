// Converts settings of older samplers, whose controls were different: some of today's modulation slots had their own
// ids.
#pragma once

#include <functional>

#include "kxaudioengine/Sampler/Controls/SamplerValues.h"

inline namespace kxaudioengine {

// Converts the values of one record. Pass them in order.
class OldSamplerSettings {
public:
    using Set = std::function<void(int control, Long value)>;
    OldSamplerSettings(const SamplerValues& values, Set set) : m_values(values), m_set(std::move(set)) {}

    // Converts an old id and value in place. Sets controls directly if one old value affects several. Ignore the result
    // if no control has the new id.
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
    // Values that can only be interpreted together with a later one.
    struct {
        Long id = 0;
        Long value = 0;
        Long secondID = 0;
        Long secondValue = 0;
    } m_kept;
};

}  // namespace kxaudioengine
