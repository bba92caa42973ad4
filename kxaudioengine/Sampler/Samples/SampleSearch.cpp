#include "kxaudioengine/Sampler/Samples/SampleSearch.h"

#include <algorithm>
#include <filesystem>
#include <vector>

#include "kxaudioengine/Sampler/Instrument/CSamplerFile.h"
#include "kxaudioengine/Sampler/Instrument/SamplerText.h"
#include "platform/base/EquivalentFile.h"

namespace fs = std::filesystem;

namespace {

constexpr int kDeepestFolder = 5;
constexpr int kMostFiles = 20000;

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

std::optional<CFileRef> findSampleNear(const CFileRef& instrument, const CSamplerFile& sample)
{
    const auto name = composed(sample.fileName());
    const auto folders = oldFolders(sample);
    const auto matchAt = [&](const fs::directory_entry& entry) {
        std::error_code ignored;
        Match match { entry.path(), entry.file_size(ignored) == uintmax_t(sample.data.fileEnd) };
        auto folder = entry.path().parent_path();
        for (const auto& old : folders) {
            if (compareIgnoringCase(composed(folder.filename().string()), composed(old)) != 0)
                break;
            ++match.numFolders;
            folder = folder.parent_path();
        }
        return match;
    };

    // Prefer the instrument's own folder.
    std::optional<Match> best;
    int numFiles = 0;
    auto around = fs::path(std::string(instrument)).parent_path();
    for (int level = 0; level < 2 && !best; ++level, around = around.parent_path()) {
        std::error_code error;
        fs::recursive_directory_iterator entry(around, fs::directory_options::skip_permission_denied, error);
        for (; !error && entry != fs::recursive_directory_iterator() && numFiles < kMostFiles; entry.increment(error)) {
            ++numFiles;
            if (entry.depth() >= kDeepestFolder)
                entry.disable_recursion_pending();
            std::error_code ignored;
            if (compareIgnoringCase(composed(entry->path().filename().string()), name) != 0
                || !entry->is_regular_file(ignored))
                continue;
            if (const auto match = matchAt(*entry); !best || match.isBetterThan(*best))
                best = match;
        }
    }
    return best ? std::optional(CFileRef(best->path.c_str())) : std::nullopt;
}
