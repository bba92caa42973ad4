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

    // A copy has the source's settings and its name, unless that was only the default one; but no file and no group.
    explicit CSamplerZone(Long id, const CSamplerZone* source = nullptr);

    // One setting by its four-character code ('Xouv' is the volume). The setter keeps it in its range. Nothing happens
    // for an unknown code or a null pointer.
    static void CallParameterGetter(CSamplerZone* zone, uint32_t code, Long* value);
    static void CallParameterSetter(CSamplerZone* zone, uint32_t code, const Long* value);

    std::span<uint8_t> GetData() override { return { reinterpret_cast<uint8_t*>(&data), sizeof data }; }
    std::optional<std::vector<uint8_t>> CopySerialization() const override;
    std::string CopyDescription() const override;

    // Takes over a serialization. `file`, if given, is set to the sample that it names. The zone gets the group that it
    // had, if that is one of `groupsOf`; null leaves the zone's own. False, and nothing changed, for damaged data.
    bool SetContentWithSerialization(std::span<const uint8_t> serialization, CFileRef* file, bool asCopy,
                                     const CSamplerInst* groupsOf);

    // When the zone is to take the loop that its sample file names, takes it and returns true.
    bool CheckUpdateLoop();
    // Compares with what the sample file says of itself (see CSamplerFile::SearchInstrument), and on request takes that
    // over. Answers the differences.
    enum Difference : uint32_t {
        kDifferentStart = 0x20000,
        kDifferentEnd = 0x40000,
        kDifferentLoopStart = 0x80000,
        kDifferentLoopEnd = 0x100000,
        kDifferentLoopOn = 0x200000
    };
    uint32_t UpdateZoneInfo(const SamplerZone& found, bool apply);

    // Brings settings from outside into the ranges that the rest of the program relies on.
    void repair();

    // Keeps the zone's part and loop inside a sample of that length.
    void fitInto(Long length);

    // The zone's group, unless that was deleted.
    const CSamplerGroup* livingGroup() const;

    SamplerZone data;
    CSamplerFile* file = nullptr;    // both belong to the instrument
    CSamplerGroup* group = nullptr;
    Long displayRow = 0;             // 0 to 139, see CSamplerInst::CompileMatrix
};
