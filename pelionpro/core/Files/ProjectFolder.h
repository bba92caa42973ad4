// The folder of a project: the concert itself, and subfolders with copies of the files that it uses.
//
//     Show/Show.concert
//     Show/Sampler Instruments/Piano.ovt
//     Show/Samples/Grand Piano/C3.wav       named after the original folder of the samples
//     Show/Audio Files/Intro.wav
#pragma once

#include <array>
#include <filesystem>

#include "platform/base/Folders.h"
#include "platform/base/HeldFolder.h"

namespace pelion {

struct ProjectFolder {
    explicit ProjectFolder(const std::filesystem::path& concert) : path(concert.parent_path()) {}

    const std::filesystem::path path;
    std::filesystem::path instruments() const { return path / "Sampler Instruments"; }
    std::filesystem::path samples() const { return path / "Samples"; }
    std::filesystem::path sounds() const { return path / "Audio Files"; }
    std::array<std::filesystem::path, 3> ofCopies() const { return {instruments(), samples(), sounds()}; }

    // Whether a file belongs to the folder. Hidden files and folders do not count, as programs use them for their own
    // data.
    bool contains(const std::filesystem::path& file) const;

    // Removes the folders of copies that contain no file.
    void removeEmptyFolders(const HeldFolder& folder) const;

    // The samples folder for an instrument in a project folder; empty for other instruments, also those of a library.
    static std::filesystem::path samplesOf(const std::filesystem::path& instrument);
};

// Where the instruments of the user, or of all users, are.
std::filesystem::path instrumentLibrary(Domain domain);
// Those that come with the program.
std::filesystem::path factoryInstruments();

// Whether the file is in the folder or below it, by the paths alone: false for an empty folder.
bool isWithin(const std::filesystem::path& file, const std::filesystem::path& folder);
// Such folders must never be renamed or deleted, even if they contain a concert.
bool isHomeOrAboveIt(const std::filesystem::path& folder);

}  // namespace pelion
