// What a loop must be like to be found, besides its keywords.
#pragma once

#include <string>

#include "kxloopmanagement/loop/CFileIndexInfo.h"

namespace loop {

struct LoopFilter {
    static constexpr int kNoProjectKey = -1;

    TimeSignature signature;          // none: any
    KeyType keyType = KeyType::None;  // none: any
    int projectKey = 0;               // semitones above C; loops at most two semitones away, or without key, pass

    bool passesSignature(const CFileIndexInfo& loop) const;
    bool passesProjectKey(const CFileIndexInfo& loop) const;
    // A loop without a root note passes whatever its type.
    bool passesKeyTypeIfTuned(const CFileIndexInfo& loop) const;
    bool passesKeyType(const CFileIndexInfo& loop) const;
};

// Finds a text in the names of loops, whatever the case of its letters.
class NameFilter {
public:
    explicit NameFilter(std::string_view text);

    bool isEmpty() const { return m_text.empty(); }
    // One letter must begin the file's name; more may stand anywhere in the path.
    bool matchesPath(std::string_view path) const;
    // The same, but more must stand in the file's name.
    bool matchesName(std::string_view path) const;
    // More than one letter that are the whole text.
    bool isText(std::string_view text) const;

private:
    std::string m_text;  // in capitals
    bool m_isOneLetter;
};

}  // namespace loop
