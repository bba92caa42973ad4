// Notifications: an object announces under a name what has happened, and everyone who asked for that name is called.
//
//     NotificationCenter::defaultCenter().post("Document Did Close Notification", this, {{"path", path}});
//
//     m_observation = NotificationCenter::defaultCenter().addObserver("Document Did Close Notification", document,
//         [this](const Notification& notification) { forget(notification.userInfo["path"].toString()); });
//
// From any thread but those that play.
#pragma once

#include <QObject>
#include <QPointer>
#include <QString>
#include <QVariant>
#include <concepts>
#include <functional>
#include <memory>
#include <vector>

#include "platform/model/Object.h"
#include "platform/model/Observation.h"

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

struct Notification {
    QString name;
    NotificationSender sender;
    QVariantMap userInfo;
};

class NotificationCenter {
public:
    // The one through which the parts of the program meet.
    static NotificationCenter& defaultCenter();

    NotificationCenter();
    virtual ~NotificationCenter();
    NotificationCenter(const NotificationCenter&) = delete;
    NotificationCenter& operator=(const NotificationCenter&) = delete;

    // Calls `hear` for each notification of that name from that sender, or from any when none is given. Observers may
    // come and go while a notification is posted: who comes is not told of it, who goes is told no more. Ending an
    // observation waits for a call that runs on another thread.
    Observation addObserver(const QString& name, const NotificationSender& sender,
        std::function<void(const Notification&)> hear);
    Observation addObserver(const QString& name, std::function<void(const Notification&)> hear)
    {
        return addObserver(name, nullptr, std::move(hear));
    }

    // Calls the observers in the order in which they were added, on the calling thread, before it returns.
    virtual void post(
        const QString& name, const NotificationSender& sender = nullptr, const QVariantMap& userInfo = {});

protected:
    void tell(const Notification& notification);

private:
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

    void post(
        const QString& name, const NotificationSender& sender = nullptr, const QVariantMap& userInfo = {}) override;
    // Tells what waits. For a bound thread without an event loop, at each of its turns.
    void deliver();

private:
    struct Pending;
    std::unique_ptr<Pending> m_pending;
};
