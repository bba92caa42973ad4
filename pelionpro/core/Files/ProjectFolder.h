// The folder of a project: the concert itself, and beside it folders with the files that it takes along.
//
//     Show/Show.concert
//     Show/Sampler Instruments/Piano.ovt
//     Show/Samples/Grand Piano/C3.wav       by the name of the folder that the samples came from
//     Show/Audio Files/Intro.wav
#pragma once

#include <array>
#include <filesystem>

namespace pelion {

struct ProjectFolder {
    explicit ProjectFolder(const std::filesystem::path& concert) : path(concert.parent_path()) {}

    const std::filesystem::path path;
    std::filesystem::path instruments() const { return path / "Sampler Instruments"; }
    std::filesystem::path samples() const { return path / "Samples"; }
    std::filesystem::path sounds() const { return path / "Audio Files"; }
    std::array<std::filesystem::path, 3> ofCopies() const { return {instruments(), samples(), sounds()}; }

    // Whether a file would come along with the folder. What is hidden in it, as programs' own files are, would not.
    bool contains(const std::filesystem::path& file) const;

    // Where the samples lie that came along with an instrument; empty for one that is in no such folder.
    static std::filesystem::path samplesOf(const std::filesystem::path& instrument);
};

}  // namespace pelion
