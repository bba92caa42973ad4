/*
 * Draws a button of fixed size with a small framed picture at the left and the title beside it.
 * QAbstractButton keeps the title and handles the clicks, so the code here measures and paints. A
 * new picture causes a repaint but no new layout, since sizeHint() depends on the title alone.
 */
#include "corvina/Source/Mixer/Graph/WsGraphOpenButton.h"

#include <QPainter>

#include "corvina/Source/Mixer/Graph/GraphPlane.h"
#include "frameworks/Tessel/theme.h"

namespace {

constexpr int margin = 8;
constexpr int titleLeft = 35;

QFont titleFont() { return theme::font(9, true); }

}  // namespace

WsGraphOpenButton::WsGraphOpenButton(const QString& title, QWidget* parent) : QAbstractButton(parent)
{
    setText(title);
    setFocusPolicy(Qt::TabFocus);
    setSizePolicy(QSizePolicy::Fixed, QSizePolicy::Fixed);
}

void WsGraphOpenButton::setImage(const Picture& image)
{
    m_image = image;
    update();
}

QSize WsGraphOpenButton::sizeHint() const
{
    // Measured in titleFont(), with which paintEvent() also draws, so that the title fits. The
    // height is 20 + 2 * 8 = 36. The picture ends at 8 + 20 = 28, which leaves a gap of 7 before
    // the title at 35.
    return {titleLeft + QFontMetrics(titleFont()).horizontalAdvance(text()) + margin, imageSize.height() + 2 * margin};
}

void WsGraphOpenButton::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    const QRect image({margin, margin}, imageSize);
    m_image.draw(painter, image);
    const auto ink = palette().color(isEnabled() ? QPalette::Active : QPalette::Disabled, QPalette::ButtonText);
    frameRect(painter, image,
        hasFocus() || isDown() ? palette().color(QPalette::Highlight)
            : isEnabled()      ? QColor(102, 102, 102)
                               : QColor(Qt::darkGray));
    painter.setFont(titleFont());
    painter.setPen(ink);
    painter.drawText(rect().adjusted(titleLeft, 0, 0, 0), Qt::AlignVCenter | Qt::AlignLeft, text());
}
