// The index of one folder of loops, on the disk and in memory.
//
//     const auto file = CIndexFile::create(path, "/home/ann/Loops");
//     file->addRecord(record, {SearchKey("Drums"), SearchKey("Kick")});
//     file->flush();                                      // only now is the file good again
//
//     const CIndexFile::Reading index(*file);             // a search
//     for (const auto fileID : index.filesWithKeyword("Drums"))
//         show(*index.record(fileID));
//
// One thread changes the index while others read it; readers never wait for the disk. A file that was being changed
// when the program ended is Damaged when it is opened again.
#pragma once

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

    // Makes an empty index for a folder. Throws a CException when the file cannot be made, or the folder's path is too
    // long.
    static CIndexFileRef create(const std::string& path, const std::string& rootDirectory);
    // Reads an index. Throws a CException when the file cannot be read. One of another version stays unread.
    static CIndexFileRef open(const std::string& path);

    // Flushes the file. What fails is logged, and the file is Damaged when it is opened again.
    ~CIndexFile() override;

    const std::string& path() const { return m_path; }
    std::string rootDirectory() const { return std::string(header().rootDirectory.view()); }
    CIndexFileHeader header() const;
    IndexState state() const { return header().state; }
    bool isEnabled() const { return header().enabled; }
    bool isSearched() const;
    bool isWebContent() const { return m_isWebContent; }  // lists loops that may not be on this disk
    void setWebContent(bool isWebContent) { m_isWebContent = isWebContent; }  // before others know the file
    // A file that may only be read: changes to it last until it is closed.
    bool isReadOnly() const { return m_readOnly; }

    // The current index, which does not change as long as this lives. Keep it short: it holds up indexing.
    class Reading {
    public:
        explicit Reading(const CIndexFile& file) : m_file(file), m_lock(file.m_mutex) {}

        // By number: the record n is at n - 1. Deleted ones are there too. A record may outlive the reading.
        std::span<const Record> records() const { return m_file.m_records; }
        // Throws a CException when there is none of that number.
        const Record& record(int32_t fileID) const { return m_file.recordWithID(fileID); }
        // The record of that file, or null when there is none. It is a deleted one when there is no other.
        Record recordOfFile(std::string_view path) const;
        // Sorted by number.
        std::vector<uint32_t> filesWithKeyword(const SearchKey& keyword) const;
        const std::map<SearchKey, std::vector<uint32_t>>& keywords() const { return m_file.m_keywords; }

    private:
        const CIndexFile& m_file;
        std::unique_lock<std::mutex> m_lock;
    };

    // Changes. Each throws a CException when the disk refuses it. A record and its keywords change together.
    int32_t addRecord(CFileIndexInfo record, std::span<const SearchKey> keywords);  // returns its new number
    void replaceRecord(int32_t fileID, CFileIndexInfo record, std::span<const SearchKey> keywords);
    void setRecordDeleted(int32_t fileID, bool deleted);
    void setState(IndexState state);  // stored with the next flush
    void setEnabled(bool enabled);    // stored at once
    // Takes all records out, such as those of a damaged file.
    void clear();
    // Writes what has changed, waits until it has reached the disk, and marks the file as good.
    void flush();
    // Deletes the file. The object must not be changed any more.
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
    // Return the system's error, or 0.
    int write(std::span<const uint8_t> bytes, uint64_t position);
    int read(std::span<uint8_t> bytes, uint64_t position) const;
    void synchronise();

    const std::string m_path;
    int m_descriptor = -1;
    bool m_readOnly = false;
    bool m_isWebContent = false;

    std::mutex m_disk;            // held by who changes the index, also while the disk is waited for
    bool m_recordsDirty = false;  // under m_disk
    bool m_headerDirty = false;   // under m_disk

    mutable std::mutex m_mutex;  // guards what follows; who changes it holds m_disk too, so m_disk is enough to read it
    CIndexFileHeader m_header;
    std::vector<Record> m_records;
    std::unordered_multimap<std::string_view, int32_t> m_paths;  // of the records, whose texts these are
    std::map<SearchKey, std::vector<uint32_t>> m_keywords;  // the records that have a keyword, in the order they got it
};

}  // namespace loop
