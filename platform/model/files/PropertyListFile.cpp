#include "platform/model/files/PropertyListFile.h"

#include <QFile>
#include <QFileInfo>

#include "platform/model/archives/PropertyList.h"

QVariant readPropertyListFile(const QString& path, QString* error)
{
    QFile file(path);
    const bool isPipe = QFileInfo::exists(path) && !QFileInfo(path).isFile();  // would wait for a writer
    if (!isPipe && file.open(QFile::ReadOnly))
        return readPropertyList(file.readAll(), error);
    if (error)
        *error = isPipe ? QStringLiteral("not a file") : file.errorString();
    return {};
}

QVariant readPropertyListFile(const std::filesystem::path& path, QString* error)
{
    return readPropertyListFile(QFile::decodeName(path.c_str()), error);
}
