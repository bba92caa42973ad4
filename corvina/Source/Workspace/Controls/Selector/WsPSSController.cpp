#include "corvina/Source/Workspace/Controls/Selector/WsPSSController.h"

#include "corvina/Source/UI/Drawing/WsColorSource.h"
#include "corvina/Source/Workspace/Controls/Selector/WsPSSModel.h"
#include "corvina/Source/Workspace/Controls/Selector/WsPSSPlugin.h"
#include "platform/ui/Form.h"

WsPSSPlugin& WsPSSController::selector() const { return static_cast<WsPSSPlugin&>(*plugin()); }

template <typename Value, typename Parameter>
void WsPSSController::change(void (WsPSSPlugin::*setter)(Parameter), const Value& value)
{
    willReloadValues();
    (selector().*setter)(value);
    didReloadValues();
}

int WsPSSController::displayPatchesAndSets() const { return selector().displayPatchesAndSets(); }
void WsPSSController::setDisplayPatchesAndSets(int mode) { change(&WsPSSPlugin::setDisplayPatchesAndSets, mode); }
bool WsPSSController::dualColumnDisplay() const { return selector().songDisplayMode() == 1; }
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

QColor WsPSSController::objectColor() const { return selector().objectColor(); }

void WsPSSController::setObjectColor(const QColor& color)
{
    if (mode() == Mode::Layout)
        selector().setOverrideObjectColor(true);
    change(&WsPSSPlugin::setObjectColor, color.toRgb());
}

bool WsPSSController::overrideObjectColor() const { return selector().overrideObjectColor(); }
void WsPSSController::setOverrideObjectColor(bool overrides)
{
    change(&WsPSSPlugin::setOverrideObjectColor, overrides);
}

// ---- The panes ----

std::unique_ptr<QWidget> WsPSSController::newLayoutView()
{
    const QList<Form::Choice> alignments {
        {tr("Left"), int(TextAlignment::Left)},
        {tr("Center"), int(TextAlignment::Center)},
        {tr("Right"), int(TextAlignment::Right)},
    };
    auto form = newForm();
    form->title(tr("Patch Selector"));
    form->popUp(tr("Show:"), "displayPatchesAndSets",
        QList<Form::Choice> {{tr("Patches and Sets"), 0}, {tr("Patches Only"), 1}});
    form->checkBox(tr("Sets in a column of their own"), "dualColumnDisplay").enabled("canHaveTwoColumns");
    form->number(tr("Rows:"), "itemsToDisplay", {.minimum = 1, .maximum = WsPSSModel::mostItems});
    form->popUp(tr("Align Patches:"), "textAlignmentPatch", alignments);
    form->popUp(tr("Align Sets:"), "textAlignmentSet", alignments).enabled("canHaveTwoColumns");
    form->title(tr("Appearance"));
    form->color(tr("Color:"), "objectColor", WsColorSource::choicesForType(0));
    return form;
}

WsPluginController::Views WsPSSController::newEditViews()
{
    auto form = newForm();
    addOverrideRow(*form);
    form->checkBox(tr("Custom Color"), "overrideObjectColor").enabled("parametersActive");
    form->color(tr("Color:"), "objectColor", WsColorSource::choicesForType(0)).enabled("overrideObjectColor");
    auto list = newForm();
    list->title(tr("Shown List"));
    return {.attributes = std::move(form), .mapping = withTargets(std::move(list), WsBrowser::Plain)};
}

// ---- The browser ----

WsPSSController::~WsPSSController() { giveBrowserBack(); }

bool WsPSSController::parametersActive() const { return isCurrentNodeConcert() || WsPMappingController::parametersActive(); }

void WsPSSController::awakeEditInspector()
{
    WsPMappingController::awakeEditInspector();
    auto* controller = browserController();
    if (!controller || !controller->browser() || m_browserController)
        return;
    m_browserController = controller;
    int column = -1;
    for (int& width : m_columnWidths)
        width = controller->browser()->columnWidth(column++);
    controller->setDelegate(this);
    controller->browser()->setAllowsColumnResizing(false);
    browserControllerDidUpdate(*controller);
}

void WsPSSController::destroyEditInspector()
{
    giveBrowserBack();
    WsPMappingController::destroyEditInspector();
}

void WsPSSController::browserControllerDidUpdate(WsBrowserController& controller)
{
    constexpr int width = 234;
    for (const int column : {-1, 0, 1})
        if (controller.browser())
            controller.browser()->setColumnWidth(column, width);
}

void WsPSSController::giveBrowserBack()
{
    const auto controller = std::exchange(m_browserController, nullptr);
    if (!controller)
        return;
    if (controller->delegate() == this)
        controller->setDelegate(nullptr);
    if (!controller->browser())
        return;
    controller->browser()->setAllowsColumnResizing(true);
    int column = -1;
    for (const int width : m_columnWidths)
        controller->browser()->setColumnWidth(column++, width);
}
