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
    bool hasMetIncompatible = false;
    for (const auto domain : {Domain::User, Domain::Machine}) {
        void* library = dlopen((applicationSupportFolder(domain) / "VSL.bundle").c_str(), RTLD_NOW | RTLD_LOCAL);
        if (!library)
            continue;
        const auto getInterface = reinterpret_cast<const VSLInterface* (*)()>(dlsym(library, "GetOVT_VSL_Interface"));
        const VSLInterface* found = getInterface ? getInterface() : nullptr;
        if (found && found->version == VSLInterface::kVersion) {
            gVSL_Interface = found;
            return;
        }
        hasMetIncompatible = hasMetIncompatible || found;
        dlclose(library);
    }
    if (hasMetIncompatible)
        std::fputs("VSL.bundle is incompatible. Can't be used.", stderr);
}
