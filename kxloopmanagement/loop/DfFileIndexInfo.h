// An indexed loop. A value type that is cheap to copy and stays valid when the index changes.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "kxloopmanagement/loop/CIndexFile.h"

namespace loop {

class DfFileIndexInfo {
public:
    DfFileIndexInfo(CIndexFile::Record record, bool isWebLoop) : m_record(std::move(record)), m_isWebLoop(isWebLoop) {}

    const CFileIndexInfo& record() const { return *m_record; }
    std::string_view fileName() const { return m_record->fileName.view(); }  // the absolute path
    bool isWebLoop() const { return m_isWebLoop; }

    // Truncated to an integer; 0 for invalid tempos.
    int wholeTempo() const;

    // Instrument, subtype, genre and moods, if the loop has them. Valid as long as this object.
    std::vector<std::string_view> allKeywords() const;

    // For example "Drums-Kick"; "" for a loop without instrument. "/" in a keyword is replaced by "|".
    std::string iconName() const;

private:
    CIndexFile::Record m_record;
    bool m_isWebLoop;
};

// The last component of a path, and that without its extension.
std::string_view nameOfPath(std::string_view path);
std::string_view nameWithoutExtension(std::string_view path);

}  // namespace loop
