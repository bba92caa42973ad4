#include "pelionpro/core/Files/ProjectFolder.h"

#include <algorithm>

namespace fs = std::filesystem;

namespace pelion {

bool ProjectFolder::contains(const fs::path& file) const
{
    std::error_code error;
    const auto seen = fs::weakly_canonical(file, error).lexically_relative(fs::weakly_canonical(path, error));
    return !seen.empty()
        && (seen == "." || std::ranges::none_of(seen, [](const auto& name) { return name.native().starts_with('.'); }));
}

fs::path ProjectFolder::samplesOf(const fs::path& instrument)
{
    const ProjectFolder folder(instrument.parent_path());
    std::error_code error;
    const bool isCopy = instrument.parent_path() == folder.instruments() && fs::is_directory(folder.samples(), error);
    return isCopy ? folder.samples() : fs::path();
}

}  // namespace pelion
