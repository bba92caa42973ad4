// Notifications: an object announces under a name what has happened, and everyone who asked for that name is called.
//
// The sender's header declares the name and a struct for the details: see platform/base/NotificationName.h.
//
//     auto& center = NotificationCenter::defaultCenter();
//     center.post(insertChangedNotification, this, {.slot = slot});
//
//     m_observation = center.addObserver(WsAbstractChannel::insertChangedNotification, channel,
//         [this](const auto& change) { updateSlot(change.slot); });
//
// From any thread but those that play.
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

// Who posts: a shared object of the model or a QObject. An address that another object gets later is not taken for it.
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
    // An object of the engine, which can only be compared.
    static NotificationSender engineObject(const void* object);

    // The sender when it is a T, else null. It lives at least until the notification has been told.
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

// A notification of any name, as it waits in a queue or is passed on.
struct Notification {
    AnyNotificationName name;
    NotificationSender sender;
    std::any details;
};

class NotificationCenter {
public:
    // The one through which the parts of the program meet.
    static NotificationCenter& defaultCenter();

    NotificationCenter();
    virtual ~NotificationCenter();
    NotificationCenter(const NotificationCenter&) = delete;
    NotificationCenter& operator=(const NotificationCenter&) = delete;

    // Calls `hear` for each notification of that name from that sender, or from any when none is given. It takes what
    // it needs: (), (details) or (details, sender). Observers may come and go while a notification is posted: who comes
    // is not told of it, who goes is told no more. Ending an observation waits for a call that runs on another thread.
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

    // Calls the observers in the order in which they were added, on the calling thread, before it returns.
    template <typename Details>
    void post(NotificationName<Details> name, const NotificationSender& sender = nullptr,
        NotificationDetails<Details> details = NoDetails())
    {
        passOn({name, sender, std::move(details)});
    }
    // The same for a notification that was made elsewhere.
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

// A centre whose observers are called on one thread only, whoever posts. What another thread posts waits for that
// thread's event loop, or for deliver(), and is then told in the order in which it was posted.
class ThreadNotificationCenter : public NotificationCenter {
public:
    ThreadNotificationCenter();
    ~ThreadNotificationCenter() override;

    // The thread on which observers are called; until there is one, everything waits. Called on that thread, and
    // unbind() at its end.
    void bindToCurrentThread();
    void unbind();

    void passOn(const Notification& notification) override;
    // Tells what waits. For a bound thread without an event loop, at each of its turns.
    void deliver();

private:
    struct Pending;
    std::unique_ptr<Pending> m_pending;
};
