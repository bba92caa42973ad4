// An input event on its way from the main thread to an object of the stage, which it reaches on the calculate thread.
// From any thread.
#pragma once

#include <memory>
#include <mutex>

#include "corvina/Source/Workspace/Standard/Workspace/Events/WsInputEvent.h"

class LiveClickEventHandlerProtocol;
class WsStandardWorkspace;

class WsEvent {
public:
    using Target = std::shared_ptr<LiveClickEventHandlerProtocol>;

    explicit WsEvent(const WsInputEvent& event) : m_event(event) {}
    virtual ~WsEvent() = default;

    const WsInputEvent& nsEvent() const { return m_event; }
    virtual WsEventType type() const { return m_event.type; }

    // May be null.
    Target targetObject() const { return read(m_targetObject); }
    void setTargetObject(Target target) { write(m_targetObject, std::move(target)); }
    virtual void autoSetTargetObjectInStandardWorkspace(WsStandardWorkspace&) {}
    // Delivers the event to the target, unless the target has left the stage meanwhile.
    virtual void invokeActionWithStandardWorkspace(WsStandardWorkspace&) {}

    QString description() const { return QString("(%1) -|").arg(m_event.description()); }

    // ---- Offered: Corvina does not call these ----

    virtual bool isMouseEvent() const { return false; }

protected:
    template <typename T>
    T read(const T& field) const
    {
        const std::lock_guard lock(m_lock);
        return field;
    }
    template <typename T>
    void write(T& field, std::type_identity_t<T> value)
    {
        const std::lock_guard lock(m_lock);
        std::swap(field, value);
    }

private:
    const WsInputEvent m_event;
    mutable std::mutex m_lock;
    Target m_targetObject;
};
