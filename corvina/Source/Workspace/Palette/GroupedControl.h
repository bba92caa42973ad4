// Grouped controls on the disk: groups of screen controls that the palette offers as one. Each is a folder "NAME.mob"
// with the copy of the group ("Object.mobData"), a picture ("Icon.tiff") and a property list ("Info.plist"). The user's
// own can be edited; others come with the program, or are installed for all users.
//
// Main thread. New contents replace the old ones only when they are completely written: after an error nothing has
// changed.
#pragma once

#include <QImage>
#include <QVariantMap>
#include <optional>
#include <system_error>

struct GroupedControl {
    static constexpr const char* folderName = "Corvina Grouped Controls";
    static QString userFolder();
    static QStringList factoryFolders();
    // The grouped controls in a folder. Those that cannot be read are added to `damaged`, and the reason is logged.
    static QList<GroupedControl> inFolder(const QString& folder, bool isFactory, QStringList* damaged = nullptr);

    // Creates a grouped control from the copy of a group. Appends a number if the name is taken.
    [[nodiscard]] static std::error_code write(
        const QByteArray& copy, const QImage& icon, QString& name, const QString& folder = userFolder());
    // Renames the file to `name`, or as close to it as file names can be, and sets `path` to the new path.
    [[nodiscard]] static std::error_code rename(QString& path, const QString& name);
    [[nodiscard]] static std::error_code setDescription(const QString& path, const QString& description);
    [[nodiscard]] static std::error_code setIcon(const QString& path, const QImage& icon);
    // False if that fails, or if something else has its name by now.
    [[nodiscard]] static bool moveToTrash(const QString& path);

    QString path;
    QString displayName;  // only if it differs from the file's name; else null
    QString description;
    QImage icon;
    // The data for a drag onto the stage.
    QVariantMap creation;

    // The file's name.
    QString label() const;
};
