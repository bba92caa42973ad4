// Holds the host's automation callback of a plug-in. Without a callback, reports are dropped.
#pragma once

#include "kxaudioengine/Engine/Host/CPlugIn.h"

inline namespace kxaudioengine {

struct AutomationListener {
    CPlugIn::AutomationCallback callback = nullptr;
    void* refCon = nullptr;

    void report(Long control, Long hint) const
    {
        if (callback)
            callback(refCon, control, TAutoCallbackHint(hint));
    }
};

}  // namespace kxaudioengine
