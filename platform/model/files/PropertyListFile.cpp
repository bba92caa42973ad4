/*
 * Loads a whole file, up to a size limit, and parses it as a property list. If reading fails, the
 * reason comes from the system's error code instead of the parser.
 */
#include "platform/model/files/PropertyListFile.h"

#include <QFile>

#include "platform/base/LargestSizes.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/model/files/FileContents.h"

QVariant readPropertyListFile(const QString& path, QString* error)
{
    std::error_code problem;
    if (const auto contents = contentsOfFile(path, largest::archive, &problem))
        return readPropertyList(*contents, error);
    if (error)
        *error = QString::fromStdString(problem.message());
    return {};
}

QVariant readPropertyListFile(const std::filesystem::path& path, QString* error)
{
    return readPropertyListFile(QFile::decodeName(path.c_str()), error);
}

QVariant readSmallPropertyListFile(const QString& path)
{
    // The limit is 1,048,576 bytes. A file that cannot be read goes to the parser as empty data,
    // so the caller gets no reason.
    return readPropertyList(contentsOfFile(path, 1 << 20).value_or(QByteArray()));
}
