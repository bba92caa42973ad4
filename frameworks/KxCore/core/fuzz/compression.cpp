// Decompresses the input. If that succeeds, the result must survive being compressed and decompressed again.
#include <cstdlib>

#include "frameworks/KxCore/core/Compression.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    constexpr size_t kLongest = 1 << 20;
    if (const auto expanded = decompressedData({data, size}, kLongest))
        if (decompressedData(compressedData(*expanded), kLongest) != expanded)
            std::abort();
    return 0;
}
