#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"

#include <cstdio>

// Part of the engine's interface for other hosts; not used by Corvina.
void CMDPelionInterface::GetMidiDestString(char* buffer, Long size, Long destination)
{
    if (size > 0)
        std::snprintf(buffer, size_t(size), "%s", MidiDestString(destination).c_str());
}
