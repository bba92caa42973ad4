/*
 * Keeps a list of names, decides which of them are in view, and places them and the highlight. New
 * entries are first given their distinct letters and then turned into name pictures. Choosing a
 * current value sets targets for two glides, one for scrolling and one for the highlight. Calls to
 * advance() move both, and layOut(), highlight() and nodeValueAt() work from the moving values, so
 * what is drawn and what is hit agree. Entries and the number of lines should be set before the
 * current value, which is looked up among them.
 */
#include "corvina/Source/Workspace/Controls/Selector/WsPSColumn.h"

#include <algorithm>

#include "corvina/Source/Workspace/Standard/Render/Items/StageMeasures.h"

namespace {

constexpr const auto& frame = measures::selectorHighlight;
// The highlight frame is drawn at half the scale of the rows, and fills one of them.
constexpr float highlightHeight = 2 * (frame.mainYOffset + frame.borderHeight);
constexpr float indentOfPatches = 0.00275F;
constexpr float widestIndent = 0.1F;  // of the width: high rows leave as much room for names as low ones

}  // namespace

float WsPSColumn::rowHeight(float scale) { return highlightHeight * scale; }

// Counts the leading letters that tell a name from all others. In sorted order the longest shared
// beginning is with a direct neighbour, so two comparisons are enough. "Grand Organ" and "Grand
// Piano" share six characters and get 7.
void WsPSColumn::findDistinctLetters(Entries& entries)
{
    QStringList names;
    for (const auto& entry : entries)
        names.append(entry.name);
    // Otherwise a name that occurs twice would be its own neighbour and share all its letters.
    names.removeDuplicates();
    names.sort();
    for (auto& entry : entries) {
        const QString& name = entry.name;
        const auto place = std::ranges::lower_bound(names, name) - names.begin();
        qsizetype shared = 0;
        for (const auto neighbour : {place - 1, place + 1})
            if (neighbour >= 0 && neighbour < names.size())
                shared = std::max<qsizetype>(shared, std::ranges::mismatch(name, names[neighbour]).in1 - name.begin());
        // A space does not help to tell names apart: next to "Pad", "Pad Warm" gets 5, up to the
        // W. "Pad" itself is capped at its length, 3.
        while (shared < name.size() && name[shared].isSpace())
            ++shared;
        entry.distinctLetters = int(std::min(shared + 1, name.size()));
    }
}

void WsPSColumn::setEntries(Entries entries)
{
    findDistinctLetters(entries);
    std::vector<std::unique_ptr<WsPSNameDisp>> names;
    for (size_t index = 0; index < entries.size(); ++index) {
        // Compared by position, so an entry inserted at the top usually means new pictures for
        // those after it.
        const bool isKept = index < m_names.size() && m_names[index]->entry() == entries[index];
        names.push_back(
            isKept ? std::move(m_names[index]) : std::make_unique<WsPSNameDisp>(m_selector, std::move(entries[index])));
    }
    m_names = std::move(names);
}

int WsPSColumn::startOfDisplay(int index) const
{
    const int last = std::max(lineCount() - m_linesToDisplay, 0);
    // With 20 entries and 5 lines, entry 10 gives start 8, entry 1 gives 0 and entry 19 gives 15.
    // A list shorter than the display starts at 0.
    return std::clamp(index - m_linesToDisplay / 2, 0, last);
}

void WsPSColumn::setCurrentNodeValue(const WsListValue& value)
{
    // Placeholders and empty rows have an empty value too, and must not be found by it.
    const bool hasValue = value != WsListValue();
    const auto found =
        std::ranges::find_if(m_names, [&](const auto& name) { return hasValue && name->entry().nodeValue == value; });
    // If nothing is found, the old index stays and the list keeps its place.
    if (found != m_names.end())
        m_currentIndex = int(found - m_names.begin());
    m_start = startOfDisplay(m_currentIndex);
    m_scrolling.glideTo(float(m_start));
    const int formerRow = std::exchange(m_highlightedRow, found == m_names.end() ? -1 : m_currentIndex - m_start);
    if (m_highlightedRow < 0)
        return;
    // A highlight that was not visible has no place to glide from.
    formerRow < 0 ? m_highlightGlide.jumpTo(float(m_highlightedRow))
                  : m_highlightGlide.glideTo(float(m_highlightedRow));
}

void WsPSColumn::highlightFirstRow()
{
    m_currentIndex = m_start = m_highlightedRow = 0;
    m_scrolling.jumpTo(0);
    m_highlightGlide.jumpTo(0);
}

bool WsPSColumn::advance(float seconds)
{
    // Kept in a variable because both glides must advance; a plain || could skip the second.
    const bool hasScrolled = m_scrolling.advance(seconds);
    return m_highlightGlide.advance(seconds) || hasScrolled;
}

void WsPSColumn::layOut(const Place& place)
{
    const float height = rowHeight(place.scale);
    const QSizeF room(
        std::max(place.width - 4 * frame.borderWidth, 0.0F), std::max(height - 2 * frame.borderHeight, 0.0F));
    const float indent = std::min(indentOfPatches * place.scale, widestIndent * place.width);
    for (int index = 0; index < lineCount(); ++index) {
        // While it scrolls, one row more than usual shows in part.
        const float row = float(index) - m_scrolling.value();
        if (row <= -0.5F || row >= float(m_linesToDisplay) - 0.5F)
            m_names[size_t(index)]->removeIfNeeded();
        else
            m_names[size_t(index)]->place(
                place.matrix * WsMatrix::translation(0, -(row + 0.5F) * height), room, indent);
    }
}

WsPSColumnItem WsPSColumn::highlight(const Place& place) const
{
    WsPSColumnItem item;
    item.isSelected = m_highlightedRow >= 0;
    // The frame is drawn at scale / 2, where width / scale comes out as half the column's width.
    const float halfWidth = place.width / place.scale + 0.000375F;
    const auto matrix = place.matrix
        * WsMatrix::translation(0, -(m_highlightGlide.value() + 0.5F) * rowHeight(place.scale))
        * WsMatrix::scale(place.scale / 2, place.scale / 2, 1);
    item.setPieces(frame.pieces(matrix, frame.stretchToHalfSize(halfWidth, highlightHeight)));
    return item;
}

WsListValue WsPSColumn::nodeValueAt(float rows) const
{
    // Scrolled to 2.5, a point 0.75 rows down gives 3.25 and so entry 3, whose row then reaches
    // from 0.5 to 1.5.
    const auto index = size_t(m_scrolling.value() + rows);
    return rows >= 0 && index < m_names.size() ? m_names[index]->entry().nodeValue : WsListValue();
}
