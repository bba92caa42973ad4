/*
 * Passes each QString as UTF-8 through the std::string function of the same name and converts the
 * result back.
 */
#include "platform/model/values/InOneLine.h"

#include <QDir>
#include <QFileInfo>

#include "platform/base/InOneLine.h"

QString inOneLine(const QString& name) { return QString::fromStdString(inOneLine(name.toStdString())); }

QString nameInText(const QString& name) { return QString::fromStdString(nameInText(name.toStdString())); }

// cleanPath() removes a trailing slash, after which fileName() would be empty: "/a/b/" gives "b".
QString fileNameInText(const QString& path) { return nameInText(QFileInfo(QDir::cleanPath(path)).fileName()); }
