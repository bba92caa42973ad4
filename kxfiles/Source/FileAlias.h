// An alias record, which can find a file after it was moved or renamed. Not real-time safe; use it from one thread at a
// time.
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
    // Uses the bytes of an existing record, which may come from another system.
    explicit FileAlias(std::vector<uint8_t> record) : m_record(std::move(record)) {}

    // Finds the file: at its old path, otherwise with a short search in its folder and the folders around it. If it is
    // not found, returns another file that now has the old path, if any; otherwise nullopt, and `error` is
    // kFileNotFound.
    std::optional<std::string> filePath(int32_t* error = nullptr) const;

    // Store the record in an archive's top-level dictionary, and read it back.
    void encodeWithCoder(plist::Dictionary& coder) const;
    static std::optional<FileAlias> initWithCoder(const plist::Value& decoder);

    // ---- Offered: Corvina does not call these ----

    // With `base`, also stores the relative path from there, for files that are moved together.
    static FileAlias initWithFSRef(const FSRef& target, const FSRef* base = nullptr);
    // Returns nullopt, and sets `error` to kFileNotFound, if either file does not exist.
    static std::optional<FileAlias> initWithFilePath(
        const std::string& targetPath, const std::string* basePath = nullptr, int32_t* error = nullptr);
    // Like filePath(), but first tries the relative path from `basePath`.
    std::optional<std::string> filePathRelativeToPath(const std::string& basePath, int32_t* error = nullptr) const;

private:
    std::vector<uint8_t> m_record;
};

}  // namespace kxfiles
