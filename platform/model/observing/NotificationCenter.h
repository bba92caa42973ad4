// Notifications (publish and subscribe): an object posts a named event, and all observers of that name are called.
//
// The sender's header declares the name and a struct for the details: see platform/base/NotificationName.h.
//
//     auto& center = NotificationCenter::defaultCenter();
//     center.post(insertChangedNotification, this, {.slot = slot});
//
//     m_observation = center.addObserver(WsAbstractChannel::insertChangedNotification, channel,
//         [this](const auto& change) { updateSlot(change.slot); });
//
// Thread-safe, but not real-time safe.
#pragma once

#include <QObject>
#include <QPointer>
#include <any>
#include <concepts>
#include <functional>
#include <memory>
#include <vector>

#include "platform/base/NotificationName.h"
#include "platform/model/observing/Observation.h"
#include "platform/model/values/Object.h"

// The sender: a shared model object or a QObject. Stays distinct from a later object at the same address.
class NotificationSender {
public:
    NotificationSender() = default;
    NotificationSender(std::nullptr_t) {}
    template <std::derived_from<Object> T>
    NotificationSender(T* object) : m_address(object), m_object(object), m_owner(object->Object::weak_from_this())
    {
    }
    template <std::derived_from<Object> T>
    NotificationSender(const std::shared_ptr<T>& object)
        : m_address(object.get()), m_object(object.get()), m_owner(object)
    {
    }
    template <std::derived_from<QObject> T>
    NotificationSender(T* object) : m_address(static_cast<QObject*>(object)), m_qobject(object)
    {
    }
    // An engine object, which can only be compared.
    static NotificationSender engineObject(const void* object);

    // Returns the sender if it is a T, otherwise null. It is kept alive until the notification has been delivered.
    template <typename T>
    T* as() const
    {
        return m_object ? dynamic_cast<T*>(m_object) : dynamic_cast<T*>(m_qobject.data());
    }

    explicit operator bool() const { return m_address; }
    friend bool operator==(const NotificationSender& a, const NotificationSender& b);

private:
    friend class ThreadNotificationCenter;
    const void* m_address = nullptr;
    Object* m_object = nullptr;
    std::weak_ptr<Object> m_owner;
    QPointer<QObject> m_qobject;
};

// A notification of any name, for queues and forwarding.
struct Notification {
    AnyNotificationName name;
    NotificationSender sender;
    std::any details;
};

class NotificationCenter {
public:
    // The centre that all parts of the program share.
    static NotificationCenter& defaultCenter();

    NotificationCenter();
    virtual ~NotificationCenter();
    NotificationCenter(const NotificationCenter&) = delete;
    NotificationCenter& operator=(const NotificationCenter&) = delete;

    // Calls `hear` for each notification of that name from that sender (default: any sender). `hear` takes (),
    // (details) or (details, sender). Observers may be added and removed during a post: new ones do not receive the
    // current notification, removed ones are not called any more. Destroying an Observation waits for a call that is
    // running on another thread.
    template <typename Details, typename Hear>
    Observation addObserver(NotificationName<Details> name, const NotificationSender& sender, Hear hear)
    {
        return add(name, sender, typeid(Details), [hear = std::move(hear)](const Notification& posted) mutable {
            const auto& details = *std::any_cast<Details>(&posted.details);
            if constexpr (std::invocable<Hear&>)
                hear();
            else if constexpr (std::invocable<Hear&, const Details&>)
                hear(details);
            else
                hear(details, posted.sender);
        });
    }
    template <typename Details, typename Hear>
    Observation addObserver(NotificationName<Details> name, Hear hear)
    {
        return addObserver(name, nullptr, std::move(hear));
    }

    // Calls the observers synchronously on the calling thread, in the order in which they were added.
    template <typename Details>
    void post(NotificationName<Details> name, const NotificationSender& sender = nullptr,
        NotificationDetails<Details> details = NoDetails())
    {
        passOn({name, sender, std::move(details)});
    }
    // Posts an existing notification, for instance one from another centre.
    virtual void passOn(const Notification& notification) { tell(notification); }

protected:
    void tell(const Notification& notification);

private:
    Observation add(AnyNotificationName name, const NotificationSender& sender, const std::type_info& detailsType,
        std::function<void(const Notification&)> hear);

    struct Observer;
    struct Observers;
    std::shared_ptr<Observers> m_observers;
};

// A centre whose observers are always called on one thread. Notifications from other threads are queued for that
// thread's event loop, or until deliver(), and delivered in order.
class ThreadNotificationCenter : public NotificationCenter {
public:
    ThreadNotificationCenter();
    ~ThreadNotificationCenter() override;

    // Makes the calling thread the one on which observers are called; before that, all notifications are queued. Call
    // unbind() on the same thread before it ends.
    void bindToCurrentThread();
    void unbind();

    void passOn(const Notification& notification) override;
    // Delivers queued notifications. A bound thread without an event loop must call this regularly.
    void deliver();

private:
    struct Pending;
    std::unique_ptr<Pending> m_pending;
};
