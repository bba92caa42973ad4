// The chunks of a file, listed in one walk, so that its parser can take them in any order.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <vector>

#include "kxloopmanagement/loop/Files/IFileData.h"

namespace loop {

struct Chunk {
    uint32_t type = 0;
    int64_t position = 0;  // of the data
    int64_t size = 0;      // as the chunk says, even when the file ends earlier
};

// Those of an AIFF or WAVE file from its position on; empty ones are left out. An odd size has a pad byte, which counts
// as data: some writers leave it out.
std::vector<Chunk> listChunks(IFileData& file);

// Those of a CAF file. One of negative size ends the list, except the sound of size -1, which is all that follows.
std::vector<Chunk> listCAFChunks(IFileData& file);

// The chunk's data as far as the file has them, truncated to a limit far above any real file's, and followed by zeros up
// to `minimumSize`.
std::vector<uint8_t> readChunk(IFileData& file, const Chunk& chunk, size_t minimumSize = 0);

// The first data as a record; what the chunk lacks is 0.
template <typename Record>
Record readRecord(IFileData& file, const Chunk& chunk)
{
    Record record;
    const std::span stored(reinterpret_cast<uint8_t*>(&record), sizeof record);
    std::ranges::fill(stored, uint8_t(0));
    file.seek(chunk.position);
    file.read(stored.first(std::min(stored.size(), size_t(chunk.size))));
    return record;
}

}  // namespace loop
