/*
 * Connects the inspector's form rows with the settings of the selected patch selector. A form row
 * names a property, its getter reads from the plugin, and its setter hands the matching plugin
 * setter to change(). The controller keeps no copy of the settings. The mapping pane also borrows
 * the browser, which is taken when the edit inspector awakes and given back when it is destroyed.
 */
#include "corvina/Source/Workspace/Controls/Selector/WsPSSController.h"

#include "corvina/Source/Workspace/Controls/Selector/WsPSSModel.h"
#include "corvina/Source/Workspace/Controls/Selector/WsPSSPlugin.h"
#include "platform/ui/Form.h"

WsPSSPlugin& WsPSSController::selector() const { return static_cast<WsPSSPlugin&>(*plugin()); }

int WsPSSController::displayPatchesAndSets() const { return selector().displayPatchesAndSets(); }
void WsPSSController::setDisplayPatchesAndSets(int mode) { change(&WsPSSPlugin::setDisplayPatchesAndSets, mode); }
bool WsPSSController::dualColumnDisplay() const { return selector().songDisplayMode() == 1; }
// The check box maps to the display mode: true becomes 1, two columns, and false becomes 0.
void WsPSSController::setDualColumnDisplay(bool isDual) { change(&WsPSSPlugin::setSongDisplayMode, int(isDual)); }
int WsPSSController::itemsToDisplay() const { return selector().itemsToDisplay(); }
void WsPSSController::setItemsToDisplay(int count) { change(&WsPSSPlugin::setItemsToDisplay, count); }
int WsPSSController::textAlignmentSet() const { return int(selector().setJustification()); }

void WsPSSController::setTextAlignmentSet(int alignment)
{
    change(&WsPSSPlugin::setSetJustification, TextAlignment(alignment));
}

int WsPSSController::textAlignmentPatch() const { return int(selector().patchJustification()); }

void WsPSSController::setTextAlignmentPatch(int alignment)
{
    change(&WsPSSPlugin::setPatchJustification, TextAlignment(alignment));
}

// ---- The panes ----

std::unique_ptr<QWidget> WsPSSController::newLayoutView()
{
    // The values are those of the enum, because the setters cast the chosen integer straight back
    // to TextAlignment.
    const QList<Form::Choice> alignments {
        {tr("Left"), int(TextAlignment::Left)},
        {tr("Center"), int(TextAlignment::Center)},
        {tr("Right"), int(TextAlignment::Right)},
    };
    auto form = newForm();
    form->title(tr("Patch Selector"));
    form->popUp(tr("Show:"), "displayPatchesAndSets",
        QList<Form::Choice> {{tr("Patches and Sets"), 0}, {tr("Patches Only"), 1}});
    // The strings must match the Q_PROPERTY names in the header. canHaveTwoColumns follows the
    // "Show:" row: "Patches Only" sets 1, so this row and "Align Sets:" are disabled, as there is
    // no set column then.
    form->checkBox(tr("Separate Set Column"), "dualColumnDisplay").enabled("canHaveTwoColumns");
    // The limits match the range to which the plugin clamps the count.
    form->number(tr("Rows:"), "itemsToDisplay", {.minimum = 1, .maximum = WsPSSModel::mostItems});
    form->popUp(tr("Align Patches:"), "textAlignmentPatch", alignments);
    form->popUp(tr("Align Sets:"), "textAlignmentSet", alignments).enabled("canHaveTwoColumns");
    form->title(tr("Appearance"));
    addLayoutColorRow(*form);
    return form;
}

WsPluginController::Views WsPSSController::newEditViews()
{
    auto form = newForm();
    addOverrideRow(*form);
    addNodeColorRows(*form);
    return {.attributes = std::move(form),
        .mapping = withTargets(std::make_unique<QWidget>(), WsBrowser::Plain, Beside::No)};
}

// ---- The browser ----

bool WsPSSController::parametersActive() const
{
    return isCurrentNodeConcert() || WsPMappingController::parametersActive();
}

void WsPSSController::awakeEditInspector()
{
    // The base class goes first here and last in destroyEditInspector(), so the browser is
    // borrowed only between the two calls.
    WsPMappingController::awakeEditInspector();
    m_browser.take(browserController());
}

void WsPSSController::destroyEditInspector()
{
    m_browser.giveBack();
    WsPMappingController::destroyEditInspector();
}
