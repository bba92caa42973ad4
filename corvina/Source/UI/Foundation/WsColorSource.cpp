#include "corvina/Source/UI/Foundation/WsColorSource.h"

#include <QMenu>
#include <QPainter>
#include <QProxyStyle>
#include <QStyleOption>
#include <algorithm>
#include <array>

#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/UI/Drawing/WsBoxStyles.h"
#include "corvina/Source/UI/Menus/MenuItems.h"
#include "platform/base/Log.h"
#include "platform/model/files/PropertyListFile.h"

namespace {

constexpr std::array presetFiles {"DefaultObjectColors.plist", "DefaultColors.plist", "DefaultObjectLabelColors.plist"};

QVariantList presetsOfType(int type)
{
    if (type < 0 || type >= int(presetFiles.size()))
        return {};
    return readPropertyListFile(WsPreferences::getSupportFileWithDocument(presetFiles[size_t(type)], true)).toList();
}

// Anything but a list of four numbers is a separator.
QColor colorOf(const QVariant& preset)
{
    const auto parts = preset.toList();
    const auto part = [&](int index) { return std::clamp(parts[index].toFloat(), 0.0F, 1.0F); };
    return parts.size() < 4 ? QColor() : QColor::fromRgbF(part(0), part(1), part(2), part(3));
}

constexpr QSize chipSize(41, 9);

// Menus make their pictures square, and each row as high as that.
class ChipMenuStyle : public QProxyStyle {
public:
    int pixelMetric(PixelMetric metric, const QStyleOption* option, const QWidget* widget) const override
    {
        return metric == PM_SmallIconSize ? chipSize.width() : QProxyStyle::pixelMetric(metric, option, widget);
    }

    QSize sizeFromContents(
        ContentsType type, const QStyleOption* option, const QSize& size, const QWidget* widget) const override
    {
        auto result = QProxyStyle::sizeFromContents(type, option, size, widget);
        if (type == CT_MenuItem)
            result.setHeight(std::min(result.height(), option->fontMetrics.height() + 5));
        return result;
    }
};

void drawChip(QPainter& painter, const QColor& color, int type)
{
    const auto shade = [rgb = color.toRgb()](float factor) {
        return QColor::fromRgbF(rgb.redF() * factor, rgb.greenF() * factor, rgb.blueF() * factor);
    };
    QPainterPath chip;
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
    auto* item = addMenuItem(menu, {}, tag, {}, before);
    item->setIcon(WsColorSource::colorChipWithColorForType(color, type).icon());
    item->setProperty("color", color);
    return item;
}

}  // namespace

QList<QColor> WsColorSource::menuColorsForType(int type)
{
    static std::array<QList<QColor>, presetFiles.size()> lists;
    if (type >= 0 && type < int(lists.size()) && !lists[size_t(type)].isEmpty())
        return lists[size_t(type)];
    QList<QColor> colors;
    for (const auto& preset : presetsOfType(type))
        colors << colorOf(preset);
    if (colors.size() > customColorTag)
        colors.resize(customColorTag);  // the tags from there on mean other things
    if (colors.isEmpty()) {
        logText("Color plist not opened");
        return {QColor()};
    }
    return lists[size_t(type)] = colors;
}

int WsColorSource::tagForColorWithType(const QColor& color, int type)
{
    const auto index = color.isValid() ? menuColorsForType(type).lastIndexOf(color) : -1;
    return index < 0 ? customColorTag : int(index);
}

QColor WsColorSource::defaultColorForType(int type)
{
    const auto colors = menuColorsForType(type);
    if (const auto color = colors.value(type == labelColors ? 18 : 0); color.isValid())
        return color;
    const auto first = std::ranges::find_if(colors, &QColor::isValid);
    return first != colors.end() ? *first : QColor(Qt::lightGray);
}

std::unique_ptr<QMenu> WsColorSource::colorMenuForType(int type)
{
    auto menu = std::make_unique<QMenu>(tr("Colors"));
    auto* style = new ChipMenuStyle;
    style->setParent(menu.get());
    menu->setStyle(style);
    int tag = 0;
    for (const auto& color : menuColorsForType(type)) {
        color.isValid() ? addColorItem(*menu, color, type, tag) : menu->addSeparator();
        ++tag;
    }
    menu->addSeparator();
    addMenuItem(*menu, tr("Default"), defaultTag);
    addMenuItem(*menu, tr("Customize..."), customizeTag);
    return menu;
}

std::unique_ptr<QMenu> WsColorSource::colorMenuWithCustomColorForType(const QColor& color, int type)
{
    auto menu = colorMenuForType(type);
    if (color.isValid() && tagForColorWithType(color, type) == customColorTag)
        addColorItem(*menu, color, type, customColorTag, menu->insertSeparator(menuItemWithTag(*menu, defaultTag)));
    return menu;
}

QColor WsColorSource::colorOfItem(const QAction& item) { return item.property("color").value<QColor>(); }

Picture WsColorSource::colorChipWithColorForType(const QColor& color, int type)
{
    return Picture::drawn(chipSize, [=](QPainter& painter) { drawChip(painter, color, type); });
}

QList<QColor> WsColorSource::defaultLayerColors()
{
    constexpr int count = 8;
    const auto colors = menuColorsForType(channelColors);
    return colors.size() < count ? QList<QColor>() : colors.first(count);
}

QColor WsColorSource::modifiedColorForColor(const QColor& color, float amount)
{
    float hue = 0, saturation = 0, value = 0;
    color.toRgb().getHsvF(&hue, &saturation, &value);
    const bool isGrey = saturation <= 0;
    hue = std::max(hue, 0.0F) + amount * (hue > 0.5F ? -1 : 1) / 24;
    value += amount * (amount < 0 ? value : 1 - value) / (isGrey ? 2.5F : 1.25F);
    if (!isGrey)
        saturation += amount * (1 - saturation) * 0.5F;
    const auto within = [](float part) { return std::clamp(part, 0.0F, 1.0F); };
    return QColor::fromHsvF(within(hue), within(saturation), within(value));
}
