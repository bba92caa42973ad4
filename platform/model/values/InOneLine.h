// The functions of platform/base/InOneLine.h for QString.
#pragma once

#include <QString>

QString inOneLine(const QString& name);
QString nameInText(const QString& name);
// For the file or folder at `path`, without the folders above it.
QString fileNameInText(const QString& path);
