#include "platform/base/EquivalentFile.h"

#include <glib.h>

#include <algorithm>
#include <memory>

#include "platform/base/HangingDisks.h"

namespace fs = std::filesystem;

std::string composed(const std::string& name)
{
    const std::unique_ptr<char, decltype(&g_free)> result(
        g_utf8_normalize(name.data(), gssize(name.size()), G_NORMALIZE_DEFAULT_COMPOSE), g_free);
    return result ? result.get() : name;
}

fs::path findEquivalent(const fs::path& path)
{
    if (!path.has_relative_path() || isThere(path))
        return path;
    const auto folder = findEquivalent(path.parent_path());
    const auto name = path.filename().string();
    const bool isPlain = std::ranges::all_of(name, [](char sign) { return uint8_t(sign) < 0x80; });
    if (!isPlain && isThere(folder)) {
        std::error_code error;
        const auto wanted = composed(name);
        for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
            if (composed(entry->path().filename().string()) == wanted)
                return entry->path();
        }
    }
    return folder / name;
}
