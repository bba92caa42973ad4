// The bytes of a file on the disk. The file stays open as long as the object lives.
#pragma once

#include <string>

#include "kxloopmanagement/loop/Files/IFileData.h"

namespace loop {

class CUnixFileData : public IFileData {
public:
    // `create`: creates an empty file if it does not exist.
    CUnixFileData(const std::string& path, bool create, ByteOrder order);
    ~CUnixFileData() override;

    // Size and time when the file was opened.
    int64_t size() const override { return m_size; }
    ModificationTime modificationTime() const override { return m_modificationTime; }

protected:
    size_t readAt(int64_t position, std::span<uint8_t> to) override;

private:
    int m_descriptor = -1;
    int64_t m_size = 0;
    ModificationTime m_modificationTime;
};

}  // namespace loop
