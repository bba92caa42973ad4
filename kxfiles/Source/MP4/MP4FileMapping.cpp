/*
 * Turns a path or file URL into a mapping with the path, folder and size, without opening the file
 * for its bytes.
 */
#include "kxfiles/Source/MP4/MP4FileMapping.h"

#include <unistd.h>

#include <filesystem>

std::string MP4PathFromURL(const std::string& pathOrURL)
{
    // Both prefixes have seven characters.
    constexpr size_t kPrefixLength = 7;
    const bool isURL = pathOrURL.starts_with("file://") || pathOrURL.starts_with("file|//");
    return isURL ? pathOrURL.substr(kPrefixLength) : pathOrURL;
}

MP4Err MP4OpenFileMapping(const std::string& path, MP4FileMapping& mapping)
{
    if (access(path.c_str(), R_OK) != 0)
        return MP4ErrFailed;
    std::error_code error;
    const uint64_t size = std::filesystem::file_size(path, error);
    if (error)
        return MP4ErrShortData;
    // A backslash takes precedence over any slash: "a/b\c.mp4" gives the folder "a/b/". For
    // "/c.mp4" the separator is at 0, which gives "/".
    const size_t backslash = path.rfind('\\'), separator = backslash != std::string::npos ? backslash : path.rfind('/');
    mapping = {path, separator == std::string::npos ? "" : path.substr(0, separator) + "/", size};
    return MP4ErrNone;
}

MP4Err MP4OpenFileMappingFromURL(const std::string& pathOrURL, MP4FileMapping& mapping)
{
    return MP4OpenFileMapping(MP4PathFromURL(pathOrURL), mapping);
}

MP4Err MP4FileExists(const std::string& path) { return access(path.c_str(), F_OK) == 0 ? MP4ErrNone : MP4ErrFailed; }
