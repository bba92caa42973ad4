/*
 * Links a button to a boolean key in both directions: the button's learn mode is written to the
 * form, and the key's value makes the button pulsate.
 */
#include "corvina/Source/Workspace/Controls/Inspectors/LearnRow.h"

#include "corvina/Source/UI/Views/WsLearnButton.h"
#include "platform/ui/Form.h"

FormRow& addLearnRow(Form& form, const QString& key, const QString& accessibleName, const QString& toolTip)
{
    auto* button = new WsLearnButton;
    button->setAccessibleName(accessibleName);
    button->setToolTip(toolTip);
    // With the form as context, the connection ends before its captured reference can dangle.
    QObject::connect(
        button, &WsLearnButton::learnModeChanged, &form, [&form, key](bool learns) { form.write(key, learns); });
    return form.field({}, key, button, [button](const QVariant& learns) { button->setPulsating(learns.toBool()); });
}
