/*
 * Keeps observers by notification name and calls the matching ones on the posting thread. One
 * mutex guards the lists, but is released around each call, so observers may post, add and end
 * observations themselves. Ending an observation waits for calls on other threads. The
 * thread-bound centre puts a queue in front of this: what other threads post waits there until the
 * bound thread delivers it.
 */
#include "platform/model/observing/NotificationCenter.h"

#include <QAbstractEventDispatcher>
#include <QScopeGuard>
#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <unordered_map>

#include "platform/base/Log.h"
#include "platform/model/observing/AllNotifications.h"

NotificationSender NotificationSender::engineObject(const void* object)
{
    // Only the address is set, so as() returns null for such a sender.
    NotificationSender sender;
    sender.m_address = object;
    return sender;
}

// Weak pointers with the same owner compare equal even after the object was destroyed.
bool operator==(const NotificationSender& a, const NotificationSender& b)
{
    // A QPointer becomes null with its object, so a destroyed QObject differs from a new one at
    // the same address.
    return a.m_address == b.m_address && !a.m_owner.owner_before(b.m_owner) && !b.m_owner.owner_before(a.m_owner)
        && a.m_qobject == b.m_qobject;
}

// `callers` and `hasEnded` are guarded by Observers::mutex.
struct NotificationCenter::Observer {
    NotificationSender sender;
    const std::type_info* detailsType;
    std::function<void(const Notification&)> hear;
    std::vector<std::thread::id> callers;  // threads that are currently calling it
    bool hasEnded = false;
};

struct NotificationCenter::Observers {
    std::mutex mutex;  // never held while an observer runs
    std::condition_variable callEnded;
    // The keys are views, so the text of a name must outlive this map.
    std::unordered_map<std::string_view, std::vector<std::shared_ptr<Observer>>> byName;

    // Erasing keeps later posts away, and `hasEnded` stops those that have already copied the
    // list. Calls on the own thread are not waited for: an observer that ends its own observation
    // would otherwise wait for itself. With callers {A, B}, a call of end() on A returns once B is
    // gone.
    void end(AnyNotificationName name, const std::shared_ptr<Observer>& observer)
    {
        std::unique_lock lock(mutex);
        observer->hasEnded = true;
        std::erase(byName[name.text()], observer);
        const auto isOurs = [self = std::this_thread::get_id()](auto thread) { return thread == self; };
        callEnded.wait(lock, [&] { return std::ranges::all_of(observer->callers, isOurs); });
    }
};

NotificationCenter& NotificationCenter::defaultCenter()
{
    static NotificationCenter center;
    return center;
}

NotificationCenter::NotificationCenter() : m_observers(std::make_shared<Observers>()) {}

NotificationCenter::~NotificationCenter() = default;

Observation NotificationCenter::add(AnyNotificationName name, const NotificationSender& sender,
    const std::type_info& detailsType, std::function<void(const Notification&)> hear)
{
    const auto observer = std::make_shared<Observer>(Observer {sender, &detailsType, std::move(hear), {}, false});
    const std::lock_guard lock(m_observers->mutex);
    m_observers->byName[name.text()].push_back(observer);
    // Holds the shared lists and not the centre, so an Observation may outlive the centre.
    return Observation([observers = m_observers, name, observer] { observers->end(name, observer); });
}

void NotificationCenter::tell(const Notification& notification)
{
    // Keeps the mutex alive if an observer destroys the centre.
    const auto all = m_observers;
    std::unique_lock lock(all->mutex);
    // The comparison of names stops the recursion. The inner call locks the same mutex, so it has
    // to be released first.
    if (notification.name != allNotifications && !all->byName[allNotifications.text()].empty()) {
        lock.unlock();
        tell({allNotifications, notification.sender, notification});
        lock.lock();
    }
    // A copy, because the list can change while the mutex is released. It also keeps each observer
    // alive during its call.
    std::vector<std::shared_ptr<Observer>> observers;
    std::ranges::copy_if(all->byName[notification.name.text()], std::back_inserter(observers),
        [&](const auto& observer) { return !observer->sender || observer->sender == notification.sender; });
    for (const auto& observer : observers) {
        if (observer->hasEnded)
            continue;
        // The function made by addObserver() dereferences the result of any_cast, which is null
        // for another type.
        if (!satisfied(*observer->detailsType == notification.details.type(), "a notification is declared once"))
            continue;
        observer->callers.push_back(std::this_thread::get_id());
        lock.unlock();
        // Locks again even if the observer throws. Only one entry is erased, since a nested post
        // can have entered this thread twice.
        const auto callEnds = qScopeGuard([&] {
            lock.lock();
            observer->callers.erase(std::ranges::find(observer->callers, std::this_thread::get_id()));
            all->callEnded.notify_all();
        });
        observer->hear(notification);
    }
}

struct ThreadNotificationCenter::Pending {
    struct Post {
        Notification notification;
        // Keeps a shared sender alive while it is queued, as NotificationSender has only a weak
        // pointer. Null for other senders.
        std::shared_ptr<Object> sender;
    };
    std::mutex mutex;
    std::vector<Post> posts;
    std::thread::id thread;
    std::unique_ptr<QObject> loop;  // on the bound thread, if that has an event loop
};

ThreadNotificationCenter::ThreadNotificationCenter() : m_pending(std::make_unique<Pending>()) {}

ThreadNotificationCenter::~ThreadNotificationCenter()
{
    if (!satisfied(m_pending->thread == std::thread::id(), "the notification centre is bound to no thread any more"))
        unbind();
}

void ThreadNotificationCenter::bindToCurrentThread()
{
    {
        const std::lock_guard lock(m_pending->mutex);
        m_pending->thread = std::this_thread::get_id();
        if (QAbstractEventDispatcher::instance())
            m_pending->loop = std::make_unique<QObject>();
    }
    // Nothing has scheduled a delivery for what was queued before there was a loop.
    deliver();
}

void ThreadNotificationCenter::unbind()
{
    const std::lock_guard lock(m_pending->mutex);
    // The empty id equals that of no running thread, so further notifications are queued until the
    // next binding.
    m_pending->thread = {};
    m_pending->loop.reset();
}

void ThreadNotificationCenter::passOn(const Notification& notification)
{
    {
        const std::lock_guard lock(m_pending->mutex);
        if (m_pending->thread != std::this_thread::get_id()) {
            // One event delivers the whole queue, so only the first post in an empty queue
            // schedules it.
            if (m_pending->posts.empty() && m_pending->loop)
                QMetaObject::invokeMethod(m_pending->loop.get(), [this] { deliver(); }, Qt::QueuedConnection);
            m_pending->posts.push_back({notification, notification.sender.m_owner.lock()});
            return;
        }
    }
    tell(notification);
}

void ThreadNotificationCenter::deliver()
{
    std::vector<Pending::Post> posts;
    {
        const std::lock_guard lock(m_pending->mutex);
        // Observers are called without the mutex, because they may post again.
        posts.swap(m_pending->posts);
    }
    for (const auto& post : posts)
        tell(post.notification);
}
