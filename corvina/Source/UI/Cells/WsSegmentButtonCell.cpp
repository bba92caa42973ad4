/*
 * Composes the pictures of a segment from a left cap, a body and a right cap, and keeps one for
 * each display state. They are made when first asked for, and again when the size or the body's
 * image set has changed.
 */
#include "corvina/Source/UI/Cells/WsSegmentButtonCell.h"

#include "corvina/Source/UI/Drawing/WsImageDrawing.h"

void WsSegmentButtonCell::setCapImageIDs(WsImageSet left, WsImageSet right)
{
    m_leftCapImageID = left;
    m_rightCapImageID = right;
    // A default QSize is invalid and matches no real size, so the next drawing composes the
    // pictures with the new caps.
    m_sizeOfImages = {};
    setNeedsDisplay();
}

QSizeF WsSegmentButtonCell::cellSize() const
{
    return {m_width != 0 ? m_width : frame().width(), WsSwitchButtonCell::cellSize().height()};
}

Picture WsSegmentButtonCell::imageForDisplayState(JxState state)
{
    if (const auto size = cellSize().toSize(); size != m_sizeOfImages || imageID() != m_bodyOfImages)
        createImages(size);
    return m_images[size_t(state)];
}

void WsSegmentButtonCell::createImages(QSize size)
{
    m_sizeOfImages = size;
    m_bodyOfImages = imageID();
    for (size_t slot = 0; slot < m_images.size(); ++slot) {
        const auto left = imageInSet(m_leftCapImageID, JxState(slot));
        const auto body = imageInSet(imageID(), JxState(slot));
        const auto right = imageInSet(m_rightCapImageID, JxState(slot));
        m_images[slot] = Picture::drawn(size, [=](QPainter& painter) {
            drawLeftMiddleRight(painter, left, body, right, {QPointF(), size});
        });
    }
}
