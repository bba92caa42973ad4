// A failed step of the conversion, thrown inside the streaming layer and caught at its interface.
#pragma once

#include <string>

#include "platform/audio/codecs/AudioTypes.h"

struct CAXException {
    static void ThrowIfError(OSStatus error, const char* operation)
    {
        if (error != 0)
            throw CAXException {operation, error};
    }

    std::string operation;  // for example "create audio converter"
    OSStatus error = 0;
};
