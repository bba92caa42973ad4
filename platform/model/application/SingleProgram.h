// Keeps a program from running twice for the same user: a second start hands its files to the first and ends.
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
    // Starts with the same `purpose` count as one program.
    explicit SingleProgram(const QString& purpose);
    ~SingleProgram();

    // True when another one runs and has taken the files. One that does not respond so long hangs: then it is the user
    // who decides whether to go on beside it.
    bool handOver(const QStringList& files, std::chrono::milliseconds patience = std::chrono::seconds(10));
    bool doesAnotherHang() const { return m_doesAnotherHang; }
    // Calls `take` with the files of each later start; there may be none.
    void listen(std::function<void(const QStringList& files)> take);

private:
    void answer(QLocalSocket& caller);

    const QString m_name;  // in a folder that only this user can enter
    QLockFile m_lock;
    bool m_doesAnotherHang = false;
    std::unique_ptr<QLocalServer> m_server;
    std::function<void(const QStringList&)> m_take;
};
