#include "frameworks/KxAudioUnitSupport/Settings.h"

#include <fcntl.h>
#include <lv2/atom/atom.h>
#include <lv2/presets/presets.h>
#include <lv2/state/state.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <mutex>
#include <string_view>
#include <vector>

#include "frameworks/KxAudioUnitSupport/PlugInDescription.h"
#include "frameworks/KxCore/core/Checksum.h"
#include "platform/base/Bytes.h"
#include "platform/base/Clock.h"
#include "platform/base/Machine.h"
#include "platform/base/MovedFiles.h"
#include "platform/base/OpenFile.h"
#include "platform/base/SpareMemory.h"

namespace lv2 {

namespace {

constexpr uint32_t kSignature = bytes::fourCC("LV2S");
constexpr size_t kChecksumSize = 4;

// Reads a count, then calls `read` for each item until the data end.
template <typename Read>
void repeat(ByteReader& from, Read read)
{
    for (uint32_t count = from.read<uint32_t>(); count > 0 && !from.failed(); --count)
        read();
}

}  // namespace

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
    to.write<uint32_t>(uint32_t(settings.controls.size()));
    for (const auto& [symbol, value] : settings.controls) {
        writeText(to, symbol);
        to.write<float>(value);
    }
    to.write<uint32_t>(uint32_t(settings.uris.size()));
    for (const auto& uri : settings.uris)
        writeText(to, uri);
    to.write<uint32_t>(uint32_t(settings.state.size()));
    for (const auto& property : settings.state) {
        writeText(to, property.key);
        writeText(to, property.type);
        to.write<uint32_t>(property.flags);
        to.write<uint32_t>(uint32_t(property.value.size()));
        to.writeBytes(property.value);
    }
    to.write<uint32_t>(uint32_t(settings.files.size()));
    for (const auto& file : settings.files) {
        writeText(to, file.path);
        writeText(to, file.relative);
    }
    to.write<uint32_t>(checksumOf(to.data()));
    return to.takeData();
}

std::optional<Settings> readSettings(std::span<const uint8_t> data)
{
    if (data.size() < kSettingsHeaderSize + kChecksumSize)
        return std::nullopt;
    const auto checked = data.first(data.size() - kChecksumSize);
    ByteReader from(checked);
    if (from.read<uint32_t>() != kSignature
        || checksumOf(checked) != bytes::loadBig<uint32_t>(data.last(kChecksumSize).data()))
        return std::nullopt;
    from.skip(sizeof(uint32_t));

    Settings settings;
    settings.uri = readText(from);
    repeat(from, [&] {
        auto symbol = readText(from);
        const auto value = from.read<float>();
        if (std::isfinite(value))
            settings.controls.emplace_back(std::move(symbol), value);
    });
    repeat(from, [&] { settings.uris.push_back(readText(from)); });
    repeat(from, [&] {
        StateProperty property {readText(from), readText(from), from.read<uint32_t>(), {}};
        const auto value = from.readBytes(from.read<uint32_t>());
        property.value.assign(value.begin(), value.end());
        settings.state.push_back(std::move(property));
    });
    repeat(from, [&] { settings.files.push_back({readText(from), readText(from)}); });
    return from.failed() ? std::nullopt : std::optional(std::move(settings));
}

bool areSettingsOf(const void* settings, const std::string& uri)
{
    const auto* header = static_cast<const uint8_t*>(settings);
    return bytes::loadBig<uint32_t>(header) == kSignature
        && bytes::loadBig<uint32_t>(header + 4) == PlugIn::subtypeOf(uri);
}

UsedFile usedFile(const std::string& path, const std::filesystem::path& concertFolder)
{
    const auto relative = concertFolder.empty()
        ? std::filesystem::path()
        : std::filesystem::path(presentPath(path)).lexically_relative(concertFolder);
    return {path, relative.string()};
}

// The largest position in the pages of an Ogg file.
static int64_t framesInOgg(const Descriptor& file)
{
    constexpr std::string_view beginOfPage("OggS\0", 5);
    constexpr ssize_t header = 14;  // up to the end of the position
    int64_t frames = 0;
    std::vector<char> part(1 << 20);
    ssize_t size = 0;
    for (off_t at = 0; (size = ::pread(file.get(), part.data(), part.size(), at)) >= header; at += size - header + 1) {
        const std::string_view text(part.data(), size_t(size - header) + beginOfPage.size());
        for (auto page = text.find(beginOfPage); page != text.npos; page = text.find(beginOfPage, page + 1))
            frames = std::max(frames, bytes::loadLittle<int64_t>(text.data() + page + 6));
    }
    return frames;
}

// A stranger's archive of some kilobytes can hold a sound of gigabytes, which a plug-in loads whole.
static int64_t memoryFor(const std::filesystem::path& path)
{
    constexpr int64_t mostUnasked = 256 << 20;
    constexpr int64_t growth = 4;           // 8 bits become floats
    constexpr int64_t growthOfMP3 = 100;    // at its lowest rate
    constexpr int64_t growthOfALAC = 1000;  // of silence
    constexpr int64_t longest = int64_t(1) << 40;
    struct stat status {};
    const Descriptor file(openFile(path, O_RDONLY, status));
    std::array<char, 40> head {};
    const std::string_view kind(head.data(), 4);
    off_t start = 0;
    do {
        if (!file.isOpen() || ::pread(file.get(), head.data(), head.size(), start) != ssize_t(head.size()))
            return 0;
        start += 10 + ((head[6] & 127) << 21 | (head[7] & 127) << 14 | (head[8] & 127) << 7 | (head[9] & 127));
    } while (kind.starts_with("ID3"));  // tags, which can stand before any sound
    const bool isMP3 = uint8_t(head[0]) == 0xFF && (uint8_t(head[1]) & 0xE0) == 0xE0;
    const bool isALAC = kind == "caff" && std::string_view(head.data() + 28, 4) == "alac";
    int64_t memory = (isMP3 ? growthOfMP3 : isALAC ? growthOfALAC : growth) * status.st_size;
    if (kind == "RIFF" && std::string_view(head.data() + 8, 4) == "sfbk") {  // a SoundFont stays as it is
        memory = status.st_size;
    } else if (kind == "fLaC") {
        const auto format = bytes::loadBig<uint64_t>(head.data() + 18);
        const auto channels = int64_t(format >> 41 & 7) + 1, frames = int64_t(format & 0xF'FFFF'FFFF);
        // Without a length, as in files that were written into a pipe, plug-ins get the largest number, and crash.
        memory = (frames > 0 ? frames : longest) * channels * int64_t(sizeof(float));
    } else if (kind == "OggS") {
        const int64_t channels = std::max({uint8_t(head[37]), uint8_t(head[39]), uint8_t(1)});  // of Opus, of Vorbis
        memory = std::min(framesInOgg(file), longest) * channels * int64_t(sizeof(float));
    }
    return memory > mostUnasked ? memory : 0;
}

// The memory that plug-ins still need for the files that they have got: they load them beside each other.
static int64_t memoryExpected(int64_t more = 0)
{
    constexpr uint64_t moment = 30'000'000;
    static std::mutex mutex;
    static int64_t given = 0, usedBefore = 0;
    static uint64_t start = 0;
    const std::scoped_lock lock(mutex);
    const auto used = int64_t(residentMemory());
    if (const auto now = microsecondsNow(); now - start > moment) {
        start = now;
        given = 0;
        usedBefore = used;
    }
    given += more;
    return std::max<int64_t>(0, given - (used - usedBefore));
}

void expectLoading(const std::string& file)
{
    if (const auto memory = memoryFor(file); memory > 0)
        memoryExpected(memory);
}

std::optional<std::string> findFile(const UsedFile& file, const std::filesystem::path& concertFolder)
{
    // A plug-in would wait for a pipe for ever.
    const auto isThere = [](const std::filesystem::path& path) {
        std::error_code error;
        if (!std::filesystem::is_regular_file(path, error))
            return std::filesystem::is_directory(path, error);
        const auto memory = memoryFor(path);
        return memory == 0 || hasSpareMemory(memoryExpected() + memory);
    };
    const auto fromConcert = [&](const std::filesystem::path& relative) -> std::optional<std::string> {
        const auto place = (concertFolder / relative).lexically_normal();
        const bool isUsable = !concertFolder.empty() && !relative.empty() && isThere(place);
        return isUsable ? std::optional(place.string()) : std::nullopt;
    };
    if (auto moved = fromConcert(file.relative))
        return moved;
    if (isThere(file.path))
        return file.path;
    const auto name = std::filesystem::path(file.path).filename();
    return name.empty() ? std::nullopt : fromConcert(".." / name);
}

}  // namespace lv2
