// Asks where to save a file of one type. Main thread only.
#pragma once

#include <QString>

class QWidget;

// The path, which always ends in the extension: "Pad 2.5" becomes "Pad 2.5.cst". Empty when the user cancels. Begins
// with the name and folder of `path`, and asks before a file would be replaced. `typeName` is the plural: "Settings".
QString askWhereToSaveFile(
    QWidget* parent, const QString& title, const QString& path, const QString& typeName, const QString& extension);
