// Detects transients of a loop: at onsets, where the level above 1 kHz rises suddenly, and in between on the loop's
// grid. Thread-safe.
//
//     const auto energies = measureEnergies(file, {format, frames, offset});
//     const auto markers = findTransients(energies, {.sensitivity = 50, .division = 16, .quarterNoteCount = 8});
#pragma once

#include <cstdint>
#include <vector>

#include "kxloopmanagement/loop/Files/IFileData.h"

namespace loop {

struct TransientMarker {
    uint32_t position = 0;    // in frames
    uint16_t kind = 1;        // as in the file's chunk
    bool isDetected = false;  // not from the file
    bool isOnGrid = false;    // placed on the grid, without an onset
};

// The signal energy per millisecond.
struct BlockEnergies {
    std::vector<double> blocks;
    double mean = 0;  // of a frame
    double sampleRate = 0;
    int64_t frameCount = 0;
};

// Reads the sound of a file once, in small blocks. Ignores the destination format of `sound`.
BlockEnergies measureEnergies(IFileData& file, SampleConversion sound);

struct TransientSettings {
    int32_t sensitivity = 0;  // from 0 to 100: the higher, the weaker an onset may be
    int32_t division = 16;    // the grid's notes: 16 for sixteenths
    int32_t quarterNoteCount = 0;
};

// The first marker is always at 0. If quarterNoteCount is 0, there are no others.
std::vector<TransientMarker> findTransients(const BlockEnergies& energies, const TransientSettings& settings);

}  // namespace loop
