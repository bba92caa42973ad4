// File dialogs that show packages (documents that are folders on disk) as files. Main thread only.
#pragma once

#include <QString>
#include <QStringList>
#include <functional>
#include <optional>

class QWidget;

struct PackageType {
    QString extension;   // "concert"
    QString name;        // "Concert"
    QString pluralName;  // "Concerts"
    QString picture;     // icon name for Picture::named(); empty: the default file icon
    QStringList otherExtensions = {};  // further extensions that can be opened
};

// Asks the user to choose a package of that type. Returns its path, or an empty string if cancelled. `action` replaces
// the button title "Open".
QString askForPackage(
    const QString& title, const QString& folder, const PackageType& type, const QString& action = {});

// Options for save dialogs.
struct SavePanelOptions {
    QWidget* view = nullptr;  // extra widget below the fields; owned by the caller
    // Called with the path that the user has confirmed. Returns the path to use, or nullopt to keep the dialog open.
    std::function<std::optional<QString>(const QString& path)> accept = {};
    QString action = {};  // replaces the button title "Save"
};

// Asks where to save a package. Returns the path with extension, or an empty string if cancelled. Starts with the name
// and folder of `path`, and asks before overwriting.
QString askWhereToSavePackage(
    const QString& title, const QString& path, const PackageType& type, const SavePanelOptions& options = {});

// Like askWhereToSavePackage(), for a regular file. `typeName` is plural: "Settings".
QString askWhereToSaveFile(
    QWidget* parent, const QString& title, const QString& path, const QString& typeName, const QString& extension);
