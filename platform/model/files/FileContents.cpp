/*
 * Reads a whole file into a QByteArray by lending the array's memory to readFile(); the QString
 * overload only encodes the path.
 */
#include "platform/model/files/FileContents.h"

#include <QFile>
#include <span>

#include "platform/base/ReadFile.h"

std::optional<QByteArray> contentsOfFile(const QString& path, qint64 mostBytes, std::error_code* error)
{
    return contentsOfFile(std::filesystem::path(QFile::encodeName(path).toStdString()), mostBytes, error);
}

std::optional<QByteArray> contentsOfFile(const std::filesystem::path& path, qint64 mostBytes, std::error_code* error)
{
    QByteArray contents;
    // `mostBytes` must not be negative: as size_t, -1 would become the largest limit.
    const auto problem = readFile(path, size_t(mostBytes), [&](size_t size) {
        contents.resize(qsizetype(size));
        return std::span(reinterpret_cast<uint8_t*>(contents.data()), size);
    });
    // Success also overwrites the caller's earlier error.
    if (error)
        *error = problem;
    return problem ? std::nullopt : std::optional(std::move(contents));
}
