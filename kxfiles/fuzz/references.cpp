// Reads the input as each form in which a reference to a file is stored: a path, a URL, a property list, the record of
// an alias.
#include "kxfiles/Source/CFileRef.h"
#include "kxfiles/Source/FileAlias.h"
#include "platform/base/Log.h"
#include "platform/base/PercentCodes.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    const LogCapture quiet;
    const std::string text(data, data + size);
    const auto path = pathWithoutPercentCodes(text);
    if (path && pathWithoutPercentCodes(withPercentCodes(*path)) != path)
        std::abort();
    CFileRef file;
    file.SetFromURLString(text);
    file.SetFromHFSPath(text.c_str(), size % 2);
    file.GetHFSFileName();
    file.CopyFileSystemPath(tPathStyle(size % 3));
    if (file.SetFromBinaryPList({data, size}, true))
        file.CreateBinaryPList(true);

    const FileAlias alias({data, data + size});
    alias.filePath();
    alias.filePathRelativeToPath("/dev/shm");
    return 0;
}
