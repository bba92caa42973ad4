// A list of a file's chunks, so that its parser can read them in any order.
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
    int64_t size = 0;      // as stated by the chunk, even if the file is shorter
};

// Lists the chunks of an AIFF or WAVE file from its current position on, without empty ones. The pad byte after an odd
// size is treated as data, as some writers omit it.
std::vector<Chunk> listChunks(IFileData& file);

// Lists the chunks of a CAF file. A negative size ends the list, except that sound data of size -1 extend to the end of
// the file.
std::vector<Chunk> listCAFChunks(IFileData& file);

// The chunk's data as far as the file has them, truncated to a limit far above any real file's, and followed by zeros up
// to `minimumSize`.
std::vector<uint8_t> readChunk(IFileData& file, const Chunk& chunk, size_t minimumSize = 0);

// Reads the start of the data as a record; missing bytes are 0.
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
