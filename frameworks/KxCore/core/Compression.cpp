/*
 * Compresses in one call, but decompresses in steps so that the size of the output stays bounded.
 * Expansion owns the zlib stream and tracks the remaining input; both decompressing functions loop
 * on it until it ends, fails or passes the limit. decompressedSize() reuses one small buffer just
 * to count, and decompressedData() calls it before letting a large result grow further.
 */
#include "frameworks/KxCore/core/Compression.h"

#include <zlib.h>

#include <algorithm>
#include <limits>
#include <new>
#include <utility>

std::vector<uint8_t> compressedData(std::span<const uint8_t> data)
{
    // compressBound() gives the worst case, so one call suffices; compress() then sets `size` to
    // the length really used.
    uLongf size = compressBound(data.size());
    std::vector<uint8_t> compressed(size);
    if (compress(compressed.data(), &size, data.data(), data.size()) != Z_OK)
        throw std::bad_alloc();  // compression can only fail because of this
    compressed.resize(size);
    return compressed;
}

namespace {

// zlib counts buffers in uInt, so longer ones are passed in several portions.
constexpr size_t mostAtOnce = std::numeric_limits<uInt>::max();
constexpr size_t mostUnmeasured = 256 << 20;

// Decompresses data step by step.
class Expansion {
public:
    explicit Expansion(std::span<const uint8_t> data) : m_data(data)
    {
        if (inflateInit(&m_stream) != Z_OK)
            throw std::bad_alloc();
    }
    ~Expansion() { inflateEnd(&m_stream); }
    Expansion(const Expansion&) = delete;
    Expansion& operator=(const Expansion&) = delete;

    // Any other status ends the loop, including the one for no progress, which truncated data lead
    // to.
    bool goesOn() const { return m_status == Z_OK; }
    bool isWhole() const { return m_status == Z_STREAM_END && m_data.empty(); }

    // Returns the number of bytes written.
    size_t expandInto(std::span<uint8_t> room)
    {
        room = room.first(std::min(room.size(), mostAtOnce));
        m_stream.next_out = room.data();
        m_stream.avail_out = static_cast<uInt>(room.size());
        m_stream.next_in = const_cast<Bytef*>(m_data.data());
        m_stream.avail_in = static_cast<uInt>(std::min(m_data.size(), mostAtOnce));
        const size_t offered = m_stream.avail_in;
        m_status = inflate(&m_stream, Z_NO_FLUSH);
        // Drops only what zlib consumed: if 100 bytes were offered and 30 are left, the input
        // advances by 70.
        m_data = m_data.subspan(offered - m_stream.avail_in);
        return room.size() - m_stream.avail_out;
    }

private:
    // Zeroed because inflateInit() reads the allocator fields. zlib's state points back to this
    // object, hence no copying.
    z_stream m_stream {};
    std::span<const uint8_t> m_data;
    int m_status = Z_OK;
};

}  // namespace

// Does not store the data, which is twice as fast as decompressing them to memory.
size_t decompressedSize(std::span<const uint8_t> data, size_t longest)
{
    Expansion expansion(data);
    std::vector<uint8_t> piece(1 << 16);
    size_t size = 0;
    // The count can pass `longest` by up to one piece, 65536 bytes.
    while (expansion.goesOn() && size <= longest)
        size += expansion.expandInto(piece);
    return size;
}

std::optional<std::vector<uint8_t>> decompressedData(std::span<const uint8_t> data, size_t longest)
{
    Expansion expansion(data);
    std::vector<uint8_t> result;
    bool isMeasured = false;
    while (expansion.goesOn() && result.size() <= longest) {
        // The room starts at 65536 bytes and then doubles the result each time, up to the limit
        // plus one.
        const size_t done = result.size();
        // Measures just once, on reaching 256 MiB; the exchange sets the flag.
        if (done >= mostUnmeasured && !std::exchange(isMeasured, true) && decompressedSize(data, longest) > longest)
            return std::nullopt;
        // One byte more than allowed, to detect data that are too long.
        result.resize(done + std::min(std::max<size_t>(done, 1 << 16), longest + 1 - done));
        result.resize(done + expansion.expandInto(std::span(result).subspan(done)));
    }
    const bool isWhole = expansion.isWhole() && result.size() <= longest;
    return isWhole ? std::optional(std::move(result)) : std::nullopt;
}
