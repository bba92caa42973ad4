// Status codes of the file library. 0: success; all others are errors.
#pragma once

#include <cstdint>

inline namespace kxfiles {

enum FileStatus : int32_t {
    kFileOk = 0,
    kFileFailed = -1,  // without a more exact reason
    kFileAborted = -27,
    kFileDiskFull = -34,
    kFileInputOutput = -36,
    kFileBadName = -37,
    kFileNotOpenForWriting = -38,
    kFileEnd = -39,
    kFileBeforeStart = -40,
    kFileMemoryFull = -41,
    kFileTooManyOpen = -42,
    kFileNotFound = -43,
    kFileBusy = -47,
    kFileExists = -48,
    kFileBadParameter = -50,
    kFileBadReference = -51,
    kFilePermission = -54,
    kFileWritePermission = -61,
    kFileNoMemory = -108,
    kFileNoFolder = -120,
    kFileUserCancelled = -128,
    kFileBadFormat = -208,
    kFileIsFolder = -1302,
    kFileOtherVolume = -1303,
    kFileTooLarge = -1309,
    kFileNotAFolder = -1407,
    kFileQuotaExceeded = -1425,
    kFileAccessDenied = -5000,
    kFileFolderNotEmpty = -5007
};

}  // namespace kxfiles

// The status for an `errno` of the system; 0 for 0.
int32_t fileStatusFromErrno(int error);
// The status for the current `errno`.
int32_t PosixErrorToOSErr();
