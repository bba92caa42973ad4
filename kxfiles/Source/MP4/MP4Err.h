// Results of functions for MPEG-4 files: 0, one of these, or the status of the data source.
#pragma once

#include <cstdint>
#include <vector>

using MP4Err = int32_t;

enum : MP4Err {
    MP4ErrNone = 0,
    MP4ErrFailed = -1,  // a file cannot be opened, or its data are in another file
    MP4ErrBadArgument = -2,
    MP4ErrNoMemory = -3,
    MP4ErrShortData = -4,  // there are fewer bytes than a read or a record needs
    MP4ErrSizeTooLarge = -5,
    MP4ErrMalformed = -6,
    MP4ErrNotFound = -8,  // a required atom, entry or media is missing
    MP4ErrUnsupported = -1000,
};

// Bytes of a file: samples, serialised atoms and descriptors.
using MP4Handle = std::vector<uint8_t>;
