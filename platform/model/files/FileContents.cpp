#include "platform/model/files/FileContents.h"

#include <QFile>
#include <span>

#include "platform/base/Links.h"
#include "platform/base/OpenFile.h"
#include "platform/base/ReadFile.h"

std::optional<QByteArray> contentsOfFile(const QString& path, qint64 mostBytes, std::error_code* error)
{
    const std::filesystem::path place(QFile::encodeName(path).toStdString());
    const auto found = followLinks(place, LinkUse::Read);
    if (found.error == std::errc::operation_not_permitted) {
        if (error)
            *error = found.error;
        return std::nullopt;
    }
    return contentsOfFile(found.item.isOpen() ? pathOf(found.item) : place, mostBytes, error);
}

std::optional<QByteArray> contentsOfFile(const std::filesystem::path& path, qint64 mostBytes, std::error_code* error)
{
    QByteArray contents;
    const auto problem = readFile(path, size_t(mostBytes), [&](size_t size) {
        contents.resize(qsizetype(size));
        return std::span(reinterpret_cast<uint8_t*>(contents.data()), size);
    });
    if (error)
        *error = problem;
    return problem ? std::nullopt : std::optional(std::move(contents));
}
