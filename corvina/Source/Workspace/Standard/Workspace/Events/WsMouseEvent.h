// An event of the mouse, the wheel or the pen, with its place on the stage. From any thread.
#pragma once

#include "corvina/Source/Workspace/Standard/Workspace/Events/WsEvent.h"

class WsMouseEvent : public WsEvent {
public:
    // `location` counts pixels of the view from its lower left corner.
    static std::shared_ptr<WsMouseEvent> mouseEventWithEventAtLocation(const WsInputEvent& event, QPointF location)
    {
        return std::make_shared<WsMouseEvent>(event, location);
    }
    WsMouseEvent(const WsInputEvent& event, const QPointF& location) : WsEvent(event), m_location(location) {}

    // With the Meta key held, the left button counts as the right one.
    WsEventType type() const override;
    bool isMouseEvent() const override { return true; }

    QPointF location() const { return m_location; }
    // On the plane of the stage, in its units; WsStandardWorkspace::setAdjustLocationInEvent() sets it.
    QPointF adjustedLocation() const { return read(m_adjustedLocation); }
    void setAdjustedLocation(const QPointF& location) { write(m_adjustedLocation, location); }
    float deltaX() const { return float(nsEvent().delta.x()); }
    float deltaY() const { return float(nsEvent().delta.y()); }
    // From 0 to 1: the pressure of the pen, or else the user's default velocity.
    float pressure() const;

    // The modifier keys that count for this event, and those that were really held.
    Qt::KeyboardModifiers modifierFlags() const { return read(m_modifierFlags).value_or(trueModifierFlags()); }
    void setModifierFlags(Qt::KeyboardModifiers flags) { write(m_modifierFlags, flags); }
    Qt::KeyboardModifiers trueModifierFlags() const { return nsEvent().modifiers; }

    // True if the event belongs to something that is being dragged onto the stage.
    bool dragAndDropEvent() const { return read(m_dragAndDropEvent); }
    void setDragAndDropEvent(bool isDragAndDrop) { write(m_dragAndDropEvent, isDragAndDrop); }

    // The workspace that has last looked for the event's target or delivers it; null before that.
    WsStandardWorkspace* standardWorkspace() const { return read(m_standardWorkspace); }
    Target targetObjectInStandardWorkspace(WsStandardWorkspace& workspace);
    void autoSetTargetObjectInStandardWorkspace(WsStandardWorkspace& workspace) override;
    void invokeActionWithStandardWorkspace(WsStandardWorkspace& workspace) override;

private:
    const QPointF m_location;
    QPointF m_adjustedLocation;
    WsStandardWorkspace* m_standardWorkspace = nullptr;
    std::optional<Qt::KeyboardModifiers> m_modifierFlags;
    bool m_dragAndDropEvent = false;
};
