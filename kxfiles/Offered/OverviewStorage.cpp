/*
 * Puts a waveform overview, a header followed by pairs of minimum and maximum bytes, where
 * storeOf() says the audio file can hold it, and finds it there again. Writing stamps the header,
 * converts the points to the form of the chosen place and falls back to the resource when that
 * place does not take them. Reading turns what it finds back into the common form, then judges its
 * size, frame count and date, and deletes what fails if its place is writable. The two directions
 * share only the files, so they must agree on the places and their precedence.
 */
#include "kxfiles/Offered/OverviewStorage.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>

#include "kxfiles/Offered/CFileUtilData.h"
#include "kxfiles/Source/CFileUtil.h"
#include "kxfiles/Source/FileDates.h"
#include "kxfiles/Source/MDOverview.h"
#include "kxfiles/Source/ResourceFork.h"

using bytes::fourCC;

namespace {

using Overview = std::vector<char>;

constexpr uint32_t kOverviewType = fourCC("PNWV");
constexpr uint32_t kCAFChunk = fourCC("ovvw");
constexpr uint32_t kLegacyChunk = fourCC("ovwf");
constexpr int16_t kResourceID = 128;
constexpr std::string_view kSideExtension = "ovw";

// The place an audio file prefers. Resource is also the fallback of the other two, in writing and
// in reading.
enum class Store { Chunk, Resource, SideFile };

Store storeOf(CAudioFileIO& audio)
{
    const auto& info = audio.info();
    if (!audio.isOpen())
        return Store::SideFile;
    if (info.fileType == fourCC("WAVE") || info.fileType == fourCC("AIFF") || audio.isCAF())
        return Store::Chunk;
    // Files of unknown formats have the type of Sound Designer II files, but cannot be described.
    const bool isSoundDesigner2 = info.fileType == fourCC("Sd2f") && info.readError == 0;
    return isSoundDesigner2 || audio.IsChunkBased() ? Store::Resource : Store::SideFile;
}

bool isPermissionError(int32_t status)
{
    return status == kFileWritePermission || status == kFilePermission || status == kFileAccessDenied;
}

// ---- stored forms

OVERVIEW headOf(const Overview& overview)
{
    // Needs at least sizeof(OVERVIEW) bytes, which the callers have to make sure of.
    OVERVIEW head;
    std::memcpy(&head, overview.data(), sizeof(head));
    return head;
}

void setHead(Overview& overview, const OVERVIEW& head) { std::memcpy(overview.data(), &head, sizeof(head)); }

std::vector<uint8_t> storedForm(const Overview& overview, ByteOrder order)
{
    // Only the two numbers of the header have a byte order; the points are single bytes and stay
    // as they are.
    std::vector<uint8_t> stored(overview.begin(), overview.end());
    bytes::store(&stored[offsetof(OVERVIEW, frameCount)], headOf(overview).frameCount, order);
    bytes::store(&stored[offsetof(OVERVIEW, modDate)], headOf(overview).modDate, order);
    return stored;
}

Overview fromStoredForm(std::span<const uint8_t> stored, ByteOrder order)
{
    Overview overview(stored.begin(), stored.end());
    // The braces guarantee that the reads run from left to right, the frame count before the date.
    // Data too short for a header stay as they are, for isComplete() to turn down.
    if (ByteReader reader(stored, order); stored.size() >= sizeof(OVERVIEW))
        setHead(overview, {reader.read<uint32_t>(), reader.read<uint32_t>()});
    return overview;
}

std::vector<uint8_t> cafForm(const Overview& overview, CAudioFileIO& audio)
{
    std::array<uint8_t, 4> editCount {};
    int32_t size = 0;
    // A CAF chunk starts with 4 bytes of type and 8 of size, so the edit count at the front of the
    // sound data is 12 bytes after the chunk's start. Its bytes are copied unconverted, as both
    // chunks are big-endian. Without sound data it stays 0.
    if (int64_t position = 0, next = 0; audio.FindChunk(fourCC("data"), nullptr, &size, &position, &next) == kChunkDone)
        audio.CFileIO::Read(editCount.data(), position + 12, int32_t(editCount.size()));
    ByteWriter chunk;
    chunk.writeBytes(editCount);
    chunk.write<uint32_t>(kFramesPerPoint);
    // The value moves to the high byte: -128 becomes -32768 and 127 becomes 32512. Shifting right
    // by 8 in fromCAFForm() gets both back exactly.
    for (const char value : std::span(overview).subspan(sizeof(OVERVIEW)))
        chunk.write<int16_t>(int16_t(int8_t(value) * 256));
    return chunk.takeData();
}

// The chunk's pairs may stand for any number of frames: they are merged or repeated.
std::optional<Overview> fromCAFForm(std::span<const uint8_t> chunk, const OVERVIEW& head)
{
    ByteReader reader(chunk);
    reader.skip(4);  // edit count
    const int64_t framesPerPair = reader.read<uint32_t>();
    // With zero the inner loop below would never reach kFramesPerPoint.
    if (framesPerPair == 0)
        return std::nullopt;
    const auto nextValue = [&reader] { return int8_t(reader.read<int16_t>() >> 8); };
    const auto hasPair = [&reader] { return reader.left() >= 4; };

    Overview overview(overviewSize(head.frameCount));
    setHead(overview, head);
    int64_t frames = 0;  // read, and not yet in a point
    // If a pair covers 1.5 points, the first pair fills one point and leaves half a point over;
    // the second makes that two points, and both get its values. If a pair covers half a point,
    // two are merged. Points that a short chunk does not reach stay 0.
    for (size_t at = sizeof(OVERVIEW); at < overview.size() && hasPair();) {
        auto min = nextValue(), max = nextValue();
        // The count goes on when the pairs run out, so the last point is finished from what was
        // read.
        for (frames += framesPerPair; frames < kFramesPerPoint; frames += framesPerPair) {
            if (hasPair()) {
                min = std::min(min, nextValue());
                max = std::max(max, nextValue());
            }
        }
        for (; frames >= kFramesPerPoint && at < overview.size(); frames -= kFramesPerPoint) {
            overview[at++] = char(min);
            overview[at++] = char(max);
        }
    }
    return overview;
}

std::optional<Overview> fromLegacyForm(std::span<const uint8_t> chunk, const OVERVIEW& head)
{
    constexpr size_t kHeadSize = 28;
    const auto pointBytes = overviewSize(head.frameCount) - sizeof(OVERVIEW);
    // The chunk's own head is skipped, so its size is the only sign that it belongs to this frame
    // count.
    if (chunk.size() != kHeadSize + pointBytes)
        return std::nullopt;
    Overview overview(sizeof(OVERVIEW));
    setHead(overview, head);
    // Flipping the lowest bit of the index swaps each pair: bytes 0, 1, 2, 3 are taken in the
    // order 1, 0, 3, 2.
    for (size_t i = 0; i < pointBytes; ++i)
        overview.push_back(char(chunk[kHeadSize + (i ^ 1)]));  // the maximum comes first there
    return overview;
}

// ---- writing

// Gives a file's owner the rights to read and write it, when they are needed and until it is destroyed.
class OwnerRights {
public:
    explicit OwnerRights(std::string path) : m_path(std::move(path)) {}
    ~OwnerRights()
    {
        if (m_oldMode)
            chmod(m_path.c_str(), *m_oldMode);
    }
    OwnerRights(const OwnerRights&) = delete;
    OwnerRights& operator=(const OwnerRights&) = delete;

    // Runs the operation, and when it lacks rights once more with them.
    int32_t attempt(const auto& operation)
    {
        const int32_t status = operation();
        // The operation may run twice, so it has to start afresh each time. If no rights can be
        // granted, the caller gets the first status.
        return isPermissionError(status) && grant() ? operation() : status;
    }

private:
    bool grant()
    {
        struct stat entry {};
        if (stat(m_path.c_str(), &entry) != 0 || chmod(m_path.c_str(), entry.st_mode | S_IRUSR | S_IWUSR) != 0)
            return false;
        // Noted only once chmod() has worked, as the destructor restores whatever is here. A
        // second grant would note the widened mode, so an object is meant for one attempt.
        m_oldMode = entry.st_mode & ALLPERMS;
        return true;
    }

    std::string m_path;
    std::optional<mode_t> m_oldMode;
};

// Nothing when the file takes no chunk, and has none that would hide an overview stored elsewhere.
std::optional<int32_t> writeChunk(const CFileRef& file, const Overview& overview)
{
    // Declared before `audio` and so destroyed after it: the old rights come back only when the
    // file is done with.
    OwnerRights rights {std::string(file)};
    CAudioFileIO audio;
    if (const auto status = rights.attempt([&] { return audio.Open(file, CFileIO::kReadWrite); }); status != kFileOk)
        return status;
    const auto id = audio.isCAF() ? kCAFChunk : kOverviewType;
    const auto added =
        audio.AddChunk(id, audio.isCAF() ? cafForm(overview, audio) : storedForm(overview, audio.ByteOrder()), true);
    int32_t size = 0;
    // Checked even if adding failed. An older chunk that is still there would be read before the
    // resource, so in that case the error is returned and there is no fallback.
    if (int64_t position = 0, next = 0; audio.FindChunk(id, nullptr, &size, &position, &next) == kChunkNone)
        return std::nullopt;
    return added < 0 ? added : audio.Close();
}

int32_t writeResource(const std::string& path, const Overview& overview)
{
    // The fork is made inside the operation, so a second attempt does not build on one made
    // without the rights.
    return OwnerRights(sidecarPath(path)).attempt([&] {
        ResourceFork fork(path);
        fork.set(kOverviewType, kResourceID, {}, storedForm(overview, ByteOrder::Big));
        return fork.save();
    });
}

// ---- reading

std::optional<Overview> readChunk(CAudioFileIO& audio, const OVERVIEW& expected)
{
    CChunkData chunk;
    // An 'ovvw' chunk without usable points falls through to the other types. Overviews from
    // 'ovvw' and 'ovwf' are given the expected header and so pass as current later; among the
    // chunks, only 'PNWV' can turn out to be outdated.
    if (audio.isCAF() && audio.FindChunk(kCAFChunk, chunk) == kChunkDone) {
        if (auto overview = fromCAFForm(chunk.data, expected))
            return overview;
    }
    if (audio.FindChunk(kOverviewType, chunk) == kChunkDone)
        return fromStoredForm(chunk.data, audio.ByteOrder());
    if (audio.FindChunk(kLegacyChunk, chunk) == kChunkDone)
        return fromLegacyForm(chunk.data, expected);
    return std::nullopt;
}

std::optional<Overview> readSideFile(const CFileRef& sideFile)
{
    CFileIO side(sideFile, CFileIO::kReadOnly);
    std::vector<uint8_t> stored;
    if (!side.isOpen() || side.Read(&stored) != kFileOk)
        return std::nullopt;
    return fromStoredForm(stored, ByteOrder::Big);
}

bool isComplete(const Overview& overview, uint32_t frameCount)
{
    // The first test makes sure that there is a header for headOf() to read, so it must stay
    // first. The second finds data that end before their own header says.
    return overview.size() >= overviewSize(frameCount) && overview.size() >= overviewSize(headOf(overview).frameCount);
}

// Volumes that keep local times move their dates by half hours when the time zone changes, and some round them.
bool isSameDate(uint32_t stored, uint32_t ofFile)
{
    constexpr int64_t kHalfHour = 1800, kDay = 86400;
    // Signed and in 64 bits, as either date may be the later one. A file that is 3600 or 5 seconds
    // later than the stored date counts as unchanged; 7 seconds or a whole day do not.
    const auto later = int64_t(ConvertUTCToLocalTime(ofFile)) - ConvertUTCToLocalTime(stored);
    return (later % kHalfHour == 0 && std::abs(later) < kDay) || (later >= -4 && later <= 6);
}

// Who cannot change a file's rights could not give it back its date after storing either.
bool canChangeRights(const std::string& path)
{
    struct stat entry {};
    // Sets the rights the file already has, so they stay the same and only the success of the call
    // matters.
    return stat(path.c_str(), &entry) == 0 && chmod(path.c_str(), entry.st_mode & ALLPERMS) == 0;
}

}  // namespace

int32_t WriteOverviewToAudioFile(const CFileRef& file, Overview& overview, int32_t frameCount, bool* permissionTrouble)
{
    const std::string path(file);
    struct stat before {};
    if (overview.size() < sizeof(OVERVIEW) || frameCount < 0)
        return kFileBadParameter;
    if (stat(path.c_str(), &before) != 0)
        return PosixErrorToOSErr();
    // Uses the date from before the writing, which a new chunk would change. The file gets the
    // same date back below; if the two differed, the next reading could take the overview for
    // outdated.
    setHead(overview, {uint32_t(frameCount), fileDateOf(before.st_mtime)});

    CAudioFileIO audio(file, CFileIO::kReadOnly);
    const auto store = storeOf(audio);
    audio.Close();
    if (store == Store::SideFile
        && writeSideFile(sideFileOf(file, kSideExtension), kOverviewType, storedForm(overview, ByteOrder::Big))
            == kFileOk)
        return kFileOk;
    auto status = store == Store::Chunk ? writeChunk(file, overview) : std::nullopt;
    if (store == Store::Chunk) {
        const timespec times[] = {{.tv_sec = 0, .tv_nsec = UTIME_OMIT}, before.st_mtim};
        utimensat(AT_FDCWD, path.c_str(), times, 0);
    }
    // Tests for a missing status, not for 0: a stored chunk gives 0 and is done, while an empty
    // status means that the resource has yet to take the overview.
    if (!status)
        status = writeResource(path, overview);
    if (permissionTrouble)
        *permissionTrouble = isPermissionError(*status);
    return *status;
}

std::optional<Overview> ReadOverviewFromAudioFile(const CFileRef& file, int32_t frameCount)
{
    const std::string path(file);
    struct stat entry {};
    if (frameCount < 0 || stat(path.c_str(), &entry) != 0)
        return std::nullopt;
    const OVERVIEW expected {uint32_t(frameCount), fileDateOf(entry.st_mtime)};

    CAudioFileIO audio(file, CFileIO::kReadOnly);
    const auto sideFile = sideFileOf(file, kSideExtension);
    auto store = storeOf(audio);
    auto overview = store == Store::Chunk ? readChunk(audio, expected) : std::nullopt;
    auto storePath = path;
    if (store == Store::SideFile && sideFile.Exists()) {
        overview = readSideFile(sideFile);
        storePath = std::string(sideFile);
    } else if (!overview) {
        // Changed together with the path, so that the checks and the removal below apply to the
        // resource and not to the preferred place.
        store = Store::Resource;
        storePath = sidecarPath(path);
        if (const ResourceFork fork(path); const auto* stored = fork.find(kOverviewType, kResourceID))
            overview = fromStoredForm(*stored, ByteOrder::Big);
    }
    if (!overview)
        return std::nullopt;

    const bool isWritable = faccessat(AT_FDCWD, storePath.c_str(), W_OK, AT_EACCESS) == 0;
    if (isComplete(*overview, expected.frameCount)) {
        const auto head = headOf(*overview);
        // The frame count has to match in any case. The date does not matter for a chunk or
        // resource if the file's rights cannot be changed.
        const bool isCurrent = head.frameCount == expected.frameCount
            && (isSameDate(head.modDate, expected.modDate) || (store != Store::SideFile && !canChangeRights(path)));
        if (isCurrent || !isWritable)
            return overview;
    }
    if (!isWritable)
        return std::nullopt;
    if (store == Store::SideFile) {
        CFileUtilDelete(sideFile);
    } else if (store == Store::Resource) {
        ResourceFork fork(path);
        fork.remove(kOverviewType, kResourceID);
        fork.save();
    } else if (audio.Open(file, CFileIO::kReadWrite) == kFileOk) {
        audio.RemoveChunk(kOverviewType);
    }
    return std::nullopt;
}
