// What a screen control that listens to a keyboard makes of the keyboard's events. Derived classes light keys or lamps.
#pragma once

#include "corvina/Source/Mappings/WsController.h"

class WsPMIDIModel {
public:
    virtual ~WsPMIDIModel() = default;
    // On the stage's thread: the control's keyboard has sent this.
    virtual void controllerEvent(const WsController& /*controller*/) {}
};
