// All index files of the process, one for each indexed folder, and the work that keeps them up to date.
//
// One thread calls it, in the program the main thread.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "kxloopmanagement/loop/CIndexingThread.h"

namespace loop {

class CSearchEngine {
public:
    // Reads the index files in the folders of IndexFolders::current(). Of two for the same folder the one that is
    // complete counts, else the first.
    explicit CSearchEngine(CFileIndexer::Read read = readLoopFile);
    ~CSearchEngine();

    // By the path of their folder, in its order.
    const std::map<std::string, CIndexFileRef>& indexFiles() const { return m_indexFiles; }
    // Null when the folder is not indexed.
    CIndexFileRef findIndexFile(const std::string& rootDirectory) const;
    // Throws a CException when a new one cannot be made.
    CIndexFileRef findOrCreateIndexFile(const std::string& rootDirectory);
    // Also from the disk.
    void removeIndexFile(const CIndexFileRef& index);

    // One folder at a time: a run that is still going is cancelled. `finished` is called on the thread that has
    // indexed.
    void startIndexing(const CIndexFileRef& index, std::function<void()> finished);
    // The same from scratch, beside the index that there is: searches go on in that one until finishNewIndex().
    void startNewIndex(const std::string& rootDirectory, std::function<void()> finished);
    bool hasNewIndex(const std::string& rootDirectory) const;
    // Puts it in the place of the former one. When it is not complete it is dropped, and the answer false.
    bool finishNewIndex(const std::string& rootDirectory);
    void dropNewIndex(const std::string& rootDirectory);
    // Returns when it is done; false when it has failed.
    bool indexNow(const CIndexFileRef& index);
    void cancelIndexing();
    bool isIndexing() const { return m_thread && m_thread->isRunning(); }
    bool hasIndexingFailed() const { return m_thread && m_thread->hasFailed(); }
    IndexingCounts& counts() { return m_counts; }
    CFileIndexer& indexer() { return m_indexer; }

    // The words of the keyword dictionary that loops of enabled folders have, sorted.
    std::vector<SearchKeyInfo> knownKeywords() const;

    // Where new index files go: to the folder for all users when both are off.
    void setIndexToUserDirectoryEnabled(bool enabled) { m_indexToUserDirectory = enabled; }
    bool indexToUserDirectoryEnabled() const { return m_indexToUserDirectory; }
    void setIndexToOldIndexDirectoryEnabled(bool enabled) { m_indexToOldDirectory = enabled; }
    bool indexToOldIndexDirectoryEnabled() const { return m_indexToOldDirectory; }

private:
    void loadIndexFiles(const std::string& folder, const std::string& prefix);
    void loadIndexFile(const std::string& path, bool isWebContent);
    CIndexFileRef createIndexFile(const std::string& rootDirectory) const;
    std::string folderForNewIndexFiles() const;

    CFileIndexer m_indexer;
    IndexingCounts m_counts;
    std::map<std::string, CIndexFileRef> m_indexFiles;
    CIndexFileRef m_newIndex;  // of startNewIndex()
    bool m_indexToUserDirectory = false;
    bool m_indexToOldDirectory = false;
    std::unique_ptr<CIndexingThread> m_thread;  // goes first
};

}  // namespace loop
