#include "platform/base/EquivalentFile.h"

#include <glib.h>

#include <algorithm>
#include <memory>

#include "platform/base/HangingDisks.h"

namespace fs = std::filesystem;

static constexpr size_t mostSteps = 300'000;

std::string composed(const std::string& name)
{
    const std::unique_ptr<char, decltype(&g_free)> result(
        g_utf8_normalize(name.data(), gssize(name.size()), G_NORMALIZE_DEFAULT_COMPOSE), g_free);
    return result ? result.get() : name;
}

fs::path EquivalentFiles::find(const fs::path& path)
{
    if (!path.has_relative_path() || isThere(path) || ++m_numSteps > mostSteps)
        return path;
    const auto folder = find(path.parent_path());
    const auto name = path.filename().string();
    const bool isPlain = std::ranges::all_of(name, [](char sign) { return uint8_t(sign) < 0x80; });
    if (!isPlain && isThere(folder)) {
        const auto& names = namesIn(folder);
        if (const auto found = names.find(composed(name)); found != names.end())
            return folder / found->second;
    }
    return folder / name;
}

const EquivalentFiles::Names& EquivalentFiles::namesIn(const fs::path& folder)
{
    const auto [known, isNew] = m_folders.try_emplace(folder);
    std::error_code error;
    if (!isNew)
        return known->second;
    for (fs::directory_iterator entry(folder, error), end; !error && entry != end && m_numSteps < mostSteps;
         entry.increment(error), ++m_numSteps) {
        const auto name = entry->path().filename().string();
        known->second.try_emplace(composed(name), name);
    }
    return known->second;
}
