// The inspector of a knob, fader, button, meter, pedal or pad, which can drive several things at once.
#pragma once

#include "corvina/Source/Workspace/Controls/Inspectors/WsPMappingController.h"

class WsPMixerController : public WsPMappingController {
public:
    using WsPMappingController::WsPMappingController;
    bool supportsMultimappings() const override { return true; }
};
