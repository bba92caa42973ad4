// Records the sound of an output pair to a file. Main thread only.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "pelionpro/core/PnTypes.h"

// Why a recording could not start, or has stopped.
enum class PnRecordError {
    None,
    NoOutput,    // the device has no such output pair
    NoFolder,    // the folder is missing or read-only
    DiskFull,
    TooSlow,     // the disk is too slow
    TooLong,     // the file format's size limit is reached
    Deleted,     // somebody has deleted the file
    NotWritten,  // other write error
    NoEngine
};

// Starts recording a pair of outputs to a new 24-bit AIFF file; existing files are never overwritten. Only one
// recording can run at a time. When the engine restarts, the recording goes on in the same file. `hasEnded` is called
// once if it stops by itself: on failure, or when the sample rate changes, which is not an error. The file then
// contains everything up to that point. A file that is moved or renamed meanwhile is complete at its new place; only if
// the engine then restarts, the recording ends, which is no error either. Every two hours at 48 kHz, before the file is
// full, the recording continues without a gap in a further file, whose path `nextPath` returns. If there is none, or it
// cannot be created, the recording ends when the file is full.
PnRecordError PnRecordStart(const std::string& path, int32_t outputPair, std::function<void(PnRecordError)> hasEnded,
    std::function<std::string()> nextPath = {});
// Stops the recording. The file is complete when it returns, and playable even after an error.
PnRecordError PnRecordStop();
bool PnRecordIsOn();
