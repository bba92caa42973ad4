// The image files that the user gives to pictures and plates. Main thread.
#pragma once

#include <QByteArray>
#include <QCoreApplication>
#include <QVariant>
#include <optional>

class PictureFiles {
    Q_DECLARE_TR_FUNCTIONS(PictureFiles)
public:
    static bool hasAllowedType(const QString& path);
    // Asks the user for a file and returns its path; empty if cancelled, or if the patch has changed meanwhile. With
    // `orPlate` the user can also choose the package of a plate.
    static QString ask(const QString& folder, bool orPlate = false);
    // The bytes of the file. Returns nullopt after an alert if the file cannot be read or is not a picture.
    static std::optional<QByteArray> read(const QString& path);

    // Converts the bytes to the value that a node stores; invalid if they are empty. Equal bytes that are already in
    // use are shared, to save memory.
    static QVariant settingForData(const QByteArray& data);
    // Empty for a setting of another type.
    static QByteArray dataOfSetting(const QVariant& setting)
    {
        return setting.typeId() == QMetaType::QByteArray ? setting.toByteArray() : QByteArray();
    }
};
