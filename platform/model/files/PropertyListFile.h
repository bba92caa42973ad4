// Property lists on the disk. From any thread.
#pragma once

#include <QString>
#include <QVariant>
#include <filesystem>

// The value in a file; invalid, with the reason in `error`, when there is no such file, when it cannot be read, or when
// it is damaged.
QVariant readPropertyListFile(const QString& path, QString* error = nullptr);
QVariant readPropertyListFile(const std::filesystem::path& path, QString* error = nullptr);
