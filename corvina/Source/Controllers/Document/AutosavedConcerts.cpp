#include "corvina/Source/Controllers/Document/AutosavedConcerts.h"

#include <fcntl.h>

#include <QDir>
#include <QFile>
#include <QSysInfo>
#include <QUuid>
#include <algorithm>
#include <atomic>
#include <filesystem>
#include <functional>
#include <mutex>
#include <utility>

#include "corvina/Source/Controllers/Document/ConcertPackage.h"
#include "corvina/Source/Controllers/Document/DiskWaiting.h"
#include "corvina/Source/Controllers/Document/UnreportedChanges.h"
#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/EndOfSession.h"
#include "corvina/Source/Models/ChosenFolder.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "kxfiles/Source/CFileUtilDesktop.h"
#include "pelionpro/core/Time/PnTransport.h"
#include "platform/base/Descriptor.h"
#include "platform/base/HangingDisks.h"
#include "platform/base/HeldFolder.h"
#include "platform/base/LargestSizes.h"
#include "platform/base/Links.h"
#include "platform/base/Log.h"
#include "platform/base/OpenFile.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/model/files/DiskWork.h"
#include "platform/model/files/FileContents.h"
#include "platform/model/files/FileWrapper.h"
#include "platform/model/files/PropertyListFile.h"

namespace fs = std::filesystem;

namespace {

constexpr const char* pathKey = "path";
constexpr const char* foldersKey = "folders";
constexpr const char* versionKey = "version";
constexpr const char* limitsKey = "limits";
constexpr const char* writerKey = "writer";
constexpr const char* computerKey = "computer";

// One writer at a time: each deletes leftovers, and must not delete another's new files.
std::mutex g_writing;

std::atomic<int> g_pendingCopies = 0;
std::atomic<bool> g_lastCopyFailed = false;
bool g_copiesAreLeft = false;

QString folder() { return WsPreferences::userApplicationSupportFolder() + "/Autosaved Concerts"; }

QString pathForCopyOf(const QString& concertPath)
{
    const auto name = concertPath.isEmpty() ? QStringLiteral("Untitled") : QFileInfo(concertPath).completeBaseName();
    return WsDocument::makeUniquePath(folder() + "/" + name + ".concert");
}

// Makes the folder, so that no other concert uses the name meanwhile. The copy keeps its permissions: reading those of
// the concert could wait for its disk. Not open if somebody else has put another folder there at once.
HeldFolder reserve(const fs::path& copy)
{
    const HeldFolder copies(copy.parent_path());
    copies.makeClosed(copy.filename());
    auto made = copies.folder(copy.filename());
    return made.closeNew() ? std::move(made) : HeldFolder();
}

// Others may share this library, and have given the copy's path to something else. If that is closed to them, it can be
// the copy of another concert, which the next start has to find.
void putAside(const fs::path& path)
{
    const HeldFolder copies(path.parent_path());
    if (copies.folder(path.filename()).isClosedToOthers())
        (void)copies.moveBeside(copies, path.filename());
    else
        CFileUtilMoveToTrash(copies, path);
}

bool isAt(const fs::path& path, const HeldFolder& copy)
{
    return HeldFolder(path.parent_path()).folder(path.filename()).isSameAs(copy);
}

void removeCopy(const fs::path& path, const HeldFolder& copy)
{
    if (!isAt(path, copy))
        return;
    if (!copy.isClosedToOthers())  // from elsewhere
        return putAside(path);
    copy.remove(concertPackage::autosaveMember);  // hides incomplete copies
    copy.remove(".");                             // all that is in it
    HeldFolder(path.parent_path()).removeEmpty(path.filename());
}

// Identifies the copies that the program has written for this user. Only his settings know it: a library that somebody
// has sent him can also hold copies, which name any of his concerts.
QString writer()
{
    auto& settings = UserSettings::standard();
    auto writer = settings.stringForKey("autosavingWriter");
    if (writer.isEmpty()) {
        writer = QUuid::createUuid().toString();
        settings.setValue(writer, "autosavingWriter");
        settings.synchronize();  // before a crash
    }
    return writer;
}

// Binary, as XML cannot hold all names of files.
FileWrapper fileOf(const QVariantMap& origin)
{
    return FileWrapper(writePropertyList(origin, PropertyListFormat::Binary));
}

// ---- Several computers with one home folder ----

QByteArray thisComputer() { return QSysInfo::bootUniqueId(); }

// Opens the file in which each computer locks a byte of its own while it has copies there. The system does so through a
// network, too, and unlocks it if the computer dies.
Descriptor locksOfComputers()
{
    struct stat file {};
    const auto path = folder().toStdString() + "/Computers";
    Descriptor locks(openFile(path, O_RDWR | O_CREAT | O_NOFOLLOW, file, 0600));
    // With a file of his own, somebody else who shares the library could hide what a crash has left.
    return isOfThisUser(file.st_uid, folder().toStdString()) ? std::move(locks) : Descriptor(-1);
}

struct flock byteOf(const QByteArray& computer)
{
    constexpr qsizetype digits = 15;  // of a number that a file's size can have
    struct flock byte {};
    byte.l_type = F_WRLCK;
    byte.l_whence = SEEK_SET;
    byte.l_start = QByteArray(computer).replace("-", "").left(digits).toLongLong(nullptr, 16);
    byte.l_len = 1;
    return byte;
}

// Keeps this computer's byte locked until the program ends.
void lockByteOfThisComputer()
{
    static const auto& locks = *new Descriptor(locksOfComputers());
    auto byte = byteOf(thisComputer());
    ::fcntl(locks.get(), F_OFD_SETLK, &byte);
}

// False for this computer: a program that has left copies here has ended or hangs, so they are offered.
bool isRunningElsewhere(const QByteArray& computer)
{
    auto byte = byteOf(computer);
    return !computer.isEmpty() && computer != thisComputer()
        && ::fcntl(locksOfComputers().get(), F_OFD_GETLK, &byte) == 0 && byte.l_type != F_UNLCK;
}

}  // namespace

struct AutosavedConcert::Copy {
    const fs::path path;
    HeldFolder folder;  // what was written there last; only for the work
};

// Runs jobs one after another, in the order of the calls.
void AutosavedConcert::perform(std::function<void()> work)
{
    m_work = std::async(std::launch::async, [former = std::move(m_work), work = std::move(work)] {
        if (former.valid())
            former.wait();
        work();
    });
}

void AutosavedConcert::write(std::shared_ptr<FileWrapper> package, const QString& concertPath,
    const QVariantMap& folders, const ConcertPlace& place, std::function<void(std::error_code problem)> end)
{
    if (!m_copy) {
        const fs::path path = pathForCopyOf(concertPath).toStdString();
        QDir().mkpath(folder());
        m_copy = std::make_shared<Copy>(path, reserve(path));
    }
    package->add(concertPackage::autosaveMember,
        std::make_shared<FileWrapper>(
            fileOf({{pathKey, concertPath}, {foldersKey, folders}, {versionKey, place.version.stored()},
                {limitsKey, storedLimits(place.limits)}, {writerKey, writer()}, {computerKey, thisComputer()}})));
    ++g_pendingCopies;
    perform([package = std::move(package), copy = m_copy, end = std::move(end), isWritten = m_isWritten] {
        const std::scoped_lock lock(g_writing);
        lockByteOfThisComputer();
        const auto& path = copy->path;
        if (!isAt(path, copy->folder) || !copy->folder.isClosedToOthers()) {
            putAside(path);
            copy->folder = reserve(path);
        }
        package->setMayReplace([&](const HeldFolder& former) { return former.isSameAs(copy->folder); });
        const auto error = package->write(QString::fromStdString(path));
        auto written = HeldFolder(path.parent_path()).folder(path.filename());
        if (!error)
            copy->folder = written.numberOf({}).number == package->state().number ? std::move(written) : HeldFolder();
        *isWritten = !error;
        if (error) {
            logMessage("%s cannot be written: %s", path.c_str(), error.message().c_str());
            g_lastCopyFailed = true;
        }
        end(error);
        --g_pendingCopies;
        g_pendingCopies.notify_all();
    });
}

void AutosavedConcert::concertDidMove(const QString& concertPath)
{
    if (!m_copy)
        return;
    perform([copy = m_copy, concertPath] {
        const auto member = QString::fromStdString(copy->folder.path() / concertPackage::autosaveMember);
        auto origin = readPropertyListFile(member).toMap();
        if (origin.isEmpty())
            return;  // an incomplete copy gets it with the next write
        origin[pathKey] = concertPath;
        (void)fileOf(origin).write(member);
    });
}

void AutosavedConcert::remove()
{
    if (!m_copy || g_copiesAreLeft)
        return;
    perform([copy = std::exchange(m_copy, {})] { removeCopy(copy->path, copy->folder); });
}

bool AutosavedConcert::leave()
{
    wait();
    if (!*m_isWritten)
        return false;
    m_copy.reset();
    return true;
}

void AutosavedConcert::adopt(const FoundConcert& found)
{
    m_copy = std::make_shared<Copy>(found.copy.toStdString(), found.folder->folder({}));
}

void AutosavedConcert::wait() const
{
    if (m_work.valid())
        m_work.wait();
}

bool leaveCopiesOfChanges(const std::vector<WsDocument*>& documents)
{
    g_lastCopyFailed = false;
    bool areBegun = true;
    for (auto* document : documents) {
        lookForUnreportedChanges(*document, diskTimeout);
        if (!document->isDirty())
            continue;
        PnLoopersEndTakes(document->pelionDocument());
        document->performAutosave();
        areBegun = areBegun && !document->hasUnautosavedChanges();
    }
    while (const int pending = g_pendingCopies)
        g_pendingCopies.wait(pending);
    g_copiesAreLeft = areBegun && !g_lastCopyFailed;
    return g_copiesAreLeft;
}

void removeAutosavedConcert(const FoundConcert& found) { removeCopy(found.copy.toStdString(), *found.folder); }

QString obstacleToAutosavedConcerts(std::chrono::milliseconds patience)
{
    return doesDiskAnswer(folder().toStdString(), patience) ? QString() : stateOfDisk(folder());
}

QList<FoundConcert> autosavedConcerts()
{
    constexpr int mostOfOthers = 5;  // the user is asked about each
    struct Copy {
        fs::path name;
        FileState member;
    };
    std::vector<Copy> copies;
    const HeldFolder all(folder().toStdString());
    std::error_code error;
    for (const auto& name : all.members(error))
        if (name.extension() == ".concert")
            if (const auto member = all.folder(name).fileAt(concertPackage::autosaveMember))
                copies.push_back({name, *member});
    // Somebody may have sent the library, or share it, and have put thousands of large files there. The smallest have
    // room, as the user's own.
    std::ranges::sort(copies, {}, [](const Copy& copy) { return copy.member.size; });
    auto room = int64_t(largest::archive);
    const auto hasNoRoom = [&](const Copy& copy) { return (room -= copy.member.size) < 0; };
    copies.erase(std::ranges::find_if(copies, hasNoRoom), copies.end());
    std::ranges::sort(copies, std::greater(), [](const Copy& copy) { return copy.member.changed; });

    int numOfOthers = 0;
    QList<FoundConcert> found;
    for (const auto& [name, member] : copies) {
        const auto copy = std::make_shared<const HeldFolder>(all.folder(name));
        const auto contents = contentsOfFile(copy->path() / concertPackage::autosaveMember, member.size);
        auto origin = readPropertyList(contents.value_or(QByteArray())).toMap();
        const bool isOpenElsewhere = isRunningElsewhere(origin[computerKey].toByteArray());
        if (origin[writerKey] != writer()) {
            if (++numOfOthers > mostOfOthers)
                continue;
            origin.clear();
        }
        found.append({folder() + '/' + QString::fromStdString(name), origin[pathKey].toString(),
            origin[foldersKey].toMap(), ConcertVersion(origin[versionKey].toMap()),
            limitsFrom(origin[limitsKey].toList()), isOpenElsewhere, copy});
    }
    return found;
}

bool wasSavedSince(const FoundConcert& found)
{
    if (found.concertPath.isEmpty())
        return false;
    return readInTime([found] {
        const auto time = [](const QString& package) { return QFileInfo(package + "/concert.plist").lastModified(); };
        std::error_code gone;
        const auto concert = fs::canonical(found.concertPath.toStdString(), gone);
        // Times do not tell of what comes from another computer.
        const HeldFolder held(concert);
        if (gone)
            return false;
        return found.version.isKnown() ? !ConcertVersion(found.version).isIn(held, itemsIn(held))
                                       : time(found.concertPath) > time(found.copy);
    });
}
