// readFile() for code that uses Qt's types. Safe for untrusted files: refuses what openFile() refuses, and files larger
// than `mostBytes`. Not real-time safe.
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
