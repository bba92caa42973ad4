#include "platform/model/application/SingleProgram.h"

#include <QCryptographicHash>
#include <QDataStream>
#include <QDeadlineTimer>
#include <QDir>
#include <QLocalServer>
#include <QLocalSocket>
#include <QPointer>
#include <QStandardPaths>
#include <QSysInfo>
#include <QThread>
#include <cerrno>
#include <csignal>

#include "platform/base/Folders.h"
#include "platform/base/Log.h"

namespace {

constexpr qint64 mostBytes = 4 * 1024 * 1024;  // no command line is longer
// Answers to a later instance.
constexpr char received = '.';
constexpr char taken = '!';

QString nameFor(const QString& purpose)
{
    const auto hash = QCryptographicHash::hash(purpose.toUtf8(), QCryptographicHash::Sha1).toHex().first(16);
    auto folder = QStandardPaths::writableLocation(QStandardPaths::RuntimeLocation);
    if (folder.isEmpty()) {
        // Without a desktop's session, it would be one in the folder for temporary files, where another user can take
        // its name first.
        folder = QString::fromStdString(cacheFolder() / "Corvina");
        QDir().mkpath(folder);
    }
    return folder + "/corvina-" + hash;
}

// Replaces QStringList's operator, which would immediately allocate as many entries as the sender claims.
QStringList readFiles(QDataStream& stream)
{
    quint32 count = 0;
    stream >> count;
    QStringList files;
    for (; count > 0 && stream.status() == QDataStream::Ok; --count)
        stream >> files.emplaceBack();
    return files;
}

// QLockFile itself does so for a killed program only if it can write another file, which fails on a full disk.
void removeLockOfKilledProgram(QLockFile& lock)
{
    qint64 program = 0;
    QString computer, name;
    if (lock.getLockInfo(&program, &computer, &name) && computer == QSysInfo::machineHostName()
        && ::kill(pid_t(program), 0) != 0 && errno == ESRCH)
        lock.removeStaleLockFile();
}

// Once the other program has received the files, it may ask the user something before it opens them.
bool waitUntilTaken(QLocalSocket& other, QDeadlineTimer& deadline, std::chrono::milliseconds patience)
{
    char answer = 0;
    while (
        other.bytesAvailable() > 0 || other.waitForReadyRead(answer == received ? -1 : int(deadline.remainingTime()))) {
        while (other.getChar(&answer)) {
            if (answer == taken)
                return true;
        }
    }
    if (answer == received)
        deadline.setRemainingTime(patience);  // it is quitting
    return false;
}

}  // namespace

SingleProgram::SingleProgram(const QString& purpose) : m_name(nameFor(purpose)), m_lock(m_name + ".lock")
{
    m_lock.setStaleLockTime(0);  // the lock is valid as long as its program is running
}

SingleProgram::~SingleProgram() = default;

bool SingleProgram::handOver(const QStringList& files, std::chrono::milliseconds patience)
{
    QByteArray message;
    QDataStream stream(&message, QIODevice::WriteOnly);
    stream << files;
    QDeadlineTimer deadline(patience);
    while (!m_lock.tryLock() && m_lock.error() == QLockFile::LockFailedError) {
        if (deadline.hasExpired()) {
            logText("The program runs already, but does not respond.");
            m_doesAnotherHang = true;
            break;
        }
        if (!m_other) {
            m_other = std::make_unique<QLocalSocket>();
            m_other->connectToServer(m_name);
            if (!m_other->waitForConnected(int(deadline.remainingTime()))) {
                m_other.reset();
                removeLockOfKilledProgram(m_lock);
                QThread::msleep(50);  // it has just started, or is about to end
                continue;
            }
            m_other->write(message);
        }
        if (waitUntilTaken(*m_other, deadline, patience))
            return true;
        if (m_other->state() != QLocalSocket::ConnectedState)
            m_other.reset();
    }
    return false;
}

bool SingleProgram::hasAnotherMoved() const
{
    return m_other && (m_other->bytesAvailable() > 0 || m_other->state() != QLocalSocket::ConnectedState);
}

void SingleProgram::listen(Take take)
{
    m_other.reset();  // opens no files any more that this instance opens now
    if (!m_lock.isLocked())
        return;
    m_take = std::move(take);
    m_server = std::make_unique<QLocalServer>();
    QLocalServer::removeServer(m_name);  // what a killed program left
    m_server->setSocketOptions(QLocalServer::UserAccessOption);
    QObject::connect(m_server.get(), &QLocalServer::newConnection, m_server.get(), [this] {
        while (auto* caller = m_server->nextPendingConnection()) {
            QObject::connect(caller, &QLocalSocket::disconnected, caller, &QObject::deleteLater);
            QObject::connect(caller, &QLocalSocket::readyRead, caller, [this, caller] { answer(*caller); });
            answer(*caller);
        }
    });
    if (!m_server->listen(m_name))
        logMessage("Later starts cannot be heard: %s", qUtf8Printable(m_server->errorString()));
}

void SingleProgram::stopListening() { m_server.reset(); }

void SingleProgram::answer(QLocalSocket& caller)
{
    if (caller.bytesAvailable() > mostBytes)
        return caller.abort();
    QDataStream stream(&caller);
    stream.startTransaction();
    const auto files = readFiles(stream);
    if (!stream.commitTransaction())
        return;  // the rest is to come
    caller.putChar(received);
    caller.flush();
    if (caller.state() != QLocalSocket::ConnectedState)
        return;  // it did not wait so long
    const std::shared_ptr<void> waiting(nullptr, [caller = QPointer(&caller)](void*) {
        if (caller && caller->putChar(taken))
            caller->flush();
    });
    // Queued, as opening files can show dialogs, which must not block within this signal handler.
    QMetaObject::invokeMethod(
        m_server.get(), [this, files, waiting] { m_take(files, waiting); }, Qt::QueuedConnection);
}
