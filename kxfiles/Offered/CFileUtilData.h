// Stores arbitrary data with an audio file: in a chunk if the format has chunks, otherwise in a side file with the same
// name and another extension. Thread-safe, but not real-time safe.
#pragma once

#include <string_view>

#include "kxfiles/Source/CAudioFileIO.h"

// Turns the data in place from the file's byte order to the machine's (`toHost` 1) or back (0). May be null.
using ChunkSwapCallback = void (*)(void* data, int32_t size, int8_t toHost);

inline namespace kxfiles {

enum AddDataFlags : uint32_t {
    kUnlessFileHasTransients = 1,  // a file with chunks that describes its own transients is left alone
};

}  // namespace kxfiles

// Stores the chunk's data, replacing earlier ones; the chunk is converted to the file's byte order. Returns 0, a
// FileStatus or a negative ChunkStatus. If a new side file cannot be written, the old one is kept.
int32_t CFileUtilAddData(
    const CFileRef& file, CChunkData& chunk, std::string_view sideExtension, uint32_t flags, ChunkSwapCallback swap);

// Reads the data with the chunk's `id`. Returns 0, or -1 if there are none.
int32_t CFileUtilReadData(
    const CFileRef& file, CChunkData& chunk, std::string_view sideExtension, ChunkSwapCallback swap);

// Returns 0 also when there are no such data.
int32_t CFileUtilRemoveData(const CFileRef& file, uint32_t id, std::string_view sideExtension);

// The side file with that extension; invalid where that would be the audio file itself.
CFileRef sideFileOf(const CFileRef& file, std::string_view extension);
// Replaces a side file and sets its type. Returns a FileStatus.
int32_t writeSideFile(const CFileRef& sideFile, uint32_t type, std::span<const uint8_t> data);
