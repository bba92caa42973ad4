// Tells a dialog whether another patch, set or concert was selected since it opened, such as by a program change. What
// the user then chooses is not meant for that one. Main thread only.
#pragma once

#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "platform/model/observing/NotificationCenter.h"

class PatchWatch {
public:
    PatchWatch() = default;
    PatchWatch(const PatchWatch&) = delete;

    bool hasChanged() const { return m_hasChanged; }

private:
    bool m_hasChanged = false;
    const Observation m_observation = NotificationCenter::defaultCenter().addObserver(
        WsCorvinaEngine::currentNodeChangingNotification, [this] { m_hasChanged = true; });
};
