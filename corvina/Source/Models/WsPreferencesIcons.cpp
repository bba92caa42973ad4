/*
 * Collects the pictures in the "Images" folders into one list and translates between an icon's
 * position, path and number. The list is kept between calls and read again when the folder of the
 * open concert changes, so positions hold only for the current concert, while numbers come from
 * file names. Lookups end in icons() or in a search for a file name. A failed lookup gives -1,
 * which the functions that take a position accept.
 */
#include <QCoreApplication>
#include <QFileInfo>
#include <algorithm>
#include <utility>

#include "corvina/Source/Foundation/WsStringAdditions.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "platform/base/FilesBelow.h"
#include "platform/model/application/PictureFormats.h"

namespace {

constexpr const char* imageFolder = "Images";
constexpr const char* noIcon = "0.png";

QString fileNameOf(const QString& path) { return QFileInfo(path).fileName(); }

QStringList imagesIn(const QString& folder)
{
    QStringList names;
    std::error_code gone;
    for (const auto& item : visibleItemsIn(folder.toStdString())) {
        const auto name = QString::fromStdString(item.path().filename());
        // The suffix is compared in lower case, so "7.PNG" is found, too. With the error code, an
        // item that vanishes meanwhile is skipped instead of raising an exception.
        if (pictureFormats().contains(QFileInfo(name).suffix().toLower().toUtf8()) && item.is_regular_file(gone))
            names.append(name);
    }
    std::ranges::sort(names, [](const QString& a, const QString& b) { return numericCompare(a, b) < 0; });
    return names;
}

std::vector<WsPreferences::Icon> findIcons()
{
    std::vector<WsPreferences::Icon> icons;
    for (const auto& folder :
        WsPreferences::buildSupportFolderListWithDocumentCreateUserFolder(imageFolder, true, false)) {
        // Sorting is done within each folder, and the folders stay in order of priority. The same
        // file name in two folders gives two entries.
        for (const auto& name : imagesIn(folder)) {
            const auto title = name == noIcon ? QCoreApplication::translate("WsPreferences", "No Icon") : QString();
            icons.push_back({folder + "/" + name, title});
        }
    }
    return icons;
}

}  // namespace

QString WsPreferences::getImagePath(const QString& fileName)
{
    return getSupportFileInFolderWithDocument(fileName, imageFolder, true);
}

QString WsPreferences::getImagePathForIconID(int iconID)
{
    return getImagePath(QStringLiteral("%1.png").arg(std::max(iconID, 0)));
}

const std::vector<WsPreferences::Icon>& WsPreferences::icons()
{
    static std::vector<Icon> icons;
    static QString concert;
    // exchange() stands first so that it always runs and remembers the concert. An empty list is
    // searched for again on each call. A new search replaces the contents, so don't keep
    // references to icons across a change of concert.
    if (const auto open = concertFolder(); std::exchange(concert, open) != open || icons.empty())
        icons = findIcons();
    return icons;
}

QStringList WsPreferences::iconPaths()
{
    QStringList paths;
    for (const auto& icon : icons())
        paths.append(icon.path);
    return paths;
}

QString WsPreferences::iconPathAtIndex(qsizetype index)
{
    return index >= 0 && index < qsizetype(icons().size()) ? icons()[size_t(index)].path : QString();
}

Picture WsPreferences::iconAtIndex(qsizetype index)
{
    const auto path = iconPathAtIndex(index);
    return path.isEmpty() ? Picture() : Picture::file(path);
}

int WsPreferences::iconIDAtIndex(qsizetype index) { return iconIDForPath(iconPathAtIndex(index)); }

int WsPreferences::iconIDForPath(const QString& path)
{
    const auto name = QFileInfo(path).completeBaseName();
    // Only the leading digits count: "12b.png" gives 12. "piano.png" has none and gives 0, as does
    // an empty path.
    const auto end = std::ranges::find_if_not(name, [](QChar character) { return character.isDigit(); });
    return name.first(end - name.begin()).toInt();
}

qsizetype WsPreferences::indexOfIconWithPath(const QString& path)
{
    const auto indexOf = [](const QString& wanted) {
        const auto found = std::ranges::find(icons(), wanted, &Icon::path);
        return found == icons().end() ? -1 : found - icons().begin();
    };
    // The exact path is tried first, then the file that a support folder has under the same name:
    // "/elsewhere/7.png" leads to the local 7.png. If there is none, the empty path matches no
    // icon and the result is -1.
    const auto index = indexOf(path);
    return index >= 0 ? index : indexOf(getImagePath(fileNameOf(path)));
}

qsizetype WsPreferences::indexOfIconWithID(int iconID) { return indexOfIconWithPath(getImagePathForIconID(iconID)); }

Picture WsPreferences::iconForPath(const QString& path)
{
    return iconAtIndex(indexOfIconWithPath(path));
}
