#include "corvina/Source/Controllers/Document/AutosavedConcerts.h"

#include <fcntl.h>

#include <QDir>
#include <QFile>
#include <QSysInfo>
#include <QUuid>
#include <atomic>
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
#include "platform/base/Log.h"
#include "platform/base/OpenFile.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/archives/PropertyList.h"
#include "platform/model/files/DiskWork.h"
#include "platform/model/files/FileWrapper.h"
#include "platform/model/files/PropertyListFile.h"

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
// the concert could wait for its disk.
void reserve(const QString& copy)
{
    const std::filesystem::path path = copy.toStdString();
    HeldFolder(path.parent_path()).makeClosed(path.filename());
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
    return Descriptor(openFile(path, O_RDWR | O_CREAT | O_NOFOLLOW, file, 0600));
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
    if (m_path.isEmpty()) {
        m_path = pathForCopyOf(concertPath);
        QDir().mkpath(folder());
        reserve(m_path);
    }
    package->add(concertPackage::autosaveMember,
        std::make_shared<FileWrapper>(
            fileOf({{pathKey, concertPath}, {foldersKey, folders}, {versionKey, place.version.stored()},
                {limitsKey, storedLimits(place.limits)}, {writerKey, writer()}, {computerKey, thisComputer()}})));
    ++g_pendingCopies;
    perform([package = std::move(package), path = m_path, end = std::move(end), isWritten = m_isWritten] {
        const std::scoped_lock lock(g_writing);
        lockByteOfThisComputer();
        // Something else may lie there: see removeAutosavedConcert().
        const std::filesystem::path copy = path.toStdString();
        if (!HeldFolder(copy.parent_path()).folder(copy.filename()).isClosedToOthers()) {
            removeAutosavedConcert(path);
            reserve(path);
        }
        package->setMayReplace([](const HeldFolder& former) { return former.isClosedToOthers(); });
        const auto error = package->write(path);
        *isWritten = !error;
        if (error) {
            logMessage("%s cannot be written: %s", qUtf8Printable(path), error.message().c_str());
            g_lastCopyFailed = true;
        }
        end(error);
        --g_pendingCopies;
        g_pendingCopies.notify_all();
    });
}

void AutosavedConcert::concertDidMove(const QString& concertPath)
{
    if (m_path.isEmpty())
        return;
    perform([member = m_path + "/" + concertPackage::autosaveMember, concertPath] {
        auto origin = readPropertyListFile(member).toMap();
        if (origin.isEmpty())
            return;  // an incomplete copy gets it with the next write
        origin[pathKey] = concertPath;
        (void)fileOf(origin).write(member);
    });
}

void AutosavedConcert::remove()
{
    if (m_path.isEmpty() || g_copiesAreLeft)
        return;
    perform([path = std::exchange(m_path, {})] { removeAutosavedConcert(path); });
}

bool AutosavedConcert::leave()
{
    wait();
    if (!*m_isWritten)
        return false;
    m_path.clear();
    return true;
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

void removeAutosavedConcert(const QString& copy)
{
    const std::filesystem::path path = copy.toStdString();
    const HeldFolder copies(path.parent_path());
    const auto held = copies.folder(path.filename());
    // Others may share this library, and have put a link or another folder of the user in the copy's place.
    if (!held.isClosedToOthers()) {
        CFileUtilMoveToTrash(copies, path);
        return;
    }
    held.remove(concertPackage::autosaveMember);  // hides incomplete copies
    held.remove(".");                             // all that is in it
    copies.removeEmpty(path.filename());
}

QString obstacleToAutosavedConcerts(std::chrono::milliseconds patience)
{
    return doesDiskAnswer(folder().toStdString(), patience) ? QString() : stateOfDisk(folder());
}

QList<FoundConcert> autosavedConcerts()
{
    constexpr int mostOfOthers = 5;  // the user is asked about each
    int numOfOthers = 0;
    QList<FoundConcert> found;
    const HeldFolder copies(folder().toStdString());
    constexpr auto folders = QDir::Dirs | QDir::NoSymLinks | QDir::Hidden;  // a concert's name can begin with a dot
    for (const auto& copy : QDir(folder()).entryInfoList({"*.concert"}, folders, QDir::Time)) {
        const auto held = std::make_shared<const Descriptor>(copies.item(copy.fileName().toStdString()));
        const QString member = QString::fromStdString(pathOf(*held)) + "/" + concertPackage::autosaveMember;
        if (!QFile::exists(member))
            continue;
        auto origin = readPropertyListFile(member).toMap();
        const bool isOpenElsewhere = isRunningElsewhere(origin[computerKey].toByteArray());
        if (origin[writerKey] != writer()) {
            if (++numOfOthers > mostOfOthers)
                continue;
            origin.clear();
        }
        found.append({copy.filePath(), origin[pathKey].toString(), origin[foldersKey].toMap(),
            ConcertVersion(origin[versionKey].toMap()), limitsFrom(origin[limitsKey].toList()), isOpenElsewhere, held});
    }
    return found;
}

bool FoundConcert::isInItsPlace() const
{
    const std::filesystem::path path = copy.toStdString();
    return folder && HeldFolder(path.parent_path()).has(path.filename(), *folder);
}

bool wasSavedSince(const FoundConcert& found)
{
    if (found.concertPath.isEmpty())
        return false;
    return readInTime([found] {
        const auto time = [](const QString& package) { return QFileInfo(package + "/concert.plist").lastModified(); };
        std::error_code gone;
        const auto concert = std::filesystem::canonical(found.concertPath.toStdString(), gone);
        // Times do not tell of what comes from another computer.
        const HeldFolder held(concert);
        if (gone)
            return false;
        return found.version.isKnown() ? !ConcertVersion(found.version).isIn(held, itemsIn(held))
                                       : time(found.concertPath) > time(found.copy);
    });
}
