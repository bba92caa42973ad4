// Settings shared by several zones, and the conditions under which they play.
#pragma once

#include "kxaudioengine/Sampler/Instrument/CSamplerObject.h"

class CSamplerGroup : public CSamplerObject {
public:
    static constexpr SamplerType kType = kSamplerGroup;

    // With `source`, copies its settings, and its name unless that is the default name. The source records the copy in
    // copyReference.
    explicit CSamplerGroup(Long id, CSamplerGroup* source = nullptr);

    std::span<uint8_t> GetData() override { return { reinterpret_cast<uint8_t*>(&data), sizeof data }; }
    std::optional<std::vector<uint8_t>> CopySerialization() const override;
    std::string CopyDescription() const override;

    // Updates selectMask, in which bit n is set if condition SelectBy n is used.
    void CompileSelectByBitMask();

    // Clamps settings from files to their valid ranges, on which other code relies.
    void repair();

    SamplerGroup data;
    uint32_t selectMask = 0;
    CSamplerGroup* linked = nullptr;  // next group of a chain; owned by the instrument
    // The `reference` of the last copy of this group, for copying zones together with their groups.
    Long copyReference = 0;

    // ---- Offered: Corvina does not call these ----

    // Like those of CSamplerZone.
    static void CallParameterGetter(CSamplerGroup* group, uint32_t code, Long* value);
    static void CallParameterSetter(CSamplerGroup* group, uint32_t code, const Long* value);
    // Loads serialised data. Returns false, and changes nothing, if they are damaged.
    bool SetContentWithSerialization(std::span<const uint8_t> serialization, bool asCopy);
};
