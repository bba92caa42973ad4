// A range of keys and velocities that plays a part of one sample.
#pragma once

#include "kxaudioengine/Sampler/Instrument/CSamplerObject.h"

class CFileRef;
class CSamplerFile;
class CSamplerGroup;
class CSamplerInst;

class CSamplerZone : public CSamplerObject {
public:
    static constexpr SamplerType kType = kSamplerZone;

    // With `source`, copies its settings, and its name unless that is the default name, but not its file and group.
    explicit CSamplerZone(Long id, const CSamplerZone* source = nullptr);

    std::span<uint8_t> GetData() override { return { reinterpret_cast<uint8_t*>(&data), sizeof data }; }
    std::optional<std::vector<uint8_t>> CopySerialization() const override;
    std::string CopyDescription() const override;

    // If the zone is set to use the sample file's own loop, copies that and returns true.
    bool CheckUpdateLoop();
    // The result of UpdateZoneInfo().
    enum Difference : uint32_t {
        kDifferentStart = 0x20000,
        kDifferentEnd = 0x40000,
        kDifferentLoopStart = 0x80000,
        kDifferentLoopEnd = 0x100000,
        kDifferentLoopOn = 0x200000
    };

    // Clamps settings from files to their valid ranges, on which other code relies.
    void repair();

    // Clamps the zone's part and loop to a sample of that length.
    void fitInto(Long length);

    // The zone's group; null if it was deleted.
    const CSamplerGroup* livingGroup() const;

    SamplerZone data;
    CSamplerFile* file = nullptr;    // both are owned by the instrument
    CSamplerGroup* group = nullptr;
    Long displayRow = 0;             // 0 to 139, see CSamplerInst::CompileMatrix

    // ---- Offered: Corvina does not call these ----

    // Access a setting by its four-character code ('Xouv' is the volume). The setter clamps the value. Unknown codes
    // and null pointers are ignored.
    static void CallParameterGetter(CSamplerZone* zone, uint32_t code, Long* value);
    static void CallParameterSetter(CSamplerZone* zone, uint32_t code, const Long* value);

    // Loads serialised data. `file`, if given, receives the sample's location. The zone is assigned to its former group
    // if that belongs to `groupsOf`; null keeps the current group. Returns false, and changes nothing, if the data are
    // damaged.
    bool SetContentWithSerialization(
        std::span<const uint8_t> serialization, CFileRef* file, bool asCopy, const CSamplerInst* groupsOf);
    // Compares the zone with the sample file's own data (see CSamplerFile::SearchInstrument), and optionally copies
    // these. Returns the differences.
    uint32_t UpdateZoneInfo(const SamplerZone& found, bool apply);
};
