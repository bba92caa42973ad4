// File panels for documents that are folders on the disk: the user sees and chooses them like files. Main thread only.
#pragma once

#include <QString>

struct PackageType {
    QString extension;   // "concert"
    QString name;        // "Concert"
    QString pluralName;  // "Concerts"
    QString picture;     // the name of its icon, for Picture::named()
};

// The path of the package that the user chooses among folders and packages of that type; empty when cancelled.
QString askForPackage(const QString& title, const QString& folder, const PackageType& type);

// Where to save one, with the extension; empty when the user cancels. Begins with the name and folder of `path`, and
// asks before something would be replaced.
QString askWhereToSavePackage(const QString& title, const QString& path, const PackageType& type);
