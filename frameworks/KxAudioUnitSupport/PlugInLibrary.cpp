#include "frameworks/KxAudioUnitSupport/PlugInLibrary.h"

#include <dlfcn.h>

namespace lv2 {

namespace {

// With a preloaded allocator, a plug-in that prefers its own symbols would free memory with the C library's allocator
// instead. Sanitizers are such allocators, too, and reject RTLD_DEEPBIND.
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
