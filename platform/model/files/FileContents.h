// readFile() for code that uses Qt's types. Safe for untrusted files: fails for anything but regular files, and for
// files larger than `mostBytes`. A QString is a path as the user or a concert names it: links on the way are followed
// as Links.h says, so that nobody can have a private picture of the user's shown, and saved where he reads it. Not
// real-time safe.
#pragma once

#include <QByteArray>
#include <QString>
#include <filesystem>
#include <limits>
#include <optional>
#include <system_error>

constexpr qint64 anyFileSize = std::numeric_limits<qint64>::max();

std::optional<QByteArray> contentsOfFile(
    const QString& path, qint64 mostBytes = anyFileSize, std::error_code* error = nullptr);
std::optional<QByteArray> contentsOfFile(
    const std::filesystem::path& path, qint64 mostBytes = anyFileSize, std::error_code* error = nullptr);
