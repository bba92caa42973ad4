/*
 * Maps the system's error numbers to the library's status codes. Several errors may share one
 * status, so the original number cannot be recovered from it.
 */
#include "kxfiles/Source/FileStatus.h"

#include <cerrno>

int32_t fileStatusFromErrno(int error)
{
    switch (error) {
    case 0:
        return kFileOk;
    case EPERM:
    case EACCES:
        return kFileAccessDenied;
    case ENOENT:
        return kFileNotFound;
    case EINTR:
        return kFileAborted;
    case EBADF:
        return kFileBadReference;
    case ENOMEM:
    // ENFILE means that the table of the whole system is full, while EMFILE below is the limit of
    // this process.
    case ENFILE:
        return kFileMemoryFull;
    case EBUSY:
    case ENOTEMPTY:
        return kFileBusy;
    case EEXIST:
        return kFileExists;
    case EXDEV:
        return kFileOtherVolume;
    case ENOTDIR:
        return kFileNotAFolder;
    case EISDIR:
        return kFileIsFolder;
    case EINVAL:
        return kFileBadParameter;
    case EMFILE:
        return kFileTooManyOpen;
    case EFBIG:
        return kFileTooLarge;
    case ENOSPC:
        return kFileDiskFull;
    case EROFS:
        return kFileWritePermission;
    case ENAMETOOLONG:
    case EILSEQ:
        return kFileBadName;
    case EDQUOT:
        return kFileQuotaExceeded;
    case ECANCELED:
        return kFileUserCancelled;
    // Any error not listed becomes a general input/output error, so a failure is never reported as
    // success.
    default:
        return kFileInputOutput;
    }
}

// Call it directly after the failed call, as other library calls may change `errno`.
int32_t PosixErrorToOSErr() { return fileStatusFromErrno(errno); }
