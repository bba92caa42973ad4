// A keyword with its place in the dictionary.
#pragma once

#include "kxloopmanagement/loop/CFileIndexInfo.h"

namespace loop {

enum class KeywordCategory : int { All = 0, Instrument = 1, InstrumentSubType = 2, Genre = 3, Descriptor = 4 };

struct SearchKeyInfo {
    SearchKey key;
    KeywordCategory category = KeywordCategory::All;
    SearchKey parent;  // the instrument that a subtype belongs to
};

}  // namespace loop
