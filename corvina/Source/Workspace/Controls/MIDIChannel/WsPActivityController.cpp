/*
 * Shows and edits the colour of the activity lamp in two inspectors. The forms name the properties
 * that the header declares, and their getters and setters pass the values on to the lamp. Setters
 * announce the change before and after it.
 */
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPActivityController.h"

#include "corvina/Source/Foundation/WsColorSource.h"
#include "corvina/Source/UI/Menus/WsColorPopUp.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPActivityPlugin.h"
#include "platform/ui/Form.h"

WsPActivityPlugin& WsPActivityController::lamp() const { return static_cast<WsPActivityPlugin&>(*plugin()); }

QColor WsPActivityController::objectColor() const { return lamp().objectColor(); }

void WsPActivityController::setObjectColor(const QColor& color)
{
    willReloadValues();
    // The layout form has no check box for the custom colour, so choosing a colour there switches
    // it on. In edit mode the user's own choice is left alone.
    if (mode() != Mode::Edit)
        lamp().setOverrideObjectColor(true);
    lamp().setObjectColor(color.toRgb());
    didReloadValues();
}

bool WsPActivityController::overrideObjectColor() const { return lamp().overrideObjectColor(); }

void WsPActivityController::setOverrideObjectColor(bool overrides)
{
    willReloadValues();
    lamp().setOverrideObjectColor(overrides);
    didReloadValues();
}

std::unique_ptr<QWidget> WsPActivityController::newLayoutView()
{
    auto form = newAssignmentForm();
    form->title(tr("Appearance"));
    WsColorPopUp::addTo(*form, tr("Color:"), "objectColor", WsColorSource::objectColors);
    return form;
}

WsPluginController::Views WsPActivityController::newEditViews()
{
    auto form = newForm();
    addOverrideRow(*form);
    form->checkBox(tr("Custom Color"), "overrideObjectColor").enabled("parametersActive");
    // Both conditions are set on the colour row: active parameters and a ticked Custom Color.
    WsColorPopUp::addTo(*form, tr("Color:"), "objectColor", WsColorSource::objectColors)
        .enabled("parametersActive")
        .enabled("overrideObjectColor");
    return {.attributes = std::move(form)};
}
