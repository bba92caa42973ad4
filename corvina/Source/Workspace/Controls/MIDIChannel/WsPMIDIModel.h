// What a screen control that listens to a keyboard makes of the keyboard's events. Derived classes light keys or lamps.
#pragma once

#include "corvina/Source/Mappings/WsController.h"
#include "platform/model/values/Guarded.h"
#include "platform/model/values/Key.h"

class WsPMIDIModel {
public:
    virtual ~WsPMIDIModel() = default;

    // That of its control.
    Key identity() const { return m_identity; }
    void setIdentity(const Key& identity) { m_identity = identity; }

    // Whether it gets the events of all controllers, and not only those of its control's keyboard.
    virtual bool receivesAll() const { return false; }
    // On the calculate thread.
    virtual void controllerEvent(const WsController& /*controller*/) {}

private:
    Guarded<Key> m_identity;
};
