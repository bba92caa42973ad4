// A sampler instrument: its zones, groups, sample files and control values, in one list for each type.
//
// Several samplers may play one instrument. The first user (IncRefCount) loads the samples, the last one (DecRefCount)
// frees them. After editing an instrument call CompileMatrix, so that the change is heard. Everything runs on the
// host's thread, but for matrix() and `playing`.
#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <ranges>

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

// The state of an extension that gives an instrument further behaviour. Its first byte, signed, is above 0 when the
// extension is in use; from the fifth on the bytes are the extension's own.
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

// The answer of CSamplerInst::Load for a file that is no instrument.
constexpr Long kNoInstrument = -12345;

class CSamplerInst : public CSamplerObject {
public:
    static constexpr SamplerType kType = kSamplerInst;

    // With `doRegister` the instrument enters the host's list of instruments, and has its number there in its name.
    explicit CSamplerInst(bool doRegister);
    ~CSamplerInst() override;
    std::span<uint8_t> GetData() override { return { reinterpret_cast<uint8_t*>(&data), sizeof data }; }

    // ---- the file

    // Fills this new instrument. What can be read of a damaged file is kept. The samples are looked for in
    // `sampleFolder`, if given. 0, an error of the disk, or kNoInstrument.
    Long Load(const CFileRef& file, const CFileRef* sampleFolder = nullptr);
    // Writes the instrument to its file, or to another one that is its file from then on. With `sampleFolder` the
    // samples are from then on those in that folder. When this fails, nothing has changed.
    Long Save(const CFileRef* file = nullptr, const CFileRef* sampleFolder = nullptr);
    // All that the file holds is here. Saving an instrument that is not whole loses what is missing.
    bool isWhole() const { return m_isWhole; }
    // Such an instrument plays, but is not saved, as its samples would be lost.
    bool hasEmbeddedSamples() const;
    // Called with the instrument's file after every Save.
    static inline void (*sNotifyCallback)(const CFileRef&) = nullptr;

    const CFileRef& file() const { return m_file; }
    std::string GetFileName() const { return m_file.GetFileName(); }
    // The file's name, or the instrument's own, without a final ".ovt". The second form takes that in capitals, too,
    // and writes into 64 bytes.
    std::string CreateInstNameWithoutExtension() const;
    void CreateInstNameWithoutExtension(char* name) const;

    // ---- users

    // Enters a user. The first one loads the samples; with `showProgress` the host shows how that goes. Missing samples
    // are reported to the host, and do not keep the rest from playing. False when memory is short.
    bool IncRefCount(bool showProgress);
    void DecRefCount();
    bool isInUse() const { return m_numUsers > 0; }
    bool hasOwnUse = false;  // the instrument entered itself: its end takes that back

    // ---- the objects. Types are those of SamplerType; the lists have the types 1 to 5, kAllSamplerTypes means all of
    // them

    template <typename Object>
    auto all() const
    {
        return m_lists[size_t(Object::kType) - 1]
            | std::views::transform([](const auto& object) -> Object& { return static_cast<Object&>(*object); });
    }
    void Count();
    CSamplerObject* FindObject(Long type, Long index) const;           // deleted ones count; null past the end
    Long FindIndex(Long type, const CSamplerObject* object) const;     // -1 for null, others' and deleted objects
    Long GetNextIndex(Long type) const;                                // the id for a new object
    // Appends the object; a sample file goes to its place in the order of paths when `sorted` is set. Answers the
    // object.
    template <typename Object>
    Object* AddObject(std::unique_ptr<Object> object, bool sorted = false)
    {
        auto* added = object.get();
        insert(std::move(object), sorted);
        return added;
    }
    // Takes the object out. Others may refer to it still, see CheckZoneUsesObject.
    std::unique_ptr<CSamplerObject> RemoveObject(CSamplerObject* object);
    // Sets flags on all objects that have the flags `ifAll`.
    void SetObjectFlags(Long type, uint32_t flags, uint32_t ifAll);
    // Clears flags on all objects that have them all, and answers how many had.
    Long DelObjectFlags(Long type, uint32_t flags);
    void UnMarkObjects(Long type) { DelObjectFlags(type, kObjectMark); }

    CSamplerFile* FindFile(const CFileRef& file) const;
    CSamplerGroup* groupWithReference(Long reference) const;           // null for another instrument's
    CSamplerZone* firstZoneWith(const CSamplerFile& file) const;
    // How many zones and groups refer to a group or sample file; on request they no longer do then.
    Long CheckZoneUsesObject(const CSamplerObject* object, bool clear);
    // Ends the objects that are flagged as deleted, and the sample files that no zone uses.
    void CheckDeletedObjects();
    // Flags the groups that no zone uses as deleted, and answers how many that are.
    Long RemoveUnusedGroups();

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
    // Sorts a list, where the option suits it; equal objects keep their order. 0 when the order was right already.
    Long SortObjects(Long type, ESortOption option);

    // Gives a zone or group of this instrument a name that no other one has: "Name copy", "Name copy 1" and so on.
    void EnsureUniqueNameForObject(CSamplerObject* object);
    // The zones that the key and velocity played last reach.
    std::vector<CSamplerZone*> CopyLastPlayedZonesReferences() const;
    Long TouchSampleMemory() const;

    // ---- playing

    // Makes the instrument's present state heard, and lays its zones out in rows, so that no two zones of a row share a
    // key.
    void CompileMatrix();
    // For real-time threads; null while nobody uses the instrument.
    const ZoneMatrix* matrix() const { return m_matrix.get(); }

    // Shared by all samplers that play the instrument.
    struct {
        std::array<std::atomic<uint8_t>, 128> voicesOfKey {};
        Relaxed<Long> lastKey = 0;
        Relaxed<Long> lastVelocity = 0;
    } mutable playing;

    SamplerInst data;
    Long fileContext = 0;  // what the host's list said of the file
    Long vslMode = 0;      // above 0: the instrument was made with the extension
    void* vslHandle = nullptr;  // null without the extension, see VSL.h
    bool wasMoved = false;  // saved to another file; a sampler clears it

private:
    using Objects = std::vector<std::unique_ptr<CSamplerObject>>;
    // The lists that a type means.
    std::span<Objects> lists(Long type);
    std::span<const Objects> lists(Long type) const;
    void insert(std::unique_ptr<CSamplerObject> object, bool sorted);
    void layOutRows();
    void resolveReferences();
    void storeReferences();
    void openExtension(const CSamplerVSLData& state);
    void storeExtensionState();
    bool repair(const CFileRef* sampleFolder);
    Long saveAs(CFileRef file, bool isAsked, const CFileRef* sampleFolder);
    void saveChanges();

    Objects m_lists[kNumSamplerLists];
    CFileRef m_file;
    bool m_isWhole = true;  // all that the file holds is here
    Long m_numUsers = 0;
    Published<ZoneMatrix> m_matrix;
};
