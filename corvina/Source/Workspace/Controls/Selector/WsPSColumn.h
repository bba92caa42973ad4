// A column of names in a patch selector. It scrolls so that the current name stays near its middle, and has a highlight
// that glides there. On the calculate thread.
#pragma once

#include <memory>
#include <vector>

#include "corvina/Source/Workspace/Controls/Selector/Glide.h"
#include "corvina/Source/Workspace/Controls/Selector/WsPSNameDisp.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTPatchSelectorItem.h"

class WsPSColumn {
public:
    using Entries = std::vector<WsPSNameDisp::Entry>;

    explicit WsPSColumn(WsPSSPlugin& selector) : m_selector(selector) {}

    static void findDistinctLetters(Entries& entries);
    // Names that have not changed keep their pictures.
    void setEntries(Entries entries);
    void setLinesToDisplay(int count) { m_linesToDisplay = count; }
    // If no entry has the value, the highlight is removed.
    void setCurrentNodeValue(const WsListValue& value);
    // For a list of placeholders.
    void highlightFirstRow();

    // Returns true if something has moved.
    bool advance(float seconds);

    // Where the column is in the selector: around the middle of its upper edge, in units of the mesh.
    struct Place {
        WsMatrix matrix;
        float width = 0;
        float scale = 1;  // scale of a row
    };
    static float rowHeight(float scale);
    void layOut(const Place& place);
    WsPSColumnItem highlight(const Place& place) const;

    // What is shown that many rows below the upper edge, also while the list scrolls. Empty below the last entry.
    WsListValue nodeValueAt(float rows) const;

private:
    int lineCount() const { return int(m_names.size()); }
    int startOfDisplay(int index) const;

    WsPSSPlugin& m_selector;
    std::vector<std::unique_ptr<WsPSNameDisp>> m_names;
    int m_linesToDisplay = 1;
    int m_currentIndex = 0;
    int m_start = 0;            // the first visible entry after scrolling
    int m_highlightedRow = -1;  // the highlighted row after scrolling; -1 if there is none
    Glide m_scrolling;          // to the start, in entries
    Glide m_highlightGlide;     // to the row, in rows
};
