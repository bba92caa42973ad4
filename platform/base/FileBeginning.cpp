#include "platform/base/FileBeginning.h"

#include <unistd.h>

#include <array>
#include <functional>
#include <string_view>

namespace {

FileState stateOf(int descriptor)
{
    struct stat status {};
    return descriptor >= 0 && fstat(descriptor, &status) == 0 ? FileState(status) : FileState();
}

}  // namespace

// In this order, so that a change in between is noticed later.
FileBeginning::FileBeginning(int descriptor) : m_descriptor(descriptor), m_state(stateOf(descriptor)), m_hash(hash()) {}

// Headers begin with the size and format of what follows. Returns nullopt if they cannot be read.
std::optional<size_t> FileBeginning::hash() const
{
    std::array<char, 4096> bytes;
    const ssize_t count = m_descriptor >= 0 ? pread(m_descriptor, bytes.data(), bytes.size(), 0) : 0;
    if (count < 0)
        return std::nullopt;
    return std::hash<std::string_view>()({bytes.data(), size_t(count)});
}

bool FileBeginning::isSame()
{
    const auto now = stateOf(m_descriptor);
    if (!m_isSame || now == m_state)
        return m_isSame;
    const auto present = hash();
    if (!present)
        return false;
    m_state = now;  // perhaps only its name or its permissions have changed
    return m_isSame = present == m_hash;
}
