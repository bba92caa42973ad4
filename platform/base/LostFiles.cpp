/*
 * Searches for a file that may have moved, by deriving places where it could lie now and returning
 * the first that exists. find() makes these candidates, and likeNamed() tests each, also under
 * names that differ only in how accented letters are encoded. Results and folder listings are
 * remembered in the object. Looks at the disk draw on one budget of steps for the whole program;
 * once it is used up, files count as not found.
 */
#include "platform/base/LostFiles.h"

#include <glib.h>

#include <algorithm>
#include <memory>
#include <mutex>
#include <string_view>

#include "platform/base/Clock.h"
#include "platform/base/Folders.h"
#include "platform/base/HangingDisks.h"

namespace fs = std::filesystem;

// ---- The limit

namespace {

// A budget that refills with time: 8333 steps a second, so an empty one is full again after about
// a minute.
struct Steps {
    static constexpr uint64_t most = 500'000;
    static constexpr uint64_t perSecond = most / 60;

    std::mutex mutex;
    uint64_t left = most;
    uint64_t countedAt = 0;  // in microseconds
};
Steps& steps()
{
    // Not deleted, so that it can still be used while static objects are destroyed at exit.
    static auto& instance = *new Steps;
    return instance;
}

}  // namespace

bool mayLook(size_t count)
{
    constexpr uint64_t second = 1'000'000;
    auto& all = steps();
    const std::scoped_lock lock(all.mutex);
    const auto now = microsecondsNow();
    // The time moves on only when a whole step is gained, or frequent calls would round every gain
    // down to 0: 60 microseconds give none, 121 give one.
    if (const auto more = (now - all.countedAt) * Steps::perSecond / second; more > 0) {
        all.left = std::min(Steps::most, all.left + more);
        all.countedAt = now;
    }
    // A refused request takes nothing, so a smaller one can still succeed.
    if (count > all.left)
        return false;
    all.left -= count;
    return true;
}

void lookAnew()
{
    auto& all = steps();
    const std::scoped_lock lock(all.mutex);
    all.left = Steps::most;
}

static bool mayLookAt(const fs::path& path)
{
    constexpr size_t stepsForDisk = 20, usualPath = 50;
    // Whole multiples of 50 bytes, squared: a path of 120 bytes costs 20 + 4 steps, one of 1000
    // bytes 20 + 400.
    const size_t length = path.native().size() / usualPath;  // with which the time grows
    return mayLook(stepsForDisk + length * length);
}

bool isFound(const fs::path& path) { return mayLookAt(path) && isThere(path); }

// ---- Names

static bool isPlain(const std::string& text)
{
    return std::ranges::all_of(text, [](char sign) { return uint8_t(sign) < 0x80; });
}

// Gives both encodings of an accented letter, as one character or as a letter with a combining
// accent, the same form for comparison. A name that is not valid UTF-8 comes back unchanged.
std::string composed(const std::string& name)
{
    if (isPlain(name))
        return name;
    const std::unique_ptr<char, decltype(&g_free)> result(
        g_utf8_normalize(name.data(), gssize(name.size()), G_NORMALIZE_DEFAULT_COMPOSE), g_free);
    return result ? result.get() : name;
}

// Goes up through the parent folders until one exists as written or cannot have another spelling,
// then joins each name to the folder's spelling on disk.
LostFiles::Place LostFiles::likeNamed(const fs::path& path)
{
    if (const auto known = m_places.find(path); known != m_places.end())
        return known->second;
    // Leaves no entry for this path, unlike one that was looked at and is missing.
    if (!mayLookAt(path))
        return {path, false};
    Place place {path, isThere(path)};
    if (!place.isThere && path.has_relative_path() && !isPlain(path.native())) {
        const auto folder = likeNamed(path.parent_path());
        const auto name = path.filename().string();
        place.path = folder.path / name;
        // A plain name has only one spelling, so one look replaces listing the folder.
        if (folder.isThere && isPlain(name)) {
            place.isThere = isFound(place.path);
        } else if (folder.isThere) {
            const auto& names = namesIn(folder.path);
            if (const auto found = names.find(composed(name)); found != names.end())
                place = {folder.path / found->second, true};
        }
    }
    return m_places[path] = std::move(place);
}

const LostFiles::Names& LostFiles::namesIn(const fs::path& folder)
{
    // The entry exists before the listing starts, so a folder is listed once, even if that fails
    // or the budget ends it early.
    const auto [known, isNew] = m_folders.try_emplace(folder);
    std::error_code error;
    if (!isNew)
        return known->second;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end && mayLook(1);
         entry.increment(error)) {
        const auto name = entry->path().filename().string();
        // If two names differ only in encoding, the one listed first stays.
        known->second.try_emplace(composed(name), name);
    }
    return known->second;
}

// ---- Files

std::optional<std::string> LostFiles::find(
    const std::string& path, const std::string& relative, const fs::path& concertFolder)
{
    // Comes first, so that a concert moved or copied with its files uses those beside it, not the
    // ones at the old place.
    if (!concertFolder.empty() && !relative.empty()) {
        if (const auto moved = likeNamed((concertFolder / relative).lexically_normal()); moved.isThere)
            return moved.path;
    }
    if (const auto named = likeNamed(path); named.isThere)
        return named.path;
    constexpr std::string_view resources = "/share/corvina/";
    if (const auto place = path.rfind(resources); place != std::string::npos) {
        if (const auto own = likeNamed(resourceFolder() / path.substr(place + resources.size())); own.isThere)
            return own.path;
    }
    constexpr std::string_view homes = "/home/";
    // Exchanges the home folder: "/home/x/music/a.wav" is looked for as "music/a.wav" in this
    // user's.
    if (const auto end = path.find('/', homes.size()); path.starts_with(homes) && end != std::string::npos) {
        if (const auto own = likeNamed(homeFolder() / path.substr(end + 1)); own.isThere)
            return own.path;
    }
    for (const auto& disk : isBelowVolumesFolder(path) ? m_disks : std::vector<std::string>()) {
        // With a slash at both ends, STICK does not match STICK2. For the disk "/media/x/STICK",
        // "/media/y/STICK/a.wav" becomes "/media/x/STICK/a.wav"; the - 1 below keeps the slash
        // before a.wav.
        const auto name = disk.substr(disk.rfind('/')) + '/';
        const auto place = path.find(name);
        if (place == std::string::npos)
            continue;
        if (const auto present = likeNamed(disk + path.substr(place + name.size() - 1)); present.isThere)
            return present.path;
    }
    return std::nullopt;
}
