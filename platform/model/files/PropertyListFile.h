// Reads and writes property list files. Thread-safe.
#pragma once

#include <QString>
#include <QVariant>
#include <filesystem>

// Returns an invalid QVariant, with the reason in `error`, if the file is missing, unreadable or damaged.
QVariant readPropertyListFile(const QString& path, QString* error = nullptr);
QVariant readPropertyListFile(const std::filesystem::path& path, QString* error = nullptr);
// For the lists that a concert can bring with it, such as colors: invalid if the file has more than 1 MB.
QVariant readSmallPropertyListFile(const QString& path);
