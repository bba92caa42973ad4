/*
 * Reads preset colours from property lists in the resource folder and computes shades of a colour.
 * menuColorsForType() keeps each list after the first successful read, and the tag, the default
 * colour and the layer colours are looked up in what it returns.
 */
#include "corvina/Source/UI/Drawing/WsColorSource.h"

#include <QFile>
#include <algorithm>
#include <array>

#include "platform/base/Folders.h"
#include "platform/base/Log.h"
#include "platform/model/PropertyList.h"

namespace {

constexpr std::array presetFiles {"DefaultObjectColors.plist", "DefaultColors.plist", "DefaultObjectLabelColors.plist"};

QVariantList presetsOfType(int type)
{
    if (type < 0 || type >= int(presetFiles.size()))
        return {};
    QFile file(resourceFolder() / presetFiles[size_t(type)]);
    return file.open(QIODevice::ReadOnly) ? readPropertyList(file.readAll()).toList() : QVariantList();
}

// Anything but a list of four numbers is a separator.
QColor colorOf(const QVariant& preset)
{
    const auto parts = preset.toList();
    const auto part = [&](int index) { return std::clamp(parts[index].toFloat(), 0.0F, 1.0F); };
    return parts.size() < 4 ? QColor() : QColor::fromRgbF(part(0), part(1), part(2), part(3));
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
    // A failure is not stored, so the next call reads again. A type out of range also ends here,
    // which keeps the index below valid.
    if (colors.isEmpty()) {
        logText("Color plist not opened");
        return {QColor()};
    }
    return lists[size_t(type)] = colors;
}

int WsColorSource::tagForColorWithType(const QColor& color, int type)
{
    // Separators are invalid colours too, so an invalid colour must not be searched for.
    const auto index = color.isValid() ? menuColorsForType(type).lastIndexOf(color) : -1;
    return index < 0 ? 255 : int(index);
}

QColor WsColorSource::defaultColorForType(int type)
{
    // value() returns an invalid colour if the list is too short.
    return menuColorsForType(type).value(type == 2 ? 18 : 0);
}

QList<QColor> WsColorSource::defaultLayerColors()
{
    constexpr int count = 8;
    const auto colors = menuColorsForType(1);
    return colors.size() < count ? QList<QColor>() : colors.first(count);
}

QColor WsColorSource::modifiedColorForColor(const QColor& color, float amount)
{
    float hue = 0, saturation = 0, value = 0;
    color.toRgb().getHsvF(&hue, &saturation, &value);
    const bool isGrey = saturation <= 0;
    // The hue of a grey is reported as -1, hence the lower limit. A positive amount moves the hue
    // towards 0.5, a negative one away from it.
    hue = std::max(hue, 0.0F) + amount * (hue > 0.5F ? -1 : 1) / 24;
    // Takes a share of the room that is left: with an amount of 1, a value of 0.5 becomes 0.9, or
    // 0.7 for a grey; with -1 it becomes 0.1 or 0.3.
    value += amount * (amount < 0 ? value : 1 - value) / (isGrey ? 2.5F : 1.25F);
    if (!isGrey)
        saturation += amount * (1 - saturation) * 0.5F;
    const auto within = [](float part) { return std::clamp(part, 0.0F, 1.0F); };
    return QColor::fromHsvF(within(hue), within(saturation), within(value));
}
