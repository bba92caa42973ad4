// The slot that a plug-in window shows. Its plug-in may change or disappear at any time.
#pragma once

#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "pelionpro/core/PlugIns/PnPlugInEditor.h"

struct PlugInPlace {
    PNDOCUMENT document = nullptr;
    int32_t instance = 0;
    int32_t slot = 0;

    // Calls a function of PnPlugIn.h for this slot: place.call(PnPlugInLoadFile, path).
    template <typename Function, typename... Arguments>
    auto call(Function function, const Arguments&... arguments) const
    {
        return function(document, instance, slot, arguments...);
    }
    // Null while no plug-in is loaded. Do not store the result.
    KxDSPEditor* editor() const { return call(PnPlugInEditor); }

    friend bool operator==(const PlugInPlace&, const PlugInPlace&) = default;
};
