// Include this in fuzz targets whose input is a property list, such as an archive: libFuzzer then mutates values
// instead of bytes.
#pragma once

#include "platform/model/fuzz/DamagedPropertyList.h"

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t mostBytes, unsigned seed)
{
    return mutatePropertyList(data, size, mostBytes, seed);
}
