// Prevents a second instance of a program for the same user: it passes its files to the first instance and exits.
//
//     SingleProgram single(settingsFile);
//     if (single.handOver(files))
//         return 0;
//     single.listen([](const QStringList& files) { open(files); });
//
// Main thread only.
#pragma once

#include <QLockFile>
#include <QStringList>
#include <chrono>
#include <functional>
#include <memory>

class QLocalServer;
class QLocalSocket;

class SingleProgram {
public:
    // Instances with the same `purpose` exclude each other.
    explicit SingleProgram(const QString& purpose);
    ~SingleProgram();

    // Returns true if another instance is running and has accepted the files. If it does not respond within `patience`,
    // returns false and doesAnotherHang() is true: ask the user whether to start anyway.
    bool handOver(const QStringList& files, std::chrono::milliseconds patience = std::chrono::seconds(10));
    bool doesAnotherHang() const { return m_doesAnotherHang; }
    // Calls `take` with the files of each later instance; the list may be empty.
    void listen(std::function<void(const QStringList& files)> take);

private:
    void answer(QLocalSocket& caller);

    const QString m_name;  // socket path, in a folder that only this user can access
    QLockFile m_lock;
    bool m_doesAnotherHang = false;
    std::unique_ptr<QLocalServer> m_server;
    std::function<void(const QStringList&)> m_take;
};
