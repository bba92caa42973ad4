#include "platform/model/files/PropertyListFile.h"

#include <QFile>

#include "platform/model/archives/PropertyList.h"
#include "platform/model/files/FileContents.h"

constexpr qint64 largestList = 256 << 20;  // in bytes

QVariant readPropertyListFile(const QString& path, QString* error)
{
    std::error_code problem;
    if (const auto contents = contentsOfFile(path, largestList, &problem))
        return readPropertyList(*contents, error);
    if (error)
        *error = QString::fromStdString(problem.message());
    return {};
}

QVariant readPropertyListFile(const std::filesystem::path& path, QString* error)
{
    return readPropertyListFile(QFile::decodeName(path.c_str()), error);
}
