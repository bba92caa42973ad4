/*
 * Builds the window of the Duet panel: two input forms side by side, and below them forms for both
 * inputs, the output and the meters. Each field is tied to the settings object by a key, and other
 * keys of that object determine which fields are enabled. The constructor only lays out the
 * fields; edit() at its end connects them to the object, and from then on values pass between the
 * two without further code here.
 */
#include "kxapogeesupport/ui/ApogeeDuetSetupController.h"

#include <QBoxLayout>

#include "kxapogeesupport/ui/PanelFields.h"
#include "platform/ui/Form.h"

ApogeeDuetSetupController::ApogeeDuetSetupController() : ApogeePanel(tr("Apogee Duet Setup"))
{
    auto* column = new QVBoxLayout(window());
    auto* inputs = new QHBoxLayout;
    column->addLayout(inputs);
    for (int channel = 0; channel < 2; ++channel) {
        auto& input = *addForm(*inputs, tr("Input %1").arg(channel + 1));
        // Keys count channels from 0 and titles from 1, so "Input 1" edits "inputType0".
        const auto number = QString::number(channel);
        input.popUp(tr("Type:"), "inputType" + number,
            {{tr("XLR, Line +4 dBu"), DuetSettings::LineType},
                {tr("XLR, Line −10 dBV"), DuetSettings::SensitiveLineType},
                {tr("XLR, Microphone"), DuetSettings::MicrophoneType},
                {tr("Instrument"), DuetSettings::InstrumentType}});
        // The range is asked of the settings for this channel, whereas the output level below has
        // a fixed one. The plain pointer stays valid because m_settings holds the object as long
        // as the panel exists.
        addLevel(input, tr("Gain:"), "InputsAnalogGainOnChannel" + number, [settings = m_settings.get(), channel] {
            return settings->gainRange(channel);
        }).enabled("canAdjustGain" + number);
        input.checkBox(tr("48 V"), "InputsAnalogPhantomPowerOnChannel" + number).enabled("canBePowered" + number);
        input.checkBox(tr("Invert Phase"), "InputsAnalogPhaseInvertOnChannel" + number)
            .enabled("canAdjustGain" + number);
    }
    auto& both = *addForm(*column, tr("Both Inputs"));
    both.checkBox(tr("Change Gains Together"), "InputsAnalogPreAmpsGroupInputs");

    auto& output = *addForm(*column, tr("Output"));
    output.popUp(tr("Type:"), "outputType", {{tr("Adjustable Level"), 0}, {tr("Fixed Level, +4 dBu"), 1}});
    addLevel(output, tr("Level:"), "OutputsMainLevel", [] { return std::pair(-64, 0); }).enabled("canAdjustLevel");
    output.checkBox(tr("Mute"), "Mute");
    output.popUp(tr("Encoder Mutes:"), "MuteBehavior",
        {{tr("Main Output"), 0}, {tr("Headphones"), 1}, {tr("Both"), 2}, {tr("One or the Other"), 3}});
    output.note("information");

    auto& meters = *addForm(*column, tr("Meters"));
    addRadioButtons(meters, tr("Show:"), "metersRow", {tr("Inputs"), tr("Outputs")});
    addRadioButtons(meters, tr("Overloads:"), "GeneralHoldOverloads", {tr("Show Briefly"), tr("Hold")});
    // Must come last: edit() reaches only the forms that are already in the window.
    edit(m_settings);
}
