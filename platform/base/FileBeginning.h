// Notices that another program has written an open file anew, in place. What was read from its header, such as the format
// of its samples, no longer holds then: they would be played as noise. A file that is replaced by another one stays as it
// is while it is open. Not real-time safe.
//
//     FileBeginning beginning(descriptor);                    // as soon as the header is read
//     const bool isValid = readSamples() && beginning.isSame();
#pragma once

#include <cstddef>
#include <optional>

#include "platform/base/FileState.h"

class FileBeginning {
public:
    // The file must stay open. A descriptor of -1 never changes.
    explicit FileBeginning(int descriptor);

    // Call it after reading, as the file may have changed meanwhile. Also false while the disk cannot tell; once the
    // file has changed, always false.
    bool isSame();

private:
    std::optional<size_t> hash() const;

    const int m_descriptor;
    FileState m_state;
    const std::optional<size_t> m_hash;
    bool m_isSame = true;
};
