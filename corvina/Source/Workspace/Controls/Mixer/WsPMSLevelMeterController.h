// The inspector of a level meter. It has a class of its own so that it can be told apart when several controls are
// selected.
#pragma once

#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerController.h"

class WsPMSLevelMeterController : public WsPMixerController {
    Q_GADGET
public:
    using WsPMixerController::WsPMixerController;
    const QMetaObject& keys() const override { return staticMetaObject; }
};
