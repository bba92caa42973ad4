/*
 * Finds the preset colours of each type in property list files, picks defaults from them, and
 * computes shades of a given colour. menuColorsForType() keeps the lists in statics without a lock
 * until the concert folder changes. On the main thread, defaultColorForType() also copies its
 * result to an atomic for the other threads, which see the initial grey until it has run there for
 * that type.
 */
#include "corvina/Source/Foundation/WsColorSource.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <utility>

#include "corvina/Source/Models/WsPreferences.h"
#include "platform/base/Log.h"
#include "platform/model/application/RunOnMainThread.h"
#include "platform/model/files/PropertyListFile.h"

namespace {

// Indexed by colour type, so the order must match the enum in the header. The size also sets the
// range that isType() accepts.
constexpr std::array presetFiles {"DefaultObjectColors.plist", "DefaultColors.plist", "DefaultObjectLabelColors.plist"};

bool isType(int type) { return type >= 0 && type < int(presetFiles.size()); }

// Default colours for threads other than the main thread, which must not read the files of the open concert.
constexpr quint64 grey = QRgba64::fromRgba(192, 192, 192, 255);
std::array<std::atomic<quint64>, presetFiles.size()> defaultColors {grey, grey, grey};

// Anything but a list of four numbers is a separator.
QColor colorOf(const QVariant& preset)
{
    const auto parts = preset.toList();
    // Indexes without a check, so it may run only once the list is known to have four parts.
    const auto part = [&](int index) { return std::clamp(parts[index].toFloat(), 0.0F, 1.0F); };
    return parts.size() < 4 ? QColor() : QColor::fromRgbF(part(0), part(1), part(2), part(3));
}

// Empty if the file has no color. Tags from customColorTag on have other meanings.
QList<QColor> colorsIn(const QString& file)
{
    QList<QColor> colors;
    for (const auto& preset : readSmallPropertyListFile(file).toList().mid(0, WsColorSource::customColorTag))
        colors << colorOf(preset);
    // A file with nothing but separators counts as empty, so that findColors() goes on to the next
    // one.
    return std::ranges::any_of(colors, &QColor::isValid) ? colors : QList<QColor>();
}

// Those of the concert, or else the user's own, or those that come with the program.
QList<QColor> findColors(const QString& fileName)
{
    for (const auto& file : WsPreferences::findSupportFileWithDocument(fileName, true))
        if (const auto colors = colorsIn(file); !colors.isEmpty())
            return colors;
    logText("Color plist not opened");
    // One separator, not an empty list: menuColorsForType() would take an empty one as not yet
    // read and search the files at each call.
    return {QColor()};
}

}  // namespace

QList<QColor> WsColorSource::menuColorsForType(int type)
{
    static std::array<QList<QColor>, presetFiles.size()> lists;
    static QString concert;
    // exchange() stores the new folder and returns the old one, so the lists are dropped once per
    // change.
    if (const auto open = WsPreferences::concertFolder(); std::exchange(concert, open) != open)
        lists = {};
    if (!isType(type))
        return findColors({});
    auto& colors = lists[size_t(type)];
    if (colors.isEmpty())
        colors = findColors(presetFiles[size_t(type)]);
    return colors;
}

int WsColorSource::tagForColorWithType(const QColor& color, int type)
{
    // An invalid colour would equal a separator and yield its index.
    const auto index = color.isValid() ? menuColorsForType(type).lastIndexOf(color) : -1;
    return index < 0 ? customColorTag : int(index);
}

QColor WsColorSource::objectColorFrom(const QVariant& stored)
{
    const auto color = stored.value<QColor>();
    return color.isValid() ? color : defaultColorForType(objectColors);
}

QColor WsColorSource::defaultColorForType(int type)
{
    if (isType(type) && !isMainThread())
        return QColor::fromRgba64(QRgba64::fromRgba64(defaultColors[size_t(type)]));
    const auto colors = menuColorsForType(type);
    // Past the end, value() gives an invalid colour. A label list of 18 entries or fewer thus
    // falls back to its first valid colour.
    auto color = colors.value(type == labelColors ? 18 : 0);
    if (const auto first = std::ranges::find_if(colors, &QColor::isValid); !color.isValid())
        color = first != colors.end() ? *first : QColor(Qt::lightGray);
    if (isType(type))
        defaultColors[size_t(type)] = color.rgba64();
    return color;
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
    // Qt reports hue -1 for a grey, hence the max(). With amount 1, hues up to 0.5 rise by 15
    // degrees and higher ones fall.
    hue = std::max(hue, 0.0F) + amount * (hue > 0.5F ? -1 : 1) / 24;
    // With amount 1, a value of 0.5 rises to 0.9, or to 0.7 for a grey; with -1 it falls to 0.1 or
    // 0.3.
    value += amount * (amount < 0 ? value : 1 - value) / (isGrey ? 2.5F : 1.25F);
    // A grey must keep saturation 0, or its hue of 0 would tint it red.
    if (!isGrey)
        saturation += amount * (1 - saturation) * 0.5F;
    // Needed for a saturation of 0.2 with amount -1, for example, which comes to -0.2.
    const auto within = [](float part) { return std::clamp(part, 0.0F, 1.0F); };
    return QColor::fromHsvF(within(hue), within(saturation), within(value));
}
