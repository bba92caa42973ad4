// Creates the index record of a loop file with its keywords, from the file's search tags or, without any, from the
// names of the file and its folders.
#pragma once

#include <atomic>
#include <functional>
#include <optional>
#include <vector>

#include "kxloopmanagement/loop/CIndexFile.h"
#include "kxloopmanagement/loop/ReadLoopFile.h"

namespace loop {

class CFileIndexer {
public:
    struct Entry {
        CFileIndexInfo record;
        std::vector<SearchKey> keywords;
    };

    // The function that reads a file; tests replace it to simulate files.
    using Read = std::function<LoopFile(const std::string& path)>;
    explicit CFileIndexer(Read read = readLoopFile, const NameKeywords& names = NameKeywords::shared());

    // Returns the index entry for a file; nullopt if it is not a loop or has no keywords. Thread-safe.
    std::optional<Entry> entryFor(const std::string& path) const;

    // Adds the file to the index, or updates the record `existingFileID`. Returns false if it cannot be indexed; an
    // existing record is then unchanged. Throws a CException if the index cannot be written.
    bool indexFile(const std::string& path, CIndexFile& index, int32_t existingFileID = 0) const;

    // Whether indexFile() deletes files from disk that are not loops. Unreadable files are kept.
    void setDeleteNotIndexableFiles(bool delete_) { m_deleteNotIndexableFiles = delete_; }
    bool deleteNotIndexableFiles() const { return m_deleteNotIndexableFiles; }

private:
    Entry readEntry(const std::string& path) const;

    Read m_read;
    const NameKeywords& m_names;
    std::atomic<bool> m_deleteNotIndexableFiles = false;
};

}  // namespace loop
