/*
 * Builds two panes as forms whose rows each name the preference they edit. A constructor adds the
 * rows in the order in which they appear and then hands the form to fill(), which connects it with
 * the user's settings and puts a note below it. Nothing else is needed to load or store the values
 * here.
 */
#include "corvina/Source/Controllers/Preferences/SettingsPanes.h"

#include <QBoxLayout>
#include <QLabel>

#include "platform/model/application/UserSettings.h"
#include "platform/ui/Form.h"

namespace {

// The layout makes the form and the label children of the pane, which then deletes them.
void fill(PreferencesPane* pane, Form* form, const QString& note)
{
    form->setObject(&UserSettings::standard());
    auto* label = new QLabel(note);
    // A label takes no input, so this only greys the text.
    label->setEnabled(false);
    auto* layout = new QVBoxLayout(pane);
    layout->addWidget(form);
    layout->addWidget(label);
}

}  // namespace

WsPreferencesDisplay::WsPreferencesDisplay()
{
    auto* form = new Form;
    form->title(tr("Stage"));
    form->number(tr("Perspective:"), "ViewingDistance", {.maximum = 1, .step = 0.1, .decimals = 1});
    form->checkBox(tr("Smooth Edges"), "WantsMultisample");
    // Tied to the preference that the check box above edits. The numbers belong to the titles and
    // are not row positions.
    form->popUp(tr("Samples:"), "MultisampleSamples", {{"2", 2}, {"4", 4}, {"8", 8}}).enabled("WantsMultisample");
    form->checkBox(tr("Draw in Step with the Screen"), "VBLSync");
    form->number(tr("Frames:"), "TargetFrameRate", {.minimum = 10, .maximum = 60, .unit = tr(" a second")});
    form->title(tr("Window"));
    form->checkBox(tr("Hide the Frame Around the Pane with the Keyboard"), "HideFocusRing");
    form->checkBox(tr("Layout Tools on the Right"), "SwapLayoutToolbar");
    form->popUp(tr("While Performing, the Screen:"), "systemActivity", {{tr("Stays On"), 0}, {tr("May Go Dark"), -1}});
    fill(this, form, tr("Some of these apply to the next concert that is opened."));
}

WsPreferencesDebug::WsPreferencesDebug()
{
    auto* form = new Form;
    form->title(tr("Stage"));
    form->checkBox(tr("Show the Frame Rate"), "fpsMeter");
    form->checkBox(tr("Read the Palette Anew for Each Layout"), "FullPaletteRefreshWhenEnteringLayout");
    form->title(tr("Concerts"));
    form->checkBox(tr("Count No Moved Control as a Change"), "DisableDocDirtyByParameterTouch");
    form->checkBox(tr("More Tools for Transform Graphs"), "Graph Debug");
    form->title(tr("Audio Engine"));
    form->checkBox(tr("Touch All Memory at a Patch Change"), "MD_TouchMemoryOnPatchChange");
    form->checkBox(tr("Log the Priming of Streams"), "MDStream_TracePrime");
    fill(this, form, tr("Most of these apply after the next start."));
}
