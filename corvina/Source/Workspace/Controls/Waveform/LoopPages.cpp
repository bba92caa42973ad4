/*
 * Works out which page the play position is in and reports the pages whose pictures must change;
 * the length must be above zero, because it divides by the duration.
 */
#include "corvina/Source/Workspace/Controls/Waveform/LoopPages.h"

#include <algorithm>
#include <cmath>

// A page is centred on its number times the duration. After its end a loop starts again.
double LoopPages::startOf(double page, double length, bool isOpen) const
{
    const double start = page * m_duration - m_duration / 2;
    // With length 23 and duration 10, page 3 would start at 25, which is 2 into the next round.
    return page > length / m_duration && !isOpen ? std::fmod(start - length, m_duration) : start;
}

LoopPages::Pages LoopPages::advance(double position, double length, bool isNew, bool isRecording)
{
    const double duration = std::min(length, longestPage);
    m_duration = duration;
    m_percent = std::fmod(position, duration) / duration;
    const double page = std::floor(position / duration);
    const bool paintsBoth = isNew || isRecording;
    if (page == m_page && !paintsBoth)
        return {};
    const bool isNext = page == m_page + 1 && !paintsBoth;
    m_page = page;
    const bool isOpen = isRecording && position >= length;
    const double nextStart = startOf(page + 1, length, isOpen);
    if (isNext) {
        // The slot that held the next page becomes the current one, and the slot that is now free
        // takes the page after it.
        std::swap(m_order[0], m_order[1]);
        return {Page {m_order[1], nextStart}};
    }
    m_order = {0, 1};
    return {Page {0, startOf(page, length, isOpen)}, Page {1, nextStart}};
}
