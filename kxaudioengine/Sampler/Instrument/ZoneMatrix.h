// The real-time threads' view of an instrument: for each key the zones that it can play, with their gains and rates. It
// is recreated after every change (CSamplerInst::CompileMatrix) and owns everything needed for playback, including the
// samples.
//
// Real-time threads access it inside a pass, and must get it again in each pass:
//
//     Reader reader(ZoneMatrix::players());
//     Pass pass(reader);
//     if (const auto* matrix = instrument.matrix())
//         for (const auto* entry = matrix->entries(key); entry->zone; ++entry) ...
//
// Objects that outlive a pass, such as voices, keep a copy of their entry and the matrix's number. If the number has
// changed, they must call continuationOf() to get the corresponding new entry before they use any pointer of the old
// one.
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
    static constexpr int kMostZones = 128;  // per key

    struct Group {
        SamplerGroup data;
        uint32_t selectMask = 0;
        // Round robin: the previous group of the chain, or null, and whose turn it is. Real-time threads advance the
        // turn.
        const Group* previous = nullptr;
        mutable Relaxed<bool> isChainActive = true;
        mutable Relaxed<bool> chainMark = false;
    };
    struct Zone {
        SamplerZone data;                  // positions are within the samples
        const Group* group = nullptr;
        std::shared_ptr<const SampleAudio> audio;
        Long reference = 0;                // CSamplerObject::reference
        uint32_t speakers = 0;             // speakers of the sample's channels, as in SamplerFile
    };
    struct Entry {
        const Zone* zone = nullptr;
        float leftGain = 0;
        float rightGain = 0;
        float rate = 0;                    // sample frames per second for this key's pitch
        float loopRate = 0;                // the same within the loop
    };

    explicit ZoneMatrix(const CSamplerInst& instrument);
    ZoneMatrix(const ZoneMatrix&) = delete;
    ZoneMatrix& operator=(const ZoneMatrix&) = delete;

    // The key's zones, in the order of the instrument, terminated by an entry without a zone.
    const Entry* entries(int key) const { return m_entries.data() + m_first[size_t(key)]; }
    // Returns the key's entry for the same zone and samples; null if there is none any more.
    const Entry* continuationOf(int key, Long zoneReference, const SampleAudio* audio) const;

    const std::vector<Group>& groups() const { return m_groups; }

    const Long number;                     // unique for each matrix
    Long numKeyReleaseEntries = 0;
    Long numNeverEntries = 0;              // entries with trigger kTriggerNever
    Long numValueGroups = 0;               // groups selected by kSelectByValue
    Long numChainGroups = 0;               // groups selected by kSelectByChain

    // The grace period of all real-time threads that play instruments.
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
