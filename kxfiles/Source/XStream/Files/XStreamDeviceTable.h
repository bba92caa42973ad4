// Records about the devices that streams read from, which callers keep here through the property 'iost'. The table
// lives as long as the process, and is cleared whenever the stream manager starts.
#pragma once

#include "kxfiles/Source/XStream/XStreamTypes.h"

namespace xstream {

inline std::array<XStreamDeviceRecord, 255> deviceRecords;

// Null for an index beyond the table.
inline XStreamDeviceRecord* deviceRecord(uint16_t index)
{
    return index < deviceRecords.size() ? &deviceRecords[index] : nullptr;
}

}  // namespace xstream
