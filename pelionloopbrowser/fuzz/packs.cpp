// Reads the input as the stored list of content packs. What is read can be written, and read again.
#include <cstdlib>

#include "pelionloopbrowser/Packs/InstalledLibraries.h"
#include "platform/model/archives/PropertyList.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    const auto list = readPropertyList({reinterpret_cast<const char*>(data), qsizetype(size)}).toMap();
    VelvoLibraries libraries;
    velvo::addStored(libraries, list);
    sorted(libraries);
    for (const auto& library : libraries)
        if (VelvoLibrary::fromPropertyList(library.key, library.toPropertyList()).key != library.key)
            std::abort();
    return 0;
}
