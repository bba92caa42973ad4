/*
 * Builds the form for the lights and passes its values on to the StageLights of the control. The
 * X, Y and Z fields refer to whichever light is active.
 */
#include "corvina/Source/Workspace/Controls/Debug/WsPDebugController.h"

#include <QMenu>
#include <QPushButton>

#include "corvina/Source/Controllers/Support/DebugMenu.h"
#include "corvina/Source/Workspace/Controls/Debug/WsPDebugPlugin.h"
#include "platform/ui/Form.h"

// The cast holds because WsPDebugPlugin creates this controller for itself.
StageLights& WsPDebugController::lights() const { return static_cast<WsPDebugPlugin&>(*plugin()).lights(); }

void WsPDebugController::setActiveLight(int light)
{
    // Another light changes X, Y and Z together, so the switch is announced as a reload of all
    // values.
    willReloadValues();
    m_activeLight = light;
    didReloadValues();
}

float WsPDebugController::position(size_t axis) const { return lights().direction(m_activeLight)[axis]; }

void WsPDebugController::setPosition(size_t axis, float position)
{
    // StageLights stores whole directions, so the other two axes are read first and written back
    // unchanged.
    auto direction = lights().direction(m_activeLight);
    direction[axis] = position;
    lights().setDirection(m_activeLight, direction);
}

std::unique_ptr<QWidget> WsPDebugController::newLightsForm()
{
    const NumberRange range {.minimum = -1, .maximum = 1, .step = 0.05, .decimals = 2};
    auto form = newForm();
    form->number(tr("Light:"), "activeLight", {.maximum = StageLights::count - 1});
    form->number(tr("X:"), "xPos", range);
    form->number(tr("Y:"), "yPos", range);
    form->number(tr("Z:"), "zPos", range);
    auto* button = new QPushButton("Debug");
    // The button shows no value, so its update function does nothing.
    form->field({}, "activeLight", button, [](const QVariant&) {});
    auto* menu = setupDebugMenu(button);
    QObject::connect(button, &QPushButton::clicked, menu, [menu] { menu->popup(QCursor::pos()); });
    return form;
}
