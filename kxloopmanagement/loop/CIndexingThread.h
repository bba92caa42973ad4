// Brings the index of a folder up to date with the loops that are there: takes out those that are gone, reads those
// that have changed, and adds new ones.
//
//     IndexingCounts counts;
//     CIndexingThread indexing(index, indexer, counts, tell);  // works until it is done, and calls tell() then
//     indexing.cancel();                                       // returns when it has stopped; what is indexed stays
#pragma once

#include <atomic>
#include <thread>

#include "kxloopmanagement/loop/CFileIndexer.h"

namespace loop {

struct IndexingCounts {
    std::atomic<long> indexed = 0;     // new files
    std::atomic<long> notIndexed = 0;  // no loops, or unreadable, folders too
};

// Does it all on the calling thread. The index is Complete afterwards, or Incomplete when it was cancelled or has
// failed. False when it has failed: the disk refused the index.
bool updateIndex(
    CIndexFile& index, const CFileIndexer& indexer, IndexingCounts& counts, const std::atomic<bool>& cancel = false);

class CIndexingThread {
public:
    // Works with less priority than the calling thread. `finished` is called at the end, on the thread that has worked.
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
