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
#include <functional>
#include <memory>

class QLocalServer;
class QLocalSocket;

class SingleProgram {
public:
    // Starts with the same `purpose` count as one program.
    explicit SingleProgram(const QString& purpose);
    ~SingleProgram();

    // True when another one runs and has taken the files. One that does not answer for ten seconds hangs; then it is
    // better to go on without it.
    bool handOver(const QStringList& files);
    // Calls `take` with the files of each later start; there may be none.
    void listen(std::function<void(const QStringList& files)> take);

private:
    void answer(QLocalSocket& caller);

    const QString m_name;  // in a folder that only this user can enter
    QLockFile m_lock;
    std::unique_ptr<QLocalServer> m_server;
    std::function<void(const QStringList&)> m_take;
};
