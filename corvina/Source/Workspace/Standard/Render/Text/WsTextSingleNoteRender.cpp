/*
 * Sets the lines of a note as one row: modifyStringArray() tightens them and shrinks the second,
 * and drawTextAtPointWithY() centres them by their total width.
 */
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextSingleNoteRender.h"

double WsTextSingleNoteRender::textHeight() const
{
    const std::scoped_lock guard(*this);
    return coreTextLines().empty() ? 0 : coreTextLines().front().height();
}

WsCoreTextRenderer::Lines WsTextSingleNoteRender::modifyStringArray(Lines lines)
{
    if (lines.size() > 1) {
        for (TextLine& line : lines)
            line.kerning = -0.05 * line.size;
        lines[1].size *= 2.0 / 3;
    }
    return lines;
}

void WsTextSingleNoteRender::drawTextAtPointWithY(QPainter& painter, double top) const
{
    // In an area 100 wide, lines of 30 and 10 begin at 30 and 60.
    double left = trueLabelAreaSize().width() / 2;
    for (const TextLine& line : coreTextLines())
        left -= line.width() / 2;
    for (const TextLine& line : coreTextLines()) {
        line.draw(painter, left, top);
        left += line.width();
    }
}
