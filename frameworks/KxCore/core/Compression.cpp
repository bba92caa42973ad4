#include "frameworks/KxCore/core/Compression.h"

#include <zlib.h>

#include <algorithm>
#include <limits>
#include <new>

std::vector<uint8_t> compressedData(std::span<const uint8_t> data)
{
    uLongf size = compressBound(data.size());
    std::vector<uint8_t> compressed(size);
    if (compress(compressed.data(), &size, data.data(), data.size()) != Z_OK)
        throw std::bad_alloc();  // the only way in which it fails
    compressed.resize(size);
    return compressed;
}

std::optional<std::vector<uint8_t>> decompressedData(std::span<const uint8_t> data, size_t longest)
{
    z_stream stream {};
    if (inflateInit(&stream) != Z_OK)
        throw std::bad_alloc();

    constexpr size_t mostAtOnce = std::numeric_limits<uInt>::max();
    std::vector<uint8_t> result;
    int status = Z_OK;
    while (status == Z_OK) {
        // One byte more than allowed tells data that is too long from data that just fits.
        const size_t done = result.size();
        const size_t room = std::min({std::max<size_t>(done, 1 << 16), longest + 1 - done, mostAtOnce});
        result.resize(done + room);
        stream.next_out = result.data() + done;
        stream.avail_out = static_cast<uInt>(room);
        stream.next_in = const_cast<Bytef*>(data.data());
        stream.avail_in = static_cast<uInt>(std::min(data.size(), mostAtOnce));
        const size_t offered = stream.avail_in;
        status = inflate(&stream, Z_NO_FLUSH);
        data = data.subspan(offered - stream.avail_in);
        result.resize(done + room - stream.avail_out);
        if (result.size() > longest)
            break;
    }
    inflateEnd(&stream);
    const bool whole = status == Z_STREAM_END && data.empty() && result.size() <= longest;
    return whole ? std::optional(std::move(result)) : std::nullopt;
}
