#include "kxaudioengine/Sampler/Samples/SampleSearch.h"

#include <algorithm>
#include <cstdint>
#include <filesystem>

#include "kxaudioengine/Sampler/Instrument/CSamplerFile.h"
#include "kxfiles/Source/AudioFileInfo.h"
#include "kxfiles/Source/FileStatus.h"
#include "platform/base/EquivalentFile.h"
#include "platform/base/HangingDisks.h"

namespace fs = std::filesystem;

namespace {

constexpr int kDeepestFolder = 5;
constexpr int kMostFiles = 20000;
constexpr int kMostCompared = 100'000;  // further files with a missing sample's name, for all samples together
constexpr size_t kSearchedLevels = 2;   // the instrument's folder and the one around it
constexpr size_t kMostMovedFolders = 100;
constexpr size_t kMostNames = 32;  // in the path of such a folder

// Names that differ in case only are the same.
std::string comparable(const std::string& name)
{
    auto result = composed(name);
    for (char& letter : result)
        letter = letter >= 'A' && letter <= 'Z' ? char(letter - 'A' + 'a') : letter;
    return result;
}

// Returns the names of the folders that contained the sample, innermost first.
std::vector<std::string> oldFolders(const CSamplerFile& sample)
{
    const auto path = sample.storedFolder();
    const char separator = sample.header.flags & kFilePathIsPOSIX ? '/' : ':';
    std::vector<std::string> folders;
    for (size_t end = path.size(); end != std::string::npos && end > 0;) {
        const auto start = path.rfind(separator, end - 1);
        const auto first = start == std::string::npos ? 0 : start + 1;
        if (first < end)
            folders.push_back(path.substr(first, end - first));
        end = start;
    }
    return folders;
}

struct Match {
    fs::path path;
    bool hasSize = false;
    int numFolders = 0;  // number of folders whose names still match
    // A sample can have been edited before its folders were moved.
    bool isMeant() const { return hasSize || numFolders >= 2; }
    bool isBetterThan(const Match& other) const
    {
        return hasSize != other.hasSize ? hasSize : numFolders > other.numFolders;
    }
};

}  // namespace

SampleSearch::SampleSearch(const CFileRef& instrument, std::vector<Volume> disks)
    : m_folder(fs::path(std::string(instrument)).parent_path()), m_disks(std::move(disks)), m_nextFolder(m_folder)
{
}

bool SampleSearch::hasSizeOf(const CSamplerFile& sample, const fs::path& file)
{
    if (sample.data.isDecoded) {  // known by the size of its decoded data
        AudioFileInfo info;
        return GetAudioFileInfo(CFileRef(file.c_str()), &info) == kFileOk
            && std::min<int64_t>(info.fileSize, INT32_MAX) == sample.data.fileEnd;
    }
    std::error_code error;
    const auto size = fs::file_size(file, error);
    return !error && std::min(size, uintmax_t(INT32_MAX)) == uintmax_t(sample.data.fileEnd);
}

void SampleSearch::read(const fs::path& folder)
{
    auto& files = m_levels.emplace_back();
    std::error_code error;
    fs::recursive_directory_iterator entry(folder, fs::directory_options::skip_permission_denied, error);
    for (; !error && entry != fs::recursive_directory_iterator() && m_numFiles < kMostFiles; entry.increment(error)) {
        ++m_numFiles;
        const bool isDisk = std::ranges::count(m_disks, entry->path().native(), &Volume::root) > 0;
        if (entry.depth() >= kDeepestFolder || (isDisk && !doesDiskAnswer(entry->path())))
            entry.disable_recursion_pending();
        if (std::error_code ignored; entry->is_regular_file(ignored))
            files.emplace(comparable(entry->path().filename().string()), entry->path());
    }
}

std::optional<CFileRef> SampleSearch::find(const CSamplerFile& sample)
{
    const auto name = comparable(sample.fileName());
    const auto folders = oldFolders(sample);
    const auto matchAt = [&](const fs::path& path) {
        Match match {path, hasSizeOf(sample, path)};
        auto folder = path.parent_path();
        for (const auto& old : folders) {
            if (comparable(folder.filename().string()) != comparable(old))
                break;
            ++match.numFolders;
            folder = folder.parent_path();
        }
        return match;
    };

    const int effort = sample.data.isDecoded ? 100 : 1;
    for (size_t level = 0; level < kSearchedLevels; ++level) {
        if (level == m_levels.size()) {
            read(m_nextFolder);
            m_nextFolder = m_nextFolder.parent_path();
        }
        std::optional<Match> best;
        const auto [first, last] = m_levels[level].equal_range(name);
        for (auto file = first; file != last && (file == first || (m_numCompared += effort) < kMostCompared); ++file) {
            const auto match = matchAt(file->second);
            if (match.isMeant() && (!best || match.isBetterThan(*best)))
                best = match;
        }
        if (best)
            return CFileRef(best->path.c_str());
    }
    return findByEndOfPath(sample);
}

// As "/home/ann/Music/Samples" for an instrument that is now below "/media/stick/ann", or "/media/ann/Stick/Samples",
// which is "/media/bert/Stick/Samples" for another user.
std::optional<CFileRef> SampleSearch::findByEndOfPath(const CSamplerFile& sample)
{
    const fs::path stored = sample.longPath().empty() ? sample.storedFolder() + '/' : sample.longPath();
    const auto old = stored.parent_path();
    if (!old.is_absolute() || (m_movedFolders.size() >= kMostMovedFolders && !m_movedFolders.contains(old)))
        return std::nullopt;
    const auto [known, isNew] = m_movedFolders.try_emplace(old);
    if (isNew)
        known->second = foldersEndingLike(old);
    for (const auto& folder : known->second) {
        if (const auto file = folder / sample.fileName(); hasSizeOf(sample, file))
            return CFileRef(file.c_str());
    }
    return std::nullopt;
}

std::vector<fs::path> SampleSearch::foldersEndingLike(const fs::path& old) const
{
    std::vector<fs::path> around;
    for (auto folder = m_folder; folder.has_relative_path(); folder = folder.parent_path())
        around.push_back(folder);
    for (const auto& disk : m_disks) {
        // Asked once for each disk, as isThere() would wait for each folder of one that hangs.
        if (disk.root != "/" && doesDiskAnswer(disk.root))
            around.emplace_back(disk.root);
    }
    // The inner folders count. A stranger's instrument can name thousands, and each end of the path takes time.
    std::vector<fs::path> names(old.begin(), old.end());
    const auto mostNames = std::min(names.size(), kMostNames);
    std::vector<fs::path> places;
    for (auto part = names.end() - std::ptrdiff_t(mostNames); part != names.end();) {
        fs::path end;
        for (auto name = ++part; name != names.end(); ++name)
            end /= *name;
        for (const auto& folder : around) {
            if ((end.empty() || isThere(folder / *end.begin())) && isThere(folder / end))
                places.push_back(folder / end);
        }
    }
    return places;
}
