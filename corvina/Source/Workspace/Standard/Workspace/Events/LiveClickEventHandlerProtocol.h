// Objects on the stage that receive mouse events: screen controls, plates and shelves. The tests run on the main
// thread, the action on the calculate thread.
#pragma once

#include <QPointF>

class WsMouseEvent;

class LiveClickEventHandlerProtocol {
public:
    virtual void invokeMouseAction(WsMouseEvent&) {}
    // True if the mouse is on the object's body; and on a handle with which the object is moved or resized.
    virtual bool isPointInEvent(const WsMouseEvent&) const { return false; }
    virtual bool isPointInActionEvent(const WsMouseEvent&) const { return false; }
    virtual bool acceptsFocus() const { return true; }
    // True if each finger on the screen plays the object, and not only the first one.
    virtual bool takesAllFingers() const { return false; }

    virtual QPointF renderLocation() const = 0;
    virtual bool isBackgroundObject() const = 0;
    // False for shelves.
    virtual bool isPluginObject() const { return true; }
    virtual int renderOrder() const = 0;
    // Negative if the mouse tries this object before the other.
    int sortByRenderOrder(const LiveClickEventHandlerProtocol& other) const
    {
        return other.renderOrder() - renderOrder();
    }

    // True if the object has left the stage, and gets no more events. From any thread.
    virtual bool isTornDown() const = 0;

    // ---- Offered: Corvina does not call these ----

    // True if the object gets the event only when the mouse is on it.
    virtual bool mouseEventRequiresHitTest(const WsMouseEvent&) const { return true; }

protected:
    ~LiveClickEventHandlerProtocol() = default;
};
