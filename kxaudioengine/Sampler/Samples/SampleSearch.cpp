#include "kxaudioengine/Sampler/Samples/SampleSearch.h"

#include <algorithm>
#include <cstdint>
#include <filesystem>

#include "kxaudioengine/Sampler/Instrument/CSamplerFile.h"
#include "kxaudioengine/Sampler/Instrument/SamplerText.h"
#include "kxfiles/Source/AudioFileInfo.h"
#include "kxfiles/Source/FileStatus.h"
#include "platform/base/HangingDisks.h"

namespace fs = std::filesystem;

namespace {

constexpr int kDeepestFolder = 5;
constexpr int kMostFiles = 20000;  // below a folder
constexpr size_t kMostNames = 32;  // in the path of a folder that was moved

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

// How long it takes to compare a sample with a file.
size_t stepsToCompare(const CSamplerFile& sample) { return sample.data.isDecoded ? 500 : 1; }

}  // namespace

SampleSearch::SampleSearch(const CFileRef& instrument, std::vector<Volume> disks) : m_disks(std::move(disks))
{
    beginInstrument(instrument);
}

void SampleSearch::beginInstrument(const CFileRef& instrument)
{
    m_folder = fs::path(std::string(instrument)).parent_path();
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

std::optional<CFileRef> SampleSearch::find(const CSamplerFile& sample)
{
    const fs::path stored = sample.longPath().empty() ? sample.storedFolder() + '/' : sample.longPath();
    const auto old = stored.parent_path();
    const auto isOnDisk = [&](const Volume& disk) {
        return disk.root != "/" && old.native().starts_with(disk.root + '/');
    };
    const bool isDiskAway = isBelowVolumesFolder(old.native()) && std::ranges::none_of(m_disks, isOnDisk);
    if (!mayLook(1))
        return std::nullopt;
    const auto [moved, isNew] = m_moved.try_emplace({m_folder, old});
    if (isNew && old.is_absolute())
        moved->second = foldersEndingLike(old, isDiskAway);
    for (const auto& folder : moved->second) {
        const auto file = folder / sample.fileName();
        if ((folder == moved->second.front() || mayLook(stepsToCompare(sample))) && hasSizeOf(sample, file))
            return CFileRef(file.c_str());
    }
    if (!moved->second.empty()) {
        const auto file = m_places.likeNamed(moved->second.front() / sample.fileName()).path;
        if (hasSizeOf(sample, file))
            return CFileRef(file.c_str());
    }
    return findByName(sample, isDiskAway);
}

// ---- In moved folders ----------------------------------------------------------------------------------------------

// As "/home/ann/Music/Samples" for an instrument that is now below "/media/stick/ann", or "/media/ann/Stick/Samples",
// which is "/media/bert/Stick/Samples" for another user. The most similar ones come first.
std::vector<fs::path> SampleSearch::foldersEndingLike(const fs::path& old, bool isDiskAway)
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
    const std::vector<fs::path> names(old.begin(), old.end());
    std::vector<fs::path> places;
    for (auto part = names.end() - std::ptrdiff_t(std::min(names.size(), kMostNames)); part != names.end();) {
        fs::path end;
        for (auto name = ++part; name != names.end(); ++name)
            end /= *name;
        if (end.empty() && isDiskAway)
            break;
        for (const auto& folder : around) {
            if (end.empty()) {
                places.push_back(folder);
            } else if (m_places.likeNamed(folder / *end.begin()).isThere) {
                if (const auto place = m_places.likeNamed(folder / end); place.isThere)
                    places.push_back(place.path);
            }
        }
    }
    return places;
}

// ---- By their names ------------------------------------------------------------------------------------------------

const SampleSearch::FilesAround& SampleSearch::filesBelow(const fs::path& folder)
{
    const auto [known, isNew] = m_around.try_emplace(folder);
    auto& [files, foldersWithInstruments] = known->second;
    if (!isNew)
        return known->second;
    std::error_code error;
    fs::recursive_directory_iterator entry(folder, fs::directory_options::skip_permission_denied, error);
    for (int count = 0; !error && entry != fs::recursive_directory_iterator() && count < kMostFiles && mayLook(1);
         entry.increment(error), ++count) {
        const auto& path = entry->path();
        const bool isDisk = std::ranges::count(m_disks, path.native(), &Volume::root) > 0;
        if (entry.depth() >= kDeepestFolder || (isDisk && !doesDiskAnswer(path)))
            entry.disable_recursion_pending();
        if (std::error_code ignored; !entry->is_regular_file(ignored))
            continue;
        files.emplace(comparable(path.filename().string()), path);
        if (path.extension() == kInstrumentExtension)
            foldersWithInstruments.insert(path.parent_path());
    }
    return known->second;
}

// Whether there is one in a folder around the file that is not around this instrument, too.
bool SampleSearch::isWithAnotherInstrument(const fs::path& file, const FilesAround& around) const
{
    const auto own = m_folder.native() + '/';
    for (auto folder = file.parent_path(); !own.starts_with(folder.native() + '/'); folder = folder.parent_path()) {
        if (around.foldersWithInstruments.contains(folder))
            return true;
    }
    return false;
}

std::optional<CFileRef> SampleSearch::findByName(const CSamplerFile& sample, bool isDiskAway)
{
    const auto name = comparable(sample.fileName());
    const auto folders = oldFolders(sample);
    std::pair<bool, int> best;  // whether the size is right, and the number of folders whose names still match
    std::optional<CFileRef> found;
    for (const auto& place : {m_folder, m_folder.parent_path()}) {
        const auto& around = filesBelow(place);
        const auto [first, last] = around.files.equal_range(name);
        for (auto file = first; file != last && (file == first || mayLook(stepsToCompare(sample))); ++file) {
            const auto& path = file->second;
            int numFolders = 0;
            auto folder = path.parent_path();
            for (const auto& old : folders) {
                if (comparable(folder.filename().string()) != comparable(old))
                    break;
                ++numFolders;
                folder = folder.parent_path();
            }
            const std::pair match {hasSizeOf(sample, path), numFolders};
            // A sample can have been edited before its folders were moved.
            const bool isMeant = numFolders >= 2
                || (match.first && numFolders >= int(isDiskAway) && !isWithAnotherInstrument(path, around));
            if (isMeant && (!found || match > best)) {
                best = match;
                found = CFileRef(path.c_str());
            }
        }
    }
    return found;
}
