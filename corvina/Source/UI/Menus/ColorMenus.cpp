/*
 * Builds menus in which colours appear as wide chips. The presets of WsColorSource become items
 * that carry a tag, an icon and the colour itself as a property, which colorOfItem reads back. A
 * style owned by each menu fits the rows to the chips and hides the colour names.
 */
#include "corvina/Source/UI/Menus/ColorMenus.h"

#include <QMenu>
#include <QPainter>
#include <QProxyStyle>
#include <QStyleOption>
#include <algorithm>

#include "corvina/Source/Foundation/WsColorSource.h"
#include "corvina/Source/UI/Drawing/WsBoxStyles.h"
#include "corvina/Source/UI/Menus/MenuItems.h"
#include "platform/ui/accessibleValue.h"

namespace {

// The coordinates in drawChip are written for this size and must change with it.
constexpr QSize chipSize(41, 9);

// Menus make icons square, and rows as high as icons; this style corrects that for wide chips. The names of colours are
// only for screen readers.
class ChipMenuStyle : public QProxyStyle {
public:
    int pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const override
    {
        // One number serves for both sides of the icon, so the width is given here and
        // sizeFromContents limits the height that follows from it.
        return metric == PM_SmallIconSize ? chipSize.width() : QProxyStyle::pixelMetric(metric, option, widget);
    }

    QSize sizeFromContents(
        ContentsType type, const QStyleOption* option, const QSize& size, const QWidget* widget) const override
    {
        const auto* item = qstyleoption_cast<const QStyleOptionMenuItem*>(option);
        const bool isColor = item && !item->icon.isNull();
        // The text of a colour is not drawn, so its width is left out; otherwise long names would
        // widen the menu.
        auto result = QProxyStyle::sizeFromContents(type, option, isColor ? QSize(0, size.height()) : size, widget);
        // With a font 16 high, a row is at most 21 high, although the icon metric is 41.
        if (type == CT_MenuItem)
            result.setHeight(std::min(result.height(), option->fontMetrics.height() + 5));
        return result;
    }

    void drawControl(
        ControlElement element, const QStyleOption* option, QPainter* painter, const QWidget* widget) const override
    {
        const auto* item = qstyleoption_cast<const QStyleOptionMenuItem*>(option);
        if (!item || item->icon.isNull())
            return QProxyStyle::drawControl(element, option, painter, widget);
        // Only this copy loses its text; the action keeps the name for screen readers.
        auto withoutText = *item;
        withoutText.text.clear();
        QProxyStyle::drawControl(element, &withoutText, painter, widget);
    }
};

void drawChip(QPainter& painter, const QColor& color, int type)
{
    const auto shade = [rgb = color.toRgb()](float factor) {
        return QColor::fromRgbF(rgb.redF() * factor, rgb.greenF() * factor, rgb.blueF() * factor);
    };
    QPainterPath chip;
    // The half pixels let the outline, 1 wide, cover whole pixels: it reaches from 0 to 41 and
    // from 0 to 9.
    chip.addRect(0.5, 0.5, 40, 8);
    if (type == WsColorSource::channelColors) {
        drawGradientWithStartColor(painter, chip, shade(1), WsColorSource::modifiedColorForColor(color), 270);
    } else {
        painter.fillPath(chip, color);
        painter.setPen(shade(0.8F));
        painter.drawPolyline(QPolygonF({{1.5, 7.5}, {1.5, 1.5}, {39.5, 1.5}, {39.5, 7.5}}));
    }
    painter.strokePath(chip, QPen(shade(0.4F), 1, Qt::SolidLine, Qt::SquareCap, Qt::MiterJoin));
    painter.setPen(shade(0.6F));
    painter.drawLine(QPointF(0.5, 9), QPointF(40.5, 9));
}

QAction* addColorItem(QMenu& menu, const QColor& color, int type, int tag, QAction* before = nullptr)
{
    // Without a `before`, the item goes to the end of the menu.
    auto* item = addMenuItem(menu, colorName(color), tag, {}, before);
    item->setIcon(colorChipWithColorForType(color, type).icon());
    item->setProperty("color", color);
    return item;
}

}  // namespace

std::unique_ptr<QMenu> colorMenuForType(int type)
{
    auto menu = std::make_unique<QMenu>(WsColorSource::tr("Colors"));
    auto* style = new ChipMenuStyle;
    // A widget does not own the style it is given, so the menu is made its parent and deletes it.
    style->setParent(menu.get());
    menu->setStyle(style);
    int tag = 0;
    for (const auto& color : WsColorSource::menuColorsForType(type)) {
        color.isValid() ? addColorItem(*menu, color, type, tag) : menu->addSeparator();
        // Separators count too, so that tags equal positions in the list: a colour, a separator
        // and a colour get the tags 0 and 2 for the colours. tagForColorWithType relies on this.
        ++tag;
    }
    menu->addSeparator();
    addMenuItem(*menu, WsColorSource::tr("Default"), WsColorSource::defaultTag);
    addMenuItem(*menu, WsColorSource::tr("Customize..."), WsColorSource::customizeTag);
    return menu;
}

std::unique_ptr<QMenu> colorMenuWithCustomColorForType(const QColor& color, int type)
{
    auto menu = colorMenuForType(type);
    constexpr int tag = WsColorSource::customColorTag;
    // The new separator goes before "Default", and the colour before that separator. The colour
    // thus stands between two separators, after the presets.
    if (color.isValid() && WsColorSource::tagForColorWithType(color, type) == tag)
        addColorItem(*menu, color, type, tag, menu->insertSeparator(menuItemWithTag(*menu, WsColorSource::defaultTag)));
    return menu;
}

// Items without the property give an empty variant, and so an invalid colour.
QColor colorOfItem(const QAction& item) { return item.property("color").value<QColor>(); }

Picture colorChipWithColorForType(const QColor& color, int type)
{
    // The function holds its own copies of the colour and type, not references to the arguments.
    return Picture::drawn(chipSize, [=](QPainter& painter) { drawChip(painter, color, type); });
}
