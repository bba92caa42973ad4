/*
 * Walks a path from its beginning and replaces each part that is not there by an entry of the same
 * folder whose composed name is equal. The listings of folders stay in the object, so files that
 * appear later are not found through them. One step counter, shared by all calls, limits the work.
 */
#include "platform/base/EquivalentFile.h"

#include <glib.h>

#include <algorithm>
#include <iterator>
#include <memory>

#include "platform/base/HangingDisks.h"

namespace fs = std::filesystem;

static constexpr size_t mostSteps = 300'000;

static bool isPlain(const std::string& text)
{
    return std::ranges::all_of(text, [](char sign) { return uint8_t(sign) < 0x80; });
}

std::string composed(const std::string& name)
{
    const std::unique_ptr<char, decltype(&g_free)> result(
        g_utf8_normalize(name.data(), gssize(name.size()), G_NORMALIZE_DEFAULT_COMPOSE), g_free);
    return result ? result.get() : name;
}

fs::path EquivalentFiles::find(const fs::path& path)
{
    if (isPlain(path.native()) || m_numSteps > mostSteps || isThere(path))
        return path;
    constexpr size_t usualDepth = 10;
    const auto depth = size_t(std::distance(path.begin(), path.end()));
    // A path of 10 parts adds 2 steps, one of 30 parts adds 10.
    m_numSteps += 1 + depth * depth / (usualDepth * usualDepth);  // as the time grows
    fs::path place;
    for (auto name = path.begin(); name != path.end(); ++name) {
        auto next = place / *name;
        if (!isThere(next)) {
            // The first part of a relative path has no folder before it that could be listed.
            const auto* names = isPlain(name->native()) || place.empty() ? nullptr : &namesIn(place);
            const auto found = names ? names->find(composed(*name)) : Names::const_iterator();
            if (!names || found == names->end()) {
                // Nothing is below a folder that is not there.
                while (++name != path.end())
                    next /= *name;
                return next;
            }
            next = place / found->second;
        }
        place = std::move(next);
    }
    return place;
}

const EquivalentFiles::Names& EquivalentFiles::namesIn(const fs::path& folder)
{
    const auto [known, isNew] = m_folders.try_emplace(folder);
    std::error_code error;
    // A folder that could not be read, or only in part, is not tried again.
    if (!isNew)
        return known->second;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end && m_numSteps < mostSteps;
         entry.increment(error), ++m_numSteps) {
        const auto name = entry->path().filename().string();
        // If two entries look the same, the one read first is kept.
        known->second.try_emplace(composed(name), name);
    }
    return known->second;
}
