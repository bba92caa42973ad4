#include "kxloopmanagement/loop/Files/Chunks.h"

#include <algorithm>

namespace loop {
namespace {

// More than any real file has; a file that is all zeros would go on for ever.
constexpr int kMaxChunks = 10'000;

bool isFollowedByZero(IFileData& file, const Chunk& chunk)
{
    uint8_t next = 1;
    file.seek(chunk.position + chunk.size);
    if (!file.isAtEnd())
        file.read({&next, 1});
    return next == 0;
}

}  // namespace

std::vector<Chunk> listChunks(IFileData& file)
{
    std::vector<Chunk> chunks;
    for (int i = 0; i < kMaxChunks && !file.isAtEnd(); ++i) {
        Chunk chunk;
        chunk.type = file.readFourCC();
        chunk.size = file.readUInt32();
        chunk.position = file.position();
        if (chunk.size % 2 != 0 && isFollowedByZero(file, chunk))
            ++chunk.size;
        if (chunk.size > 0)
            chunks.push_back(chunk);
        file.seek(chunk.position + chunk.size);
    }
    return chunks;
}

std::vector<Chunk> listCAFChunks(IFileData& file)
{
    constexpr int64_t kToTheEnd = -1;
    std::vector<Chunk> chunks;
    for (int i = 0; i < kMaxChunks && !file.isAtEnd(); ++i) {
        Chunk chunk;
        chunk.type = file.readFourCC();
        chunk.size = int64_t(file.readUInt64());
        chunk.position = file.position();
        const int64_t left = std::max<int64_t>(file.size() - chunk.position, 0);
        if (chunk.size == kToTheEnd && chunk.type == bytes::fourCC("data"))
            chunk.size = left;
        if (chunk.size > 0)
            chunks.push_back(chunk);
        if (chunk.size < 0 || chunk.size > left)
            break;
        file.seek(chunk.position + chunk.size);
    }
    return chunks;
}

std::vector<uint8_t> readChunk(IFileData& file, const Chunk& chunk, size_t minimumSize)
{
    constexpr int64_t kMostData = 1 << 20;
    const int64_t size = std::min({chunk.size, std::max<int64_t>(file.size() - chunk.position, 0), kMostData});
    std::vector<uint8_t> data(std::max(size_t(size), minimumSize));
    file.seek(chunk.position);
    file.read(std::span(data).first(size_t(size)));
    return data;
}

}  // namespace loop
