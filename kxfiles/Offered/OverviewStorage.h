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

// Writes the frame count and the file's date into the overview's head, and stores it. The file keeps its date. One that
// its owner may not write is made writable for the time. `permissionTrouble` hears whether rights were lacking all the
// same. Returns 0, a FileStatus or a negative ChunkStatus.
int32_t WriteOverviewToAudioFile(
    const CFileRef& file, std::vector<char>& overview, int32_t frameCount, bool* permissionTrouble = nullptr);

// The stored overview, or nothing. One for another frame count, or from before the file last changed, is removed; but
// where it cannot be removed, and so not be replaced either, it is answered.
std::optional<std::vector<char>> ReadOverviewFromAudioFile(const CFileRef& file, int32_t frameCount);
