/*
 * Binds the notification centre to the receiving thread and releases it again, with a flag that
 * makes calls out of order show up in the log.
 */
#include "corvina/Source/Workspace/Standard/Workspace/Threads/WsThreadedNotificationObject.h"

#include <utility>

#include "platform/base/Log.h"

WsThreadedNotificationObject::~WsThreadedNotificationObject()
{
    // After unregister() the centre is already unbound.
    if (!m_isRegistered)
        return;
    logText("Threaded notification not unregistered before dealloc.");
    m_center.unbind();
}

void WsThreadedNotificationObject::register_()
{
    if (std::exchange(m_isRegistered, true))
        logText("Threaded notification already registered.");
    m_center.bindToCurrentThread();
}

void WsThreadedNotificationObject::unregister()
{
    if (!std::exchange(m_isRegistered, false))
        logText("Threaded notification never registered.");
    m_center.unbind();
}
