// Reads and writes instrument files: a sequence of objects, each consisting of its header and its record. The
// instrument comes first. Objects refer to each other by their index among the objects of the same type.
#include <algorithm>
#include <bit>
#include <cstring>
#include <unordered_map>

#include "frameworks/KxCore/core/ByteSwap.h"
#include "kxaudioengine/Engine/Host/CMDConfiguration.h"
#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"
#include "kxaudioengine/Sampler/Instrument/CSamplerInst.h"
#include "kxaudioengine/Sampler/Instrument/MDSamplerInstManager.h"
#include "kxaudioengine/Sampler/VSL.h"
#include "kxfiles/Source/CFileIO.h"
#include "kxfiles/Source/CFileUtil.h"
#include "kxfiles/Source/FileAttributes.h"
#include "platform/base/LargestSizes.h"
#include "platform/base/Log.h"
#include "platform/base/ReplaceFile.h"

using bytes::fourCC;

namespace {

constexpr uint32_t kSignature = fourCC("SOBT");
// In files with this signature, these bits are set in the type and the size.
constexpr uint32_t kOtherSignature = fourCC("SOBJ");
// Reading removes both bits again. A size of 200, stored as 0x80C8, becomes 200 when masked with
// 0x7FFF.
constexpr uint8_t kOtherTypeBit = 0x80;
constexpr int32_t kOtherSizeBit = 0x8000;

constexpr int8_t kVersion = 1;
constexpr uint32_t kFileType = fourCC(".ovt");
constexpr uint32_t kFileCreator = fourCC("QULN");

// Types without a layout, such as kSamplerVSLData, get a list that names no numbers. The list is
// static because its address outlives the call.
const int8_t* layoutOf(SamplerType type)
{
    switch (type) {
    case kSamplerInst: return swapSamplerInst;
    case kSamplerZone: return swapSamplerZone;
    case kSamplerGroup: return swapSamplerGroup;
    case kSamplerFile: return swapSamplerFile;
    case kSamplerDefaults: return swapSamplerDefaults.data();
    default: {
        static constexpr int8_t kNoNumbers[] = { 0 };
        return kNoNumbers;
    }
    }
}

// Converts a record between file and native byte order.
void convert(std::span<uint8_t> record, const int8_t* layout, ByteOrder order)
{
    // Swapping is its own inverse, so this one function serves reading and writing. The record is
    // changed in place, so write() passes copies.
    constexpr auto kOwnOrder = std::endian::native == std::endian::big ? ByteOrder::Big : ByteOrder::Little;
    if (order != kOwnOrder)
        SwapData(record.data(), record.data(), layout, int32_t(record.size()));
}

// Reads the objects of a file into an instrument.
class InstrumentReader {
public:
    InstrumentReader(CSamplerInst& instrument, CFileIO& file)
        : m_instrument(instrument), m_file(file), m_end(file.GetEOF())
    {
    }

    // Reads objects until the end, or up to a damaged or newer one. Returns 0, a disk error or kFileTooLarge.
    Long read()
    {
        // A rest that is shorter than a header ends the loop without an error, but leaves m_at
        // before m_end, and so the file counts as incomplete.
        bool goesOn = true;
        while (goesOn && m_at + int64_t(sizeof(SamplerObject)) <= m_end)
            goesOn = readObject();
        isComplete = isComplete && m_at == m_end;
        return m_status;
    }

    // Set once the instrument's own record has been read. Without it, Load() ends with
    // kNoInstrument even if other objects were found.
    bool hasInstrument = false;
    bool isComplete = true;  // everything in the file was loaded into the instrument

private:
    bool readObject();
    bool readHeader(SamplerObject& header, ByteOrder& order);
    std::unique_ptr<CSamplerObject> makeObject(const SamplerObject& header);
    bool readLongPath(CSamplerFile& sample, int64_t at, int32_t size);
    void tellOfNewerVersion();
    // Embedded samples follow the object's record.
    bool isEmbedded(const SamplerObject& header) const
    {
        // The flag counts only if the instrument has it too. Its flags are known by then, as it
        // comes first in the file and readObject() merges them into m_instrument.
        return header.flags & m_instrument.header.flags & kObjectEmbeddedAudio;
    }

    CSamplerInst& m_instrument;
    CFileIO& m_file;
    const int64_t m_end;
    // Offset of the next object's header. It moves on as soon as an object's header is accepted,
    // so unknown types are skipped by their size.
    int64_t m_at = 0;
    size_t m_numObjects = 0;
    size_t m_stateSize = 0;
    // Stays kFileOk if reading stops at a damaged or newer object: that shows in isComplete, not
    // as an error.
    Long m_status = kFileOk;
};

// Returns true if reading can go on with the next object, which includes the case that this one
// was skipped as unknown.
bool InstrumentReader::readObject()
{
    SamplerObject header;
    auto order = ByteOrder::Big;
    const auto recordAt = m_at + int64_t(sizeof header);
    // The record must lie wholly within the file. The sum is done in 64 bits, so a huge size from
    // the file cannot overflow it.
    if (!readHeader(header, order) || header.size <= 0 || recordAt + header.size > m_end)
        return false;
    const bool isState = header.type == kSamplerVSLData;
    // Checked before makeObject(), which allocates as much for a state as the header demands. The
    // instrument and unknown objects count too.
    if (++m_numObjects > largest::objectsInInstrument
        || (isState && (m_stateSize += size_t(header.size)) > largest::stateInInstrument)) {
        m_status = kFileTooLarge;
        return false;
    }
    // The instrument is accepted at the start of the file only. A later one would overwrite the
    // settings that are already loaded.
    if (header.type == kSamplerInst && m_at != 0)
        return false;

    // For the instrument, makeObject() returns null and the existing object is filled instead.
    // Other objects belong to `made` until AddObject() takes them, so an early return frees them.
    auto made = makeObject(header);
    auto* object = header.type == kSamplerInst ? &m_instrument : made.get();
    m_at = recordAt + header.size;
    if (!object) {
        isComplete = false;  // unknown type
        return true;
    }
    auto record = object->GetData();
    // What exceeds the fixed record is either embedded audio or a long path. If the stored record
    // is shorter than the fixed one, the size passed here is negative and readLongPath() refuses
    // it.
    const bool hasLongPath = object->type() == kSamplerFile && !isEmbedded(header)
        && readLongPath(static_cast<CSamplerFile&>(*object), recordAt + int64_t(record.size()),
            header.size - int32_t(record.size()));
    // Surplus bytes that are not a long path would be lost on saving, so they mark the file as
    // incomplete, and saveChanges() then leaves it alone.
    isComplete = isComplete && (header.size <= Long(record.size()) || hasLongPath);
    // If the stored record is shorter than ours, the fields beyond it keep the values that the
    // object was created with.
    record = record.first(std::min(record.size(), size_t(header.size)));
    m_status = m_file.Read(record.data(), recordAt, int32_t(record.size()));
    if (m_status != kFileOk)
        return false;
    convert(record, layoutOf(object->type()), order);
    // The flags are added to those the object already has. The name is cut at its last byte, as
    // the one in the file may lack a terminator.
    object->header.flags |= header.flags;
    object->header.name = header.name;
    object->header.name.back() = '\0';
    // The instrument is not put into a list. Its signature is kept so that saveAs() writes the
    // same variant of the format.
    if (object == &m_instrument) {
        hasInstrument = true;
        object->header.signature = header.signature;
        return true;
    }

    // The audio starts right after the fixed record. As a header precedes it, the offset cannot be
    // 0, which therefore stands for a sample that is not embedded.
    if (object->type() == kSamplerFile && isEmbedded(header) && header.size > Long(sizeof(SamplerFile)))
        static_cast<CSamplerFile*>(object)->embeddedAt = recordAt + int64_t(sizeof(SamplerFile));
    m_instrument.AddObject(std::move(made));
    return true;
}

// Returns false if something else follows the record, or nothing.
bool InstrumentReader::readLongPath(CSamplerFile& sample, int64_t at, int32_t size)
{
    // Checked before the string is allocated. A failed read here does not change m_status; the
    // bytes then merely count as something unknown.
    if (size <= 0 || size > CSamplerFile::kLongestPath)
        return false;
    std::string path(size_t(size), '\0');
    if (m_file.Read(path.data(), at, size) != kFileOk || !path.starts_with('/') || path.find('\0') != std::string::npos)
        return false;
    // Saved paths have neither of these, nor so many folders. The system takes long to follow thousands of them, and
    // samples are looked up often.
    constexpr int kMostFolders = 200;
    // A path that is refused here still returns true: its bytes were understood, so the file does
    // not count as incomplete.
    if (path.find("/../") == std::string::npos && path.find("/./") == std::string::npos
        && std::ranges::count(path, '/') <= kMostFolders)
        sample.setLongPath(std::move(path));
    return true;
}

// Returns false if there is no valid object, or if this version cannot read it.
bool InstrumentReader::readHeader(SamplerObject& header, ByteOrder& order)
{
    std::array<uint8_t, sizeof header> bytes;
    m_status = m_file.Read(bytes.data(), m_at, int32_t(bytes.size()));
    if (m_status != kFileOk)
        return false;
    // The byte order is known only from the signature, so the header is read as raw bytes and
    // tested in both orders before its numbers are converted.
    const auto* signature = bytes.data() + offsetof(SamplerObject, signature);
    const auto isSignature = [](uint32_t value) { return value == kSignature || value == kOtherSignature; };
    if (isSignature(bytes::loadLittle<uint32_t>(signature)))
        order = ByteOrder::Little;
    else if (!isSignature(bytes::loadBig<uint32_t>(signature)))
        return false;
    convert(bytes, swapSamplerObject, order);
    std::memcpy(&header, bytes.data(), sizeof header);

    // The type bit must go first, as the next test compares the type. An embedded sample keeps its
    // size as it is, because the audio counts towards it and it may exceed 0x7FFF.
    if (header.signature == kOtherSignature) {
        header.type &= uint8_t(~kOtherTypeBit);
        if (header.type != kSamplerFile || !isEmbedded(header))
            header.size &= kOtherSizeBit - 1;
    }
    // An older version also ends the reading, but without an alert.
    if (header.version > kVersion)
        tellOfNewerVersion();
    return header.version == kVersion;
}

std::unique_ptr<CSamplerObject> InstrumentReader::makeObject(const SamplerObject& header)
{
    switch (header.type) {
    case kSamplerZone: return std::make_unique<CSamplerZone>(header.id);
    case kSamplerGroup: return std::make_unique<CSamplerGroup>(header.id);
    case kSamplerFile: return std::make_unique<CSamplerFile>();
    case kSamplerDefaults: return std::make_unique<CSamplerDefaults>();
    // The only record whose length varies. The header's size includes the head, which is
    // subtracted here; a size smaller than the head gives an empty state instead of a negative
    // length.
    case kSamplerVSLData:
        return std::make_unique<CSamplerVSLData>(std::max(header.size - CSamplerVSLData::kHeadSize, 0));
    default: return nullptr;
    }
}

// Alerts the user once, or repeatedly if the user has chosen that.
void InstrumentReader::tellOfNewerVersion()
{
    // Shared by all readers, so an answer other than 1 silences the alert for later instruments
    // too, until the program ends.
    static bool doTell = true;
    if (doTell)
        doTell = CMDPelionInterface::MDalert(kMsgInstrumentTooNew, m_instrument.GetFileName()) == 1;
}

}  // namespace

// Reads the objects, turns their indices into pointers, repairs the values and then compiles the
// matrix. After a disk error or at a damaged object, what was read up to there is still prepared
// this way.
Long CSamplerInst::Load(const CFileRef& file, const CFileRef* sampleFolder)
{
    // Indices in the file count from its own first object of a type. Objects that are already in
    // the lists would shift them.
    if (!satisfied(FindObject(kAllSamplerTypes, 0) == nullptr, "the instrument is empty"))
        return kParamErr;
    // Copying the reference follows links. One that somebody puts there from now on must not become the file's place.
    CFileRef place = file;
    CFileIO opened;
    opened.SetCache(2048);
    if (const auto status = opened.OpenRead(place, 0); status != kFileOk)
        return status;
    m_file = std::move(place);
    if (auto* manager = CMDPelionInterface::GetMDSamplerInstManager())
        fileContext = manager->GetFileContext(file);

    InstrumentReader reader(*this, opened);
    const auto status = reader.read();
    opened.Close();
    m_isWhole = reader.isComplete;
    // Returns before the references are resolved, unlike a disk error, which is reported at the
    // end.
    if (status == kFileTooLarge)
        return status;
    // Must come before the lists are sorted, as the indices describe the order in the file.
    // Pointers stay valid when the order changes.
    resolveReferences();
    const bool isRelocated = repair(sampleFolder);
    CheckDeletedObjects();
    CompileMatrix();
    // Loading and repairing are not changes by the user. The flag must be cleared before
    // saveChanges(), which does nothing while it is set.
    header.flags &= ~uint32_t(kObjectModified);

    // If sorting moves nothing, the flag stays unset and the file is not rewritten.
    if (reader.hasInstrument && !(header.flags & kInstFilesSorted) && SortObjects(kSamplerFile, kSortByPath) > 0) {
        header.flags |= kInstFilesSorted;
        saveChanges();
    }
    if (isRelocated && !CMDConfiguration::IsFeatureEnabled(kFeatureDSPHost32))
        saveChanges();
    if (status != kFileOk)
        return status;
    return reader.hasInstrument ? kFileOk : kNoInstrument;
}

// Saves automatic changes, such as new sample locations. Does nothing if the file contains more than was loaded, as
// newer versions may write, or if the user has unsaved changes.
void CSamplerInst::saveChanges()
{
    if (m_isWhole && !(header.flags & kObjectModified))
        Save();
}

// Replaces the list indices in records by pointers.
void CSamplerInst::resolveReferences()
{
    for (auto& zone : all<CSamplerZone>()) {
        // The counterpart of storeReferences(), which writes -1 for no object.
        zone.group = static_cast<CSamplerGroup*>(FindObject(kSamplerGroup, zone.data.groupIndex));
        zone.file = static_cast<CSamplerFile*>(FindObject(kSamplerFile, zone.data.fileIndex));
    }
    for (auto& group : all<CSamplerGroup>())
        group.linked = static_cast<CSamplerGroup*>(FindObject(kSamplerGroup, group.data.linkedIndex));
}

// The first byte holds the mode and the bytes after the head belong to the extension. The mode is
// kept even if the extension is absent. The handle is created once and reused for further states.
void CSamplerInst::openExtension(const CSamplerVSLData& state)
{
    vslMode = int8_t(state.data.front());
    const auto* vsl = gVSL_Interface.load();
    if (vslMode <= 0 || !vsl)
        return;
    if (!vslHandle)
        vslHandle = vsl->VSLCreate(nullptr, kVSLRateWithoutClient, &VSLReturnNothing);
    if (!vslHandle)
        return;
    const auto own = std::span(state.data).subspan(CSamplerVSLData::kHeadSize);
    vsl->VSLSetMode(vslHandle, vslMode);
    vsl->VSLSetState(vslHandle, own.data(), Long(own.size()));
}

// Without a handle, the state from the file is kept.
void CSamplerInst::storeExtensionState()
{
    if (!vslHandle)
        return;
    // Removing an object shortens the list, so the next one is again at index 0. This precedes the
    // test of the mode, so that switching the extension off also drops its old state.
    while (auto* old = FindObject(kSamplerVSLData, 0))
        RemoveObject(old);
    if (vslMode <= 0)
        return;
    const auto* vsl = gVSL_Interface.load();
    // The first call, without a buffer, asks for the size, and the second fills the buffer. A
    // negative result counts as an empty state.
    auto* state = AddObject(std::make_unique<CSamplerVSLData>(std::max(vsl->VSLGetState(vslHandle, nullptr), 0)));
    state->data.front() = uint8_t(vslMode);
    vsl->VSLGetState(vslHandle, state->data.data() + CSamplerVSLData::kHeadSize);
}

// Must run after the last change to the lists, as an index is a position in them. Deleted objects
// keep their place, because saveAs() writes them too, but nothing refers to them: of three groups
// with the second deleted, the indices are 0, -1 and 2.
void CSamplerInst::storeReferences()
{
    std::unordered_map<const CSamplerObject*, Long> places { { nullptr, -1 } };
    for (const auto& list : m_lists) {
        for (Long place = 0; const auto& object : list) {
            places[object.get()] = object->isDeleted() ? -1 : place;
            ++place;
        }
    }
    for (auto& zone : all<CSamplerZone>()) {
        zone.data.groupIndex = places[zone.group];
        zone.data.fileIndex = places[zone.file];
    }
    for (auto& group : all<CSamplerGroup>())
        group.data.linkedIndex = places[group.linked];
}

// Makes data from files safe for the rest of the program. Returns whether the host has assigned a different file to a
// sample.
bool CSamplerInst::repair(const CFileRef* sampleFolder)
{
    for (auto& zone : all<CSamplerZone>())
        zone.repair();
    for (auto& group : all<CSamplerGroup>())
        group.repair();
    // The number comes from the file and must not exceed the slots that the record has.
    for (auto& defaults : all<CSamplerDefaults>())
        defaults.data.numSlots = std::clamp(defaults.data.numSlots, 0, SamplerDefaults::kNumSlots);
    for (auto& state : all<CSamplerVSLData>())
        openExtension(state);

    auto* manager = CMDPelionInterface::GetMDSamplerInstManager();
    bool isRelocated = false;
    for (auto& file : all<CSamplerFile>()) {
        // The path may fill its whole field in the file, so it is terminated before anything reads
        // it as a string.
        file.data.path.back() = '\0';
        file.CorrectSwapFlag();
        // An embedded sample lies in the instrument file itself and has no location to replace.
        // After a first success, the remaining samples are still tried.
        if (sampleFolder && manager && file.embeddedAt == 0)
            isRelocated |= manager->RelocateFileInFolder(&file, *sampleFolder);
    }
    return isRelocated;
}

// ---- writing

namespace {

void write(ByteWriter& writer, CSamplerObject& object, uint32_t signature)
{
    const auto longPath = object.type() == kSamplerFile ? static_cast<CSamplerFile&>(object).longPath() : std::string();
    auto header = object.header;
    // The path follows the record and counts towards its size, which is how readObject() notices
    // it. With a path of 300 bytes the size grows by 300, and the reader subtracts the record's
    // length again.
    header.size += int32_t(longPath.size());
    header.signature = signature;
    // Cleared in the copy that is written. The object itself keeps its flags until saveAs() has
    // succeeded.
    header.flags &= ~uint32_t(kObjectEmbeddedAudio | kObjectModified | kFileMoved);
    if (signature == kOtherSignature) {
        header.type |= kOtherTypeBit;
        header.size |= kOtherSizeBit;
    }
    std::array<uint8_t, sizeof header> head;
    std::memcpy(head.data(), &header, head.size());
    convert(head, swapSamplerObject, ByteOrder::Big);
    writer.writeBytes(head);

    const auto data = object.GetData();
    // Converted as a copy, so the live object stays in native order. Files are written as
    // big-endian, whatever order they were read in.
    std::vector<uint8_t> record(data.begin(), data.end());
    convert(record, layoutOf(object.type()), ByteOrder::Big);
    writer.writeBytes(record);
    writer.writeBytes(std::span(reinterpret_cast<const uint8_t*>(longPath.data()), longPath.size()));
}

}  // namespace

Long CSamplerInst::Save(const CFileRef* file, const CFileRef* sampleFolder)
{
    // Without `file`, saves to the current place and skips the question whether the host uses that
    // file. The callback runs after a failure too, with the place that is then still valid.
    const auto status = saveAs(file ? *file : m_file, file != nullptr, sampleFolder);
    if (sNotifyCallback)
        sNotifyCallback(m_file);
    return status;
}

bool CSamplerInst::hasEmbeddedSamples() const
{
    return std::ranges::any_of(all<CSamplerFile>(), [](const CSamplerFile& sample) { return sample.embeddedAt != 0; });
}

// Whether it can be loaded again.
bool CSamplerInst::isWithinLimits() const
{
    // Starts at 1 for the instrument, which is in no list but counts when the file is read.
    size_t numObjects = 1, stateSize = 0;
    for (const auto& list : m_lists)
        numObjects += list.size();
    for (const auto& state : all<CSamplerVSLData>())
        stateSize += state.data.size();
    return numObjects <= largest::objectsInInstrument && stateSize <= largest::stateInInstrument;
}

// Does not copy the reference before the file is written, as that would follow a link that somebody has put there
// since: replaceFile() knows which ones may be followed.
Long CSamplerInst::saveAs(const CFileRef& file, bool isAsked, const CFileRef* sampleFolder)
{
    if (!file.IsValid())
        return kParamErr;
    // write() stores no audio, so replacing the file would lose the embedded samples.
    if (hasEmbeddedSamples())
        return kFileWritePermission;
    const auto isFileInUse = CMDPelionInterface::GetCheckFileUsageCB();
    if (const Long use = isAsked && isFileInUse && file.Exists() ? isFileInUse(file) : 0; use != 0)
        return use;

    // Sorting and storing the extension's state both change the lists, so they come before the
    // limits are checked and the indices are stored. All this happens in memory; the file is
    // untouched if a limit is exceeded.
    SortObjects(kSamplerFile, kSortByPath);
    header.flags |= kInstFilesSorted;
    storeExtensionState();
    Count();
    if (!isWithinLimits())
        return kFileTooLarge;
    storeReferences();
    ByteWriter writer;
    // The instrument goes first, as the reader accepts it nowhere else. The lists follow in the
    // order that storeReferences() has numbered.
    write(writer, *this, header.signature);
    for (const auto& list : m_lists) {
        for (const auto& object : list) {
            if (sampleFolder && object->type() == kSamplerFile) {
                // The new location is written from a temporary copy. The real samples move only
                // after the file has been replaced, so a failure leaves them where they were.
                CSamplerFile moved(nullptr, static_cast<const CSamplerFile*>(object.get()));
                moved.header = object->header;
                moved.MoveToThisPath(*sampleFolder);
                write(writer, moved, header.signature);
            } else {
                write(writer, *object, header.signature);
            }
        }
    }
    if (const auto error = replaceFile(std::string(file), writer.data()))
        return fileStatusFromErrno(error.value());
    writeFinderInfo(std::string(file), { .type = kFileType, .creator = kFileCreator });

    for (auto& sample : all<CSamplerFile>()) {
        if (sampleFolder)
            sample.MoveToThisPath(*sampleFolder);
    }
    // Reached only after a successful write, so a failed one leaves the instrument marked as
    // modified.
    header.flags &= ~uint32_t(kObjectModified);
    for (const auto& list : m_lists) {
        for (const auto& object : list)
            object->header.flags &= ~uint32_t(kObjectModified | kFileMoved);
    }
    // The file now holds exactly what is in memory, so automatic saving is allowed even if the
    // loaded file was incomplete.
    m_isWhole = true;
    // From now on the instrument belongs to the new file, which later saves without a file name
    // use.
    if (file != m_file) {
        m_file = file;
        wasMoved = true;
        if (auto* manager = CMDPelionInterface::GetMDSamplerInstManager())
            manager->InstrumentMoved();
    }
    return kFileOk;
}
