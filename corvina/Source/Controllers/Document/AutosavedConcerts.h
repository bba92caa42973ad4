// Copies of concerts with changes that are not saved yet. What is found here when the program starts was left by a
// crash. Main thread only; the writing goes on beside it.
#pragma once

#include <QList>
#include <QString>
#include <functional>
#include <future>
#include <memory>
#include <system_error>

class FileWrapper;

// The copy of one open concert. It stays on the disk until remove().
class AutosavedConcert {
public:
    // Replaces the former copy. `concertPath` is where the concert itself lies, empty for an untitled one. Returns at
    // once; `end` learns from another thread whether it went well.
    void write(std::shared_ptr<FileWrapper> package, const QString& concertPath,
        std::function<void(std::error_code problem)> end);
    void remove();
    // The concert itself lies elsewhere now.
    void concertDidMove(const QString& concertPath);
    // Until what was begun has reached the disk.
    void wait() const;
    // Takes over a copy that was found.
    void adopt(const QString& copy) { m_path = copy; }

private:
    void perform(std::function<void()> work);

    QString m_path;  // empty while there is none
    std::future<void> m_work;  // its end waits for the work
};

struct FoundConcert {
    QString copy;
    QString concertPath;  // empty for an untitled one
};
// The newest first.
QList<FoundConcert> autosavedConcerts();
void removeAutosavedConcert(const QString& copy);
