/*
 * Builds the panels of two related models on one settings class, which is told the model when it
 * is created. Both constructors add an input form, share addOutput() for the output and finish
 * with edit(), which ties the forms to the settings. Only the ONE offers a choice of input and a
 * second gain.
 */
#include "kxapogeesupport/ui/ApogeeOneSetupController.h"

#include <QBoxLayout>

#include "kxapogeesupport/ui/PanelFields.h"
#include "platform/ui/Form.h"

namespace {

// A free function has no tr() of its own, so the texts are looked up in the context of
// ApogeePanel.
void addOutput(Form& form, OneSettings* settings)
{
    form.popUp(ApogeePanel::tr("Output:"), "outputSource", "outputSources");
    addLevel(form, ApogeePanel::tr("Volume:"), "outputVolume", [settings] {
        return settings->outputRange();
    }).enabled("canAdjustVolume");
    form.checkBox(ApogeePanel::tr("Mute"), "isMuted");
}

}  // namespace

ApogeeOneSetupController::ApogeeOneSetupController() : ApogeePanel(tr("Apogee ONE Setup"))
{
    // Shared with the panel by edit(), which keeps it after this function returns. The range
    // functions therefore manage with plain pointers.
    const auto settings = std::make_shared<OneSettings>(apogee::Model::One);
    auto* column = new QVBoxLayout(window());
    auto& input = *addForm(*column, tr("Input"));
    input.popUp(tr("Input:"), "inputSource", "inputSources");
    input.checkBox(tr("Stereo"), "isStereo").shown("isStereoAvailable");
    addLevel(input, tr("Gain:"), "inputGain1", [settings = settings.get()] { return settings->inputRange(0); });
    addLevel(input, tr("Gain 2:"), "inputGain2", [settings = settings.get()] {
        // The second channel has a gain of its own only in stereo; otherwise the field is hidden.
        return settings->inputRange(1);
    }).shown("isStereo");
    addOutput(*addForm(*column, tr("Output")), settings.get());
    edit(settings);
}

ApogeeGiOSetupController::ApogeeGiOSetupController() : ApogeePanel(tr("Apogee GiO Setup"))
{
    const auto settings = std::make_shared<OneSettings>(apogee::Model::GiO);
    auto* column = new QVBoxLayout(window());
    auto& input = *addForm(*column, tr("Input"));
    // Channel 0 is the only input here, so there is no choice of source and no stereo switch.
    addLevel(input, tr("Gain:"), "inputGain1", [settings = settings.get()] { return settings->inputRange(0); });
    addOutput(*addForm(*column, tr("Output")), settings.get());
    edit(settings);
}
