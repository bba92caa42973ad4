// Search filters for loops, in addition to keywords.
#pragma once

#include <string>

#include "kxloopmanagement/loop/CFileIndexInfo.h"

namespace loop {

struct LoopFilter {
    static constexpr int kNoProjectKey = -1;
    static constexpr int kFirstRootNote = 48;  // the MIDI note of the key C in loop files

    TimeSignature signature;          // none: any
    KeyType keyType = KeyType::None;  // none: any
    // semitones above C; matches loops at most two semitones away, and loops without key
    int projectKey = 0;

    bool passesSignature(const CFileIndexInfo& loop) const;
    bool passesProjectKey(const CFileIndexInfo& loop) const;
    // Always true for loops without a root note.
    bool passesKeyTypeIfTuned(const CFileIndexInfo& loop) const;
    bool passesKeyType(const CFileIndexInfo& loop) const;
};

// Finds a text in the names of loops, whatever the case of its letters.
class NameFilter {
public:
    explicit NameFilter(std::string_view text);

    bool isEmpty() const { return m_text.empty(); }
    // One letter matches the start of the file name; longer text matches anywhere in the path.
    bool matchesPath(std::string_view path) const;
    // Like matchesPath(), but longer text must be in the file name.
    bool matchesName(std::string_view path) const;
    // True if the filter has more than one letter and equals the whole text.
    bool isText(std::string_view text) const;

private:
    std::string m_text;  // in capitals
    bool m_isOneLetter;
};

}  // namespace loop
