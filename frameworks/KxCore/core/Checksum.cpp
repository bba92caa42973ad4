/*
 * Continues a running CRC-32 with zlib.
 */
#include "frameworks/KxCore/core/Checksum.h"

#include <zlib.h>

uint32_t JxCRC32(uint32_t previous, const void* data, int32_t length)
{
    // Without the check, zlib would return 0 for a null pointer and lose the previous sum.
    return length > 0 ? uint32_t(crc32_z(previous, static_cast<const Bytef*>(data), size_t(length))) : previous;
}
