/*
 * Keeps the divider at an allowed height. Drags, restored settings, window resizing and a switch
 * of the keyword view end in adjustSubviewsToConstraints(), which limits m_wantedPosition to the
 * present room and sets the sizes of both parts. After construction, only setPosition() changes
 * the wanted height, so the divider returns to it when the window grows again.
 */
#include "pelionloopbrowser/Browser/LBProSplitView.h"

#include <QMouseEvent>
#include <QPainter>
#include <algorithm>
#include <cmath>

#include "pelionloopbrowser/Browser/LoopKeywordMatrix.h"

namespace {

constexpr int heightOfRows(int rows) { return 1 + rows * LoopKeywordMatrix::rowPitch; }
constexpr int leastHeight = heightOfRows(2);
constexpr int fullHeight = heightOfRows(LoopKeywordMatrix::rowCount);

}  // namespace

class LBProSplitView::Handle : public QSplitterHandle {
public:
    explicit Handle(LBProSplitView& splitView) : QSplitterHandle(Qt::Vertical, &splitView), m_splitView(splitView) {}

protected:
    void paintEvent(QPaintEvent*) override
    {
        constexpr int gripWidth = 11;
        QPainter painter(this);
        for (int line = 0; line < 4; ++line)
            painter.fillRect((width() - gripWidth) / 2, 2 + line, gripWidth, 1,
                line % 2 ? QColor(200, 200, 200) : QColor(133, 133, 133));
    }
    // Keeps the handle from jumping to the mouse: grabbed at y = 3, it goes to 200 when the mouse
    // is at 203 in the splitter.
    void mousePressEvent(QMouseEvent* event) override { m_grabOffset = event->pos().y(); }
    void mouseMoveEvent(QMouseEvent* event) override
    {
        if (event->buttons() & Qt::LeftButton)
            m_splitView.setPosition(mapToParent(event->pos()).y() - m_grabOffset);
    }
    void mouseReleaseEvent(QMouseEvent*) override {}

private:
    LBProSplitView& m_splitView;
    int m_grabOffset = 0;
};

LBProSplitView::LBProSplitView(QWidget* parent) : QSplitter(Qt::Vertical, parent), m_wantedPosition(fullHeight)
{
    setChildrenCollapsible(false);
    setHandleWidth(8);
}

QSplitterHandle* LBProSplitView::createHandle() { return new Handle(*this); }

void LBProSplitView::setShowsButtonRows(bool showsButtonRows)
{
    m_showsButtonRows = showsButtonRows;
    adjustSubviewsToConstraints();
}

int LBProSplitView::position() const { return sizes().value(0); }

void LBProSplitView::setPosition(int position)
{
    m_wantedPosition = constrainedPosition(position, height() - handleWidth());
    adjustSubviewsToConstraints();
}

int LBProSplitView::constrainedPosition(int position, int room) const
{
    const int highest = room - minimumTableHeight;
    // The limits must not cross in std::clamp(): in a very low window, the two rows win over the
    // table's minimum height.
    if (!m_showsButtonRows)
        return std::clamp(position, leastHeight, std::max(highest, leastHeight));
    // If a row took 20 pixels and 75 were the highest position, a drag to 90 would give 3.7 rows,
    // rounded to 4 or 81 pixels; that is over 75, so one row is removed, leaving 61.
    const double rows = double(std::min(position, highest) - 1) / LoopKeywordMatrix::rowPitch;
    int height = heightOfRows(int(std::lround(rows)));
    if (height > highest)  // the last row would take space from the table
        height -= LoopKeywordMatrix::rowPitch;
    return std::clamp(height, leastHeight, fullHeight);
}

void LBProSplitView::resizeEvent(QResizeEvent* event)
{
    QSplitter::resizeEvent(event);
    adjustSubviewsToConstraints();
}

void LBProSplitView::adjustSubviewsToConstraints()
{
    const int room = height() - handleWidth();
    const int top = constrainedPosition(m_wantedPosition, room);
    // Resizing can happen before both parts are added, when there is nothing to divide yet.
    if (count() == 2 && room > top)
        setSizes({top, room - top});
}
