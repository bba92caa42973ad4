/*
 * Keeps one colour in step between the button face, the accessible value and the colour panel. A
 * click opens the panel, whose changes come back through take() and are emitted as taken().
 * Colours set by the program enter through showColor(), which updates the panel but emits nothing.
 */
#include "platform/ui/ColorWell.h"

#include <QPainter>
#include <QStyleOptionButton>

#include "platform/ui/ColorPanel.h"
#include "platform/ui/accessibleValue.h"

ColorWell::ColorWell(QWidget* parent) : QAbstractButton(parent)
{
    setFocusPolicy(Qt::StrongFocus);
    setAccessibleValue(*this, {});
    connect(this, &QAbstractButton::clicked, this,
        [this] { ColorPanel::open(this, m_color, [this](const QColor& color) { take(color); }); });
}

void ColorWell::showColor(const QColor& color)
{
    // A listener of taken() that shows the same colour again stops here, so the panel is not set
    // while the user drags in it.
    if (color == m_color)
        return;
    setColor(color);
    ColorPanel::showColor(this, color);
}

void ColorWell::setColor(const QColor& color)
{
    m_color = color;
    setAccessibleValue(*this, color.isValid() ? colorName(color) : tr("Multiple Selected"));
    update();
}

void ColorWell::take(const QColor& color)
{
    setColor(color);
    emit taken(color);
}

void ColorWell::showEvent(QShowEvent* event)
{
    QAbstractButton::showEvent(event);
    ColorPanel::goOn(
        this, [this] { return m_color; }, [this](const QColor& color) { take(color); });
}

void ColorWell::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    QStyleOptionButton option;
    option.initFrom(this);
    option.state |= isDown() ? QStyle::State_Sunken : QStyle::State_Raised;
    style()->drawControl(QStyle::CE_PushButtonBevel, &option, &painter, this);
    if (!m_color.isValid()) {
        painter.drawText(rect(), Qt::AlignCenter, QStringLiteral("–"));
        return;
    }
    auto color = m_color;
    // An opaque colour is drawn at 0.4 alpha, one at 0.5 at 0.2.
    if (!isEnabled())
        color.setAlphaF(color.alphaF() * 0.4F);
    painter.setPen(Qt::NoPen);
    painter.setBrush(color);
    painter.drawRoundedRect(QRectF(rect()).adjusted(4, 4, -4, -4), 2, 2);
}
