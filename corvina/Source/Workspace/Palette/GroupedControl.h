// Grouped controls on the disk: groups of screen controls that the palette offers as one. Each is a folder "NAME.mob"
// with the copy of the group ("Object.mobData"), a picture ("Icon.tiff") and a property list ("Info.plist"). Those of
// the user can be edited; others come with the program, or are there for all users.
//
// Main thread. What is written stands beside the old until it is whole; an error means that nothing has changed.
#pragma once

#include <QImage>
#include <QVariantMap>
#include <optional>
#include <system_error>

struct GroupedControl {
    static constexpr const char* folderName = "Corvina Grouped Controls";
    static QString userFolder();
    static QStringList factoryFolders();
    // Those in a folder that can be read. The others are added to `damaged`, and the log says why.
    static QList<GroupedControl> inFolder(const QString& folder, bool isFactory, QStringList* damaged = nullptr);

    // Makes one of the copy of a group. The name gets a number when it is taken.
    [[nodiscard]] static std::error_code write(
        const QByteArray& copy, const QImage& icon, QString& name, const QString& folder = userFolder());
    // Names it after the text, or as close as files can be, and returns where it is then.
    [[nodiscard]] static std::error_code rename(QString& path, const QString& name);
    [[nodiscard]] static std::error_code setDescription(const QString& path, const QString& description);
    [[nodiscard]] static std::error_code setIcon(const QString& path, const QImage& icon);

    QString path;
    QString displayName;  // where it differs from the file's name; else null
    QString description;
    QImage icon;
    // What a drag onto the stage carries.
    QVariantMap creation;

    // The file's name.
    QString label() const;
};
