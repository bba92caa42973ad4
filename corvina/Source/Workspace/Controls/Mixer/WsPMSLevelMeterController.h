// The inspector of a level meter, which several selected controls are told apart by.
#pragma once

#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerController.h"

class WsPMSLevelMeterController : public WsPMixerController {
    Q_GADGET
public:
    using WsPMixerController::WsPMixerController;
    const QMetaObject& keys() const override { return staticMetaObject; }
};
