/*
 * Tests one loop at a time against the criteria of a search. The checks of LoopFilter are
 * independent of each other, and a criterion that is unset, or that the loop has no value for,
 * mostly lets the loop pass. NameFilter prepares its text once and brings each path into the same
 * form before it compares them.
 */
#include "kxloopmanagement/loop/LoopFilter.h"

#include <cstdlib>

#include "kxloopmanagement/loop/DfFileIndexInfo.h"
#include "kxloopmanagement/ztcore/Text.h"
#include "platform/base/LostFiles.h"

namespace loop {
namespace {

constexpr int kMaxDistance = 2;  // in semitones, also across the octave's end
constexpr int kOctave = 12;

// Both sides of a comparison must go through here, or equal names could differ in form.
std::string comparable(std::string_view text) { return ztcore::upperCase(composed(std::string(text))); }

}  // namespace

bool LoopFilter::passesSignature(const CFileIndexInfo& loop) const
{
    return signature.isNone() || loop.timeSignature.isNone() || loop.timeSignature == signature;
}

bool LoopFilter::passesProjectKey(const CFileIndexInfo& loop) const
{
    const auto rootNote = loop.additionalFileInfo.rootNote;
    if (projectKey == kNoProjectKey || loop.contentFileType == ContentFileType::Midi || rootNote == 0)
        return true;
    // For the project key C (0) the reference is 48. A loop in B has 59, a distance of 11, and
    // passes as the semitone below C; 57 has a distance of 9 and fails.
    const auto distance = std::abs(int64_t(rootNote) - (projectKey + kFirstRootNote));
    // Root notes are expected to be within one octave, so a distance of a whole octave does not match.
    return distance <= kMaxDistance || (distance >= kOctave - kMaxDistance && distance < kOctave);
}

bool LoopFilter::passesKeyTypeIfTuned(const CFileIndexInfo& loop) const
{
    return loop.additionalFileInfo.rootNote == 0 || passesKeyType(loop);
}

bool LoopFilter::passesKeyType(const CFileIndexInfo& loop) const
{
    // Unlike passesKeyTypeIfTuned(), this also rejects a loop without a root note if its key type
    // differs.
    return keyType == KeyType::None || loop.keyType == keyType;
}

NameFilter::NameFilter(std::string_view text) : m_text(comparable(text)), m_isOneLetter(ztcore::utf16Length(text) == 1)
{
}

bool NameFilter::matchesPath(std::string_view path) const
{
    // "k" finds "Loops/Kick.wav" but not "Kicks/Snare.wav", while "ki" finds both. An empty text
    // is found in every path.
    return m_isOneLetter ? comparable(nameOfPath(path)).starts_with(m_text)
                         : comparable(path).find(m_text) != std::string::npos;
}

bool NameFilter::matchesName(std::string_view path) const { return matchesPath(nameOfPath(path)); }

bool NameFilter::isText(std::string_view text) const { return !m_isOneLetter && comparable(text) == m_text; }

}  // namespace loop
