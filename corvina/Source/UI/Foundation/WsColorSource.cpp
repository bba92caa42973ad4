/*
 * Reads the preset colours of each type from a property list and keeps them in a static cache,
 * without a lock. Tags, defaults and layer colours are all derived from that list. A colour's
 * position in it is its tag, so separators keep their places as invalid colours.
 */
#include "corvina/Source/UI/Foundation/WsColorSource.h"

#include <algorithm>
#include <array>

#include "corvina/Source/Models/WsPreferences.h"
#include "platform/base/Log.h"
#include "platform/model/files/PropertyListFile.h"

namespace {

// Indexed by the colour type, so the order must match objectColors, channelColors, labelColors.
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
    // Called only once the size is known to be at least 4, as the index is not checked here.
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
    if (colors.size() > customColorTag)
        colors.resize(customColorTag);  // the tags from there on mean other things
    // An empty result is not cached, so the next call tries the file again. Types out of range
    // also leave here, before the cache is indexed with them.
    if (colors.isEmpty()) {
        logText("Color plist not opened");
        return {QColor()};
    }
    return lists[size_t(type)] = colors;
}

int WsColorSource::tagForColorWithType(const QColor& color, int type)
{
    // An invalid colour would otherwise match a separator and get its position as a tag.
    const auto index = color.isValid() ? menuColorsForType(type).lastIndexOf(color) : -1;
    return index < 0 ? customColorTag : int(index);
}

QColor WsColorSource::objectColorFrom(const QVariant& stored)
{
    // Worked out at the first call and then kept for the whole run.
    static const auto byDefault = defaultColorForType(objectColors);
    const auto color = stored.value<QColor>();
    return color.isValid() ? color : byDefault;
}

QColor WsColorSource::defaultColorForType(int type)
{
    const auto colors = menuColorsForType(type);
    // A position beyond the end of the list gives an invalid colour, which leads to the first
    // valid preset, and without one to light grey.
    if (const auto color = colors.value(type == labelColors ? 18 : 0); color.isValid())
        return color;
    const auto first = std::ranges::find_if(colors, &QColor::isValid);
    return first != colors.end() ? *first : QColor(Qt::lightGray);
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
    // A grey has a hue of -1, which is raised to 0. The shift is at most 15 degrees for amounts
    // from -1 to 1.
    hue = std::max(hue, 0.0F) + amount * (hue > 0.5F ? -1 : 1) / 24;
    // Moves the value part of the way to 1, or to 0 for a negative amount: 0.5 becomes 0.9 or 0.1,
    // but for a grey only 0.7 or 0.3.
    value += amount * (amount < 0 ? value : 1 - value) / (isGrey ? 2.5F : 1.25F);
    // A grey must stay without saturation, or it would turn reddish from its hue of 0.
    if (!isGrey)
        saturation += amount * (1 - saturation) * 0.5F;
    const auto within = [](float part) { return std::clamp(part, 0.0F, 1.0F); };
    return QColor::fromHsvF(within(hue), within(saturation), within(value));
}
