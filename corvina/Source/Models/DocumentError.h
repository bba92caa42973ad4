// Why a concert could not be opened or saved, in the words that the user reads.
#pragma once

#include <QString>
#include <functional>
#include <memory>
#include <optional>

class FileWrapper;

struct DocumentError {
    QString message;
    QString suggestion;  // what to do about it; may be empty

    // Without a message there is nothing to tell: the user has chosen so.
    explicit operator bool() const { return !message.isEmpty(); }
    // Shows it until the user has read it.
    void present() const;
};

// Why an operation on files failed: a FileStatus in words.
QString textForFileStatus(int status);

// Writes the package that `make` returns. Returns why that failed, or nullopt on success.
std::optional<QString> writePackage(const QString& path, const std::function<std::shared_ptr<FileWrapper>()>& make);
