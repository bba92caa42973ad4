/*
 * Converts a plug-in's settings to bytes and back, and handles the files they refer to. The bytes
 * hold a signature, the subtype, the URI, four lists and a checksum, and `readSettings` must read
 * them in the order in which `writeSettings` writes them. For files, `usedFile` notes a path
 * relative to the concert's folder and `findFile` looks for the file again later. `hasMemoryFor`
 * and `expectLoading` share an estimate of the memory that loading still needs, based on the
 * function passed to `setSizeInMemory`; until one is set, files count as nothing.
 */
#include "frameworks/KxAudioUnitSupport/Settings.h"

#include <fcntl.h>
#include <lv2/atom/atom.h>
#include <lv2/presets/presets.h>
#include <lv2/state/state.h>
#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <cmath>
#include <map>
#include <mutex>
#include <vector>

#include "frameworks/KxAudioUnitSupport/PlugInDescription.h"
#include "frameworks/KxCore/core/Checksum.h"
#include "platform/base/Bytes.h"
#include "platform/base/Clock.h"
#include "platform/base/LargestSizes.h"
#include "platform/base/LostFiles.h"
#include "platform/base/Machine.h"
#include "platform/base/MovedFiles.h"
#include "platform/base/OpenFile.h"
#include "platform/base/SpareMemory.h"

namespace lv2 {

namespace {

constexpr uint32_t kSignature = bytes::fourCC("LV2S");
constexpr size_t kChecksumSize = 4;

// Reads a count, then calls `read` for each item until the data end. Fails if there are too many.
template <typename Read>
void repeat(ByteReader& from, Read read)
{
    const auto count = from.read<uint32_t>();
    // Skipping one byte more than is left makes the reader fail, so the loop does not run and
    // `readSettings` returns nothing.
    if (count > largest::listedInSettings)
        from.skip(from.left() + 1);
    for (uint32_t done = 0; done < count && !from.failed(); ++done)
        read();
}

// Writes a count, then calls `write` for each item: no more than can be read again.
template <typename Item, typename Write>
void writeList(ByteWriter& to, const std::vector<Item>& items, Write write)
{
    const std::span written(items.data(), std::min(items.size(), largest::listedInSettings));
    to.write<uint32_t>(uint32_t(written.size()));
    for (const auto& item : written)
        write(item);
}

}  // namespace

// The preset's URI becomes the only state property, stored without a terminating zero. The lists
// of URIs and files are emptied too, while the controls stay as they are.
void Settings::setPreset(const std::string& uri)
{
    state = {{LV2_PRESETS__preset, LV2_ATOM__URI, LV2_STATE_IS_POD | LV2_STATE_IS_PORTABLE, {uri.begin(), uri.end()}}};
    uris.clear();
    files.clear();
}

std::optional<std::string> Settings::preset() const
{
    const auto named = std::ranges::find(state, LV2_PRESETS__preset, &StateProperty::key);
    return named == state.end() ? std::nullopt : std::optional(std::string(named->value.begin(), named->value.end()));
}

std::vector<uint8_t> writeSettings(const Settings& settings)
{
    ByteWriter to;
    to.write<uint32_t>(kSignature);
    to.write<uint32_t>(PlugIn::subtypeOf(settings.uri));
    writeText(to, settings.uri);
    writeList(to, settings.controls, [&](const auto& control) {
        writeText(to, control.first);
        to.write<float>(control.second);
    });
    writeList(to, settings.uris, [&](const std::string& uri) { writeText(to, uri); });
    writeList(to, settings.state, [&](const StateProperty& property) {
        writeText(to, property.key);
        writeText(to, property.type);
        to.write<uint32_t>(property.flags);
        to.write<uint32_t>(uint32_t(property.value.size()));
        to.writeBytes(property.value);
    });
    writeList(to, settings.files, [&](const UsedFile& file) {
        writeText(to, file.path);
        writeText(to, file.relative);
    });
    // Covers everything written so far, including the signature, and must therefore be written
    // last.
    to.write<uint32_t>(checksumOf(to.data()));
    return to.takeData();
}

std::optional<Settings> readSettings(std::span<const uint8_t> data)
{
    // Ensures that the header and the checksum can be read without overlapping.
    if (data.size() < kSettingsHeaderSize + kChecksumSize)
        return std::nullopt;
    const auto checked = data.first(data.size() - kChecksumSize);
    ByteReader from(checked);
    if (from.read<uint32_t>() != kSignature
        || checksumOf(checked) != bytes::loadBig<uint32_t>(data.last(kChecksumSize).data()))
        return std::nullopt;
    // Skips the subtype, which is there for `areSettingsOf`.
    from.skip(sizeof(uint32_t));

    Settings settings;
    settings.uri = readText(from);
    repeat(from, [&] {
        auto symbol = readText(from);
        const auto value = from.read<float>();
        // The symbol and value are read in any case to reach the next item; only the entry with an
        // infinite or NaN value is dropped.
        if (std::isfinite(value))
            settings.controls.emplace_back(std::move(symbol), value);
    });
    repeat(from, [&] { settings.uris.push_back(readText(from)); });
    repeat(from, [&] {
        // Braces guarantee evaluation from left to right, so key, type and flags are read in the
        // order written. Arguments in parentheses would not guarantee this.
        StateProperty property {readText(from), readText(from), from.read<uint32_t>(), {}};
        const auto value = from.readBytes(from.read<uint32_t>());
        property.value.assign(value.begin(), value.end());
        settings.state.push_back(std::move(property));
    });
    repeat(from, [&] { settings.files.push_back({readText(from), readText(from)}); });
    return from.failed() ? std::nullopt : std::optional(std::move(settings));
}

// Reads only the first eight bytes, which the caller must provide. The checksum is not examined.
bool areSettingsOf(const void* settings, const std::string& uri)
{
    const auto* header = static_cast<const uint8_t*>(settings);
    return bytes::loadBig<uint32_t>(header) == kSignature
        && bytes::loadBig<uint32_t>(header + 4) == PlugIn::subtypeOf(uri);
}

UsedFile usedFile(const std::string& path, const std::filesystem::path& concertFolder)
{
    // If presentPath gives "/c/a/x.wav" and the folder is "/c", this is "a/x.wav"; a file at
    // "/d/x.wav" gives "../d/x.wav". Without a folder it is empty.
    const auto relative = concertFolder.empty()
        ? std::filesystem::path()
        : std::filesystem::path(presentPath(path)).lexically_relative(concertFolder);
    return {path, relative.string()};
}

static std::atomic<SizeInMemory> g_sizeInMemory = nullptr;

void setSizeInMemory(SizeInMemory sizeOf) { g_sizeInMemory = sizeOf; }

// Small files count as nothing. Looks into each file once, and again when it has changed.
static int64_t memoryFor(const std::filesystem::path& path)
{
    using Version = std::array<int64_t, 5>;
    // 256 MiB. A file needing exactly this much still counts as 0.
    constexpr int64_t mostUnasked = 256 << 20;
    constexpr size_t mostRemembered = 10'000;
    static std::mutex mutex;
    static std::map<Version, int64_t> known;
    struct stat status {};
    const auto sizeOf = g_sizeInMemory.load();
    if (!sizeOf || ::stat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode))
        return 0;
    // Device, inode, size and time of change identify the content, so two paths to the same file
    // share one entry.
    const Version version {
        int64_t(status.st_dev), int64_t(status.st_ino), status.st_size, status.st_mtim.tv_sec, status.st_mtim.tv_nsec};
    {
        const std::scoped_lock lock(mutex);
        if (const auto found = known.find(version); found != known.end())
            return found->second;
    }
    // Runs without the lock, so a slow look into one file does not block the others. Two threads
    // may examine the same file at once and then store its result twice.
    const auto size = sizeOf(path);
    const std::scoped_lock lock(mutex);
    // Forgetting everything limits the map's size and only costs another look into each file.
    if (known.size() >= mostRemembered)
        known.clear();
    return known[version] = size > mostUnasked ? size : 0;
}

// The memory that plug-ins still need for the files that they have got: they load them beside each other.
static int64_t memoryExpected(int64_t more = 0)
{
    // 30 seconds in microseconds, counted from the start of a period and not extended by later
    // calls.
    constexpr uint64_t moment = 30'000'000;
    static std::mutex mutex;
    static int64_t given = 0, usedBefore = 0;
    static uint64_t start = 0;
    const std::scoped_lock lock(mutex);
    const auto used = int64_t(residentMemory());
    // Starts a new period: earlier files are assumed to be loaded, and the present memory use
    // becomes the base for comparison.
    if (const auto now = microsecondsNow(); now - start > moment) {
        start = now;
        given = 0;
        usedBefore = used;
    }
    given += more;
    // If files needing 3 GB were given and memory use has grown by 1 GB, 2 GB are still expected.
    // Growth beyond what was given counts as 0, not as a negative need.
    return std::max<int64_t>(0, given - (used - usedBefore));
}

bool hasMemoryFor(const std::string& file)
{
    const auto memory = memoryFor(file);
    // Small files pass without a check. Larger ones must fit beside what earlier files are still
    // expected to take.
    return memory == 0 || hasSpareMemory(memoryExpected() + memory);
}

void expectLoading(const std::string& file)
{
    // Adds the file to the running total, which later calls of `hasMemoryFor` take into account.
    if (const auto memory = memoryFor(file); memory > 0)
        memoryExpected(memory);
}

std::optional<Descriptor> holdFile(const std::filesystem::path& path)
{
    struct stat status {};
    Descriptor file(openFile(path, O_RDONLY, status));
    // Folders are accepted too, but with a descriptor that is not open. Callers must therefore
    // test the optional to learn whether the path is usable, not the descriptor.
    return file.isOpen() || errno == EISDIR ? std::optional(std::move(file)) : std::nullopt;
}

std::optional<std::string> findFile(const UsedFile& file, const std::filesystem::path& concertFolder)
{
    LostFiles files;
    auto found = files.find(file.path, file.relative, concertFolder);
    // The second attempt uses only the file's name, one level above: for "/b/x.wav" the relative
    // path is "../x.wav".
    if (const auto name = std::filesystem::path(file.path).filename(); !found && !name.empty())
        found = files.find("", ".." / name, concertFolder);
    // A path that was found but cannot be opened counts as not found. The descriptor is closed
    // again at once.
    return found && holdFile(*found) ? found : std::nullopt;
}

}  // namespace lv2
