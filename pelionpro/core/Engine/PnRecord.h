// Recording what an output plays, while everything plays on. Main thread.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "pelionpro/core/PnTypes.h"

// Why a recording could not begin, or has ended.
enum class PnRecordError {
    None,
    NoOutput,    // the device has no such pair
    NoFolder,    // or it cannot be written
    DiskFull,
    TooSlow,     // the disk
    TooLong,     // for a file of this kind
    NotWritten,  // for another reason
    NoEngine
};

// Writes what a pair of outputs plays from now on into a new AIFF file of 24 bits. A file that exists is never written
// over. There is one recording at a time. `hasEnded` is called once when it ends by itself: when it fails, and when the
// engine is made anew, which is no error. The file then has what was heard until then.
PnRecordError PnRecordStart(const std::string& path, int32_t outputPair, std::function<void(PnRecordError)> hasEnded);
// Ends the recording. The file is complete when it returns, and plays in any case.
PnRecordError PnRecordStop();
bool PnRecordIsOn();
