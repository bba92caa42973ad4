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
    // The path that the user chooses; empty when cancelled. With `orPlate` it can be that of a plate's package.
    static QString ask(const QString& folder, bool orPlate = false);
    // The bytes of the file. None, after an alert, when it cannot be read or is no picture.
    static std::optional<QByteArray> read(const QString& path);

    // The bytes as a node stores them: none when empty, and in one block of memory with equal ones that are in use.
    static QVariant settingForData(const QByteArray& data);
    // Empty for a setting of another type.
    static QByteArray dataOfSetting(const QVariant& setting)
    {
        return setting.typeId() == QMetaType::QByteArray ? setting.toByteArray() : QByteArray();
    }
};
