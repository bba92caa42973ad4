// Names for texts and titles.
#pragma once

#include <QString>

// Line feeds, which file names can contain, and other control characters become spaces, or vanish if they turn the
// direction of writing.
QString inOneLine(QString name);

// A name that somebody else may have chosen, for a sentence of the program: longer, in several lines or with quotes, it
// could read like a sentence of its own.
QString nameInText(const QString& name);
// The same for the file or folder at `path`, without the folders above it.
QString fileNameInText(const QString& path);
