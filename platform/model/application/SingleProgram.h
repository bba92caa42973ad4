// Prevents a second instance of a program for the same user: it passes its files to the first instance and exits.
//
//     SingleProgram single(settingsFile);
//     if (single.handOver(files))
//         return 0;
//     single.listen([](const QStringList& files, auto) { open(files); });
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

    // Returns true if another instance is running and has opened the files. If it ends before, returns false, and this
    // instance has to open them. If it does not respond within `patience`, returns false and doesAnotherHang() is true:
    // ask the user whether to start anyway. Call again with the same files to go on waiting.
    bool handOver(const QStringList& files, std::chrono::milliseconds patience = std::chrono::seconds(10));
    bool doesAnotherHang() const { return m_doesAnotherHang; }
    // Whether the instance that did not respond has done so by now, or has ended. It may only have been busy, as with a
    // large document. Needs the event loop.
    bool hasAnotherMoved() const;
    // Called with the files of each later instance; the list may be empty. That instance waits as long as a copy of
    // `waiting` exists. If this program quits before, that instance opens the files itself.
    using Take = std::function<void(const QStringList& files, std::shared_ptr<void> waiting)>;
    void listen(Take take);
    // Call when the program quits: later instances wait for its end, and then start.
    void stopListening();

private:
    void answer(QLocalSocket& caller);

    const QString m_name;  // socket path, in a folder that only this user can access
    QLockFile m_lock;
    bool m_doesAnotherHang = false;
    std::unique_ptr<QLocalSocket> m_other;  // has the files, which it must get only once
    std::unique_ptr<QLocalServer> m_server;
    Take m_take;
};
