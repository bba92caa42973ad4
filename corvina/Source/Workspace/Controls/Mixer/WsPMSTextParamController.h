// The inspector of a parameter text, which can have a frame.
#pragma once

#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerController.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"

class WsPMSTextParamController : public WsPMixerController {
    Q_GADGET
    Q_PROPERTY(bool hasTextFrame READ hasTextFrame)
    Q_PROPERTY(bool showTextFrame READ showTextFrame WRITE setShowTextFrame)
public:
    using WsPMixerController::WsPMixerController;
    // This meta object adds the two text frame keys to the inherited ones. The layout form that
    // the inspectors share binds its Text Frame row to showTextFrame, which WsPMixerController
    // itself does not declare.
    const QMetaObject& keys() const override { return staticMetaObject; }

    bool hasTextFrame() const { return true; }
    bool showTextFrame() const { return control().showTextFrame(); }
    void setShowTextFrame(bool shows) { change(&WsPMixerPlugin::setShowTextFrame, shows); }
};
