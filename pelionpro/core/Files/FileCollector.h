// Copies what a project plays into the project's folder. No original is changed, and nothing is written over: a file of
// another content that has the name gets the next one, and what is there already is used as it is. So the concert on the
// disk stays as good as it was, whatever happens meanwhile.
#pragma once

#include <atomic>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "pelionpro/core/Files/ProjectFolder.h"
#include "pelionpro/core/Files/UsedFiles.h"

class CSamplerFile;

namespace pelion {

// A copy of a file, and what that file was like then.
struct FileCopy {
    std::string path;
    uintmax_t size = 0;
    int64_t time = 0;
    friend bool operator==(const FileCopy&, const FileCopy&) = default;
};
using FileCopies = std::map<std::string, FileCopy>;  // by the path of the original

class FileCollector {
public:
    struct Kinds {
        bool instruments = false;
        bool samples = false;  // an instrument comes along with them, as it has to name the copies
        bool sounds = false;
        bool any() const { return instruments || samples || sounds; }
    };

    // `known` are copies that the project has made before.
    FileCollector(ProjectFolder folder, Kinds kinds, FileCopies known);

    // Works as long as the disk takes. Returns a FileStatus; after a failure takeBack() is due.
    int32_t run(const UsedFiles& files);
    // Removes what run() has copied.
    void takeBack();

    // All copies that the project's data may name now, also of files that are gone themselves.
    FileCopies copies;
    std::vector<std::string> missing;  // files that are nowhere to be found
    std::string failedFile;

    // How run() goes on, from any thread: from 0 to 1, and the file that it is at.
    double share() const { return m_share; }
    std::string currentFile() const;

private:
    int32_t takeInstrument(const std::string& path);
    int32_t takeSound(const std::string& path);
    // Lets the sample name its copy, or where else it is now. True when that changes the instrument.
    bool takeSample(const std::filesystem::path& instrument, CSamplerFile& sample, int32_t& status);
    std::optional<std::filesystem::path> find(const std::string& path);
    std::filesystem::path copy(
        const std::filesystem::path& source, const std::filesystem::path& folder, int32_t& status);
    std::filesystem::path publish(const std::filesystem::path& written, const std::filesystem::path& folder,
        const std::filesystem::path& name, int32_t& status);
    bool isInside(const std::filesystem::path& file);
    bool makeFolder(const std::filesystem::path& folder, int32_t& status);
    void begin(const std::filesystem::path& file);

    const ProjectFolder m_folder;
    const Kinds m_kinds;
    std::vector<std::filesystem::path> m_made;  // files and folders, in their order
    // Of the present instrument: a sample comes from outside the folder, and one was not copied before.
    bool m_hasTakenSample = false;
    bool m_hasNewCopy = false;
    std::map<std::filesystem::path, bool> m_foldersInside;  // whether they would come along with the project's
    std::atomic<double> m_share = 0;
    double m_shareOfCopy = 0;  // of each file that is copied now: an instrument has several
    mutable std::mutex m_mutex;
    std::string m_currentFile;
};

}  // namespace pelion
