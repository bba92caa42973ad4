// Updates the index of a folder: removes deleted loops, re-reads changed ones, and adds new ones.
//
//     IndexingCounts counts;
//     CIndexingThread indexing(index, indexer, counts, tell);  // calls tell() when it is finished
//     indexing.cancel();                                       // waits until it has stopped; indexed loops are kept
#pragma once

#include <atomic>
#include <thread>

#include "kxloopmanagement/loop/CFileIndexer.h"

namespace loop {

struct IndexingCounts {
    std::atomic<long> indexed = 0;     // new files
    std::atomic<long> notIndexed = 0;  // not loops or unreadable; includes folders
};

// Runs synchronously on the calling thread. Afterwards the index is Complete, or Incomplete if it was cancelled or has
// failed. Returns false if the index could not be written.
bool updateIndex(
    CIndexFile& index, const CFileIndexer& indexer, IndexingCounts& counts, const std::atomic<bool>& cancel = false);

class CIndexingThread {
public:
    // Runs with lower priority than the calling thread. `finished` is called at the end, on the indexing thread.
    CIndexingThread(
        CIndexFileRef index, const CFileIndexer& indexer, IndexingCounts& counts, std::function<void()> finished);
    ~CIndexingThread() { cancel(); }
    CIndexingThread(const CIndexingThread&) = delete;
    CIndexingThread& operator=(const CIndexingThread&) = delete;

    void cancel();
    bool isRunning() const { return m_isRunning; }
    bool hasFailed() const { return m_hasFailed; }
    const CIndexFileRef& index() const { return m_index; }

private:
    const CIndexFileRef m_index;
    std::atomic<bool> m_cancel = false;
    std::atomic<bool> m_isRunning = true;
    std::atomic<bool> m_hasFailed = false;
    std::thread m_thread;
};

}  // namespace loop
