// The host's automation callback, as a plug-in keeps it. Without one, reports go nowhere.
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
