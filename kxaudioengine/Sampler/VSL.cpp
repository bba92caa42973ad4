/*
 * Loads the optional extension once and publishes its table through an atomic pointer, which stays
 * null if anything fails.
 */
#include "kxaudioengine/Sampler/VSL.h"

#include <dlfcn.h>

#include <cstdio>

#include "kxaudioengine/Engine/Host/CMDConfiguration.h"
#include "platform/base/Folders.h"

std::atomic<const VSLInterface*> gVSL_Interface = nullptr;

void InitVSL()
{
    if (gVSL_Interface || CMDConfiguration::IsFeatureEnabled(kFeatureDSPHost32))
        return;
    void* library = dlopen((applicationSupportFolder(Domain::Machine) / "VSL.bundle").c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!library)
        return;
    const auto getInterface = reinterpret_cast<const VSLInterface* (*)()>(dlsym(library, "GetOVT_VSL_Interface"));
    const VSLInterface* found = getInterface ? getInterface() : nullptr;
    // The version must match exactly, as the table's layout depends on it.
    if (found && found->version == VSLInterface::kVersion) {
        // The library stays open from here on, because the table and its functions lie inside it.
        gVSL_Interface = found;
        return;
    }
    if (found)
        std::fputs("VSL.bundle is incompatible. Can't be used.", stderr);
    dlclose(library);
}
