// Finds missing samples of an instrument, for instance if they were copied with it, if the home folder has another
// name, or if somebody else plugs in the disk.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "kxfiles/Source/CFileRef.h"
#include "kxfiles/Source/FileSystem.h"

class CSamplerFile;

// The files around an instrument. Reads the folders for the first missing sample, and keeps their names for the others,
// as an instrument can miss thousands. Use one object each time an instrument is loaded, or for all instruments of a
// folder while they are copied. Blocks on the disk, but for a limited time.
class SampleSearch {
public:
    explicit SampleSearch(const CFileRef& instrument, std::vector<Volume> disks = filesystem::mountedVolumes());

    // Before the samples of another instrument, as the time for each is limited.
    void beginInstrument() { m_numCompared = 0; }
    // Of several files with the sample's name and size near the instrument, returns the one whose path is most similar
    // to the old one. If there is none, looks for the end of the old path in all folders around the instrument, and on
    // disks.
    //
    // What is found replaces the sample in the instrument's file, and is copied into projects. Other sounds have the
    // same name, such as "C3.wav", and a stranger's instrument can name the user's private recordings. So the size
    // must be right, or the names of two folders.
    std::optional<CFileRef> find(const CSamplerFile& sample);
    static bool hasSizeOf(const CSamplerFile& sample, const std::filesystem::path& file);

private:
    using Files = std::unordered_multimap<std::string, std::filesystem::path>;  // by comparable names

    void read(const std::filesystem::path& folder);
    std::optional<CFileRef> findByEndOfPath(const CSamplerFile& sample);
    std::vector<std::filesystem::path> foldersEndingLike(const std::filesystem::path& old) const;

    const std::filesystem::path m_folder;  // of the instrument
    const std::vector<Volume> m_disks;
    std::filesystem::path m_nextFolder;    // around those that were read
    std::vector<Files> m_levels;         // the instrument's own folder comes first
    std::unordered_map<std::string, std::vector<std::filesystem::path>> m_movedFolders;  // where each may be now
    int m_numFiles = 0;
    int m_numCompared = 0;
};
