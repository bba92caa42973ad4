// Keeps a waveform overview (MDOverview.h) with its audio file:
//     WAVE, AIFF                  in the chunk 'PNWV'
//     CAF                         in the chunk 'ovvw'
//     Sound Designer II, REX2     in the resource 'PNWV' 128, as for the files above when no chunk can be added
//     any other                   in a side file with the extension "ovw"
// Thread-safe, but not real-time safe.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

class CFileRef;

// Stores the overview, after setting the frame count and the file's date in its header. The file's modification date is
// preserved. A read-only file is temporarily made writable; `permissionTrouble` is set if that is not permitted.
// Returns 0, a FileStatus or a negative ChunkStatus.
int32_t WriteOverviewToAudioFile(
    const CFileRef& file, std::vector<char>& overview, int32_t frameCount, bool* permissionTrouble = nullptr);

// Returns the stored overview, or nullopt. An outdated overview (other frame count, or older than the file) is removed;
// if that fails, it is returned anyway, as it could not be replaced either.
std::optional<std::vector<char>> ReadOverviewFromAudioFile(const CFileRef& file, int32_t frameCount);
