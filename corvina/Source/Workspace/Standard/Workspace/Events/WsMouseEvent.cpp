/*
 * Works out what a mouse event means, finds its target through a workspace and delivers it there.
 * Both the search and the delivery first record the workspace in the event.
 */
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"

#include "corvina/Source/Workspace/Standard/Workspace/Events/LiveClickEventHandlerProtocol.h"
#include "corvina/Source/Workspace/Standard/Workspace/WsStandardWorkspace.h"
#include "platform/model/application/UserSettings.h"

WsEventType WsMouseEvent::type() const
{
    using enum WsEventType;
    // These are the flags that count, so setModifierFlags() can turn a left click into a right one
    // or back.
    if (!(modifierFlags() & Qt::MetaModifier))
        return WsEvent::type();
    switch (WsEvent::type()) {
    case LeftMouseDown: return RightMouseDown;
    case LeftMouseUp: return RightMouseUp;
    case LeftMouseDragged: return RightMouseDragged;
    default: return WsEvent::type();
    }
}

float WsMouseEvent::pressure() const
{
    if (const auto pen = nsEvent().tabletPressure)
        return *pen;
    return float(std::clamp(UserSettings::standard().intForKey("defaultMIDIVelocity"), 0, 127)) / 127;
}

WsEvent::Target WsMouseEvent::targetObjectInStandardWorkspace(WsStandardWorkspace& workspace)
{
    // Stored before the search, because hit tests such as WsGLMeshInstance::detectHitForEvent()
    // read it from the event.
    write(m_standardWorkspace, &workspace);
    return workspace.targetObjectForEvent(*this);
}

void WsMouseEvent::autoSetTargetObjectInStandardWorkspace(WsStandardWorkspace& workspace)
{
    setTargetObject(targetObjectInStandardWorkspace(workspace));
}

void WsMouseEvent::invokeActionWithStandardWorkspace(WsStandardWorkspace& workspace)
{
    write(m_standardWorkspace, &workspace);
    // The target may have been torn down while the event waited in the queue.
    if (const auto target = targetObject(); target && !target->isTornDown())
        target->invokeMouseAction(*this);
}
