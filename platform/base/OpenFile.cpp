#include "platform/base/OpenFile.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>

int openFile(const std::filesystem::path& path, int flags, struct stat& status, mode_t modeOfNew)
{
    // Without O_NONBLOCK opening a pipe would wait for the program at its other end.
    int file = ::open(path.c_str(), flags | O_NONBLOCK | O_NOCTTY | O_CLOEXEC, modeOfNew);
    if (file < 0 && errno == EWOULDBLOCK)  // only for a file that another program has a lease on, and is asked to release
        file = ::open(path.c_str(), flags | O_NOCTTY | O_CLOEXEC, modeOfNew);
    if (file < 0)
        return -1;
    const int error = ::fstat(file, &status) != 0 ? errno
        : S_ISREG(status.st_mode)                 ? 0
        : S_ISDIR(status.st_mode)                 ? EISDIR
                                                  : ENOTSUP;
    if (error == 0)
        return file;
    ::close(file);
    errno = error;
    return -1;
}
