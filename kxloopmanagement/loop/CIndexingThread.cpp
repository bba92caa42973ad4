/*
 * Brings the index of one folder in line with what is on disk, either on the caller's thread or on
 * a thread of its own. A scan of the folder is compared with the recorded files: records whose
 * file is gone are marked deleted, files newer than their record are read again, and whatever is
 * left of the scan is added. The cancel flag is polled between files, and the index is given a
 * state for work in progress until the outcome is known.
 */
#include "kxloopmanagement/loop/CIndexingThread.h"

#include <exception>
#include <sys/resource.h>

#include "kxloopmanagement/loop/FolderScan.h"
#include "platform/base/Log.h"

namespace loop {
namespace {

constexpr int kNiceness = 10;  // added to that of the thread that starts the work

IndexState stateDuringIndexing(IndexState before)
{
    return before == IndexState::New || before == IndexState::FirstIndexing ? IndexState::FirstIndexing
                                                                            : IndexState::Reindexing;
}

// The path and the age of an indexed file.
struct KnownFile {
    std::string path;
    int64_t timeAdded = 0;
};

// Copies paths and times, so that the Reading ends here, before update() changes records of the
// same index.
std::vector<KnownFile> knownFiles(const CIndexFile& index)
{
    std::vector<KnownFile> files;
    const CIndexFile::Reading reading(index);
    files.reserve(reading.records().size());
    for (const auto& record : reading.records())
        files.push_back({std::string(record->fileName.view()), record->timeAdded});
    return files;
}

// Returns false if it was cancelled.
bool update(CIndexFile& index, const CFileIndexer& indexer, IndexingCounts& counts, const std::atomic<bool>& cancel)
{
    auto scan = scanFolder(index.rootDirectory(), cancel);
    // A cancelled scan can be partial; comparing with it would mark existing files as deleted.
    if (cancel)
        return false;
    counts.notIndexed += scan.unreadable;

    // IDs count from 1 in the order of records(), so the third record has ID 3. knownFiles() must
    // therefore not leave out any record, not even a deleted one.
    int32_t fileID = 0;
    for (const auto& known : knownFiles(index)) {
        if (cancel)
            return false;
        ++fileID;
        const auto found = scan.files.find(known.path);
        // Works in both directions: a file that has come back loses its deleted mark.
        index.setRecordDeleted(fileID, found == scan.files.end());
        if (found == scan.files.end())
            continue;
        if (found->second > known.timeAdded)
            indexer.indexFile(known.path, index, fileID);
        // What remains after this loop is new. A known file left in the map would be added a
        // second time.
        scan.files.erase(found);
    }
    for (const auto& [path, changed] : scan.files) {
        if (cancel)
            return false;
        // If the index is full, the file is not even read and counts as not indexed.
        const bool hasRoom = index.header().recordCount < kMostRecords;
        ++(hasRoom && indexer.indexFile(path, index) ? counts.indexed : counts.notIndexed);
    }
    return true;
}

}  // namespace

bool updateIndex(
    CIndexFile& index, const CFileIndexer& indexer, IndexingCounts& counts, const std::atomic<bool>& cancel)
{
    try {
        // Rebuild a damaged index.
        if (index.state() == IndexState::Damaged)
            index.clear();
        index.setState(stateDuringIndexing(index.state()));
        const bool isComplete = update(index, indexer, counts, cancel);
        index.setState(isComplete ? IndexState::Complete : IndexState::Incomplete);
        index.flush();
        return true;
    } catch (const std::exception& problem) {
        logMessage("\"%s\" could not be indexed: %s", index.rootDirectory().c_str(), problem.what());
        index.setState(IndexState::Incomplete);
        return false;
    }
}

CIndexingThread::CIndexingThread(
    CIndexFileRef index, const CFileIndexer& indexer, IndexingCounts& counts, std::function<void()> finished)
    : m_index(std::move(index)), m_thread([this, &indexer, &counts, finished = std::move(finished)] {
          ::setpriority(PRIO_PROCESS, 0, ::getpriority(PRIO_PROCESS, 0) + kNiceness);  // only affects this thread
          // The result is stored before m_isRunning is cleared, so whoever sees the thread as
          // finished also sees whether it failed.
          m_hasFailed = !updateIndex(*m_index, indexer, counts, m_cancel);
          m_isRunning = false;
          finished();
      })
{
}

// Must not be called from `finished`, which runs on the very thread that is joined here. A second
// call, such as the destructor's, finds nothing to join.
void CIndexingThread::cancel()
{
    m_cancel = true;
    if (m_thread.joinable())
        m_thread.join();
}

}  // namespace loop
