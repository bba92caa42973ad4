// Reads ID3 tags into an info dictionary. Skips what cannot be read, and never writes tags.
#pragma once

#include "kxfiles/Source/XStream/Files/InfoDictionary.h"
#include "kxfiles/Source/XStream/Sources/XStreamDataSource.h"

// The caller has found a tag in the last 128 bytes.
OSStatus ReadID3v1Tag(CADictionary& dictionary, XStreamDataSource& source);

// The size of the tag at the start of a file, with its header and footer; 0 without a tag.
int64_t ID3v2TagSize(XStreamDataSource& source);

// Reads a tag of version 2.2, 2.3 or 2.4, as far as it lies within `room` bytes. Frames of more than 4096 bytes are
// skipped; extended headers and unsynchronisation are not interpreted.
void ReadID3v2Tag(CADictionary& dictionary, int64_t tagOffset, XStreamDataSource& source, int64_t room = INT64_MAX);

inline namespace kxfiles {

// The number of frames that an encoder has added, from a comment of four hexadecimal fields.
struct GaplessInfo {
    uint32_t field0 = 0;
    uint32_t encodingDelay = 0;
    uint32_t encodingDrain = 0;
    int64_t exactDuration = 0;
};

}  // namespace kxfiles

// Returns kFileBadParameter if the text contains no duration.
OSStatus ParseGaplessInfo(std::string_view text, GaplessInfo& info);
