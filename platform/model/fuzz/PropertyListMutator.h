// Included by a fuzz target whose input is a property list, such as an archive: has libFuzzer change values in it
// instead of bytes.
#pragma once

#include "platform/model/fuzz/DamagedPropertyList.h"

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t mostBytes, unsigned seed)
{
    return mutatePropertyList(data, size, mostBytes, seed);
}
