#include "kxaudioengine/Sampler/Samples/SampleSearch.h"

#include <algorithm>
#include <filesystem>

#include "kxaudioengine/Sampler/Instrument/CSamplerFile.h"
#include "platform/base/EquivalentFile.h"

namespace fs = std::filesystem;

namespace {

constexpr int kDeepestFolder = 5;
constexpr int kMostFiles = 20000;
constexpr int kMostCompared = 100'000;  // further files with a missing sample's name, for all samples together
constexpr size_t kSearchedLevels = 2;   // the instrument's folder and the one around it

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
    bool isBetterThan(const Match& other) const
    {
        return hasSize != other.hasSize ? hasSize : numFolders > other.numFolders;
    }
};

}  // namespace

SampleSearch::SampleSearch(const CFileRef& instrument) : m_nextFolder(fs::path(std::string(instrument)).parent_path())
{
}

void SampleSearch::read(const fs::path& folder)
{
    auto& files = m_levels.emplace_back();
    std::error_code error;
    fs::recursive_directory_iterator entry(folder, fs::directory_options::skip_permission_denied, error);
    for (; !error && entry != fs::recursive_directory_iterator() && m_numFiles < kMostFiles; entry.increment(error)) {
        ++m_numFiles;
        if (entry.depth() >= kDeepestFolder)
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
        std::error_code ignored;
        Match match {path, fs::file_size(path, ignored) == uintmax_t(sample.data.fileEnd)};
        auto folder = path.parent_path();
        for (const auto& old : folders) {
            if (comparable(folder.filename().string()) != comparable(old))
                break;
            ++match.numFolders;
            folder = folder.parent_path();
        }
        return match;
    };

    for (size_t level = 0; level < kSearchedLevels; ++level) {
        if (level == m_levels.size()) {
            read(m_nextFolder);
            m_nextFolder = m_nextFolder.parent_path();
        }
        std::optional<Match> best;
        const auto [first, last] = m_levels[level].equal_range(name);
        for (auto file = first; file != last && (!best || ++m_numCompared < kMostCompared); ++file) {
            if (const auto match = matchAt(file->second); !best || match.isBetterThan(*best))
                best = match;
        }
        if (best)
            return CFileRef(best->path.c_str());
    }
    return std::nullopt;
}
