/*
 * Walks a file's chunk headers once to list where the data are, then loads single chunks on
 * request. Both move the file's position, so callers must seek again before reading on.
 */
#include "kxloopmanagement/loop/Files/Chunks.h"

#include "platform/base/ChunkWalker.h"

namespace loop {
namespace {

std::vector<Chunk> listChunks(IFileData& file, ByteOrder order, bool isCAF)
{
    // Never fails, as read() supplies zeros past the end of the file.
    const auto read = [&file](int64_t position, std::span<uint8_t> to) {
        file.seek(position);
        file.read(to);
        return true;
    };
    std::vector<Chunk> chunks;
    ChunkWalker chunk(read, {.start = file.position(), .end = file.size(), .order = order, .isCAF = isCAF});
    while (chunk.next()) {
        const bool isOpenEnded = isCAF && chunk.size() == -1 && chunk.type() == bytes::fourCC("data");
        const auto size =
            isOpenEnded || chunk.isUncountedSound() ? chunk.dataSize() : chunk.size() + chunk.isPadded();
        if (size > 0)
            chunks.push_back({chunk.type(), chunk.dataPosition(), size});
        if (size < 0)
            break;
    }
    return chunks;
}

}  // namespace

std::vector<Chunk> listChunks(IFileData& file) { return listChunks(file, file.order(), false); }

std::vector<Chunk> listCAFChunks(IFileData& file) { return listChunks(file, ByteOrder::Big, true); }

std::vector<uint8_t> readChunk(IFileData& file, const Chunk& chunk, size_t minimumSize)
{
    constexpr int64_t kMostData = 1 << 20;
    // A chunk at 1000 that states 5000 bytes in a file of 3000 yields 2000. One that starts past
    // the end yields 0, not a negative size.
    const int64_t size = std::min({chunk.size, std::max<int64_t>(file.size() - chunk.position, 0), kMostData});
    std::vector<uint8_t> data(std::max(size_t(size), minimumSize));
    file.seek(chunk.position);
    file.read(std::span(data).first(size_t(size)));
    return data;
}

}  // namespace loop
