// Data of any kind that are kept with an audio file: in a chunk when the file has chunks, else bare in a side file,
// whose name is the audio file's with another extension. Thread-safe, but not real-time safe.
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

// Stores the chunk's data in place of earlier ones; the chunk is then in the file's byte order. Returns 0, a FileStatus
// or a negative ChunkStatus. An old side file stays when the new one cannot be written.
int32_t CFileUtilAddData(
    const CFileRef& file, CChunkData& chunk, std::string_view sideExtension, uint32_t flags, ChunkSwapCallback swap);

// Fetches the data that the chunk's `id` names. Returns 0, or -1 when there are none.
int32_t CFileUtilReadData(
    const CFileRef& file, CChunkData& chunk, std::string_view sideExtension, ChunkSwapCallback swap);

// Returns 0 also when there are no such data.
int32_t CFileUtilRemoveData(const CFileRef& file, uint32_t id, std::string_view sideExtension);

// The side file with that extension; invalid where that would be the audio file itself.
CFileRef sideFileOf(const CFileRef& file, std::string_view extension);
// Replaces a side file, and marks it with the type. Answers a FileStatus.
int32_t writeSideFile(const CFileRef& sideFile, uint32_t type, std::span<const uint8_t> data);
