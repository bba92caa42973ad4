/*
 * Turns one loop file into a record and the keywords it is found by, and hands both to an index.
 * entryFor() and indexFile() both rely on readEntry(), which calls the given read function, adds
 * keywords from the path if the file needs them, and throws if there are none. entryFor() turns
 * errors into an empty result, while indexFile() looks at the kind of error to decide whether the
 * file may be deleted.
 */
#include "kxloopmanagement/loop/CFileIndexer.h"

#include <ctime>
#include <unistd.h>

#include "kxloopmanagement/ztcore/CException.h"
#include "platform/base/Log.h"

namespace loop {
namespace {

// Stores the keywords in the record's fields, as far as there is room, and returns those that it has stored.
std::vector<SearchKey> storeKeywords(const KeywordSet& keywords, CFileIndexInfo& record)
{
    // The single fields keep the last keyword of their category, so they are collected after the
    // loop, and an overwritten one is not returned. Descriptors beyond the tenth are missing from
    // both the record and the result.
    std::vector<SearchKey> stored;
    for (const auto& keyword : keywords)
        switch (keyword.category) {
        case KeywordCategory::All: break;
        case KeywordCategory::Instrument: record.instrumentKeyword = keyword.key; break;
        case KeywordCategory::InstrumentSubType: record.instrumentSubTypeKeyword = keyword.key; break;
        case KeywordCategory::Genre: record.genreKeyword = keyword.key; break;
        case KeywordCategory::Descriptor:
            if (size_t(record.descriptorCount) < CFileIndexInfo::kMaxDescriptors) {
                record.descriptorKeywords[size_t(record.descriptorCount++)] = keyword.key;
                stored.push_back(keyword.key);
            }
        }
    for (const auto& key : {record.instrumentKeyword, record.instrumentSubTypeKeyword, record.genreKeyword})
        if (key.isSet())
            stored.push_back(key);
    return stored;
}

}  // namespace

CFileIndexer::CFileIndexer(Read read, const NameKeywords& names) : m_read(std::move(read)), m_names(names) {}

CFileIndexer::Entry CFileIndexer::readEntry(const std::string& path) const
{
    Entry entry;
    auto& record = entry.record;
    record.timeAdded = int32_t(std::time(nullptr));  // before the file is read, so that a later change is noticed

    const auto file = m_read(path);
    auto keywords = file.searchTags;
    if (file.needsNameKeywords)
        m_names.addKeywordsOfPath(path, keywords);
    if (keywords.empty())
        ztcore::CParamException("nothing tells what the loop '%s' is", path.c_str()).raise();

    record.timeSignature = file.timeSignature;
    record.keyType = file.keyType;
    record.additionalFileInfo = file.additionalFileInfo;
    record.contentFileType = file.contentFileType;
    record.fileName.assign(path);
    // assign() cuts a path of more than 1024 bytes, or one with a zero byte. Such a record gets no
    // keywords, so no keyword search leads to the wrong name.
    if (record.fileName.view().size() == path.size())
        entry.keywords = storeKeywords(keywords, record);
    return entry;
}

std::optional<CFileIndexer::Entry> CFileIndexer::entryFor(const std::string& path) const
{
    try {
        return readEntry(path);
    } catch (const std::exception&) {
        return {};
    }
}

bool CFileIndexer::indexFile(const std::string& path, CIndexFile& index, int32_t existingFileID) const
{
    Entry entry;
    try {
        entry = readEntry(path);
    } catch (const ztcore::CException& problem) {
        const bool couldBeRead = problem.type() != ztcore::ErrorType::IO;
        if (m_deleteNotIndexableFiles && couldBeRead && ::unlink(path.c_str()) == 0)
            logMessage("Deleted \"%s\", which is no loop: %s", path.c_str(), problem.what());
        return false;
    } catch (const std::exception& problem) {
        logMessage("\"%s\" is left out: %s", path.c_str(), problem.what());
        return false;
    }
    // Outside the try block, so that errors in writing the index reach the caller instead of
    // counting against the loop file.
    if (existingFileID)
        index.replaceRecord(existingFileID, entry.record, entry.keywords);
    else
        index.addRecord(entry.record, entry.keywords);
    return true;
}

}  // namespace loop
