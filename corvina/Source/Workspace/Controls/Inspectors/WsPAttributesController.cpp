/*
 * Lets the user change the colour that a screen control carries itself, and whether that colour
 * overrides the usual one. Both values live in the control, which is looked up by a cast on every
 * call, so nothing here can go stale. If the plugin is not a coloured control, reading gives an
 * invalid colour or false, and writing changes nothing. The form rows reach these values through
 * the property names "objectColor" and "overrideObjectColor".
 */
#include "corvina/Source/Workspace/Controls/Inspectors/WsPAttributesController.h"

#include "corvina/Source/Foundation/WsColorSource.h"
#include "corvina/Source/UI/Menus/WsColorPopUp.h"
#include "corvina/Source/Workspace/Controls/Base/WsPAttributesModel.h"
#include "corvina/Source/Workspace/Controls/Base/WsPluginFactory.h"
#include "platform/ui/Form.h"

WsColoredControl* WsPAttributesController::coloredControl() const { return dynamic_cast<WsColoredControl*>(plugin()); }

QColor WsPAttributesController::objectColor() const
{
    const auto* control = coloredControl();
    return control ? control->objectColor() : QColor();
}

void WsPAttributesController::setObjectColor(const QColor& color)
{
    auto* control = coloredControl();
    if (!control)
        return;
    willReloadValues();
    if (choosingColorShowsIt())
        control->setOverrideObjectColor(true);
    // A colour picked as HSV, for example, is converted, so the control is handed RGB in any case.
    control->setObjectColor(color.toRgb());
    didReloadValues();
}

bool WsPAttributesController::overrideObjectColor() const
{
    const auto* control = coloredControl();
    return control && control->overrideObjectColor();
}

void WsPAttributesController::setOverrideObjectColor(bool overrides)
{
    willReloadValues();
    if (auto* control = coloredControl())
        control->setOverrideObjectColor(overrides);
    didReloadValues();
}

FormRow& WsPAttributesController::addLayoutColorRow(Form& form)
{
    return WsColorPopUp::addTo(form, tr("Color:"), "objectColor", WsColorSource::objectColors);
}

void WsPAttributesController::addNodeColorRows(Form& form)
{
    form.checkBox(tr("Custom Color"), "overrideObjectColor").enabled("parametersActive");
    WsColorPopUp::addTo(form, tr("Color:"), "objectColor", WsColorSource::objectColors).enabled("parametersActive");
}
