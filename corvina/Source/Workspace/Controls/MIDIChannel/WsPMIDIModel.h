// Processes the events of a keyboard for a screen control that listens to it. Derived classes light keys or lamps.
#pragma once

#include "corvina/Source/Mappings/WsController.h"
#include "platform/model/values/Guarded.h"
#include "platform/model/values/Key.h"

class WsPMIDIModel {
public:
    virtual ~WsPMIDIModel() = default;

    // The identity of the control.
    Key identity() const { return m_identity; }
    void setIdentity(const Key& identity) { m_identity = identity; }

    // True to receive the events of all controllers, not only those of the control's keyboard.
    virtual bool receivesAll() const { return false; }
    // On the calculate thread.
    virtual void controllerEvent(const WsController& /*controller*/) {}

private:
    Guarded<Key> m_identity;
};
