/*
 * Makes names from random UUIDs and creates files under them. uniquePathInDirectory only looks
 * whether a name is free; createUniqueTempFile claims it and starts over if somebody else was
 * faster.
 */
#include "kxloopmanagement/ztcore/CFileUtilities.h"

#include <cerrno>
#include <cstdio>
#include <fcntl.h>
#include <filesystem>
#include <random>
#include <unistd.h>

#include "kxloopmanagement/ztcore/CException.h"

namespace ztcore {

std::string newUUID()
{
    std::random_device random;
    const auto bits = [&random](unsigned count) { return random() & ((1ull << count) - 1); };
    // 36 characters and the final zero. The fixed 4 is the version, and 0x8000 with 14 random bits
    // gives 8000 to BFFF, the variant of RFC 4122.
    char text[37];
    std::snprintf(text, sizeof text, "%08llX-%04llX-4%03llX-%04llX-%04llX%08llX", bits(32), bits(16), bits(12),
        0x8000 | bits(14), bits(16), bits(32));
    return text;
}

std::string uniquePathInDirectory(const std::string& directory, std::string_view namePattern)
{
    std::string path;
    std::error_code error;  // if the folder cannot be read, creating the file reports the error
    // Without "%s" a new round would give the same name, so the loop ends even if that file
    // exists.
    do {
        std::string name(namePattern);
        if (const auto place = name.find("%s"); place != name.npos)
            name.replace(place, 2, newUUID());
        path = std::filesystem::path(directory) / name;
    } while (std::filesystem::exists(path, error) && namePattern.find("%s") != namePattern.npos);
    return path;
}

std::string createUniqueTempFile(const std::string& directory, std::string_view namePattern)
{
    for (;;) {
        auto path = uniquePathInDirectory(directory, namePattern);
        // O_EXCL makes the check and the creation a single step, so an existing file is never
        // taken over.
        const int file = ::open(path.c_str(), O_RDONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
        if (file >= 0) {
            ::close(file);
            return path;
        }
        // Trying again helps only if the name was taken and the pattern can give another one.
        if (errno != EEXIST || namePattern.find("%s") == namePattern.npos)
            CException(ErrorType::File, "could not create temporary file '%s'", path.c_str()).setSubtypes(2, 1).raise();
    }
}

}  // namespace ztcore
