// All index files of the process, one for each indexed folder, and the thread that updates them.
//
// Use it from one thread; the program uses the main thread.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "kxloopmanagement/loop/CIndexingThread.h"

namespace loop {

class CSearchEngine {
public:
    // Loads the index files in the folders of IndexFolders::current(). If there are two for the same folder, uses the
    // complete one, otherwise the first.
    explicit CSearchEngine(CFileIndexer::Read read = readLoopFile);
    ~CSearchEngine();

    // Key: path of the indexed folder.
    const std::map<std::string, CIndexFileRef>& indexFiles() const { return m_indexFiles; }
    // Returns null if the folder is not indexed.
    CIndexFileRef findIndexFile(const std::string& rootDirectory) const;
    // Throws a CException if a new one cannot be created.
    CIndexFileRef findOrCreateIndexFile(const std::string& rootDirectory);
    // Also deletes the file.
    void removeIndexFile(const CIndexFileRef& index);

    // Only one folder at a time: a running indexing is cancelled. `finished` is called on the indexing thread.
    void startIndexing(const CIndexFileRef& index, std::function<void()> finished);
    // Indexes from scratch into a new file; searches use the existing index until finishNewIndex().
    void startNewIndex(const std::string& rootDirectory, std::function<void()> finished);
    bool hasNewIndex(const std::string& rootDirectory) const;
    // Replaces the old index by the new one. If the new one is incomplete, discards it and returns false.
    bool finishNewIndex(const std::string& rootDirectory);
    void dropNewIndex(const std::string& rootDirectory);
    // Indexes synchronously; returns false on failure.
    bool indexNow(const CIndexFileRef& index);
    void cancelIndexing();
    bool isIndexing() const { return m_thread && m_thread->isRunning(); }
    bool hasIndexingFailed() const { return m_thread && m_thread->hasFailed(); }
    IndexingCounts& counts() { return m_counts; }
    CFileIndexer& indexer() { return m_indexer; }

    // The keywords of the dictionary that are used by loops in enabled folders, sorted.
    std::vector<SearchKeyInfo> knownKeywords() const;

    // Where new index files are stored; if both are off, in the folder for all users.
    void setIndexToUserDirectoryEnabled(bool enabled) { m_indexToUserDirectory = enabled; }
    bool indexToUserDirectoryEnabled() const { return m_indexToUserDirectory; }

    // ---- Offered: Corvina does not call these ----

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
    CIndexFileRef m_newIndex;  // created by startNewIndex()
    bool m_indexToUserDirectory = false;
    bool m_indexToOldDirectory = false;
    std::unique_ptr<CIndexingThread> m_thread;  // declared last, so that it is destroyed first
};

}  // namespace loop
