/*
 * Packs a file's identity (inode and birth time) and its path into a byte record, and later turns
 * that record back into a path. Decoding checks the bytes first; then the old path is tried, and
 * if the recorded file is no longer there, a search looks for its identity. One budget of
 * directory entries limits the whole search. Results are paths only: the stored record is not
 * updated when the file turns up elsewhere.
 */
#include "kxfiles/Source/FileAlias.h"

#include <dirent.h>

#include <deque>
#include <filesystem>
#include <memory>

#include "kxfiles/Source/FileStatus.h"
#include "platform/base/Bytes.h"
#include "platform/base/Log.h"

namespace {

constexpr const char* kRecordKey = "aliasHandle";
constexpr uint32_t kMagic = bytes::fourCC("KxAl");
constexpr int kMostEntriesSearched = 50000;

struct Record {
    uint64_t inode = 0;
    int64_t birthTime = 0;
    std::string path;
    std::string pathFromBase;
};

void writeText(ByteWriter& writer, const std::string& text)
{
    // The length goes first because the text has no terminator; an empty text is just a length of
    // 0.
    writer.write<uint32_t>(uint32_t(text.size()));
    writer.writeText(text);
}

std::string readText(ByteReader& reader)
{
    const auto text = reader.readBytes(reader.read<uint32_t>());
    return { text.begin(), text.end() };
}

// The order of the fields is the format, so decode() has to read them in the same order. With the
// path "/a/b" and no base the record takes 4 + 8 + 8 + (4 + 4) + (4 + 0) = 32 bytes.
std::vector<uint8_t> encode(const Record& record)
{
    ByteWriter writer;
    writer.write<uint32_t>(kMagic);
    writer.write<uint64_t>(record.inode);
    writer.write<int64_t>(record.birthTime);
    writeText(writer, record.path);
    writeText(writer, record.pathFromBase);
    return writer.takeData();
}

std::optional<Record> decode(const std::vector<uint8_t>& data)
{
    ByteReader reader(data);
    if (reader.read<uint32_t>() != kMagic)
        return std::nullopt;
    Record record;
    record.inode = reader.read<uint64_t>();
    record.birthTime = reader.read<int64_t>();
    record.path = readText(reader);
    record.pathFromBase = readText(reader);
    // One check after the last read covers all the reads before it, including a text length that
    // exceeds the data. A path that is not absolute is refused as well, since around() climbs from
    // it towards "/".
    return reader.failed() || !record.path.starts_with('/') ? std::nullopt : std::optional(record);
}

// Ignores the device number, which changes when a device is reconnected. Without birth times, inodes are not reliable.
bool isRecorded(const FSRef& item, const Record& record)
{
    // A birth time of 0 means unknown and matches nothing, not even another 0.
    return record.birthTime != 0 && item.inode == record.inode && item.birthTime == record.birthTime;
}

// Searches for a file that has moved, without leaving its volume.
class Search {
public:
    // Keeps a reference, so the record has to outlive the search.
    explicit Search(const Record& record) : m_record(record) {}

    // Searches only the folder itself.
    std::optional<std::string> in(const std::string& folder)
    {
        m_inner.clear();
        const std::unique_ptr<DIR, int (*)(DIR*)> entries(opendir(folder.c_str()), closedir);
        const dirent* entry = nullptr;
        // The budget is counted down before each readdir() and is shared by all calls on this
        // object; "." and ".." cost an entry, too. A folder that cannot be opened costs nothing
        // and counts as empty.
        while (entries && m_entriesLeft-- > 0 && (entry = readdir(entries.get()))) {
            const std::string name = entry->d_name;
            if (name == "." || name == "..")
                continue;
            const auto path = filesystem::join(folder, name);
            // The inode from the directory entry is a cheap filter; only a match is worth the call
            // that fetches the birth time.
            if (entry->d_ino == m_record.inode) {
                const auto item = filesystem::itemAt(path);
                if (item && isRecorded(*item, m_record))
                    return path;
            }
            // Symbolic links to folders have another type, so they are not entered and cannot lead
            // the search in circles.
            if (entry->d_type == DT_DIR)
                m_inner.push_back(path);
        }
        return std::nullopt;
    }

    // Searches the folder and those below it, then the folders around it, the nearest first.
    std::optional<std::string> around(std::string folder)
    {
        const auto device = [](const std::string& path) {
            const auto item = filesystem::itemAt(path);
            return item ? std::optional(item->device) : std::nullopt;
        };
        // The recorded folder may be gone itself, so this starts at the nearest folder above it
        // that still exists.
        while (folder != "/" && !device(folder))
            folder = filesystem::parentPath(folder);
        const auto volume = device(folder);
        // Each round covers one folder with all below it, then moves up by one. For "/a/b/x" the
        // rounds start at "/a/b", "/a" and "/", and `searched` lets each one skip the branch that
        // the round before has covered. Moving up ends where the volume ends.
        for (std::string searched; m_entriesLeft > 0 && device(folder) == volume;
             searched = folder, folder = filesystem::parentPath(folder)) {
            std::deque<std::string> folders { folder };
            // Taking from the front and adding subfolders at the back visits the folders level by
            // level, so shallow ones come before deep ones.
            while (!folders.empty() && m_entriesLeft > 0) {
                const auto next = std::move(folders.front());
                folders.pop_front();
                // The device is compared for subfolders as well, because another volume may be
                // mounted on one of them.
                if (next == searched || device(next) != volume)
                    continue;
                if (auto found = in(next))
                    return found;
                folders.insert(folders.end(), m_inner.begin(), m_inner.end());
            }
            // The parent of "/" is "/" again. Without this exit the next round would skip it as
            // already searched, use up no budget and repeat forever.
            if (folder == "/")
                break;
        }
        return std::nullopt;
    }

private:
    const Record& m_record;
    std::vector<std::string> m_inner;  // subfolders of the folder that was searched last
    int m_entriesLeft = kMostEntriesSearched;
};

std::optional<std::string> locate(const Record& record)
{
    const auto item = filesystem::itemAt(record.path);
    if (item && isRecorded(*item, record))
        return record.path;
    Search search(record);
    const auto folder = filesystem::parentPath(record.path);
    // Nothing is at the old path. Without a birth time no candidate could be confirmed, so the
    // wide search is not even started.
    if (!item)
        return record.birthTime == 0 ? std::nullopt : search.around(folder);
    // A different file is at the path: most likely the file was saved again.
    const auto renamed = search.in(folder);
    return renamed ? renamed : record.path;
}

void report(int32_t* error, int32_t status)
{
    if (error)
        *error = status;
}

}  // namespace

FileAlias FileAlias::initWithFSRef(const FSRef& target, const FSRef* base)
{
    // Computed from the text of the two paths alone: the target "/p/a/x" seen from the base "/p/b"
    // gives "../a/x".
    const auto pathFromBase
        = base ? std::filesystem::path(target.path).lexically_relative(base->path).string() : std::string();
    return FileAlias(encode({ target.inode, target.birthTime, target.path, pathFromBase }));
}

std::optional<FileAlias> FileAlias::initWithFilePath(
    const std::string& targetPath, const std::string* basePath, int32_t* error)
{
    if (!satisfied(!targetPath.empty(), "targetPath"))
        return std::nullopt;
    const auto target = filesystem::itemAt(targetPath);
    const auto base = basePath ? filesystem::itemAt(*basePath) : std::nullopt;
    if (!target || (basePath && !base)) {
        report(error, kFileNotFound);
        return std::nullopt;
    }
    return initWithFSRef(*target, base ? &*base : nullptr);
}

std::optional<std::string> FileAlias::filePath(int32_t* error) const
{
    const auto record = decode(m_record);
    auto path = record ? locate(*record) : std::nullopt;
    if (!path)
        report(error, kFileNotFound);
    return path;
}

std::optional<std::string> FileAlias::filePathRelativeToPath(const std::string& basePath, int32_t* error) const
{
    const auto base = filesystem::itemAt(basePath);
    if (!base) {
        report(error, kFileNotFound);
        return std::nullopt;
    }
    const auto record = decode(m_record);
    if (record && !record->pathFromBase.empty()) {
        // Normalizing removes the ".." steps: "../a/x" from the base "/new/b" becomes "/new/a/x".
        // Whatever exists there is accepted without comparing its identity, as files that were
        // copied together have new inodes.
        const auto path = (std::filesystem::path(base->path) / record->pathFromBase).lexically_normal().string();
        if (filesystem::itemAt(path))
            return path;
    }
    return filePath(error);
}

void FileAlias::encodeWithCoder(plist::Dictionary& coder) const
{
    coder[kRecordKey] = m_record;
}

std::optional<FileAlias> FileAlias::initWithCoder(const plist::Value& decoder)
{
    const auto* record = decoder[kRecordKey].data();
    // Only an empty record is refused here; the content is checked when a path is requested.
    return record && !record->empty() ? std::optional(FileAlias(*record)) : std::nullopt;
}
