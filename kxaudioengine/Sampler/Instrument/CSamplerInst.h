// A sampler instrument: its zones, groups, sample files and control values, in one list for each type.
//
// Several samplers can play one instrument. The first user (IncRefCount) loads the samples, the last one (DecRefCount)
// frees them. After editing an instrument, call CompileMatrix to make the changes audible. Host thread only, except
// matrix() and `playing`.
#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <memory>
#include <ranges>
#include <unordered_map>
#include <vector>

#include "kxaudioengine/Engine/Handoff/Relaxed.h"
#include "kxaudioengine/Sampler/Instrument/CSamplerFile.h"
#include "kxaudioengine/Sampler/Instrument/CSamplerGroup.h"
#include "kxaudioengine/Sampler/Instrument/CSamplerZone.h"
#include "kxaudioengine/Sampler/Instrument/ZoneMatrix.h"
#include "platform/base/Published.h"

class CSamplerDefaults : public CSamplerObject {
public:
    static constexpr SamplerType kType = kSamplerDefaults;
    CSamplerDefaults() : CSamplerObject(kType, sizeof data, 0) { setName("Default Param"); }
    std::span<uint8_t> GetData() override { return { reinterpret_cast<uint8_t*>(&data), sizeof data }; }

    SamplerDefaults data;
};

// The state of an optional extension (see VSL.h). The first byte (signed) is above 0 if the extension is in use; data
// from the fifth byte on belong to the extension.
class CSamplerVSLData : public CSamplerObject {
public:
    static constexpr SamplerType kType = kSamplerVSLData;
    static constexpr Long kHeadSize = 4;
    explicit CSamplerVSLData(Long stateSize)
        : CSamplerObject(kType, kHeadSize + stateSize, 0), data(size_t(kHeadSize + stateSize))
    {
    }
    std::span<uint8_t> GetData() override { return data; }

    std::vector<uint8_t> data;
};

// Result of CSamplerInst::Load for files that are not instruments.
constexpr Long kNoInstrument = -12345;

class CSamplerInst : public CSamplerObject {
public:
    static constexpr SamplerType kType = kSamplerInst;

    // With `doRegister`, adds the instrument to the host's list, and its name contains its number there.
    explicit CSamplerInst(bool doRegister);
    ~CSamplerInst() override;
    std::span<uint8_t> GetData() override { return { reinterpret_cast<uint8_t*>(&data), sizeof data }; }

    // ---- File

    // Loads a file into this new instrument. Of a damaged file, loads as much as possible. Searches the samples in
    // `sampleFolder`, if given. Returns 0, a disk error, or kNoInstrument.
    Long Load(const CFileRef& file, const CFileRef* sampleFolder = nullptr);
    // Saves the instrument to its file, or to a new one, which then becomes its file. With `sampleFolder`, it then
    // refers to the samples in that folder. On failure nothing has changed.
    Long Save(const CFileRef* file = nullptr, const CFileRef* sampleFolder = nullptr);
    // True if the file was loaded completely. Saving an incomplete instrument loses the missing data.
    bool isWhole() const { return m_isWhole; }
    // Instruments with embedded samples can be played but not saved, as the samples would be lost.
    bool hasEmbeddedSamples() const;
    // Called with the instrument's file after every Save.
    static inline void (*sNotifyCallback)(const CFileRef&) = nullptr;

    const CFileRef& file() const { return m_file; }
    std::string GetFileName() const { return m_file.GetFileName(); }

    // ---- Users

    // Adds a user. The first one loads the samples; with `showProgress` the host displays the progress. Missing samples
    // are reported to the host; the others still play. Returns false if there is not enough memory.
    bool IncRefCount(bool showProgress);
    void DecRefCount();
    bool isInUse() const { return m_numUsers > 0; }
    bool hasOwnUse = false;  // the instrument has added itself as a user, and removes itself when destroyed

    // ---- Objects. `type` is a SamplerType; lists exist for types 1 to 5; kAllSamplerTypes means all lists

    template <typename Object>
    auto all() const
    {
        return m_lists[size_t(Object::kType) - 1]
            | std::views::transform([](const auto& object) -> Object& { return static_cast<Object&>(*object); });
    }
    void Count();
    CSamplerObject* FindObject(Long type, Long index) const;           // includes deleted objects; null past the end
    // -1 for null, deleted objects and those of other instruments
    Long FindIndex(Long type, const CSamplerObject* object) const;
    Long GetNextIndex(Long type) const;                                // id for a new object
    // Adds the object and returns it. With `sorted`, sample files are inserted in order of their paths.
    template <typename Object>
    Object* AddObject(std::unique_ptr<Object> object, bool sorted = false)
    {
        auto* added = object.get();
        insert(std::move(object), sorted);
        return added;
    }
    // Removes the object. Other objects may still refer to it, see CheckZoneUsesObject.
    std::unique_ptr<CSamplerObject> RemoveObject(CSamplerObject* object);
    // Sets flags on all objects that have all of the flags `ifAll`.
    void SetObjectFlags(Long type, uint32_t flags, uint32_t ifAll);

    CSamplerGroup* groupWithReference(Long reference) const;           // null if it belongs to another instrument
    // The zones of each sample file that has any, in their order.
    using ZonesOfFiles = std::unordered_map<const CSamplerFile*, std::vector<CSamplerZone*>>;
    ZonesOfFiles zonesOfFiles() const;
    // Returns how many zones and groups refer to a group or sample file, and optionally clears these references.
    Long CheckZoneUsesObject(const CSamplerObject* object, bool clear);
    // Destroys objects that are flagged as deleted, and sample files that no zone uses.
    void CheckDeletedObjects();

    enum ESortOption : Long {
        kSortByID = 0,
        kSortByName = 1,
        kSortByKeyDescending = 2,       // zones,
        kSortByKey = 3,
        kSortByVelocityDescending = 4,  // zones and groups,
        kSortByVelocity = 5,
        kSortByVoices = 6,              // groups,
        kSortByGroup = 7,               // zones,
        kSortByFileName = 8,
        kSortByPath = 9                 // sample files
    };
    // Sorts a list, if the option applies to its type; stable. Returns 0 if the order was already correct.
    Long SortObjects(Long type, ESortOption option);

    Long TouchSampleMemory() const;

    // ---- Playback

    // Applies the instrument's current state to playback, and arranges its zones in display rows without overlapping
    // keys.
    void CompileMatrix();
    // For real-time threads. Null while the instrument has no users.
    const ZoneMatrix* matrix() const { return m_matrix.get(); }

    // Shared by all samplers that play the instrument.
    struct {
        std::array<std::atomic<uint8_t>, 128> voicesOfKey {};
        Relaxed<Long> lastKey = 0;
        Relaxed<Long> lastVelocity = 0;
    } mutable playing;

    SamplerInst data;
    Long fileContext = 0;  // value from the host's list for this file
    Long vslMode = 0;      // above 0: the instrument was created with the extension
    void* vslHandle = nullptr;  // null without the extension, see VSL.h
    bool wasMoved = false;  // saved to another file; cleared by a sampler

    // ---- Offered: Corvina does not call these ----

    // The name of the file or, without one, of the instrument, without the extension ".ovt". The second form ignores
    // the extension's case, and writes into a buffer of 64 bytes.
    std::string CreateInstNameWithoutExtension() const;
    void CreateInstNameWithoutExtension(char* name) const;
    // Clears flags on all objects that have all of them, and returns their number.
    Long DelObjectFlags(Long type, uint32_t flags);
    void UnMarkObjects(Long type) { DelObjectFlags(type, kObjectMark); }

    CSamplerFile* FindFile(const CFileRef& file) const;

    // Makes the name of a zone or group unique: "Name copy", "Name copy 1" and so on.
    void EnsureUniqueNameForObject(CSamplerObject* object);
    // Flags groups that no zone uses as deleted, and returns their number.
    Long RemoveUnusedGroups();
    // The zones for the key and velocity that were played last.
    std::vector<CSamplerZone*> CopyLastPlayedZonesReferences() const;

private:
    using Objects = std::vector<std::unique_ptr<CSamplerObject>>;
    // The lists for a type.
    std::span<Objects> lists(Long type);
    std::span<const Objects> lists(Long type) const;
    void insert(std::unique_ptr<CSamplerObject> object, bool sorted);
    Long checkReferences(const std::function<bool(const CSamplerObject* object)>& isMeant, bool clear);
    void layOutRows();
    void resolveReferences();
    void storeReferences();
    void openExtension(const CSamplerVSLData& state);
    void storeExtensionState();
    bool repair(const CFileRef* sampleFolder);
    Long saveAs(const CFileRef& file, bool isAsked, const CFileRef* sampleFolder);
    void saveChanges();
    bool isWithinLimits() const;

    Objects m_lists[kNumSamplerLists];
    CFileRef m_file;
    bool m_isWhole = true;  // the file was loaded completely
    Long m_numUsers = 0;
    Published<ZoneMatrix> m_matrix;
};
