// The forms of the inspector, and what they watch while they are shown.
#include <QCheckBox>

#include "corvina/Source/Foundation/WsColorSource.h"
#include "corvina/Source/Mixer/Graph/WsGraphOpenButton.h"
#include "corvina/Source/Mixer/Graph/WsGraphPanelController.h"
#include "corvina/Source/Patchlist/Browser/WsBrowser.h"
#include "corvina/Source/UI/Menus/WsColorPopUp.h"
#include "corvina/Source/Workspace/Controls/Inspectors/LearnRow.h"
#include "corvina/Source/Workspace/Controls/Inspectors/MappingValueField.h"
#include "corvina/Source/Workspace/Controls/Inspectors/RelationGraph.h"
#include "corvina/Source/Workspace/Controls/Mixer/InspectorMappingTable.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerController.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerModel.h"
#include "platform/ui/Form.h"
#include "platform/ui/FormColumns.h"

namespace {

// Moves the focus to the text field when the user checks its box.
void typeWhenChecked(const FormRow& checkBox, const FormRow& text)
{
    auto* field = text.field();
    // The signal clicked comes from the user's action and not from setChecked, so filling the form
    // from the model does not move the focus. The text field is the context object, which ends the
    // connection when the field is destroyed.
    QObject::connect(
        static_cast<QCheckBox*>(checkBox.field()), &QCheckBox::clicked, field,
        [field](bool isChecked) {
            // Being queued, this runs after the click has been handled. The text field is enabled
            // by the same checkbox, and a disabled field would not take the focus.
            if (isChecked)
                field->setFocus(Qt::TabFocusReason);  // selects the text
        },
        Qt::QueuedConnection);
}

}  // namespace

// ---- The layout ----

void WsPMixerController::addHardwareLabelRows(Form& form)
{
    auto& shows = form.checkBox(tr("Show Hardware Label"), "showObjectName");
    auto& text = form.text(tr("Hardware Label:"), "objectName").enabled("showObjectName");
    // With this name the field can be found from outside the form, for example with findChild.
    text.field()->setObjectName(hardwareLabelField);
    typeWhenChecked(shows, text);
}

std::unique_ptr<QWidget> WsPMixerController::newLayoutView()
{
    // The numbers must match the tags of textOptions in WsPMixerController.cpp, since
    // setTextOptionsPopup ignores a number that has no entry there.
    const QList<Form::Choice> texts {{tr("None"), -1}, {tr("Parameter Label"), 2}, {tr("Parameter Value"), 3},
        {tr("Parameter Label, Value on Change"), 4}, {tr("Parameter Label and Value"), 5},
        {tr("Plug-in Name and Parameter Label"), 6}, {tr("Plug-in Name, Parameter Label and Value"), 7},
        {tr("Channel Strip Name and Parameter Label"), 8}, {tr("Channel Strip Name and Parameter Value"), 9}};
    const QList<Form::Choice> alignments {{tr("Left"), int(WsLabelAlignment::Left)},
        {tr("Center"), int(WsLabelAlignment::Center)}, {tr("Right"), int(WsLabelAlignment::Right)}};

    auto form = newForm();
    form->title(tr("Screen Control"));
    form->popUp(tr("Control Type:"), "pluginType", "pluginTypes").shown("hasPluginType");
    form->popUp(tr("Theme:"), "pluginTheme", "pluginThemes").shown("hasPluginThemes");
    addLayoutColorRow(*form).shown("canHaveColor");
    form->checkBox(tr("Invert Display"), "invertDisplay").shown("invertDisplayEnabled");
    // No condition is given here, because the key exists just in inspectors that declare it.
    form->checkBox(tr("Text Frame"), "showTextFrame");
    addAssignmentRows(*form);
    form->title(tr("Text Label"));
    addHardwareLabelRows(*form);
    form->popUp(tr("Text:"), "textOptionsPopup", texts);
    form->popUp(tr("Alignment:"), "textAlignment", alignments);
    WsColorPopUp::addTo(*form, tr("Text Color:"), "labelColor", WsColorSource::labelColors);
    return form;
}

// ---- A node ----

std::unique_ptr<QWidget> WsPMixerController::newNodeView()
{
    constexpr int columnWidth = 340;
    auto view = std::make_unique<QWidget>();
    auto* columns = new FormColumns(view.get());
    columns->setContentsMargins({});
    // release() gives up the ownership of both forms, so they must reach addWidget, which puts
    // them into the view.
    for (auto* form : {newLooksForm().release(), newBehaviorForm().release()}) {
        form->setMaximumWidth(columnWidth);
        columns->addWidget(form, 1, Qt::AlignTop);
    }
    // The forms stop growing at their maximum width, and the stretch takes the space that is left.
    columns->addStretch();
    return view;
}

std::unique_ptr<Form> WsPMixerController::newLooksForm()
{
    auto form = newForm();
    form->note("hardwareNote").shown("hardwareNote");
    addOverrideMappingRow(*form);
    // The note needs both a text and parameters that are not active. In the mapping form the same
    // note depends on its text alone.
    form->note("reachNote").shown("reachNote").shown("!parametersActive");
    form->title(tr("Label and Color"));
    // From here on the settings can be edited only while parametersActive is true, and a label or
    // colour also needs its own checkbox to be on.
    auto& uses = form->checkBox(tr("Custom Label"), "useCustomLabel").enabled("parametersActive");
    typeWhenChecked(
        uses, form->text(tr("Label:"), "customLabel").enabled("parametersActive").enabled("useCustomLabel"));
    form->checkBox(tr("Custom Text Color"), "overrideLabelColor").enabled("parametersActive");
    WsColorPopUp::addTo(*form, tr("Text Color:"), "labelColor", WsColorSource::labelColors)
        .enabled("parametersActive")
        .enabled("overrideLabelColor");
    form->checkBox(tr("Custom Color"), "overrideObjectColor").enabled("parametersActive").shown("canHaveColor");
    // A type that cannot have a colour hides this row together with its checkbox, so no checkbox
    // is left without its colour.
    WsColorPopUp::addTo(*form, tr("Color:"), "objectColor", WsColorSource::objectColors)
        .enabled("parametersActive")
        .enabled("overrideObjectColor")
        .shown("canHaveColor");
    return form;
}

std::unique_ptr<Form> WsPMixerController::newBehaviorForm()
{
    // The numbers are stored in the control as they are, and patchChangeDescriptionForBehavior
    // explains the same ones. A new choice needs a text there.
    const QList<Form::Choice> patchChanges {{tr("Use Preferences"), 0}, {tr("Keep Current Value"), 1},
        {tr("Reset to Saved Value"), 2}, {tr("Match Hardware"), 3}};
    const QList<Form::Choice> movements {
        {tr("Use Preferences"), 0}, {tr("Jump"), 1}, {tr("Pick Up"), 2}, {tr("Relative"), 3}};

    auto form = newForm();
    form->title(tr("Value"));
    // The title given here is replaced by patchChangeLabelText, which speaks of a set if the
    // current node is one.
    form->popUp(tr("On Patch Change:"), "patchChangeBehavior", patchChanges)
        .titleFrom("patchChangeLabelText")
        .enabled("parametersActive")
        .shown("!isDisplayOnly");
    form->note("patchChangeDescription").shown("!isDisplayOnly");
    // A controller that is not of type Absolute disables the menu, and the tooltip then tells the
    // user what to change.
    form->popUp(tr("Hardware Behavior:"), "controllerBehavior", movements)
        .toolTipFrom("controllerBehaviorTooltip")
        .enabled("parametersActive")
        .enabled("canSetControllerBehavior")
        .shown("!isDisplayOnly");
    form->note("controllerBehaviorDescription").shown("!isDisplayOnly");
    form->checkBox(tr("Show Incoming Value"), "showInputValue").enabled("parametersActive").shown("!isDisplayOnly");
    return form;
}

std::unique_ptr<Form> WsPMixerController::newMappingForm()
{
    auto form = newForm();
    form->note("mappingText");
    form->note("songNote").shown("songNote");
    form->note("reachNote").shown("reachNote");
    // Adds two rows for one end of the range, a number field and a menu. At most one of them is
    // visible, because showsRangeFields and showsRangeMenus differ in usePopupRange. The other
    // keys are built from the given one: "rangeLow" leads to "rangeLowLabel" for the title and
    // "rangeLowIndex" for the menu.
    const auto addRangeRows = [&](const QString& name, const QString& key) -> Scrubber& {
        auto* field = new MappingValueField;
        field->setAccessibleName(name);
        // The field outlives this call, so the handler keeps its own copy of the key. The number
        // arrives as a double and is cut to an integer, 63.9 to 63, before the form writes it.
        QObject::connect(field, &NumberField::taken, form.get(),
            [form = form.get(), key](double value) { form->write(key, int(value)); });
        // Capturing `this` is safe: without this inspector the form has no value to show.
        form->field(name, key, field,
                [this, field](
                    const QVariant& value) { field->showValueOfMapping(currentParameterMapping(), value.toInt()); })
            .titleFrom(key + "Label")
            .enabled("canEditYRange")
            .shown("showsRangeFields");
        form->popUp(name, key + "Index", "rangeArray")
            .titleFrom(key + "Label")
            .enabled("canEditYRange")
            .shown("showsRangeMenus");
        // The menu needs no further treatment, but the caller joins the number fields of both
        // ends.
        return *field;
    };
    // The lower end has a statement of its own so that its rows come first. If both calls were
    // arguments of joinEnds, C++ would leave open which of them runs first.
    auto& low = addRangeRows(tr("Range Min:"), "rangeLow");
    Scrubber::joinEnds(low, addRangeRows(tr("Range Max:"), "rangeHigh"));
    // The limits let the offset cover the whole MIDI velocity range, 0 to 127, in both directions.
    form->number(tr("Velocity Offset:"), "velocityOffset", {.minimum = -127, .maximum = 127})
        .shown("hasVelocityOffset");
    form->checkBox(tr("Invert Parameter Range"), "rangeIsFlipped")
        .enabled("canEditRange")
        .shown("enableSegmentedControls");
    // The control's type decides whether the checkbox is visible, the mapping's target whether it
    // can be used. On a suitable button, a mapping to a Keyboard target leaves it visible but
    // disabled.
    form->checkBox(tr("Momentary"), "momentaryType").enabled("canBeMomentary").shown("enableMomentaryCheckBox");
    form->popUp(tr("Relation:"), "relationType",
            QList<Form::Choice> {{tr("Keep Distance"), int(MappingRelation::Offset)},
                {tr("Keep Ratio"), int(MappingRelation::Proportional)},
                {tr("Meet at Present Values"), int(MappingRelation::Meeting)}})
        .shown("canFollowFirstMapping");
    // The button also serves as a preview of the graph. Its picture comes from mappingGraphImage,
    // a key that parameterMappingChanged announces, so it follows a range that is being dragged.
    auto* graph = new WsGraphOpenButton(tr("Parameter Graph"));
    QObject::connect(graph, &QAbstractButton::clicked, form.get(), [this] { openGraphPanel(); });
    form->field(
            {}, "mappingGraphImage", graph, [graph](const QVariant& image) { graph->setImage(image.value<Picture>()); })
        .toolTipFrom("rangeIsFlippedStatusTooltip")
        .enabled("canOpenGraph")
        .shown("enableSegmentedControls");
    addLearnRow(*form, "isLearning", tr("Learn the parameter"),
        tr("Click, move a control in the mixer or in the window of a plug-in, and click again."));
    return form;
}

WsPluginController::Views WsPMixerController::newEditViews()
{
    // The table is given a shared pointer to this inspector instead of the bare this. self returns
    // a less specific type, hence the cast.
    return {.attributes = newNodeView(),
        .mappingTable =
            std::make_unique<InspectorMappingTable>(std::static_pointer_cast<WsPMixerController>(self(this))),
        .mapping = withTargets(newMappingForm(), WsBrowser::MappingInspector, Beside::Yes)};
}

void WsPMixerController::awakeEditInspector()
{
    WsPAssignmentController::awakeEditInspector();
    // The graph is reached through a static function and does not belong to this inspector, so it
    // must be told whom to serve each time an inspector wakes. The delegate is set before
    // updateGraph, so that the update already concerns this inspector.
    WsGraphPanelController::graph().setDelegate(this);
    updateGraph();
}
