/*
 * Opens a file for reading and keeps its descriptor until destruction. Size and modification time
 * are those found on opening, and reads don't go beyond that size.
 */
#include "kxloopmanagement/loop/Files/CUnixFileData.h"

#include <cerrno>
#include <fcntl.h>
#include <unistd.h>

#include "kxloopmanagement/ztcore/CException.h"
#include "platform/base/OpenFile.h"

using ztcore::CException;
using ztcore::ErrorType;
using ztcore::SystemError;

namespace loop {

CUnixFileData::CUnixFileData(const std::string& path, bool create, ByteOrder order) : IFileData(order)
{
    struct stat status {};
    m_descriptor = openFile(path, O_RDONLY | (create ? O_CREAT : 0), status);
    if (m_descriptor < 0)
        CException(ErrorType::IO, SystemError {errno}).appendMessage("failed to open file '%s'", path.c_str()).raise();
    m_size = status.st_size;
    m_modificationTime = {uint32_t(status.st_mtim.tv_sec), uint32_t(status.st_mtim.tv_nsec)};
}

CUnixFileData::~CUnixFileData() { ::close(m_descriptor); }

// Returns the number of bytes read, which is less than asked for at the end of the file. pread
// takes the position with each call, so no shared file offset is involved.
size_t CUnixFileData::readAt(int64_t position, std::span<uint8_t> to)
{
    size_t done = 0;
    while (done < to.size() && position + int64_t(done) < m_size) {
        const auto count = ::pread(m_descriptor, to.data() + done, to.size() - done, position + int64_t(done));
        if (count < 0 && errno != EINTR)
            CException(ErrorType::IO, SystemError {errno}).appendMessage("failed reading file").raise();
        if (count == 0)
            break;  // the file has become shorter
        // An interrupted call returns -1, counts as 0 bytes here and is repeated.
        done += size_t(std::max<ssize_t>(count, 0));
    }
    return done;
}

}  // namespace loop
