// A record that finds a file again after it was moved or given another name. One thread at a time; never one that plays.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "kxfiles/Source/FileSystem.h"
#include "platform/base/plist/PropertyList.h"

inline namespace kxfiles {

class FileAlias {
public:
    // Takes the bytes of a record, which need not be one of this system's.
    explicit FileAlias(std::vector<uint8_t> record) : m_record(std::move(record)) {}

    // With a base the record also holds the way from there, for files that move together.
    static FileAlias initWithFSRef(const FSRef& target, const FSRef* base = nullptr);
    // Nothing when there is no file at the path, or at the base's; `error` then gets kFileNotFound.
    static std::optional<FileAlias> initWithFilePath(
        const std::string& targetPath, const std::string* basePath = nullptr, int32_t* error = nullptr);

    // Where the file is now: at its old place, else where its folder or the folders around it show it, as far as a short
    // search reaches. When it is not found, whatever has taken its place; else nothing, and `error` gets kFileNotFound.
    std::optional<std::string> filePath(int32_t* error = nullptr) const;
    // As above, but first looks where the way from the base leads.
    std::optional<std::string> filePathRelativeToPath(const std::string& basePath, int32_t* error = nullptr) const;

    // Stores the record in an archive's top, and reads it back.
    void encodeWithCoder(plist::Dictionary& coder) const;
    static std::optional<FileAlias> initWithCoder(const plist::Value& decoder);

private:
    std::vector<uint8_t> m_record;
};

}  // namespace kxfiles
