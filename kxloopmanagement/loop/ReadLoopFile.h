// Reads the metadata of a loop file for the index.
#pragma once

#include <string>

#include "kxloopmanagement/loop/NameKeywords.h"

namespace loop {

struct LoopFile {
    AdditionalFileInfo additionalFileInfo;
    TimeSignature timeSignature;
    KeyType keyType = KeyType::Neither;
    ContentFileType contentFileType = ContentFileType::Audio;
    KeywordSet searchTags;
    bool needsNameKeywords = true;  // AIFF and CAF files with search tags have all their keywords there
    float duration = 0;             // in seconds
};

// Reads the file's headers, never its sound. Throws a CException when it cannot be opened or is no loop file.
// Thread-safe.
LoopFile readLoopFile(const std::string& path);

}  // namespace loop
