// The index of one folder of loops, on the disk and in memory.
//
//     const auto file = CIndexFile::create(path, "/home/ann/Loops");
//     file->addRecord(record, {SearchKey("Drums"), SearchKey("Kick")});
//     file->flush();                                      // marks the file as consistent
//
//     const CIndexFile::Reading index(*file);             // a search
//     for (const auto fileID : index.filesWithKeyword("Drums"))
//         show(*index.record(fileID));
//
// One thread can change the index while others read it; readers never block on the disk. If the program ends during a
// change, the file is Damaged when it is opened again.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "kxloopmanagement/loop/IndexFileFormat.h"
#include "kxloopmanagement/ztcore/CSharedObject.h"

namespace loop {

class CIndexFile;
using CIndexFileRef = ztcore::Ref<CIndexFile>;

class CIndexFile : public ztcore::CSharedObject {
public:
    using Record = std::shared_ptr<const CFileIndexInfo>;

    // Creates an empty index for a folder. Throws a CException if the file cannot be created or the folder's path is
    // too long.
    static CIndexFileRef create(const std::string& path, const std::string& rootDirectory);
    // Loads an index. Throws a CException if the file cannot be read. The contents of other versions are ignored.
    static CIndexFileRef open(const std::string& path);

    // Flushes the file. Errors are logged, and the file is then Damaged when it is opened again.
    ~CIndexFile() override;

    const std::string& path() const { return m_path; }
    std::string rootDirectory() const { return std::string(header().rootDirectory.view()); }
    CIndexFileHeader header() const;
    IndexState state() const { return header().state; }
    bool isEnabled() const { return header().enabled; }
    bool isSearched() const;
    // True if the folder is missing, for instance because its disk is not connected. Not stored, and independent of
    // isEnabled().
    bool isMissing() const { return m_isMissing; }
    void setMissing(bool isMissing) { m_isMissing = isMissing; }
    bool isWebContent() const { return m_isWebContent; }  // lists loops that may not be downloaded yet
    void setWebContent(bool isWebContent) { m_isWebContent = isWebContent; }  // call it before sharing the object
    // True for read-only files: changes are only kept in memory.
    bool isReadOnly() const { return m_readOnly; }

    // Scope guard for reading: the index does not change during its lifetime. Keep it short, as it blocks indexing.
    class Reading {
    public:
        explicit Reading(const CIndexFile& file) : m_file(file), m_lock(file.m_mutex) {}

        // Record n is at index n - 1. Includes deleted records. A record may outlive this guard.
        std::span<const Record> records() const { return m_file.m_records; }
        // Throws a CException if the number is invalid.
        const Record& record(int32_t fileID) const { return m_file.recordWithID(fileID); }
        // Returns the file's record, or null. A deleted record is only returned if there is no other.
        Record recordOfFile(std::string_view path) const;
        // Sorted by number.
        std::vector<uint32_t> filesWithKeyword(const SearchKey& keyword) const;
        const std::map<SearchKey, std::vector<uint32_t>>& keywords() const { return m_file.m_keywords; }

    private:
        const CIndexFile& m_file;
        std::unique_lock<std::mutex> m_lock;
    };

    // Changes. These throw a CException on disk errors. A record and its keywords are changed atomically.
    int32_t addRecord(CFileIndexInfo record, std::span<const SearchKey> keywords);  // returns its new number
    void replaceRecord(int32_t fileID, CFileIndexInfo record, std::span<const SearchKey> keywords);
    void setRecordDeleted(int32_t fileID, bool deleted);
    void setState(IndexState state);  // stored with the next flush
    void setEnabled(bool enabled);    // stored at once
    // Removes all records, for instance from a damaged file.
    void clear();
    // Writes all changes, waits until they have reached the disk, and marks the file as consistent.
    void flush();
    // Deletes the file. Do not change the object afterwards.
    void removeFromDisk();

private:
    explicit CIndexFile(std::string path);
    void openFile(bool create);
    void load();
    void loadRecords(uint64_t fileSize);
    void loadKeywords(uint64_t fileSize);
    const Record& recordWithID(int32_t fileID) const;
    void putRecord(Record record);
    void forgetPath(const CFileIndexInfo& record);
    void changeHeader(auto change);
    void willChangeRecords();
    void storeRecord(const CFileIndexInfo& record);
    void storeHeader(uint32_t consistencyMark);
    void storeKeywords();
    // These return an errno value, or 0.
    int write(std::span<const uint8_t> bytes, uint64_t position);
    int read(std::span<uint8_t> bytes, uint64_t position) const;
    void synchronise();

    const std::string m_path;
    int m_descriptor = -1;
    bool m_readOnly = false;
    bool m_isWebContent = false;
    std::atomic<bool> m_isMissing = false;

    std::mutex m_disk;            // held while changing the index, including disk access
    bool m_recordsDirty = false;  // under m_disk
    bool m_headerDirty = false;   // under m_disk

    // guards the members below; changing them also requires m_disk, so holding m_disk is enough for reading
    mutable std::mutex m_mutex;
    CIndexFileHeader m_header;
    std::vector<Record> m_records;
    std::unordered_multimap<std::string_view, int32_t> m_paths;  // paths of the records; the views point into them
    // numbers of the records with each keyword, in order of assignment
    std::map<SearchKey, std::vector<uint32_t>> m_keywords;
};

}  // namespace loop
