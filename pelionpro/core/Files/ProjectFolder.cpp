#include "pelionpro/core/Files/ProjectFolder.h"

#include <algorithm>

#include "platform/base/Folders.h"

namespace fs = std::filesystem;

namespace pelion {

bool ProjectFolder::contains(const fs::path& file) const
{
    std::error_code error;
    const auto seen = fs::weakly_canonical(file, error).lexically_relative(fs::weakly_canonical(path, error));
    return !seen.empty()
        && (seen == "." || std::ranges::none_of(seen, [](const auto& name) { return name.native().starts_with('.'); }));
}

void ProjectFolder::removeEmptyFolders(const HeldFolder& folder) const
{
    for (const auto& copies : ofCopies())
        folder.removeWithEmptyFolders(copies.filename());
}

fs::path ProjectFolder::samplesOf(const fs::path& instrument)
{
    const ProjectFolder folder(instrument.parent_path());
    std::error_code error;
    // An instrument behind a link lies elsewhere, and would be saved there with the samples of this folder.
    const auto place = fs::weakly_canonical(folder.path, error) / folder.instruments().filename();
    const bool isCopy = instrument.parent_path() == folder.instruments()
        && fs::weakly_canonical(instrument, error).parent_path() == place && fs::is_directory(folder.samples(), error);
    // The user's library looks the same, but other sounds can have the names of his samples: whoever sends a library
    // also sends such a folder.
    const bool isOfLibrary = std::ranges::any_of(std::array {Domain::User, Domain::Machine},
        [&](Domain domain) { return fs::equivalent(folder.instruments(), instrumentLibrary(domain), error); });
    return isCopy && !isOfLibrary ? folder.samples() : fs::path();
}

fs::path instrumentLibrary(Domain domain)
{
    return applicationSupportFolder(domain) / "Pelion/Sampler/Sampler Instruments";
}

fs::path factoryInstruments() { return resourceFolder() / "Sampler/Sampler Instruments"; }

bool isWithin(const fs::path& file, const fs::path& folder)
{
    const auto way = file.lexically_relative(folder);
    return !folder.empty() && !way.empty() && *way.begin() != "..";
}

bool isHomeOrAboveIt(const fs::path& folder) { return isWithin(homeFolder(), folder); }

}  // namespace pelion
