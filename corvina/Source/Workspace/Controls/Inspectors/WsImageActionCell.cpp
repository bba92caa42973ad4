/*
 * Paints the picture in a cell's data over the ordinary cell, and leaves cells without a picture
 * as they are.
 */
#include "corvina/Source/Workspace/Controls/Inspectors/WsImageActionCell.h"

#include <QPainter>
#include <QStyle>

#include "platform/model/application/Picture.h"

void WsImageActionCell::paint(QPainter* painter, const QStyleOptionViewItem& option, const QModelIndex& index) const
{
    ActionCell::paint(painter, option, index);
    const auto image = index.data().value<Picture>();
    if (!image)
        return;
    constexpr double whenDisabled = 0.5;
    const double opacity = painter->opacity();
    // Scales the opacity already set: 0.8 becomes 0.4 in a disabled cell.
    painter->setOpacity(option.state & QStyle::State_Enabled ? opacity : opacity * whenDisabled);
    image.draw(*painter, QStyle::alignedRect(Qt::LeftToRight, m_imageAlignment, image.size(), option.rect));
    // The caller's painter must get its opacity back.
    painter->setOpacity(opacity);
}
