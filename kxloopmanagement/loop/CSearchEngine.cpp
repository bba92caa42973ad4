/*
 * Keeps one index for each indexed folder in a map, filled from the index files on disk, and runs
 * at most one indexing thread. That thread works either on an index from the map or on m_newIndex,
 * which stays outside the map until finishNewIndex() puts it in place of the old one.
 * dropNewIndex() and removeIndexFile() stop the thread before they delete the file it may be
 * writing. Failures to load or delete single index files are logged and do not stop the rest.
 */
#include "kxloopmanagement/loop/CSearchEngine.h"

#include <filesystem>
#include <system_error>
#include <utility>

#include "kxloopmanagement/loop/IndexFolders.h"
#include "kxloopmanagement/ztcore/CException.h"
#include "kxloopmanagement/ztcore/CFileUtilities.h"
#include "platform/base/Log.h"

namespace loop {
namespace {

constexpr const char* kPrefix = "Search Index ";
constexpr const char* kWebPrefix = "Update Index ";
constexpr const char* kSuffix = ".txt";

// An index file that cannot be deleted is ignored when the files are loaded again.
void removeFromDisk(CIndexFile& index)
{
    try {
        index.removeFromDisk();
    } catch (const std::exception& problem) {
        logMessage("An old index stays: %s", problem.what());
    }
}

// Creates the folder, and deletes a file of the same name.
void makeFolder(const std::string& path)
{
    std::error_code error;
    if (std::filesystem::is_directory(path, error))
        return;
    if (std::filesystem::exists(path, error) && !std::filesystem::remove(path, error))
        ztcore::CParamException(
            "found an item at path '%s'. It's not a directory, and we failed to remove it!", path.c_str())
            .raise();
    std::filesystem::create_directories(path, error);  // if this fails, creating the index file reports the error
}

}  // namespace

CSearchEngine::CSearchEngine(CFileIndexer::Read read) : m_indexer(std::move(read))
{
    // The order sets the priority: of two equally complete indexes for a folder, the one loaded
    // first stays. So the user's own index wins over the others, and an ordinary one over web
    // content.
    const auto& folders = IndexFolders::current();
    loadIndexFiles(folders.userIndex, kPrefix);
    loadIndexFiles(folders.index, kPrefix);
    loadIndexFiles(folders.oldIndex, kPrefix);
    if (folders.webContentEnabled)
        loadIndexFiles(folders.index, kWebPrefix);
}

CSearchEngine::~CSearchEngine()
{
    // Must come first: the thread may still be writing the file that is deleted below.
    cancelIndexing();
    // Delete an unfinished index only if the folder has another one. Otherwise keep it, to be completed later.
    if (m_newIndex && findIndexFile(m_newIndex->rootDirectory()))
        ::loop::removeFromDisk(*m_newIndex);
}

void CSearchEngine::loadIndexFiles(const std::string& folder, const std::string& prefix)
{
    // With an error code instead of exceptions, a missing folder simply yields no paths.
    std::error_code error;
    std::vector<std::string> paths;
    for (std::filesystem::directory_iterator entry(folder, error), end; !error && entry != end;
         entry.increment(error)) {
        const std::string name = entry->path().filename();
        if (name.find(prefix) != name.npos && name.find(kSuffix) != name.npos)
            paths.push_back(entry->path());
    }
    // The order of a directory iterator is unspecified. Sorting makes it repeatable which of two
    // indexes for the same folder comes first.
    std::ranges::sort(paths);
    for (const auto& path : paths)
        try {
            loadIndexFile(path, prefix == kWebPrefix);
        } catch (const std::exception& problem) {
            logMessage("The index \"%s\" is left out: %s", path.c_str(), problem.what());
        }
}

void CSearchEngine::loadIndexFile(const std::string& path, bool isWebContent)
{
    const auto file = CIndexFile::open(path);
    // An index of any other version, older or newer, is deleted and not converted. If that throws,
    // loadIndexFiles() logs it.
    if (file->header().version != CIndexFileHeader::kVersion) {
        file->removeFromDisk();
        return;
    }
    file->setWebContent(isWebContent);
    const auto root = file->rootDirectory();
    if (root.empty() || isFactoryLoopFolder(root))
        return;
    // emplace() leaves an existing entry alone, so `known` is then the index that was loaded
    // earlier.
    const auto [known, isFirst] = m_indexFiles.emplace(root, file);
    if (isFirst)
        return;
    const auto isWhole = [](const CIndexFileRef& index) { return index->state() == IndexState::Complete; };
    // `other` is the index that loses. If the map holds an incomplete index and this file is
    // complete, the swap puts the file into the map and makes `other` the incomplete one. If both
    // are complete, the later one is left out but stays on disk.
    auto other = file;
    if (isWhole(file) && !isWhole(known->second))
        std::swap(known->second, other);
    // Delete an unfinished index that an earlier run has left. But only the user's own: other users may be writing
    // theirs.
    if (!isWhole(other) && other->path().starts_with(IndexFolders::current().userIndex + '/'))
        ::loop::removeFromDisk(*other);
}

CIndexFileRef CSearchEngine::findIndexFile(const std::string& rootDirectory) const
{
    const auto found = m_indexFiles.find(rootDirectory);
    return found == m_indexFiles.end() ? nullptr : found->second;
}

CIndexFileRef CSearchEngine::findOrCreateIndexFile(const std::string& rootDirectory)
{
    if (auto existing = findIndexFile(rootDirectory))
        return existing;
    const auto file = createIndexFile(rootDirectory);
    // The index is in the map at once, although nothing has been indexed into it yet;
    // startIndexing() or indexNow() fills it.
    m_indexFiles.emplace(rootDirectory, file);
    return file;
}

CIndexFileRef CSearchEngine::createIndexFile(const std::string& rootDirectory) const
{
    const auto folder = folderForNewIndexFiles();
    makeFolder(folder);
    return CIndexFile::create(
        ztcore::uniquePathInDirectory(folder, std::string(kPrefix) + "%s" + kSuffix), rootDirectory);
}

// If both switches are on, the user's folder wins.
std::string CSearchEngine::folderForNewIndexFiles() const
{
    const auto& folders = IndexFolders::current();
    return m_indexToUserDirectory ? folders.userIndex : m_indexToOldDirectory ? folders.oldIndex : folders.index;
}

void CSearchEngine::removeIndexFile(const CIndexFileRef& index)
{
    if (m_thread && m_thread->index() == index)
        cancelIndexing();
    // Also discards a replacement that is being built for this folder; otherwise finishNewIndex()
    // could bring the removed folder back.
    dropNewIndex(index->rootDirectory());
    m_indexFiles.erase(index->rootDirectory());
    index->removeFromDisk();
}

void CSearchEngine::startIndexing(const CIndexFileRef& index, std::function<void()> finished)
{
    // The old thread has to be joined before the counters are reset: both runs share m_counts, and
    // a late file of the old one would be counted in the new one.
    cancelIndexing();
    m_counts.indexed = m_counts.notIndexed = 0;
    m_thread = std::make_unique<CIndexingThread>(index, m_indexer, m_counts, std::move(finished));
}

void CSearchEngine::dropNewIndex(const std::string& rootDirectory)
{
    // Without a new index for this folder nothing happens, and a running indexing of another one
    // goes on.
    if (!hasNewIndex(rootDirectory))
        return;
    cancelIndexing();
    ::loop::removeFromDisk(*std::exchange(m_newIndex, nullptr));
}

void CSearchEngine::startNewIndex(const std::string& rootDirectory, std::function<void()> finished)
{
    // There is one new index at a time. An earlier one, for whatever folder, is deleted from disk,
    // even if it is complete but was not taken over by finishNewIndex().
    if (m_newIndex)
        dropNewIndex(m_newIndex->rootDirectory());
    m_newIndex = createIndexFile(rootDirectory);
    startIndexing(m_newIndex, std::move(finished));
}

bool CSearchEngine::hasNewIndex(const std::string& rootDirectory) const
{
    return m_newIndex && m_newIndex->rootDirectory() == rootDirectory;
}

bool CSearchEngine::finishNewIndex(const std::string& rootDirectory)
{
    if (!hasNewIndex(rootDirectory))
        return false;
    // Anything but Complete counts as unfinished, so a call while the new index is still being
    // filled cancels the indexing and deletes the file.
    if (m_newIndex->state() != IndexState::Complete) {
        dropNewIndex(rootDirectory);
        return false;
    }
    const auto index = std::exchange(m_newIndex, nullptr);
    // Creates a null entry if the folder had no index, hence the test. The enabled setting of the
    // old index is carried over, so that a folder the user switched off stays off.
    auto& place = m_indexFiles[rootDirectory];
    if (place) {
        index->setEnabled(place->isEnabled());
        ::loop::removeFromDisk(*place);
    }
    place = index;
    return true;
}

bool CSearchEngine::indexNow(const CIndexFileRef& index)
{
    cancelIndexing();
    m_counts.indexed = m_counts.notIndexed = 0;
    // Runs with the default cancel flag, which cancelIndexing() cannot set, so this blocks until
    // the whole folder is done.
    return updateIndex(*index, m_indexer, m_counts);
}

// Destroying the thread object waits for the thread to stop. Afterwards isIndexing() and
// hasIndexingFailed() are both false, even if the run had failed.
void CSearchEngine::cancelIndexing() { m_thread.reset(); }

std::vector<SearchKeyInfo> CSearchEngine::knownKeywords() const
{
    KeywordSet known;
    const auto& dictionary = KeywordDictionary::shared();
    for (const auto& [root, file] : m_indexFiles) {
        if (!file->isEnabled() || file->isMissing())
            continue;
        const CIndexFile::Reading index(*file);
        // Keywords that the dictionary does not contain are left out.
        for (const auto& [keyword, files] : index.keywords())
            if (const auto* entry = dictionary.find(keyword.view()))
                known.insert(*entry);
    }
    return {known.begin(), known.end()};
}

}  // namespace loop
