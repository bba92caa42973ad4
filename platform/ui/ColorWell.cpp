#include "platform/ui/ColorWell.h"

#include <QMenu>
#include <QPainter>
#include <QStyleOptionButton>

#include "platform/ui/ColorPanel.h"

namespace {

QIcon chipOf(const QColor& color)
{
    QPixmap chip(48, 48);
    chip.setDevicePixelRatio(3);
    chip.fill(color);
    return chip;
}

}  // namespace

ColorWell::ColorWell(const ColorChoices& choices, QWidget* parent) : QAbstractButton(parent), m_choices(choices)
{
    setFocusPolicy(Qt::StrongFocus);
    connect(this, &QAbstractButton::clicked, this, [this] { m_choices.presets.isEmpty() ? openPanel() : openMenu(); });
}

void ColorWell::showColor(const QColor& color)
{
    if (color == m_color)
        return;
    m_color = color;
    update();
    ColorPanel::showColor(this, color);
}

void ColorWell::openMenu()
{
    auto* menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    const auto add = [&](const QString& title, const QColor& color) {
        connect(menu->addAction(chipOf(color), title), &QAction::triggered, this, [this, color] { emit taken(color); });
    };
    for (const auto& color : m_choices.presets)
        color.isValid() ? add({}, color) : void(menu->addSeparator());
    menu->addSeparator();
    if (m_choices.defaultColor.isValid())
        add(tr("Default"), m_choices.defaultColor);
    connect(menu->addAction(tr("Customize...")), &QAction::triggered, this, &ColorWell::openPanel);
    menu->popup(mapToGlobal(QPoint(0, height())));
}

void ColorWell::openPanel()
{
    ColorPanel::open(this, m_color, [this](const QColor& color) {
        m_color = color;
        update();
        emit taken(color);
    });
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
    if (!isEnabled())
        color.setAlphaF(color.alphaF() * 0.4F);
    painter.setPen(Qt::NoPen);
    painter.setBrush(color);
    painter.drawRoundedRect(QRectF(rect()).adjusted(4, 4, -4, -4), 2, 2);
}
