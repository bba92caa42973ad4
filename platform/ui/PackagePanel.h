// File panels for documents that are folders on the disk: the user sees and chooses them like files. Main thread only.
#pragma once

#include <QString>

// The path of the folder `*.extension` that the user chooses; empty when he cancels.
QString askForPackage(const QString& title, const QString& folder, const QString& extension);

// Where to save one, with the extension; empty when the user cancels. Begins with the name and folder of `path`, and
// asks before something would be replaced.
QString askWhereToSavePackage(const QString& title, const QString& path, const QString& extension);
