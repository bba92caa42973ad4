/*
 * Stores the edit list of a track and answers questions about its timeline. Edits follow each
 * other without gaps, so no start time is stored: getEdit and mapMovieTime add up the durations of
 * the earlier edits. Silence is an edit with a negative media time, which is why a delayed start
 * becomes an extra edit at the front.
 */
#include "kxfiles/Source/MP4/Atoms/MP4EditAtoms.h"

#include <numeric>

void MP4EditListAtom::codeFields(MP4Coder& coder)
{
    constexpr int kFractionBits = 16;
    const bool isWide = version == 1;
    const uint32_t count = coder.count(m_edits);
    // An edit takes 8 + 8 + 4 = 20 bytes with wide fields and 4 + 4 + 4 = 12 with narrow ones.
    coder.list(m_edits, count, isWide ? 20 : 12, [&](Edit& edit) {
        coder.field(edit.duration, isWide, "segmentDuration");
        auto mediaTime = uint64_t(edit.mediaTime);
        coder.field(mediaTime, isWide, "mediaTime");
        // A narrow time must be sign-extended: 0xFFFFFFFF has to become -1, or an empty edit would
        // turn into one that plays from a huge media time.
        edit.mediaTime = isWide ? int64_t(mediaTime) : int32_t(mediaTime);
        uint32_t rate = edit.rate << kFractionBits;
        coder.field(rate, "mediaRate");
        edit.rate = rate == 1 ? 1 : rate >> kFractionBits;  // some writers forget the fraction
    });
}

uint32_t MP4EditListAtom::getTotalDuration() const
{
    return std::accumulate(m_edits.begin(), m_edits.end(), uint32_t(0),
        [](uint32_t total, const Edit& edit) { return total + uint32_t(edit.duration); });
}

uint32_t MP4EditListAtom::getInitialEmptyDuration() const
{
    return !m_edits.empty() && m_edits.front().isEmpty() ? uint32_t(m_edits.front().duration) : 0;
}

const MP4EditListAtom::Edit* MP4EditListAtom::getEdit(uint32_t index, uint64_t& start) const
{
    if (index == 0 || index > m_edits.size())
        return nullptr;
    // Set only if the edit exists. With durations 100 and 50, edit 3 starts at 150.
    start = 0;
    for (const auto& earlier : std::span(m_edits).first(index - 1))
        start += earlier.duration;
    return &m_edits[index - 1];
}

MP4Err MP4EditListAtom::mapMovieTime(
    uint64_t time, uint32_t movieTimeScale, uint32_t mediaTimeScale, Place& place) const
{
    place = {};
    if (movieTimeScale == 0 || mediaTimeScale == 0)
        return MP4ErrBadArgument;
    // The start moves on only while the time lies beyond the current edit, so time - start cannot
    // wrap.
    for (uint64_t start = 0; const auto& edit : m_edits) {
        if (time - start <= edit.duration) {
            place.rate = edit.rate;
            if (!edit.isEmpty())
                place.mediaTime = int64_t((time - start) / movieTimeScale * mediaTimeScale + uint64_t(edit.mediaTime));
            return MP4ErrNone;
        }
        start += edit.duration;
    }
    // A time after the last edit is no error; the place keeps the defaults set above, without
    // media.
    return MP4ErrNone;
}

void MP4EditListAtom::setInitialEmptyEdit(uint32_t duration, uint64_t totalDuration)
{
    if (m_edits.empty())
        m_edits = {{duration}, {totalDuration, 0}};
    else if (m_edits.front().isEmpty())
        m_edits.front().duration = duration;
    else
        m_edits.insert(m_edits.begin(), Edit {duration});
}

MP4Err MP4EditListAtom::insertSegment(int32_t movieStart, const Edit& edit)
{
    if (!m_edits.empty() && movieStart != -1)
        return MP4ErrUnsupported;
    // A start of 600 puts 600 units of silence first; 0 and -1 add none.
    if (m_edits.empty() && movieStart > 0)
        m_edits.push_back({uint64_t(movieStart)});
    m_edits.push_back(edit);
    return MP4ErrNone;
}
