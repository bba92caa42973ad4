// Makes a record of the index of one loop file, with the keywords by which it is found: those of its own search tags,
// else those that its name and its folders have.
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

    // How a file is read; tests bring files that do not exist.
    using Read = std::function<LoopFile(const std::string& path)>;
    explicit CFileIndexer(Read read = readLoopFile, const NameKeywords& names = NameKeywords::shared());

    // What the index would have of the file. None when it is no loop, or has no keyword. Changes nothing; from any
    // thread.
    std::optional<Entry> entryFor(const std::string& path) const;

    // Adds the file to the index, or reads it again for the record of that number. False when it cannot be indexed; a
    // record that exists stays as it is then. Throws a CException when the index cannot be written.
    bool indexFile(const std::string& path, CIndexFile& index, int32_t existingFileID = 0) const;

    // Whether indexFile() deletes files from the disk that turn out not to be loops. Files that cannot be read stay.
    void setDeleteNotIndexableFiles(bool delete_) { m_deleteNotIndexableFiles = delete_; }
    bool deleteNotIndexableFiles() const { return m_deleteNotIndexableFiles; }

private:
    Entry readEntry(const std::string& path) const;

    Read m_read;
    const NameKeywords& m_names;
    std::atomic<bool> m_deleteNotIndexableFiles = false;
};

}  // namespace loop
