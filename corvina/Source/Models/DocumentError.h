// Why a concert could not be opened or saved, in words for the user. presentError() shows it.
#pragma once

#include <QString>
#include <functional>
#include <memory>
#include <optional>
#include <system_error>

class FileWrapper;

struct DocumentError {
    QString message;
    QString suggestion;      // what to do about it; may be empty
    bool isPartial = false;  // the concert was saved, but not all that belongs to it, such as a recorded loop

    // An empty message means that there is no error to show, for example because the user has cancelled.
    explicit operator bool() const { return !message.isEmpty(); }
};

// The text for a FileStatus: why an operation on files failed.
QString textForFileStatus(int status);

// Why FileWrapper::write() has failed, from its result and the path that it could not copy.
QString textForFailedWrite(std::error_code problem, const QString& failed);

// Writes the package that `make` returns. What it replaces goes to the trash. Returns the reason for a failure, or
// nullopt on success.
std::optional<QString> writePackage(const QString& path, const std::function<std::shared_ptr<FileWrapper>()>& make);
