// Settings that many zones have in common, and what must hold for them to play.
#pragma once

#include "kxaudioengine/Sampler/Instrument/CSamplerObject.h"

class CSamplerGroup : public CSamplerObject {
public:
    static constexpr SamplerType kType = kSamplerGroup;

    // A copy has the source's settings and its name, unless that was only the default one. The source notes the copy.
    explicit CSamplerGroup(Long id, CSamplerGroup* source = nullptr);

    // As those of CSamplerZone.
    static void CallParameterGetter(CSamplerGroup* group, uint32_t code, Long* value);
    static void CallParameterSetter(CSamplerGroup* group, uint32_t code, const Long* value);

    std::span<uint8_t> GetData() override { return { reinterpret_cast<uint8_t*>(&data), sizeof data }; }
    std::optional<std::vector<uint8_t>> CopySerialization() const override;
    std::string CopyDescription() const override;
    // Takes over a serialization. False, and nothing changed, for damaged data.
    bool SetContentWithSerialization(std::span<const uint8_t> serialization, bool asCopy);

    // Notes in selectMask which conditions count: bit n for the SelectBy n.
    void CompileSelectByBitMask();

    // Brings settings from outside into the ranges that the rest of the program relies on.
    void repair();

    SamplerGroup data;
    uint32_t selectMask = 0;
    CSamplerGroup* linked = nullptr;  // the next group of a chain; it belongs to the instrument
    // The `reference` of the group that was made as a copy of this one last: for zones that are copied with their
    // groups.
    Long copyReference = 0;
};
