#include "platform/base/FileBeginning.h"

#include <unistd.h>

#include <algorithm>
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

// Headers begin with the size and format of what follows.
size_t FileBeginning::hash() const
{
    std::array<char, 4096> bytes;
    const ssize_t count = m_descriptor >= 0 ? pread(m_descriptor, bytes.data(), bytes.size(), 0) : 0;
    return std::hash<std::string_view>()({bytes.data(), size_t(std::max<ssize_t>(count, 0))});
}

bool FileBeginning::isSame()
{
    const auto now = stateOf(m_descriptor);
    if (!m_isSame || now == m_state)
        return m_isSame;
    m_state = now;  // perhaps only its name or its permissions have changed
    return m_isSame = hash() == m_hash;
}
