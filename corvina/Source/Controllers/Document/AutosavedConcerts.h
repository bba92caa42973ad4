// Backup copies of concerts with unsaved changes. Copies that are found when the program starts are from a crash. Main
// thread only; files are written in the background.
#pragma once

#include <QList>
#include <QString>
#include <QVariantMap>
#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <system_error>

#include "corvina/Source/Controllers/Document/ConcertPlace.h"
#include "platform/base/HangingDisks.h"

class FileWrapper;
class HeldFolder;
struct FoundConcert;

// The backup copy of an open concert. It stays on disk until remove().
class AutosavedConcert {
public:
    // Replaces the previous copy. `concertPath` is the file of the concert itself, empty for an untitled one, and
    // `folders` come from UserFiles::foldersIn(). `place` has what the program has last read or saved there. Returns at
    // once; `end` is called with the result on another thread.
    void write(std::shared_ptr<FileWrapper> package, const QString& concertPath, const QVariantMap& folders,
        const ConcertPlace& place, std::function<void(std::error_code problem)> end);
    void remove();
    // Waits until the last copy is written, and leaves it for the next start, which offers it. False if it could not be
    // written.
    bool leave();
    // Call when the concert itself was saved to another path.
    void concertDidMove(const QString& concertPath);
    // Blocks until pending writes have finished.
    void wait() const;
    // Takes over a copy that was found after a crash.
    void adopt(const FoundConcert& found);

private:
    struct Copy;
    void perform(std::function<void()> work);

    std::shared_ptr<Copy> m_copy;  // null while there is none
    std::future<void> m_work;  // its destructor waits for the work
    std::shared_ptr<std::atomic<bool>> m_isWritten = std::make_shared<std::atomic<bool>>(false);  // by the last write()
};

struct FoundConcert {
    QString copy;
    QString concertPath;  // empty for an untitled one
    QVariantMap folders;  // see UserFiles::foldersIn(); empty in copies of older programs
    ConcertVersion version;  // unknown in copies of older programs
    std::vector<Permissions> limits = {};  // see ConcertPlace; empty in copies of older programs
    // The program that has written it still runs, on another computer with the same home folder.
    bool isOpenElsewhere = false;
    // The copy itself. Somebody else who shares the library can give its path to another one.
    std::shared_ptr<const HeldFolder> folder = {};
};
// Empty, or why nobody knows these copies: their disk does not answer. What reads or writes them would wait for it.
QString obstacleToAutosavedConcerts(std::chrono::milliseconds patience = diskTimeout);
// Newest first. A copy that this user's program has not written counts as an untitled concert. Only a few of those are
// listed, as a library that somebody has sent can have thousands.
QList<FoundConcert> autosavedConcerts();
// Deletes only what was found, and only if it still has its path.
void removeAutosavedConcert(const FoundConcert& found);
// True if the concert was saved after its copy was written, by somebody else, or if the program ended before removing
// the copy. False if its disk does not answer.
bool wasSavedSince(const FoundConcert& found);
