// File panels. Documents that are folders on the disk are seen and chosen like files. Main thread only.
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
    QString picture;     // the name of its icon, for Picture::named(); empty for an ordinary file's
    QStringList otherExtensions = {};  // that are opened, too
};

// The path of the package that the user chooses among folders and packages of that type; empty when cancelled. `action`
// is the title of the button, when it is not "Open".
QString askForPackage(
    const QString& title, const QString& folder, const PackageType& type, const QString& action = {});

// What a caller adds to the panel that asks where to save.
struct SavePanelOptions {
    QWidget* view = nullptr;  // shown below the fields; the caller's
    // Gets the path that the user has confirmed. Returns another one that it has settled with the user, or the same; or
    // nothing, which keeps the panel open.
    std::function<std::optional<QString>(const QString& path)> accept = {};
    QString action = {};  // the title of the button, when it is not "Save"
};

// Where to save one, with the extension; empty when the user cancels. Begins with the name and folder of `path`, and
// asks before something would be replaced.
QString askWhereToSavePackage(
    const QString& title, const QString& path, const PackageType& type, const SavePanelOptions& options = {});

// The same for an ordinary file. `typeName` is the plural: "Settings".
QString askWhereToSaveFile(
    QWidget* parent, const QString& title, const QString& path, const QString& typeName, const QString& extension);
