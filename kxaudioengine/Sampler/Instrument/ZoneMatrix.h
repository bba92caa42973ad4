// What real-time threads know of an instrument: for each key, the zones that it may play, with their gains and rates.
// It is recreated after every change (CSamplerInst::CompileMatrix) and holds all that playing needs, the samples
// included.
//
// A real-time thread looks at it inside a pass, and takes it afresh in each:
//
//     Reader reader(ZoneMatrix::players());
//     Pass pass(reader);
//     if (const auto* matrix = instrument.matrix())
//         for (const auto* entry = matrix->entries(key); entry->zone; ++entry) ...
//
// What outlives a pass, such as a voice, keeps a copy of its entry and of the matrix's number. When the number has
// changed, it asks continuationOf() for the entry that now stands for the old one before it touches anything that the
// old one led to.
#pragma once

#include <array>
#include <memory>
#include <unordered_map>
#include <vector>

#include "kxaudioengine/Engine/Handoff/Relaxed.h"
#include "kxaudioengine/Sampler/Instrument/SamplerRecords.h"
#include "kxaudioengine/Sampler/Samples/SampleAudio.h"
#include "platform/base/GracePeriod.h"

class CSamplerGroup;
class CSamplerInst;

inline namespace kxaudioengine {

class ZoneMatrix {
public:
    static constexpr int kNumKeys = 128;
    static constexpr int kMostZones = 128;  // for one key

    struct Group {
        SamplerGroup data;
        uint32_t selectMask = 0;
        // The chain: who had the turn before, or null, and whose turn it is. Real-time threads pass the turn on.
        const Group* previous = nullptr;
        mutable Relaxed<bool> isChainActive = true;
        mutable Relaxed<bool> chainMark = false;
    };
    struct Zone {
        SamplerZone data;                  // its positions lie inside the samples
        const Group* group = nullptr;
        std::shared_ptr<const SampleAudio> audio;
        Long reference = 0;                // CSamplerObject::reference
        uint32_t speakers = 0;             // of the sample's channels, as in SamplerFile
    };
    struct Entry {
        const Zone* zone = nullptr;
        float leftGain = 0;
        float rightGain = 0;
        float rate = 0;                    // frames of the sample for each second, to sound at this key's pitch,
        float loopRate = 0;                // and in the loop
    };

    explicit ZoneMatrix(const CSamplerInst& instrument);
    ZoneMatrix(const ZoneMatrix&) = delete;
    ZoneMatrix& operator=(const ZoneMatrix&) = delete;

    // The key's zones, in the order of the instrument. An entry without a zone ends them.
    const Entry* entries(int key) const { return m_entries.data() + m_first[size_t(key)]; }
    // The key's entry for the same zone and the same samples; null when it plays them no more.
    const Entry* continuationOf(int key, Long zoneReference, const SampleAudio* audio) const;

    const std::vector<Group>& groups() const { return m_groups; }

    const Long number;                     // no other matrix ever has it
    Long numKeyReleaseEntries = 0;
    Long numNeverEntries = 0;              // with the trigger kTriggerNever
    Long numValueGroups = 0;               // groups selected by kSelectByValue
    Long numChainGroups = 0;               // and by kSelectByChain

    // All real-time threads instruments.
    static GracePeriod& players();

private:
    using GroupMap = std::unordered_map<const CSamplerGroup*, Group*>;
    GroupMap addGroups(const CSamplerInst& instrument);
    void linkChains(const CSamplerInst& instrument, const GroupMap& groups);

    std::vector<Group> m_groups;
    std::vector<Zone> m_zones;
    std::array<size_t, kNumKeys> m_first {};
    std::vector<Entry> m_entries;
};

}  // namespace kxaudioengine
