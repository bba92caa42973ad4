/*
 * Turns projects, strip settings and plug-in settings into bytes and back. The format is a
 * signature with a version, followed by chunks that consist of an id, a length and contents;
 * strips and plug-ins are chunks that hold further chunks. The write functions nest through
 * ChunkWriter, and the read functions mirror them through ChunkReader, so both sides must keep the
 * same order of fields. While reading, one Places object resolves the stored paths and remembers
 * its results. Anything malformed throws Damaged, which readWhole turns into an empty optional, so
 * callers get a complete result or none.
 */
#include "pelionpro/core/Files/ProjectFile.h"

#include <algorithm>
#include <array>
#include <climits>
#include <cmath>
#include <set>
#include <utility>

#include "frameworks/KxCore/core/Checksum.h"
#include "frameworks/KxDSP/SettingsFiles.h"
#include "pelionpro/core/Files/ProjectFolder.h"
#include "platform/base/Bytes.h"
#include "platform/base/Folders.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/LargestSizes.h"
#include "platform/base/LostFiles.h"
#include "platform/base/MovedFiles.h"
#include "platform/base/TextEncoding.h"

namespace pelion {

using bytes::fourCC;

namespace {

// Written for projects and strip settings; only plug-in settings carry kCheckedVersion.
constexpr uint16_t kVersion = 1;
constexpr uint16_t kCheckedVersion = 2;  // settings from this version on end with a checksum chunk
// Four bytes each for the id, the length and the checksum itself.
constexpr size_t kChecksumChunkSize = 12;
constexpr size_t kMostText = 1 << 16;
constexpr size_t kMostStrips = 4096;
// Limits the values of one plug-in to 32767, which are 131068 bytes in its kParams chunk.
constexpr size_t kMostParams = INT16_MAX;

// These values are stored in files, so changing one makes existing files unreadable. The same
// holds for the chunk ids below, except that a chunk with an unfamiliar id is skipped or kept
// instead of refused.
enum Signature : uint32_t {
    kProject = fourCC("PnPj"),
    kStripSetting = fourCC("PnCS"),
    kPlugInSetting = fourCC("PnPS")
};
enum ChunkId : uint32_t {
    kSong = fourCC("song"),
    kTuning = fourCC("tuni"),
    kInterface = fourCC("intf"),  // settings of the audio interface
    kStrip = fourCC("strp"),
    kOriginal = fourCC("orig"),  // the paths of a copy and of its original
    kCategory = fourCC("catg"),
    // Chunks of a strip
    kHead = fourCC("head"),
    kValues = fourCC("valu"),
    kInput = fourCC("inpt"),
    kOutput = fourCC("outp"),
    kSends = fourCC("send"),
    kPlugIn = fourCC("plug"),
    // Chunks of a plug-in
    kIdentity = fourCC("iden"),
    kSettings = fourCC("sett"),
    kParams = fourCC("parm"),
    kSettingPath = fourCC("path"),
    kInstrumentPath = fourCC("inst"),
    kSoundPath = fourCC("soun"),  // one for each file that the settings name
    kChecksum = fourCC("csum")
};

// ---- Writing -------------------------------------------------------------------------------------------------------

class ChunkWriter : public ByteWriter {
public:
    ChunkWriter() : ByteWriter(ByteOrder::Little) {}

    // Six bytes: four for the kind of file and two for the version. ChunkReader::signature reads
    // them in this order.
    void signature(Signature signature, uint16_t version = kVersion)
    {
        write<uint32_t>(signature);
        write<uint16_t>(version);
    }
    // The length is unknown until the contents are written, so a zero holds its place and is
    // overwritten afterwards. If the id starts at byte 6, the length is at 10 and the contents
    // start at 14; contents of 12 bytes end at 26, and 26 - 10 - 4 gives 12. Chunks can nest, as
    // each call keeps its own position.
    template <typename Contents>
    void chunk(uint32_t id, Contents writeContents)
    {
        write<uint32_t>(id);
        const size_t length = size();
        write<uint32_t>(0);
        writeContents();
        overwrite<uint32_t>(length, uint32_t(size() - length - sizeof(uint32_t)));
    }
    void text(std::string_view text)
    {
        // Text ends at its first zero, as it does in ChunkReader::text. The limit of 65535 is the
        // largest length that fits into the two bytes before the characters.
        const auto shown = firstCharacters(text.substr(0, text.find('\0')), kMostText - 1);
        write<uint16_t>(uint16_t(shown.size()));
        writeText(shown);
    }
    // Puts back the chunks that ChunkReader::chunks did not recognise, so that saving in this
    // version does not drop what a newer one added.
    void unknown(const std::vector<UnknownChunk>& chunks)
    {
        for (const auto& [id, data] : chunks)
            chunk(id, [&] { writeBytes(data); });
    }
};

// Writes an absolute path, and the path relative to the concert's folder.
void writePath(ChunkWriter& to, const std::string& path, const std::filesystem::path& folder)
{
    // Places::read expects both texts in this order, even if the second is empty. With the folder
    // "/Gigs/Song", the file "/Gigs/Song/Samples/a.wav" gets the relative path "Samples/a.wav",
    // and "/Gigs/b.wav" gets "../b.wav".
    to.text(path);
    to.text(folder.empty() ? std::string() : std::filesystem::path(path).lexically_relative(folder).string());
}

// An empty path leaves no chunk at all, so the field keeps its initial value when it is read.
void writePath(ChunkWriter& to, uint32_t id, const std::string& path, const std::filesystem::path& folder)
{
    if (!path.empty())
        to.chunk(id, [&] { writePath(to, path, folder); });
}

// Writes the chunks of a plug-in straight into the surrounding chunk or file. readPlugIn insists
// on the identity; the others are left out if they have nothing to say.
void writePlugIn(ChunkWriter& to, const PlugInData& plugIn, const std::filesystem::path& folder)
{
    to.chunk(kIdentity, [&] {
        to.write<uint32_t>(plugIn.typeCode);
        to.write<uint32_t>(plugIn.makerCode);
        to.write<int32_t>(plugIn.configuration);
        to.text(plugIn.name);
    });
    if (!plugIn.settings.empty())
        to.chunk(kSettings, [&] { to.writeBytes(plugIn.settings); });
    if (!plugIn.values.empty()) {
        to.chunk(kParams, [&] {
            for (const int32_t value : plugIn.values)
                to.write<int32_t>(value);
        });
    }
    writePath(to, kSettingPath, plugIn.settingPath, folder);
    writePath(to, kInstrumentPath, plugIn.instrumentPath, folder);
    // The settings name these files themselves, but without a relative path. The chunks follow the
    // order of filesInSettings, since readPlugIn hands the paths back as a plain list.
    for (const auto& sound : filesInSettings(plugIn.settings))
        writePath(to, kSoundPath, sound, folder);
    to.unknown(plugIn.unknown);
}

void writeStrip(ChunkWriter& to, const StripData& strip, const std::filesystem::path& folder)
{
    // The names are bound by position, so they depend on the order of the members of StripData.
    const auto& [instance, settings, values, slots, unknown] = strip;
    // Must stay the first chunk of a strip, with the instance as its first number:
    // instanceInStripSetting looks for it there without searching.
    to.chunk(kHead, [&] {
        to.write<int32_t>(instance);
        to.write<int32_t>(settings.icon);
        to.write<int32_t>(settings.numChannels);
        to.write<uint8_t>(settings.isInputBypassed);
        to.text(settings.name);
    });
    to.chunk(kValues, [&] {
        to.write<int32_t>(values.volume);
        to.write<int32_t>(values.pan);
        to.write<int32_t>(values.expression);
        to.write<uint8_t>(values.isMuted);
        to.write<uint8_t>(values.isSoloed);
        to.write<uint32_t>(values.bypassed);
    });
    if (settings.input.kind != PnStripInput::None) {
        to.chunk(kInput, [&] {
            to.write<int32_t>(settings.input.kind);
            to.write<int32_t>(settings.input.index);
            to.write<int32_t>(settings.input.outputBus);
        });
    }
    to.chunk(kOutput, [&] {
        to.write<int32_t>(settings.output.kind);
        to.write<int32_t>(settings.output.index);
    });
    // A send is left out only if both its settings and its values are the defaults. As that leaves
    // gaps, each chunk starts with the index: if only the third send is in use, there is one
    // chunk, and it starts with 2.
    for (size_t i = 0; i < settings.sends.size(); ++i) {
        if (settings.sends[i] == PnSend() && values.sends[i] == StripValues::Send())
            continue;
        to.chunk(kSends, [&] {
            to.write<uint8_t>(uint8_t(i));
            to.write<int32_t>(settings.sends[i].bus);
            to.write<int32_t>(settings.sends[i].mode);
            to.write<int32_t>(values.sends[i].volume);
            to.write<uint8_t>(values.sends[i].isMuted);
        });
    }
    // Empty slots are left out, so the slot number comes first, and the chunks of the plug-in fill
    // the rest.
    for (size_t slot = 0; slot < slots.size(); ++slot) {
        if (!slots[slot])
            continue;
        to.chunk(kPlugIn, [&] {
            to.write<uint8_t>(uint8_t(slot));
            writePlugIn(to, *slots[slot], folder);
        });
    }
    to.unknown(unknown);
}

// ---- Reading -------------------------------------------------------------------------------------------------------

// Only thrown and caught within this file.
struct Damaged {};

// Leaves the whole reading by an exception, so it may only be called beneath readWhole, which
// catches it.
void check(bool isRight)
{
    if (!isRight)
        throw Damaged();
}

// Reads one level of chunks. The contents of each chunk get a reader of their own, which ends
// where the chunk ends, so a wrong field inside cannot run into the next chunk.
class ChunkReader : public ByteReader {
public:
    explicit ChunkReader(std::span<const uint8_t> data) : ByteReader(data, ByteOrder::Little) {}

    // Reads a number. Returns `absent` if the chunk ends before it, as older versions write shorter chunks.
    template <Number T>
    T number(std::type_identity_t<T> lowest, std::type_identity_t<T> highest, std::type_identity_t<T> absent)
    {
        // Only a chunk that ends exactly before the number counts as an older one. If two bytes
        // are left for a number of four, the read fails and the file is damaged. New fields can
        // therefore only be added at the end of a chunk.
        if (left() == 0)
            return absent;
        const T value = read<T>();
        // Both limits are allowed values. A floating-point NaN fails the comparisons, so it is
        // refused too.
        check(!failed() && value >= lowest && value <= highest);
        return value;
    }
    // For numbers that must be present and may have any value: here the end of the data is damage,
    // not an older version.
    template <Number T>
    T number()
    {
        const T value = read<T>();
        check(!failed());
        return value;
    }
    // False if it is absent; a byte other than 0 or 1 is damage.
    bool flag() { return number<uint8_t>(0, 1, 0) != 0; }
    std::string text()
    {
        // Absent text is empty, like an absent number that has a default. Text that is shorter
        // than its stored length is damage.
        if (left() == 0)
            return {};
        const size_t length = number<uint16_t>();
        const auto characters = readBytes(length);
        check(!failed());
        return {characters.begin(), std::ranges::find(characters, '\0')};  // earlier versions wrote zeros
    }
    // Calls `read` for each chunk. If it returns false, the chunk is unknown.
    template <typename Read>
    void chunks(std::vector<UnknownChunk>& unknown, Read read)
    {
        // Counts the bookkeeping of each chunk as well as its data, so a flood of empty chunks
        // reaches the limit too. The count is for one call, which means for one level of one
        // strip, plug-in or file.
        size_t kept = 0;
        while (left() > 0) {
            const auto id = number<uint32_t>();
            const auto length = number<uint32_t>();
            const auto data = readBytes(length);
            check(!failed());
            ChunkReader contents(data);
            // What the callback leaves unread in a known chunk is skipped, so chunks that a newer
            // version made longer can still be read.
            if (read(id, contents))
                continue;
            kept += sizeof(UnknownChunk) + length;
            check(kept <= largest::unknownChunks);
            unknown.push_back({id, {data.begin(), data.end()}});
        }
    }
    // Returns the version.
    uint16_t signature(Signature expected)
    {
        // Another kind of file is refused here, before its chunks are looked at. A stored version
        // of 0 is refused as well.
        check(number<uint32_t>() == expected);
        // Newer versions only add chunks; incompatible formats have another signature.
        return number<uint16_t>(1, UINT16_MAX, 0);
    }
};

// Runs `read` over the data and returns its result, or nullopt if a check failed at any depth.
// Only Damaged is caught; other exceptions, such as a lack of memory, reach the caller.
template <typename Read>
auto readWhole(std::span<const uint8_t> data, Read read) -> std::optional<decltype(read(std::declval<ChunkReader&>()))>
try {
    ChunkReader from(data);
    return read(from);
} catch (const Damaged&) {
    return std::nullopt;
}

// Finds the files that a project or setting names, if it is to be played.
class Places {
public:
    // `folder` is that of the concert; empty for settings.
    Places(StoredPaths paths, std::filesystem::path folder) : m_folder(std::move(folder))
    {
        // Without m_files, read returns the stored paths as they are and does not search for them.
        if (paths == StoredPaths::Find)
            m_files.emplace();
    }

    // Reads what writePath wrote and returns where the file is now. The longer the relative path,
    // the more is asked of mayLook: 45 characters give 1 + 45 / 10 = 5. If the search is refused,
    // the stored path is returned and not remembered.
    std::string read(ChunkReader& from)
    {
        // The declarations take effect from left to right, so the absolute path is read first, as
        // it was written.
        const std::string path = from.text(), relative = from.text();
        const auto known = m_known.find({path, relative});
        if (known != m_known.end())
            return known->second;
        // No disk has such long paths.
        if (!m_files || path.size() >= PATH_MAX || relative.size() >= PATH_MAX || !mayLook(1 + relative.size() / 10))
            return path;
        // Remembered even if nothing was found, so strips that share a missing file do not repeat
        // the search.
        return m_known[{path, relative}] = orFactoryInstrument(find(path, relative));
    }

private:
    std::string find(const std::string& path, const std::string& relative);
    static std::string orFactoryInstrument(const std::string& found);

    std::optional<LostFiles> m_files;
    const std::filesystem::path m_folder;
    std::map<std::pair<std::string, std::string>, std::string> m_known;  // by both paths: strips share files
};

// A file that is missing in a project belongs to the project's present folder, which the user is told.
std::string Places::find(const std::string& path, const std::string& relative)
{
    if (auto found = m_files->find(path, relative, m_folder))
        return *found;
    // Settings have no folder, and a file without a relative path cannot be placed in one; both
    // keep the stored path.
    if (m_folder.empty() || relative.empty())
        return path;
    // If the project is now in "/New/Song", the relative path "Samples/a.wav" becomes
    // "/New/Song/Samples/a.wav", whatever the old absolute path was.
    const auto moved = m_files->likeNamed((m_folder / relative).lexically_normal()).path;
    const auto copies = ProjectFolder(m_folder).ofCopies();
    // The new place is only reported if it lies in one of the project's places for copies, and
    // that place exists. Otherwise the original path is more useful to the user, and stays.
    const bool isMissingCopy = std::ranges::any_of(
        copies, [&](const auto& copied) { return isWithin(moved, copied) && m_files->likeNamed(copied).isThere; });
    return isMissingCopy ? moved.string() : path;
}

// Projects have copies of the program's own instruments. A patch that was copied from a project outlives them. A
// missing instrument of somebody's library stays missing, as it is another one. So does one whose name is also in the
// user's library: it may have been a copy of his own "Drum Kit", and the disk with the project may come back.
std::string Places::orFactoryInstrument(const std::string& found)
{
    const std::filesystem::path file = found, folder = file.parent_path(), program = factoryInstruments();
    // Judges by names alone: the folder is called like that of the factory instruments, but its
    // parent is not. If those are in "Factory/Instruments", then "Song/Instruments/Piano" may be a
    // copy in a project, while "Factory/Instruments/Piano" on another disk is not.
    const bool isOfProject =
        folder.filename() == program.filename() && folder.parent_path().filename() != program.parent_path().filename();
    const auto own = program / file.filename();
    constexpr size_t kStepsToCheck = 50;
    // The comparison of names comes first, as it needs no disk, and mayLook comes before the
    // checks that do. The factory's instrument must exist, the found one must be missing even
    // after a move, and neither the user's nor the machine's library may have one of that name.
    const bool isReplaced = isOfProject && mayLook(kStepsToCheck) && isFound(own) && !isThere(presentPath(found))
        && std::ranges::none_of(std::array {Domain::User, Domain::Machine},
            [&](Domain domain) { return isThere(instrumentLibrary(domain) / file.filename()); });
    return isReplaced ? own.string() : found;
}

// Reads chunks until the data ends, so the caller must have removed everything that is not of the
// plug-in, such as the slot number or the checksum.
PlugInData readPlugIn(ChunkReader& from, Places& places)
{
    PlugInData plugIn;
    std::vector<std::string> sounds;
    bool hasIdentity = false;
    from.chunks(plugIn.unknown, [&](uint32_t id, ChunkReader& chunk) {
        switch (id) {
        case kIdentity:
            hasIdentity = true;
            plugIn.typeCode = chunk.number<uint32_t>();
            plugIn.makerCode = chunk.number<uint32_t>();
            plugIn.configuration = chunk.number<int32_t>(-1, 255, -1);
            plugIn.name = chunk.text();
            return true;
        case kSettings: {
            const auto settings = chunk.readBytes(chunk.left());
            plugIn.settings.assign(settings.begin(), settings.end());
            return true;
        }
        case kParams:
            // Checked before the loop, so that an oversized chunk does not fill the memory first.
            // A length that is no multiple of four fails at the last number.
            check(chunk.left() <= kMostParams * sizeof(int32_t));
            while (chunk.left() > 0)
                plugIn.values.push_back(chunk.number<int32_t>());
            return true;
        case kSettingPath: plugIn.settingPath = places.read(chunk); return true;
        case kInstrumentPath: plugIn.instrumentPath = places.read(chunk); return true;
        // Only collected here, as the settings into which they go may come in a later chunk.
        case kSoundPath: sounds.push_back(places.read(chunk)); return true;
        default: return false;
        }
    });
    // Without the codes nobody could tell which plug-in this is, so the file counts as damaged.
    check(hasIdentity);
    // Replaces the names in the settings by the places where the files are now. The order of
    // `sounds` is that in which writePlugIn listed them.
    if (!sounds.empty())
        plugIn.settings = settingsWithFiles(plugIn.settings, sounds);
    return plugIn;
}

void readHead(ChunkReader& from, StripData& strip)
{
    strip.instance = from.number<int32_t>();
    const int32_t type = PnTypeOfInstance(strip.instance);
    // The instance holds both the type and the index of the strip. The index is compared with the
    // limit of its own type, so the type must be proven valid first.
    check(type >= 0 && type < kPnNumStripTypes && PnIndexOfInstance(strip.instance) < PnStripLimit(type));
    strip.settings.icon = from.number<int32_t>();
    strip.settings.numChannels = from.number<int32_t>(1, 5, 2);
    strip.settings.isInputBypassed = from.flag();
    strip.settings.name = from.text();
}

// The defaults for absent values leave the sound as it is: unity volume, pan in the middle, full
// expression, and nothing muted or bypassed.
void readValues(ChunkReader& from, StripValues& values)
{
    values.volume = from.number<int32_t>(0, kPnVolumeMax, kPnVolumeUnity);
    values.pan = from.number<int32_t>(0, 127, 64);
    values.expression = from.number<int32_t>(0, 127, 127);
    values.isMuted = from.flag();
    values.isSoloed = from.flag();
    // One bit for each slot; with four slots, the highest value would be (1 << 4) - 1 = 15. Bits
    // beyond the last slot are damage.
    values.bypassed = from.number<uint32_t>(0, (1U << kPnNumSlots) - 1, 0);
}

// The index is checked before it is used for both arrays. A second chunk for the same send
// replaces the first, whereas a second plug-in in a slot is refused.
void readSend(ChunkReader& from, StripData& strip)
{
    const size_t i = from.number<uint8_t>(0, kPnNumSends - 1, 0);
    strip.settings.sends[i].bus = from.number<int32_t>(-1, PnStripLimit(kPnBusStrip) - 1, -1);
    // The range relies on PreFader being the lowest mode and PostPan the highest.
    strip.settings.sends[i].mode
        = PnSend::Mode(from.number<int32_t>(PnSend::PreFader, PnSend::PostPan, PnSend::PostFader));
    strip.values.sends[i].volume = from.number<int32_t>(0, kPnVolumeMax, 0);
    strip.values.sends[i].isMuted = from.flag();
}

// The chunks may come in any order, and those that are missing leave the defaults of StripData.
// Only the head is required.
StripData readStrip(ChunkReader& from, Places& places)
{
    StripData strip;
    bool hasHead = false;
    from.chunks(strip.unknown, [&](uint32_t id, ChunkReader& chunk) {
        switch (id) {
        case kHead:
            hasHead = true;
            readHead(chunk, strip);
            return true;
        case kValues: readValues(chunk, strip.values); return true;
        case kInput: {
            auto& input = strip.settings.input;
            input.kind = PnStripInput::Kind(
                chunk.number<int32_t>(PnStripInput::None, PnStripInput::Instrument, PnStripInput::None));
            input.index = chunk.number<int32_t>(0, INT32_MAX, 0);
            // A number that is too high is lowered here, and does not make the whole file
            // unreadable.
            if (input.kind != PnStripInput::Instrument)  // no device has that many inputs
                input.index = std::min(input.index, PnStripLimit(kPnInputStrip));
            input.outputBus = chunk.number<int32_t>(0, 255, 0);
            return true;
        }
        case kOutput: {
            using Output = PnStripOutput;
            Output& output = strip.settings.output;
            output.kind = Output::Kind(chunk.number<int32_t>(Output::None, Output::Bus, Output::None));
            output.index = chunk.number<int32_t>(0, 255, 0);
            return true;
        }
        case kSends: readSend(chunk, strip); return true;
        case kPlugIn: {
            auto& slot = strip.plugInSlots[chunk.number<uint8_t>(0, kPnNumSlots - 1, 0)];
            // Two plug-ins in one slot are damage; otherwise the later one would silently replace
            // the earlier.
            check(!slot);
            slot = readPlugIn(chunk, places);
            return true;
        }
        default: return false;
        }
    });
    check(hasHead);
    return strip;
}

// The number of offsets is not stored: readTuning reads as many as its PnTuning has. Changing that
// number would shift the fields behind them.
void writeTuning(ChunkWriter& to, const PnTuning& tuning)
{
    to.write<int32_t>(tuning.mode);
    to.write<int32_t>(tuning.rootKey);
    for (const float offset : tuning.offsets)
        to.write<float>(offset);
    to.write<float>(tuning.stretchUpper);
    to.write<float>(tuning.stretchLower);
    to.write<int32_t>(tuning.adaptiveType);
    to.write<int32_t>(tuning.adaptiveDepth);
    to.text(tuning.table);
}

// Values are validated when the tuning is set.
void readTuning(ChunkReader& from, PnTuning& tuning)
{
    // These numbers have no defaults, so a tuning that is cut short makes the file damaged; only
    // the table may be absent.
    tuning.mode = from.number<int32_t>();
    tuning.rootKey = from.number<int32_t>();
    for (float& offset : tuning.offsets)
        offset = from.number<float>();
    tuning.stretchUpper = from.number<float>();
    tuning.stretchLower = from.number<float>();
    tuning.adaptiveType = from.number<int32_t>();
    tuning.adaptiveDepth = from.number<int32_t>();
    tuning.table = from.text();
}

// Absent values give 120 beats per minute, a meter of 4/4 and the balance pan law. The tuning has
// its own chunk.
void readSong(ChunkReader& from, SongData& song)
{
    song.tempo = from.number<double>(kPnLowestTempo, kPnHighestTempo, 120);
    song.meter.numerator = from.number<int32_t>(1, kPnMostBeats, 4);
    song.meter.denominator = from.number<int32_t>(1, kPnShortestBeat, 4);
    song.panLaw = from.number<int32_t>(kPnBalance, kPnConstantPowerFullCentre, kPnBalance);
    song.flags = from.number<uint32_t>(0, UINT32_MAX, 0);
}

}  // namespace

// ---- Projects ------------------------------------------------------------------------------------------------------

std::vector<uint8_t> writeProject(const ProjectData& project, const std::filesystem::path& folder)
{
    ChunkWriter to;
    to.signature(kProject);
    to.chunk(kSong, [&] {
        to.write<double>(project.song.tempo);
        to.write<int32_t>(project.song.meter.numerator);
        to.write<int32_t>(project.song.meter.denominator);
        to.write<int32_t>(project.song.panLaw);
        to.write<uint32_t>(project.song.flags);
    });
    // A tuning that equals the default is not written, and readProject then keeps the one of a new
    // SongData.
    if (project.song.tuning != PnTuning())
        to.chunk(kTuning, [&] { writeTuning(to, project.song.tuning); });
    if (!project.interfaceSettings.empty())
        to.chunk(kInterface, [&] { to.writeBytes(project.interfaceSettings); });
    for (const auto& strip : project.strips)
        to.chunk(kStrip, [&] { writeStrip(to, strip, folder); });
    // Both paths share a chunk, the copy first. Each has its own relative path, so the pair
    // survives a move of the folder.
    for (const auto& [copy, original] : project.originals) {
        to.chunk(kOriginal, [&] {
            writePath(to, copy, folder);
            writePath(to, original, folder);
        });
    }
    to.unknown(project.unknown);
    return to.takeData();
}

std::optional<ProjectData> readProject(
    std::span<const uint8_t> data, const std::filesystem::path& folder, StoredPaths paths)
{
    return readWhole(data, [&](ChunkReader& from) {
        ProjectData project;
        // Shared by all strips, so a file that several of them use is searched for once.
        Places places(paths, folder);
        std::set<int32_t> instances;
        from.signature(kProject);
        from.chunks(project.unknown, [&](uint32_t id, ChunkReader& chunk) {
            if (id == kSong) {
                readSong(chunk, project.song);
            } else if (id == kTuning) {
                readTuning(chunk, project.song.tuning);
            } else if (id == kInterface) {
                const auto settings = chunk.readBytes(chunk.left());
                project.interfaceSettings.assign(settings.begin(), settings.end());
            } else if (id == kStrip) {
                project.strips.push_back(readStrip(chunk, places));
                // The insertion fails if another strip has the same instance, which is damage. It
                // comes before the comparison of the size, so the new strip is counted.
                check(instances.insert(project.strips.back().instance).second && instances.size() <= kMostStrips);
            } else if (id == kOriginal) {
                // Needs a statement of its own: in an assignment the right side is evaluated
                // first, so reading both paths in one line would swap copy and original.
                const auto copy = places.read(chunk);
                project.originals[copy] = places.read(chunk);
            } else {
                return false;
            }
            return true;
        });
        return project;
    });
}

// ---- Settings ------------------------------------------------------------------------------------------------------

std::vector<uint8_t> writeStripSetting(const StripSettingFile& setting)
{
    ChunkWriter to;
    to.signature(kStripSetting);
    // The category comes before the strip because instanceInStripSetting expects exactly this
    // order. The empty folder below leaves the relative paths empty.
    to.chunk(kCategory, [&] { to.text(setting.category); });
    to.chunk(kStrip, [&] { writeStrip(to, setting.strip, {}); });
    return to.takeData();
}

std::optional<StripSettingFile> readStripSetting(std::span<const uint8_t> data, StoredPaths paths)
{
    return readWhole(data, [paths](ChunkReader& from) {
        StripSettingFile setting;
        bool hasStrip = false;
        Places places(paths, {});
        std::vector<UnknownChunk> unknown;
        from.signature(kStripSetting);
        // Unfamiliar chunks at this level are dropped, as the callback accepts every id. Those
        // inside the strip are kept by readStrip.
        from.chunks(unknown, [&](uint32_t id, ChunkReader& chunk) {
            if (id == kCategory) {
                setting.category = chunk.text();
            } else if (id == kStrip) {
                hasStrip = true;
                setting.strip = readStrip(chunk, places);
            }
            return true;
        });
        check(hasStrip);
        return setting;
    });
}

// Finds the strip's instance from the first bytes of a file, without reading the strip. With an
// empty category these are 6 for the signature, 8 + 2 for the category, 8 for the header of the
// strip, 8 for that of its head and 4 for the instance: 36 bytes. Each character of the category
// adds its bytes. If `start` ends earlier, the result is nullopt.
std::optional<int32_t> instanceInStripSetting(std::span<const uint8_t> start)
{
    return readWhole(start, [](ChunkReader& from) {
        from.signature(kStripSetting);
        check(from.number<uint32_t>() == kCategory);
        from.readBytes(from.number<uint32_t>());
        check(from.number<uint32_t>() == kStrip);
        // The length of the strip is read only to pass it, since `start` may end long before the
        // strip does.
        from.number<uint32_t>();
        check(from.number<uint32_t>() == kHead && from.number<uint32_t>() >= sizeof(int32_t));
        return from.number<int32_t>();
    });
}

std::vector<uint8_t> writePlugInSetting(const PlugInData& plugIn)
{
    ChunkWriter to;
    to.signature(kPlugInSetting, kCheckedVersion);
    writePlugIn(to, plugIn, {});
    // Computed before its own chunk is added, so it covers the signature and everything up to that
    // chunk.
    const uint32_t checksum = checksumOf(to.data());
    to.chunk(kChecksum, [&] { to.write<uint32_t>(checksum); });
    return to.takeData();
}

std::optional<PlugInData> readPlugInSetting(std::span<const uint8_t> data)
{
    // Without a checksum, damaged values would be accepted and change the sound.
    const size_t size = data.size() - std::min(data.size(), kChecksumChunkSize);
    return readWhole(data, [&](ChunkReader& whole) {
        // For 100 bytes, `size` is 88: the last 12 are taken for the checksum chunk, and the
        // checksum is that of the first 88.
        const bool isChecked = whole.signature(kPlugInSetting) >= kCheckedVersion;
        ChunkReader end(data.subspan(size));
        const bool hasChecksum = end.read<uint32_t>() == kChecksum && end.read<uint32_t>() == sizeof(uint32_t);
        // The version and the checksum must agree in both directions. So a damaged version number
        // cannot switch the check off: a file that ends with a checksum chunk but claims version 1
        // is refused.
        check(isChecked == hasChecksum && (!isChecked || end.read<uint32_t>() == checksumOf(data.first(size))));

        // Starts again at the signature, this time without the checksum chunk, which readPlugIn
        // would otherwise keep as an unknown one and which would be written again with the next
        // save.
        ChunkReader from(isChecked ? data.first(size) : data);
        from.signature(kPlugInSetting);
        Places places(StoredPaths::Find, {});
        return readPlugIn(from, places);
    });
}

}  // namespace pelion
