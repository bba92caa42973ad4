// Copies the files that a project uses into the project's folder. Originals are not changed and nothing is overwritten:
// if the name is taken by a different file, the copy gets a number; an identical file is reused. So the saved concert
// stays intact, whatever happens during the copying. If the save then fails, complete copies stay: another concert may
// have begun to use them, and "Clean Up" finds those that none uses.
//
// The project may come from a stranger, or lie in a folder to which others can write. So only files are copied that can
// be read as sound or as sampler instruments, and only into real folders inside the project's. What is checked is read
// through the same HeldFolder.
#pragma once

#include <strings.h>

#include <atomic>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "kxaudioengine/Sampler/Samples/SampleSearch.h"
#include "pelionpro/core/Files/FileCopies.h"
#include "pelionpro/core/Files/ProjectFolder.h"
#include "pelionpro/core/Files/UsedFiles.h"
#include "platform/base/HeldFolder.h"
#include "platform/base/Permissions.h"
#include "platform/base/WorkFolder.h"

class CSamplerFile;
class CSamplerInst;

namespace pelion {

class FileCollector {
public:
    struct Kinds {
        bool instruments = false;
        bool samples = false;  // also copies instruments, as they must refer to the copied samples
        bool sounds = false;
        bool any() const { return instruments || samples || sounds; }
    };

    // `known`: copies from earlier saves.
    FileCollector(ProjectFolder folder, Kinds kinds, FileCopies known);

    // Set it if the concert may name files of this user that he does not want to share: whoever has written the
    // concert, or an instrument, can have put them there. What others cannot read is then copied only if it is one of
    // these.
    std::optional<std::set<std::string>> chosen;
    // Of the project's folder and those above it, when the user has last seen them: HeldFolder::limitsIfShared(). If
    // more people can read there now, somebody may have exchanged the folder, and the user has to choose all closed
    // files anew.
    std::vector<Permissions> limits;
    using Files = std::map<std::string, FileState>;
    Files closed;  // that were not copied for that reason
    Files shared;  // those of them that the user wants to be copied, for all who can read the project

    // Blocks until all files are copied. Returns a FileStatus.
    int32_t run(const UsedFiles& files);
    // Call it if nobody waits for run() any longer, as its disk does not answer. It then ends soon after the disk
    // answers. Thread-safe.
    void leave();

    // All copies that the project's data can refer to now, including those of originals that no longer exist.
    FileCopies copies;
    std::vector<std::string> missing;  // files that were not found
    std::vector<std::string> unreadable;  // neither sound nor instruments, so they were not copied
    std::vector<std::string> inUse;       // which others keep from being opened, or have closed to this user
    std::vector<std::string> tooLarge;    // for the room on the disk, so they were not copied
    std::set<std::string> links;          // folders of the project that lead elsewhere, so nothing was copied into them
    std::set<std::string> closedFolders;  // the same if somebody else has closed them, or put a file in their place
    std::string failedFile;

    // Progress of run(), from 0 to 1, and the current file. Thread-safe.
    double share() const { return m_share; }
    std::string currentFile() const;
    // The folder and the file for which run() may be waiting. Thread-safe.
    std::vector<std::filesystem::path> places() const;

private:
    // Files that were not copied for the reason for which this one could not be read.
    std::vector<std::string>& filesLike(const std::filesystem::path& file);
    // A copy that has the name of others, but for its number.
    struct Namesake {
        std::filesystem::path name;
        int64_t size = -1;
        std::optional<uint32_t> checksum;
    };

    int32_t takeInstrument(const std::string& path);
    int32_t takeSound(const std::string& path);
    // Sets the sample's path to its copy, or to where the file is now. Returns true if this changes the instrument.
    bool takeSample(CSamplerFile& sample, const std::vector<std::filesystem::path>& chosenFolders, int32_t& status);
    std::optional<std::filesystem::path> find(const std::string& path);
    // Whether the project has a copy of a file, which may be gone by now.
    bool hasCopy(const std::string& path) const;
    // Saves an instrument that has other samples than its source, under the file name of `sameName`. Returns its path,
    // or an empty one if that fails.
    std::filesystem::path saveInstrument(CSamplerInst& instrument, const std::filesystem::path& source,
        const std::filesystem::path& sameName, int32_t& status);
    // Returns the path of the copy, or an empty one if the file is not to be copied or the status is an error.
    // `isKind` tells of a file whether it is what the caller takes it for.
    using IsKind = bool (*)(const std::string& path);
    std::filesystem::path copy(
        const std::filesystem::path& source, const std::filesystem::path& folder, IsKind isKind, int32_t& status);
    // Returns the name of an identical file that is there already, or an empty one. `name` is the one that a copy would
    // get, unless it is taken.
    std::filesystem::path findCopy(const std::filesystem::path& file, const HeldFolder& place,
        const std::filesystem::path& folder, const std::filesystem::path& name);
    std::vector<Namesake>& namesakesOf(
        const HeldFolder& place, const std::filesystem::path& folder, const std::filesystem::path& name);
    std::filesystem::path writeCopy(const HeldPlace& source, const HeldFolder& place,
        const std::filesystem::path& folder, IsKind isKind, int32_t& status);
    std::filesystem::path pathOfUnfinished(const std::filesystem::path& name, int32_t& status);
    // Whether `file`, which lies at `source`, is the very one that the user wants to share.
    bool isShared(const std::filesystem::path& file, const std::filesystem::path& source) const;
    // Opens a copy to all for whom the project's folder is, except for what must stay closed.
    void openCopy(const Descriptor& copy, const HeldFolder& place, const HeldPlace& source,
        const std::optional<Permissions>& original) const;
    std::filesystem::path publish(const std::filesystem::path& written, const HeldFolder& place,
        const std::filesystem::path& folder, int32_t& status);
    bool isInside(const std::filesystem::path& file);
    // Whether others can give a file in that folder the name of another one: see HeldFolder::limitsIfShared().
    bool canOthersExchangeIn(const std::filesystem::path& folder);
    // The project's folder. If that does not exist yet, the one in which it will be. Held from the first question on,
    // as somebody could put a more open one in its place.
    const HeldFolder& folderToFill();
    bool isOpenToMore();  // than `limits` allow
    bool isCopied(FileCopy copy);
    // Whether a copy would give the file to somebody who cannot read it, and the user may not know that.
    bool isClosed(const std::filesystem::path& source, bool isChosen);
    // Opens one of the project's folders, and creates it if necessary. Not open if it is a link, if it is closed to
    // this user, or if the status is an error.
    HeldFolder openFolder(const std::filesystem::path& folder, int32_t& status);
    // `place` is the open folder. Adds it to closedFolders if it can only be read.
    bool isOpenToWrite(const HeldFolder& place, const std::filesystem::path& folder);
    // `source` has no links. Its folder is not open if there is one by now.
    HeldPlace hold(const std::filesystem::path& source);
    void begin(const std::filesystem::path& file);

    const ProjectFolder m_folder;
    const Kinds m_kinds;
    // USB sticks take "Intro.wav" and "intro.wav" for the same name.
    struct IgnoringCase {
        bool operator()(const std::filesystem::path& a, const std::filesystem::path& b) const
        {
            return ::strcasecmp(a.c_str(), b.c_str()) < 0;
        }
    };
    // The files that the project names, where they are or should be, and those that were copied.
    std::set<std::filesystem::path, IgnoringCase> m_named;
    std::atomic<bool> m_isLeft = false;
    HeldFolder m_held;                 // the project's folder, once it is needed
    HeldFolder m_around;               // the one around it, if it did not exist then
    // For copies that are not complete. Exists as long as the collector: see WorkFolder::isUsedByOthers().
    std::optional<WorkFolder> m_work;
    // The folders that were opened last, as most samples are in a few.
    struct Opened {
        std::filesystem::path path;
        HeldFolder folder;
        std::filesystem::path place;  // where it was then
    };
    Opened m_lastSource, m_lastTarget;
    bool m_isNew = false;
    std::map<std::filesystem::path, std::vector<Namesake>> m_namesakes;
    // For the current instrument: whether it has samples outside the folder, and whether one of them was not copied
    // before.
    bool m_hasTakenSample = false;
    bool m_hasNewCopy = false;
    std::optional<SampleSearch> m_search;                       // of the current instrument
    std::map<std::filesystem::path, bool> m_canOthersExchange;  // in each folder
    std::optional<bool> m_isOpenToMore;
    std::map<std::filesystem::path, bool> m_foldersInside;  // whether each folder is inside the project's folder
    std::atomic<double> m_share = 0;
    double m_shareOfCopy = 0;  // progress share of each file in the current step: an instrument has several
    mutable std::mutex m_mutex;
    std::filesystem::path m_currentFile;
};

}  // namespace pelion
