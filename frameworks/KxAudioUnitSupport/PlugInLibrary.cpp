#include "frameworks/KxAudioUnitSupport/PlugInLibrary.h"

#include <dlfcn.h>

namespace lv2 {

namespace {

// A plug-in with symbols of its own would free with the C library what a preloaded allocator has allocated. Sanitizers
// are such allocators, too, and refuse RTLD_DEEPBIND.
bool hasForeignAllocator()
{
    void* library = dlopen("libc.so.6", RTLD_NOW | RTLD_NOLOAD);
    const bool isForeign = !library || dlsym(library, "malloc") != dlsym(RTLD_DEFAULT, "malloc");
    if (library)
        dlclose(library);
    return isForeign;
}

}  // namespace

void* loadPlugInLibrary(const std::string& path)
{
    static const int ownSymbolsFirst = hasForeignAllocator() ? 0 : RTLD_DEEPBIND;
    return path.empty() ? nullptr : dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE | ownSymbolsFirst);
}

}  // namespace lv2
