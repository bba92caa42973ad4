// readFile() for code that uses Qt's types. It can read files of strangers: what is no file, and what has more than
// `mostBytes`, is refused. Not real-time safe.
#pragma once

#include <QByteArray>
#include <QString>
#include <limits>
#include <optional>
#include <system_error>

constexpr qint64 anyFileSize = std::numeric_limits<qint64>::max();

std::optional<QByteArray> contentsOfFile(
    const QString& path, qint64 mostBytes = anyFileSize, std::error_code* error = nullptr);
