// Finds files that are not where a concert, a setting or an instrument names them. All code that looks for files does
// so with LostFiles or, for samples, with SampleSearch (kxaudioengine).
//
// What is found is saved in place of the old path, and plays from then on. So no file is taken for its name alone, as
// many are called "Intro.wav".
//
// A stranger's concert can name any number of files, in any number of folders, settings and instruments. So one limit
// holds for all searches together, on all threads: see mayLook().
#pragma once

#include <cstddef>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "platform/base/MountTable.h"

// Whether there is enough left for so many steps of a search, of about 10 microseconds each. Takes them from what is
// left, which is enough for large concerts. It grows again within a minute. Without it, files are only found by their
// paths as they are named. Thread-safe.
bool mayLook(size_t steps);
// Call it when a concert is opened: it gets as much as any other.
void lookAnew();
// Like isThere(), but false if there are not enough steps left.
bool isFound(const std::filesystem::path& path);

// Unicode has two forms for accented letters, "é" and "e" with an accent. They look the same, but are different file
// names. Macs, their disks and archives change names to the second form. Returns the name in the first form, for
// comparisons. Returns names that are not UTF-8 unchanged.
std::string composed(const std::string& name);

// Remembers what it has seen, so use an object only as long as the files are read.
class LostFiles {
public:
    explicit LostFiles(std::vector<std::string> disks = rootsOfDisks()) : m_disks(std::move(disks)) {}

    // Finds a file by its path and the one relative to the concert's folder. Both may be empty. Also finds it in the
    // present folder of the program's resources, at the same place in this user's home folder, and on a disk of the
    // same name: desktops mount a disk below the name of the user who plugs it in, so "/media/ann/Stick" is
    // "/media/bert/Stick" for him.
    std::optional<std::string> find(
        const std::string& path, const std::string& relative, const std::filesystem::path& concertFolder);

    // An item, or where it would be if it existed.
    struct Place {
        std::filesystem::path path;
        bool isThere = false;
    };
    // The item whose path looks the same as this one.
    Place likeNamed(const std::filesystem::path& path);

private:
    using Names = std::map<std::string, std::string>;  // by the first form

    const Names& namesIn(const std::filesystem::path& folder);

    const std::vector<std::string> m_disks;
    std::map<std::filesystem::path, Place> m_places;
    std::map<std::filesystem::path, Names> m_folders;
};
