/*
 * Fits the texture to the text: modifyStringArray() keeps only the first line, derives its font
 * from the unscaled height in m_originalSize, and sets the texture's width from the measured line.
 * drawTextAtPointWithY() then centres it.
 */
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextAutoFit.h"

#include "corvina/Source/Workspace/Standard/Render/GL/WsGraphicsLevel.h"

WsTextAutoFit::WsTextAutoFit(TextureTarget target, QSizeF size, bool mipmap)
    : WsCoreTextRenderer(target, size, mipmap), m_originalSize(size)
{
}

bool WsTextAutoFit::setSize(QSizeF size)
{
    const std::scoped_lock guard(*this);
    m_originalSize = size;
    return WsCoreTextRenderer::setSize(size * resolution());
}

void WsTextAutoFit::setShowTextOnTop(bool onTop) { setStyle(m_showTextOnTop, onTop); }

QSizeF WsTextAutoFit::calculatedTexSize() const
{
    const std::scoped_lock guard(*this);
    return m_calculatedTexSize;
}

WsCoreTextRenderer::Lines WsTextAutoFit::modifyStringArray(Lines lines)
{
    double width = 0;
    if (lines.empty() || lines.front().text.isEmpty()) {
        lines.clear();
    } else {
        lines.front().size = resolution() * m_originalSize.height() * fontShareOfLine;
        // The width is multiplied by resolution() once more below, so the limit is divided by it
        // here: at resolution 2 and a limit of 8000, the line gets at most 4000 and the texture
        // 8000.
        lines = {lines.front().truncatedTo(WsLargestPictureSide() / resolution())};
        width = lines.front().width();
        m_calculatedTexSize = {width, lines.front().height()};
    }
    // Does not draw yet: that follows when the lines are ready.
    setAdjustedSize(QSizeF(width, m_originalSize.height()) * resolution());
    return lines;
}

void WsTextAutoFit::drawTextAtPointWithY(QPainter& painter, double top) const
{
    for (const TextLine& line : coreTextLines())
        line.draw(painter, (size().width() - line.width()) / 2, top);
}
