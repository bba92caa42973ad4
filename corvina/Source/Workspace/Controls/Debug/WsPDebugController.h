// The inspector of the debug control: the direction of one of the stage's lights at a time, and the Debug menu.
#pragma once

#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"
#include "corvina/Source/Workspace/Controls/Debug/StageLights.h"

// Exposes one light's direction as properties that form fields address by name. Selecting a light
// decides what the three axis properties read and write; the directions themselves stay in the
// control's StageLights, and the controller keeps only the selection.
class WsPDebugController : public WsPluginController {
    Q_GADGET
    Q_PROPERTY(int activeLight READ activeLight WRITE setActiveLight)
    Q_PROPERTY(float xPos READ xPos WRITE setXPos)
    Q_PROPERTY(float yPos READ yPos WRITE setYPos)
    Q_PROPERTY(float zPos READ zPos WRITE setZPos)
    Q_DECLARE_TR_FUNCTIONS(WsPDebugController)
public:
    using WsPluginController::WsPluginController;
    // Form fields such as "xPos" are found among the properties of this meta-object, so a renamed
    // property needs the same change in newLightsForm().
    const QMetaObject& keys() const override { return staticMetaObject; }

    // From 0 to 3.
    int activeLight() const { return m_activeLight; }
    // Does not check the range. With an index outside it, StageLights reads zeros and ignores
    // writes.
    void setActiveLight(int light);
    float xPos() const { return position(0); }
    float yPos() const { return position(1); }
    float zPos() const { return position(2); }
    void setXPos(float position) { setPosition(0, position); }
    void setYPos(float position) { setPosition(1, position); }
    void setZPos(float position) { setPosition(2, position); }

protected:
    // Layout and edit mode show the same fields, but each call builds its own form.
    std::unique_ptr<QWidget> newLayoutView() override { return newLightsForm(); }
    Views newEditViews() override { return {.attributes = newLightsForm()}; }

private:
    StageLights& lights() const;
    float position(size_t axis) const;
    void setPosition(size_t axis, float position);
    std::unique_ptr<QWidget> newLightsForm();

    int m_activeLight = 0;
};
