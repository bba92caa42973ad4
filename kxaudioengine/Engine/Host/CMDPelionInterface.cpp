#include "kxaudioengine/Engine/Host/CMDPelionInterface.h"

#include <cstdio>

// Offered to other programs: Corvina does not run it.
void CMDPelionInterface::GetMidiDestString(char* buffer, Long size, Long destination)
{
    if (size > 0)
        std::snprintf(buffer, size_t(size), "%s", MidiDestString(destination).c_str());
}
