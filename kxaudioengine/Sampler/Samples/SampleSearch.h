// Finds missing samples of an instrument, for instance if they were copied with it, if the home folder has another
// name, or if somebody else plugs in the disk.
#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "kxfiles/Source/CFileRef.h"
#include "kxfiles/Source/FileSystem.h"
#include "platform/base/LostFiles.h"

class CSamplerFile;

// Remembers the folders that it has read, as an instrument can miss thousands of samples. Use one object for all
// instruments that are loaded or copied together. Blocks on the disk, but for a limited time: see mayLook().
class SampleSearch {
public:
    explicit SampleSearch(const CFileRef& instrument, std::vector<Volume> disks = filesystem::mountedVolumes());
    // Goes on with the samples of another instrument.
    void beginInstrument(const CFileRef& instrument);

    // Returns the sample that lies to a folder around the instrument, or to a disk, as the old one did. If there is
    // none, its folder has another name: then looks for the file's name near the instrument, and returns the one whose
    // path is most similar to the old one.
    //
    // What is found replaces the sample in the instrument's file, and is copied into projects. Other sounds have the
    // same name, such as "C3.wav", and are often equally long, and a stranger's instrument can name the user's private
    // recordings. So the names of two folders must be right, or the size. By its size alone, no sample is taken that
    // lies with another instrument, or while the disk with the right one is away.
    std::optional<CFileRef> find(const CSamplerFile& sample);
    static bool hasSizeOf(const CSamplerFile& sample, const std::filesystem::path& file);

private:
    struct FilesAround {
        std::unordered_multimap<std::string, std::filesystem::path> files;  // by comparable names
        std::set<std::filesystem::path> foldersWithInstruments;
    };
    const FilesAround& filesBelow(const std::filesystem::path& folder);
    bool isWithAnotherInstrument(const std::filesystem::path& file, const FilesAround& around) const;
    std::optional<CFileRef> findByName(const CSamplerFile& sample, bool isDiskAway);
    std::vector<std::filesystem::path> foldersEndingLike(const std::filesystem::path& old, bool isDiskAway);

    const std::vector<Volume> m_disks;
    std::filesystem::path m_folder;  // of the instrument
    LostFiles m_places;
    std::map<std::filesystem::path, FilesAround> m_around;
    // Where the folder of missing samples may be now, for each folder with instruments.
    std::map<std::pair<std::filesystem::path, std::filesystem::path>, std::vector<std::filesystem::path>> m_moved;
};
