/*
 * Looks for a picture in the Images folder of three places in turn and takes the first regular
 * file. Icons are found by the same search, with their number as the file name.
 */
#include "corvina/Source/Controllers/WsPreferences.h"

#include <algorithm>

#include "platform/base/Folders.h"

QString WsPreferences::getImagePath(const QString& fileName)
{
    const std::filesystem::path folders[] = {
        applicationSupportFolder(Domain::User) / "Pelion",
        applicationSupportFolder(Domain::Machine) / "Pelion",
        resourceFolder(),
    };
    for (const auto& folder : folders) {
        const auto path = folder / "Images" / fileName.toStdString();
        // With an error code, a folder that cannot be read counts as a miss and does not throw.
        if (std::error_code error; std::filesystem::is_regular_file(path, error))
            return QString::fromStdString(path.string());
    }
    return {};
}

QString WsPreferences::getImagePathForIconID(int iconID)
{
    // Negative numbers are treated as 0, so -3 asks for 0.png.
    return getImagePath(QStringLiteral("%1.png").arg(std::max(iconID, 0)));
}
