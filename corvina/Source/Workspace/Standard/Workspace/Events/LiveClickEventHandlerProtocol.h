// What the mouse can meet on the stage: screen controls, plates and shelves. The tests run on the main thread, the
// action on the calculate thread.
#pragma once

#include <QPointF>

class WsMouseEvent;

class LiveClickEventHandlerProtocol {
public:
    virtual void invokeMouseAction(WsMouseEvent&) {}
    // Whether the event is for the object only when it lies on it.
    virtual bool mouseEventRequiresHitTest(const WsMouseEvent&) const { return true; }
    // On its body, and on a handle with which it is moved or resized.
    virtual bool isPointInEvent(const WsMouseEvent&) const { return false; }
    virtual bool isPointInActionEvent(const WsMouseEvent&) const { return false; }
    virtual bool acceptsFocus() const { return true; }

    virtual QPointF renderLocation() const = 0;
    virtual bool isBackgroundObject() const = 0;
    // False for shelves.
    virtual bool isPluginObject() const { return true; }
    virtual int renderOrder() const = 0;
    // Below 0 when the mouse tries this object before the other.
    int sortByRenderOrder(const LiveClickEventHandlerProtocol& other) const
    {
        return other.renderOrder() - renderOrder();
    }

    // It has left the stage, and gets no more events. From any thread.
    virtual bool isTornDown() const = 0;

protected:
    ~LiveClickEventHandlerProtocol() = default;
};
