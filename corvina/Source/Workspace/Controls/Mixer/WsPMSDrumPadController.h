// The inspector of a drum pad, whose mappings can play notes.
#pragma once

#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerController.h"

// TODO(inputNoteScrubber): the fields for the pad's own note, and learning it from a hit.
class WsPMSDrumPadController : public WsPMixerController {
    Q_GADGET
public:
    using WsPMixerController::WsPMixerController;
    const QMetaObject& keys() const override { return staticMetaObject; }
};
