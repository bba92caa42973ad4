/*
 * Keeps an index in memory and in a file with a header, records of fixed size and a keyword table.
 * A change to a record holds m_disk throughout: it clears the consistency mark on the disk, writes
 * the record, and only then takes m_mutex to update memory. flush() writes the table, then the
 * header with the mark; load() treats an index without the mark as damaged. m_disk is always
 * locked before m_mutex, and changeHeader() locks m_mutex itself, so its callers must not hold it.
 */
#include "kxloopmanagement/loop/CIndexFile.h"

#include <cerrno>
#include <fcntl.h>
#include <filesystem>
#include <sys/stat.h>
#include <unistd.h>

#include "kxloopmanagement/ztcore/CException.h"
#include "platform/base/Log.h"
#include "platform/base/OpenFile.h"
#include "platform/base/SpareMemory.h"

namespace loop {

using ztcore::CException;
using ztcore::CParamException;
using ztcore::ErrorType;
using ztcore::SystemError;

namespace {

constexpr size_t kRecordsAtOnce = 256;  // read by one call

bool isInSharedFolder(const std::string& path)
{
    struct stat folder {};
    return ::stat(std::filesystem::path(path).parent_path().c_str(), &folder) == 0 && (folder.st_mode & S_IWOTH);
}

// Returns -1 and sets `errno` on failure. In a shared folder, another user could have placed a link to a private file.
// So links, and files with several names, are not opened there. New files are made accessible to all users.
int openIndexFile(const std::string& path, int flags)
{
    const bool isShared = isInSharedFolder(path);
    struct stat file {};
    const int descriptor = openFile(path, flags | (isShared ? O_NOFOLLOW : 0), file);
    // O_NOFOLLOW only stops symbolic links; a hard link looks like a normal file and shows in the
    // link count alone.
    if (descriptor >= 0 && isShared && file.st_nlink != 1) {
        ::close(descriptor);
        // Set after close(), which may change errno itself.
        errno = EPERM;
        return -1;
    }
    if (descriptor >= 0 && isShared && (flags & O_CREAT))
        static_cast<void>(::fchmod(descriptor, 0666));
    return descriptor;
}

uint64_t sizeOf(int descriptor)
{
    struct stat file {};
    return ::fstat(descriptor, &file) == 0 ? uint64_t(file.st_size) : 0;
}

}  // namespace

CIndexFileRef CIndexFile::create(const std::string& path, const std::string& rootDirectory)
{
    CIndexFileRef file(new CIndexFile(path));
    if (rootDirectory.empty())
        ztcore::CNullPointerException("rootDirectory").raise();
    if (rootDirectory.size() > decltype(CIndexFileHeader::rootDirectory)::kMaxLength)
        CParamException("rootDirectory (%s) is too long (%zu bytes)", rootDirectory.c_str(), rootDirectory.size())
            .raise();
    // The arguments are checked before this, so a refused call leaves no file behind. O_EXCL makes
    // it fail if the path exists.
    file->openFile(true);
    file->m_header.rootDirectory.assign(rootDirectory);
    file->m_recordsDirty = true;  // there is no keyword table yet
    try {
        // The mark stays 0 until the first flush(), so a file abandoned before that loads as
        // Damaged.
        file->storeHeader(0);
    } catch (const CException&) {
        file->removeFromDisk();
        throw;
    }
    return file;
}

CIndexFileRef CIndexFile::open(const std::string& path)
{
    CIndexFileRef file(new CIndexFile(path));
    file->openFile(false);
    file->load();
    return file;
}

CIndexFile::CIndexFile(std::string path) : m_path(std::move(path)) {}

CIndexFile::~CIndexFile()
{
    if (m_descriptor < 0)
        return;
    try {
        flush();
    } catch (const std::exception& problem) {
        logMessage("The index \"%s\" is incomplete: %s", m_path.c_str(), problem.what());
    }
    ::close(m_descriptor);
}

void CIndexFile::openFile(bool create)
{
    m_descriptor = openIndexFile(m_path, O_RDWR | (create ? O_CREAT | O_EXCL : 0));
    // If the file cannot be opened for writing, reading has to do. write() and synchronise() then
    // do nothing and report success, so changes take the usual path.
    if (m_descriptor < 0 && !create) {
        m_descriptor = openIndexFile(m_path, O_RDONLY);
        m_readOnly = true;
    }
    if (m_descriptor < 0)
        CException(ErrorType::IO, SystemError {errno})
            .appendMessage("failed to open file '%s'", m_path.c_str())
            .raise();
}

// ---- Reading ----

void CIndexFile::load()
{
    std::array<uint8_t, CIndexFileHeader::kSize> bytes;
    if (const int error = read(bytes, 0))
        CException(ErrorType::IO, SystemError {error})
            .appendMessage("failed to read data of %d bytes from header", int(bytes.size()))
            .raise();
    m_header = decodeHeader(bytes);
    if (m_header.version != CIndexFileHeader::kVersion) {
        // The caller deletes indexes of other versions, but not a letter that somebody has moved here.
        if (m_header.consistencyMark != CIndexFileHeader::kConsistent && m_header.consistencyMark != 0)
            CException(ErrorType::IO, "it is something else").raise();
        return;
    }
    try {
        if (m_header.consistencyMark != CIndexFileHeader::kConsistent || m_header.state > IndexState::Incomplete)
            CException(ErrorType::IO, "it was being changed when the program ended").raise();
        const auto size = sizeOf(m_descriptor);
        loadRecords(size);
        loadKeywords(size);
    } catch (const CException& problem) {
        logMessage("The index \"%s\" is damaged: %s", m_path.c_str(), problem.what());
        // This state keeps flush() from writing to the file; clear() ends it.
        m_header.state = IndexState::Damaged;
        m_paths.clear();
        m_records.clear();
        m_keywords.clear();
    }
}

void CIndexFile::loadRecords(uint64_t fileSize)
{
    const size_t count = m_header.recordCount;
    // Dividing the space avoids an overflow of the product. With room for 2.5 records the quotient
    // is 2, so a count of 3 is refused.
    if (count > (fileSize - CIndexFileHeader::kSize) / kRecordSize)
        CException(ErrorType::IO, "it has fewer records than it says").raise();
    // A few bytes of a stranger's archive can be a file of any size, most of which is a hole.
    if (count > kMostRecords || !hasSpareMemory(int64_t(count * sizeof(CFileIndexInfo))))
        CException(ErrorType::IO, "it has more records than the memory holds").raise();

    const auto all = std::make_shared<std::vector<CFileIndexInfo>>();
    all->reserve(count);
    std::vector<uint8_t> bytes(std::min(count, kRecordsAtOnce) * kRecordSize);
    while (all->size() < count) {
        // 600 records are read as 256, 256 and 88, the last part starting at record 513.
        const auto now = std::min(count - all->size(), kRecordsAtOnce);
        const auto part = std::span(bytes).first(now * kRecordSize);
        if (const int error = read(part, offsetOfRecord(int64_t(all->size()) + 1)))
            CException(ErrorType::IO, SystemError {error})
                .appendMessage("failed to read file index info of %d bytes", int(kRecordSize))
                .raise();
        for (size_t i = 0; i < now; ++i) {
            auto& record = all->emplace_back();
            decode(part.subspan(i * kRecordSize).first<kRecordSize>(), record);
            // The number follows from the position, and just the sign comes from the file: the
            // third record is 3, or -3 if its stored number is negative.
            const auto number = int32_t(all->size());
            record.fileID = record.isDeleted() ? -number : number;
        }
    }
    m_records.reserve(count);
    m_paths.reserve(count);
    // Each Record points to its element but shares ownership of the whole vector. So one record
    // held by a reader keeps all loaded ones in memory, and the vector must not grow any more.
    for (auto& record : *all)
        putRecord({all, &record});
}

void CIndexFile::loadKeywords(uint64_t fileSize)
{
    const size_t count = m_header.keywordCount;
    constexpr size_t mostOfLoop = 16;
    // A record has fields for 13 keywords, so 16 leaves a margin: two records allow 32 entries.
    // The offset is compared first, as the subtraction could otherwise wrap around. All this comes
    // before the allocation, which depends on the count.
    if (count > m_records.size() * mostOfLoop || m_header.keywordTableOffset > fileSize
        || count > (fileSize - m_header.keywordTableOffset) / KeywordTableEntry::kSize)
        CException(ErrorType::IO, "failed to read search key (entryCount = %zu)", count).raise();

    std::vector<uint8_t> bytes(count * KeywordTableEntry::kSize);
    if (const int error = read(bytes, m_header.keywordTableOffset))
        CException(ErrorType::IO, SystemError {error})
            .appendMessage("failed to read search key (entryCount = %zu)", count)
            .raise();
    for (std::span<const uint8_t> left = bytes; !left.empty(); left = left.subspan(KeywordTableEntry::kSize)) {
        const auto entry = decodeEntry(left.first<KeywordTableEntry::kSize>());
        // Entries with other numbers are dropped, since recordWithID() would throw when a search
        // looks them up.
        if (entry.fileID >= 1 && entry.fileID <= m_records.size())
            m_keywords[entry.keyword].push_back(entry.fileID);
    }
}

CIndexFileHeader CIndexFile::header() const
{
    const std::lock_guard lock(m_mutex);
    return m_header;
}

bool CIndexFile::isSearched() const
{
    const std::lock_guard lock(m_mutex);
    return m_header.enabled && !m_isMissing
        && (m_header.state == IndexState::Complete || m_header.state == IndexState::Incomplete);
}

const CIndexFile::Record& CIndexFile::recordWithID(int32_t fileID) const
{
    // The caller holds m_mutex or m_disk. The reference points into m_records, so it may not
    // survive an added record.
    if (fileID < 1)
        CParamException("fileID must be greater than 0 (received %d)", fileID).raise();
    if (size_t(fileID) > m_records.size())
        CParamException("fileID %d is beyond the last one (%zu)", fileID, m_records.size()).raise();
    return m_records[size_t(fileID - 1)];
}

// Adds a new record, or replaces the one with the same number.
void CIndexFile::putRecord(Record record)
{
    // Numbers have no gaps: a new one is one above the last, so a single emplace_back() is enough.
    const auto fileID = std::abs(record->fileID);
    if (size_t(fileID) > m_records.size())
        m_records.emplace_back();
    auto& place = m_records[size_t(fileID - 1)];
    // The old path must go while the old record still exists, because the key in m_paths is a view
    // of its name.
    if (place)
        forgetPath(*place);
    place = std::move(record);
    // The view is taken from the stored record, as the parameter is empty after the move. It stays
    // valid when m_records grows, which moves only pointers.
    m_paths.emplace(place->fileName.view(), fileID);
}

void CIndexFile::forgetPath(const CFileIndexInfo& record)
{
    // Several records can have the same path, so the number decides which entry goes.
    auto [entry, end] = m_paths.equal_range(record.fileName.view());
    while (entry != end && entry->second != std::abs(record.fileID))
        ++entry;
    if (entry != end)
        m_paths.erase(entry);
}

CIndexFile::Record CIndexFile::Reading::recordOfFile(std::string_view path) const
{
    Record found;
    for (auto [entry, end] = m_file.m_paths.equal_range(path); entry != end; ++entry)
        if (!found || found->isDeleted())
            found = m_file.recordWithID(entry->second);
    return found;
}

std::vector<uint32_t> CIndexFile::Reading::filesWithKeyword(const SearchKey& keyword) const
{
    const auto found = m_file.m_keywords.find(keyword);
    if (found == m_file.m_keywords.end())
        return {};
    // Replacing record 1 of 1, 2, 3 can give 2, 3, 1, hence the sorting. A keyword passed twice
    // lists its record twice. Deleted records are included, as setRecordDeleted() leaves the lists
    // alone.
    auto files = found->second;
    std::ranges::sort(files);
    files.erase(std::ranges::unique(files).begin(), files.end());
    return files;
}

// ---- Changing ----

void CIndexFile::changeHeader(auto change)
{
    const std::lock_guard lock(m_mutex);
    change(m_header);
}

// Called before each change, so that a crash from here on is noticed.
void CIndexFile::willChangeRecords()
{
    m_recordsDirty = true;
    // The mark is already 0 after an earlier change, so a series of additions costs one header
    // write and one wait.
    if (m_header.consistencyMark == 0)
        return;
    storeHeader(0);
    // Without this wait, the system could write the records before the header, and a crash would
    // leave changed data under a valid mark.
    synchronise();
}

int32_t CIndexFile::addRecord(CFileIndexInfo record, std::span<const SearchKey> keywords)
{
    const std::lock_guard disk(m_disk);
    willChangeRecords();
    record.fileID = int32_t(m_records.size()) + 1;
    // This slot is where storeKeywords() puts the table, so a new record overwrites the table's
    // start on the disk until flush() writes it again. If this throws, the records in memory are
    // unchanged.
    storeRecord(record);

    auto shared = std::make_shared<const CFileIndexInfo>(record);
    const std::lock_guard lock(m_mutex);
    putRecord(std::move(shared));
    m_header.recordCount = uint32_t(m_records.size());
    for (const auto& keyword : keywords)
        m_keywords[keyword].push_back(uint32_t(record.fileID));
    return record.fileID;
}

void CIndexFile::replaceRecord(int32_t fileID, CFileIndexInfo record, std::span<const SearchKey> keywords)
{
    const std::lock_guard disk(m_disk);
    // Throws for an invalid number before the file is marked as being changed.
    static_cast<void>(recordWithID(fileID));
    willChangeRecords();
    record.fileID = fileID;
    storeRecord(record);

    auto shared = std::make_shared<const CFileIndexInfo>(record);
    const std::lock_guard lock(m_mutex);
    putRecord(std::move(shared));
    // The previous keywords are not known here, so each list is searched. Empty lists are then
    // removed, so that keywords() has just those in use.
    for (auto& [keyword, files] : m_keywords)
        std::erase(files, uint32_t(fileID));
    std::erase_if(m_keywords, [](const auto& entry) { return entry.second.empty(); });
    for (const auto& keyword : keywords)
        m_keywords[keyword].push_back(uint32_t(fileID));
}

void CIndexFile::setRecordDeleted(int32_t fileID, bool deleted)
{
    const std::lock_guard disk(m_disk);
    auto record = *recordWithID(fileID);
    if (record.isDeleted() == deleted)
        return;
    willChangeRecords();
    // Record 5 becomes -5 in the same slot. Its keywords stay, so undoing the deletion needs
    // nothing else.
    record.fileID = deleted ? -fileID : fileID;
    storeRecord(record);

    auto shared = std::make_shared<const CFileIndexInfo>(record);
    const std::lock_guard lock(m_mutex);
    putRecord(std::move(shared));
}

void CIndexFile::setState(IndexState state)
{
    const std::lock_guard disk(m_disk);
    changeHeader([state](auto& header) { header.state = state; });
    // Not m_recordsDirty, so flush() need not write the keyword table for this.
    m_headerDirty = true;
}

void CIndexFile::setEnabled(bool enabled)
{
    const std::lock_guard disk(m_disk);
    changeHeader([enabled](auto& header) { header.enabled = enabled; });
    // Only write this field: another program may have indexed the folder since the file was opened.
    const auto header = encode(m_header);
    const auto field = std::span(header).subspan(CIndexFileHeader::kEnabledOffset, sizeof(uint32_t));
    if (const int error = write(field, CIndexFileHeader::kEnabledOffset))
        CException(ErrorType::IO, SystemError {error}).appendMessage("failed to write '%s'", m_path.c_str()).raise();
}

void CIndexFile::clear()
{
    const std::lock_guard disk(m_disk);
    // Must come before m_mutex is taken, because storeHeader() locks it too.
    willChangeRecords();
    const std::lock_guard lock(m_mutex);
    // With this state, flush() writes again even if the index was damaged.
    m_header.state = IndexState::New;
    m_header.recordCount = 0;
    m_paths.clear();
    m_records.clear();
    m_keywords.clear();
}

void CIndexFile::flush()
{
    const std::lock_guard disk(m_disk);
    // Writing a damaged index would put the mark on a file whose records were not loaded.
    if (m_readOnly || m_header.state == IndexState::Damaged)
        return;
    if (m_recordsDirty) {
        storeKeywords();
        synchronise();  // before the mark below states that the data are complete
    }
    if (m_recordsDirty || m_headerDirty)
        storeHeader(CIndexFileHeader::kConsistent);
    // Also needed with nothing dirty, as setEnabled() writes its field without waiting for the
    // disk.
    synchronise();
    m_recordsDirty = m_headerDirty = false;
}

void CIndexFile::removeFromDisk()
{
    const std::lock_guard disk(m_disk);
    if (m_descriptor < 0)
        return;
    ::close(m_descriptor);
    // From here on the destructor and a second call return at once, even if unlink() fails.
    // m_readOnly keeps write() and synchronise() off the closed descriptor.
    m_descriptor = -1;
    m_readOnly = true;
    if (::unlink(m_path.c_str()) != 0 && errno != ENOENT)
        CException(ErrorType::IO, SystemError {errno})
            .appendMessage("failed to delete file '%s'", m_path.c_str())
            .raise();
}

// ---- The disk ----

void CIndexFile::storeHeader(uint32_t consistencyMark)
{
    // The mark in m_header changes only after the write has succeeded, so if clearing it fails,
    // the next change tries again.
    auto stored = m_header;
    stored.consistencyMark = consistencyMark;
    if (const int error = write(encode(stored), 0))
        CException(ErrorType::IO, SystemError {error})
            .appendMessage("failed to write data at 0x%x of %d bytes", 0, int(CIndexFileHeader::kSize))
            .raise();
    changeHeader([=](auto& header) { header.consistencyMark = consistencyMark; });
}

void CIndexFile::storeRecord(const CFileIndexInfo& record)
{
    const auto position = offsetOfRecord(std::abs(record.fileID));
    if (const int error = write(encode(record), position))
        CException(ErrorType::IO, SystemError {error})
            .appendMessage("failed to write file index info of %d bytes at 0x%llx", int(kRecordSize),
                static_cast<unsigned long long>(position))
            .raise();
}

// The table is stored after the last record, and is written again when records were added.
void CIndexFile::storeKeywords()
{
    std::vector<uint8_t> table;
    uint32_t count = 0;
    for (const auto& [keyword, files] : m_keywords)
        for (const auto fileID : files) {
            const auto entry = encode(KeywordTableEntry {keyword, fileID});
            table.insert(table.end(), entry.begin(), entry.end());
            ++count;
        }
    // With three records the table starts where record 4 would. The file is not shortened when the
    // table shrinks; the count in the header tells where it ends.
    const auto offset = offsetOfRecord(int64_t(m_records.size()) + 1);
    if (const int error = write(table, offset))
        CException(ErrorType::IO, SystemError {error})
            .appendMessage("failed to write search keys of %zu bytes", table.size())
            .raise();
    changeHeader([&](auto& header) {
        header.keywordTableOffset = offset;
        header.keywordCount = count;
    });
}

void CIndexFile::synchronise()
{
    if (!m_readOnly && ::fdatasync(m_descriptor) != 0)
        CException(ErrorType::IO, SystemError {errno}).appendMessage("failed to write '%s'", m_path.c_str()).raise();
}

int CIndexFile::write(std::span<const uint8_t> bytes, uint64_t position)
{
    // pwrite() may write fewer bytes than asked, so the loop goes on with the rest. For a
    // read-only file it is skipped, which counts as success.
    while (!m_readOnly && !bytes.empty()) {
        const auto written = ::pwrite(m_descriptor, bytes.data(), bytes.size(), off_t(position));
        if (written < 0 && errno == EINTR)
            continue;
        // A result of 0 sets no errno, so it is reported as a full disk instead of being tried
        // forever.
        if (written <= 0)
            return written < 0 ? errno : ENOSPC;
        bytes = bytes.subspan(size_t(written));
        position += uint64_t(written);
    }
    return 0;
}

int CIndexFile::read(std::span<uint8_t> bytes, uint64_t position) const
{
    while (!bytes.empty()) {
        const auto got = ::pread(m_descriptor, bytes.data(), bytes.size(), off_t(position));
        if (got < 0 && errno == EINTR)
            continue;
        // 0 is the end of the file. A file that is too short is thus an error, and partly filled
        // bytes do not count as success.
        if (got <= 0)
            return got < 0 ? errno : EIO;
        bytes = bytes.subspan(size_t(got));
        position += uint64_t(got);
    }
    return 0;
}

}  // namespace loop
