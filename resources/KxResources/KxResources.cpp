/*
 * Finds pictures by name in a folder that is listed once, in the constructor, and cuts image
 * strips into their frames. A table of strips decides which way a name goes: those in it are given
 * out frame by frame, the others whole. Frames are cut when first asked for and then kept. The
 * free functions at the end pass names on to one object for the program's own folder, except for
 * cropping, which works on the picture it is given.
 */
#include "resources/KxResources/KxResources.h"

#include <QDir>
#include <QPainter>
#include <algorithm>
#include <array>
#include <cmath>

#include "platform/base/Folders.h"
#include "platform/base/Log.h"

namespace {

constexpr KxResources::Strip stripTable[] {
    {"PAA_Prefs_ToolbarIcons", 22, 22, false},
    {"Volume_Btn", 18, 18},
    {"EditorHdr_btn_glyphs", 38, 25},
    {"Toolbox_small", 22, 17},
    {"Toolbox_big", 18, 18},
    {"Checkbox_raised", 14, 14},
    {"Checkbox_dark", 14, 14},
    {"Checkbox_light", 14, 14},
    {"PullDown_raised", 19, 17},
    {"PullDown_light", 19, 17},
    {"PullDown_dark", 19, 17},
    {"Lock", 17, 11},
    {"ModeSwitcher_btn_glyphs", 38, 25},
    {"CurlyBracket", 8, 3},
    {"ScoreAlignment", 15, 11},
    {"SquaredBracket", 8, 3},
    {"RegionNotes", 6, 7},
    {"Score_SongSettingGlyphs", 34, 19},
};

const KxResources::Strip* stripNamed(const QString& name)
{
    const auto* found = std::ranges::find(stripTable, name, &KxResources::Strip::name);
    return found == std::end(stripTable) ? nullptr : found;
}

}  // namespace

std::span<const KxResources::Strip> KxResources::strips()
{
    return stripTable;
}

KxResources& KxResources::shared()
{
    static KxResources ofProgram(QString::fromStdString((resourceFolder() / "pictures").string()));
    return ofProgram;
}

KxResources::KxResources(const QString& folder)
{
    // File types in order of preference.
    static constexpr std::array kinds {"tiff", "tif", "psd"};
    // Types that are not listed get rank 3 and come last. Case matters, so a suffix in capitals
    // counts as not listed.
    const auto rank = [](const QFileInfo& file) { return std::ranges::find(kinds, file.suffix()) - kinds.begin(); };
    auto files = QDir(folder).entryInfoList(QDir::Files, QDir::Name);
    std::ranges::stable_sort(files, {}, rank);
    for (const auto& file : files) {
        const auto name = file.completeBaseName();
        if (name.endsWith("@2x") || name.endsWith("@3x"))
            continue;  // high-resolution version of the same picture
        m_names.append(name);
        // The files are sorted by preference, so the first of a name wins: Knob.tiff keeps its
        // place when Knob.png follows.
        if (!m_paths.contains(name))
            m_paths.insert(name, file.filePath());
    }
}

Picture KxResources::image(const QString& name)
{
    const auto file = m_paths.constFind(name);
    return file == m_paths.constEnd() || stripNamed(name) ? Picture() : Picture::file(*file);
}

Picture KxResources::image(const QString& name, int index)
{
    const auto* strip = stripNamed(name);
    const auto file = m_paths.constFind(name);
    if (!strip || file == m_paths.constEnd())
        return {};
    const auto whole = Picture::file(*file);
    const auto size = whole.size();
    auto& frames = m_frames[name];
    // Only whole frames count: a height of 8 with frames of 3 gives 2. While the picture keeps its
    // size, later calls change nothing here, and the frames already cut stay.
    frames.resize(strip->isVertical ? size.height() / strip->height : size.width() / strip->width);
    if (index < 0 || index >= frames.size())
        return {};
    if (auto& frame = frames[index]; !frame) {
        // Rows are counted from the lower edge: if the height is not a multiple of the frame height, the remainder is
        // at the top.
        const int x = strip->isVertical ? 0 : strip->width * index;
        // Includes the frame's own row. With 2 frames of 3 lines in a height of 8, index 0 starts
        // at 8 - 3 * 2 = 2, and index 1 at 8 - 3 = 5.
        const int rowsBelow = strip->isVertical ? int(frames.size()) - index : 1;
        frame = whole.cut(QRect(x, size.height() - strip->height * rowsBelow, strip->width, strip->height));
    }
    return frames[index];
}

Picture PelionImageFromName(const QString& name)
{
    return KxResources::shared().image(name);
}

Picture PelionImageFromNameIndexed(const QString& name, int index)
{
    return KxResources::shared().image(name, index);
}

Picture PelionImageWithCroppedImage(const Picture& image, double insetX, double insetY)
{
    // Each inset counts twice: 2 and 1 leave 16x8 of 20x10, whereas 5 and 5 leave no height.
    const QRectF source = QRectF(QPointF(), image.size()).adjusted(insetX, insetY, -insetX, -insetY);
    if (source.width() <= 0 || source.height() <= 0) {
        logText("PelionImageWithCroppedImage called with crop-values larger than original image size!");
        return {};
    }
    return Picture::drawn(source.size().toSize(), [image, source](QPainter& painter) {
        image.draw(painter, QRectF(QPointF(), source.size()), source);
    });
}

QStringList PelionImageNames()
{
    return KxResources::shared().names();
}

QString PelionImagePathFromName(const QString& name)
{
    return KxResources::shared().path(name);
}
