#include "corvina/Source/Foundation/WsFSEventController.h"

#include <sys/inotify.h>
#include <sys/ioctl.h>
#include <unistd.h>

#include <QDir>
#include <QElapsedTimer>
#include <QFile>
#include <QFileInfo>
#include <QPointer>
#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstring>
#include <vector>

#include "platform/base/FilesBelow.h"
#include "platform/base/Log.h"

namespace {

constexpr uint32_t contentChanges = IN_CREATE | IN_DELETE | IN_MOVED_FROM | IN_MOVED_TO | IN_CLOSE_WRITE | IN_ATTRIB;
constexpr uint32_t folderItself = IN_DELETE_SELF | IN_MOVE_SELF;

int addWatch(int events, const QString& folder)
{
    return inotify_add_watch(events, QFile::encodeName(folder).constData(), contentChanges | folderItself | IN_ONLYDIR);
}

// The folder at the path, or the nearest one above that exists.
QString nearestFolder(const QString& path)
{
    const auto parent = QFileInfo(path).path();
    return QFileInfo(path).isDir() || parent == path ? path : nearestFolder(parent);
}

struct Entry {
    WsFSEventDelegate* delegate;
    QStringList paths;
    std::weak_ptr<WsFSEventController> controller;
};

std::vector<Entry>& registry()
{
    static std::vector<Entry> entries;
    return entries;
}

}  // namespace

std::shared_ptr<WsFSEventController> WsFSEventController::eventStreamControllerWithPathsLatencyDelegate(
    const QStringList& paths, float latency, WsFSEventDelegate* delegate)
{
    auto& entries = registry();
    std::erase_if(entries, [](const Entry& entry) { return entry.controller.expired(); });
    for (const auto& entry : entries) {
        if (entry.delegate == delegate && entry.paths == paths)
            return entry.controller.lock();
    }
    const auto controller = std::make_shared<WsFSEventController>(paths, latency, delegate);
    entries.push_back({delegate, paths, controller});
    return controller;
}

WsFSEventController::WsFSEventController(const QStringList& paths, float latency, WsFSEventDelegate* delegate)
    : m_paths(paths), m_delegate(delegate), m_shortestLatency(int(std::ceil(latency * 1000)))
{
    if (!delegate || paths.isEmpty())
        return;
    m_events = inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
    if (m_events < 0) {
        logMessage("Folders cannot be watched: %s", std::strerror(errno));
        return;
    }
    m_latency.setSingleShot(true);
    m_latency.setTimerType(Qt::PreciseTimer);
    m_latency.setInterval(m_shortestLatency);
    connect(&m_latency, &QTimer::timeout, this, &WsFSEventController::tellChanges);
    m_notifier = std::make_unique<QSocketNotifier>(m_events, QSocketNotifier::Read);
    connect(m_notifier.get(), &QSocketNotifier::activated, this, &WsFSEventController::readEvents);
    watchFolders();
    m_changed.clear();  // the folders that exist already are no change
    endLatency();
}

WsFSEventController::~WsFSEventController()
{
    m_notifier.reset();
    if (m_events >= 0)
        close(m_events);
}

// Only those that have come by now: whoever shares the folder can cause new ones faster than they are read.
void WsFSEventController::readEvents()
{
    alignas(inotify_event) char buffer[16 * 1024];
    int waiting = 0;
    for (ioctl(m_events, FIONREAD, &waiting); waiting > 0;) {
        const auto size = read(m_events, buffer, sizeof buffer);
        if (size <= 0)
            return;
        waiting -= int(size);
        for (const char* at = buffer; at < buffer + size;) {
            const auto* event = reinterpret_cast<const inotify_event*>(at);
            at += sizeof(inotify_event) + event->len;

            const auto folder = m_watched.value(event->wd);
            if (!folder.isEmpty() && (event->mask & contentChanges))
                changed(folder);
            if ((event->mask & IN_ISDIR && event->mask & (IN_CREATE | IN_MOVED_FROM | IN_MOVED_TO))
                || event->mask & folderItself) {
                m_foldersCameOrWent = true;
                startLatency();
            }
            if (event->mask & IN_Q_OVERFLOW) {  // the system has dropped events: anything may have changed
                m_foldersCameOrWent = true;
                for (const auto& path : m_paths)
                    changed(path);
            }
        }
    }
}

void WsFSEventController::changed(const QString& path)
{
    if (m_changed.isEmpty() || m_changed.last() != path)
        m_changed.append(path);
    startLatency();
}

// Further events wait in the system's queue until the latency has passed.
void WsFSEventController::startLatency()
{
    if (m_latency.isActive())
        return;
    m_latency.start();
    m_notifier->setEnabled(false);
}

void WsFSEventController::endLatency()
{
    m_latency.stop();
    m_notifier->setEnabled(true);
}

// If this takes long, as in a large library, the next time comes later: others may change something all the time.
void WsFSEventController::tellChanges()
{
    constexpr int shareOfTime = 10;
    QElapsedTimer time;
    time.start();
    readEvents();
    if (std::exchange(m_foldersCameOrWent, false))
        watchFolders();
    endLatency();
    // The delegate may release this controller at any time.
    const QPointer<WsFSEventController> self(this);
    auto paths = std::exchange(m_changed, {});
    paths.removeDuplicates();
    for (const auto& path : paths) {
        if (self)
            m_delegate->fsPathUpdatedPath(this, path);
    }
    if (self && !paths.isEmpty())
        m_delegate->fsPathsWereUpdated();
    if (self)
        m_latency.setInterval(std::max(m_shortestLatency, int(time.elapsed()) * shareOfTime));
}

// Updates the watches to match the existing folders. A new folder that is not empty is reported as changed, too: its
// contents appeared before it was watched.
void WsFSEventController::watchFolders()
{
    const auto before = std::exchange(m_watched, {});
    const QSet<QString> known(before.begin(), before.end());
    const auto anything = QDir::AllEntries | QDir::Hidden | QDir::System | QDir::NoDotAndDotDot;
    for (const auto& path : m_paths) {
        const bool isPresent = QFileInfo(path).isDir();
        if (isPresent != m_present.contains(path))
            changed(path);
        if (!isPresent) {
            m_present.remove(path);
            watchForCreation(path);
            continue;
        }
        m_present.insert(path);
        for (const auto& folder : watchTree(path)) {
            if (!known.contains(folder) && !QDir(folder).isEmpty(anything))
                changed(folder);
        }
    }
    for (auto watch = before.keyBegin(); watch != before.keyEnd(); ++watch) {
        if (!m_watched.contains(*watch))
            inotify_rm_watch(m_events, *watch);
    }
}

// Watches a folder with its subfolders, and returns their paths. Each folder is watched before it is listed, so that no
// new item is missed. Others can go on adding items while this looks at them.
QStringList WsFSEventController::watchTree(const QString& path)
{
    constexpr qsizetype mostFolders = 10'000;
    size_t room = 100'000;
    QStringList folders {path};
    for (qsizetype i = 0; i < folders.size();) {
        const int watch = addWatch(m_events, folders[i]);
        if (watch < 0 && errno == ENOSPC) {
            logMessage("Not all of %s can be watched: fs.inotify.max_user_watches is too low.", qUtf8Printable(path));
            return folders.first(i);
        }
        // Deleted meanwhile, or already watched through another path.
        if (watch < 0 || !m_watched.value(watch).isEmpty()) {
            folders.removeAt(i);
            continue;
        }
        m_watched[watch] = folders[i];
        const auto items = itemsIn(QFile::encodeName(folders[i]).toStdString(), room);
        room -= items.size();
        std::error_code unknown;
        for (const auto& item : items)
            if (folders.size() < mostFolders && !item.is_symlink(unknown) && item.is_directory(unknown))
                folders.append(folders[i] + '/' + QFile::decodeName(item.path().filename().c_str()));
        ++i;
    }
    return folders;
}

void WsFSEventController::watchForCreation(const QString& path)
{
    const auto parent = nearestFolder(path);
    const int watch = addWatch(m_events, parent);
    if (watch >= 0 && !m_watched.contains(watch))
        m_watched[watch] = QString();
    if (nearestFolder(path) != parent) {  // created just before the parent was watched
        m_foldersCameOrWent = true;
        startLatency();
    }
}
