/*
 * Builds the widgets that show and edit a channel strip's settings, and the song bar that can sit
 * above them. Most rows are bound to a key of the WsChannelController: the form shows the value
 * under that key and writes edits back to it, so the rows keep no channel state of their own.
 * Buttons and the learning of keys bypass the form and call the controller directly. The helpers
 * in the unnamed namespace add the rows first; the form then receives the controller through
 * setObject() and goes to the caller inside one widget.
 */
#include "corvina/Source/Mixer/Inspector/ChannelInspectorViews.h"

#include <QHBoxLayout>
#include <QHideEvent>
#include <QLabel>
#include <QPushButton>

#include "corvina/Source/Foundation/WsColorSource.h"
#include "corvina/Source/Mixer/Graph/WsGraphOpenButton.h"
#include "corvina/Source/Mixer/Inspector/WsChannelController.h"
#include "corvina/Source/Mixer/Views/WsMIDISourceController.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/Source/UI/Formatters/WsExtProgramChangeFormatter.h"
#include "corvina/Source/UI/Menus/WsColorPopUp.h"
#include "corvina/Source/UI/Views/WsIconPicker.h"
#include "corvina/Source/UI/Views/WsLearnButton.h"
#include "frameworks/Tessel/Scrubber.h"
#include "platform/model/values/NoteFormatter.h"
#include "platform/ui/Form.h"
#include "platform/ui/FormColumns.h"

namespace {

using Controller = WsChannelController;

QString tr(const char* text) { return Controller::tr(text); }

// The picker works with positions in WsPreferences::icons(), while the channel stores an icon ID,
// so this row converts in both directions. The picker fetches its selection through the data
// source; that is why the field's update ignores the value it is given and only reloads.
void addIconRow(Form& form, Controller& controller)
{
    auto* picker = new WsIconPicker;
    picker->setAccessibleName(tr("Icon"));
    picker->setFixedSize(64, 64);
    picker->popUp().dataSource = {
        .numberOfIcons = [] { return int(WsPreferences::icons().size()); },
        .iconAtIndex = &WsPreferences::iconAtIndex,
        .selectedIndex =
            [&controller] {
                // A negative index becomes 0, so the first icon then appears selected.
                return int(std::max<qsizetype>(0, WsPreferences::indexOfIconWithID(controller.iconID())));
            },
    };
    QObject::connect(picker, &WsIconPicker::picked, &form, [&form, picker](int index) {
        // An index outside the list writes nothing, and reloading returns the picker to the
        // controller's icon. With 10 icons, 0 to 9 are written, while -1 and 10 are not.
        if (index < 0 || size_t(index) >= WsPreferences::icons().size())
            return picker->reloadData();
        form.write("iconID", WsPreferences::iconIDAtIndex(index));
    });
    form.field(tr("Icon:"), "iconID", picker, [picker](const QVariant&) { picker->reloadData(); });
}

// Learning ends when its button is out of sight, as each key that is played would go on to change the range.
class KeyRow : public QWidget {
public:
    explicit KeyRow(Controller& controller) : m_controller(&controller) {}

protected:
    void hideEvent(QHideEvent* event) override
    {
        // Ends learning for either key, not just the one of this row.
        if (m_controller && !event->spontaneous())  // not when the desktop minimizes the window
            m_controller->setLearnedKey(Controller::LearnedKey::None);
    }

private:
    // Turns null when the controller is destroyed, so that a row hidden after that does nothing.
    const QPointer<Controller> m_controller;
};

// A row for a note, which can be typed, dragged or learned.
Scrubber& addKeyRow(
    Form& form, Controller& controller, const QString& label, const QString& key, Controller::LearnedKey learned)
{
    auto* field = new KeyRow(controller);
    auto* note = new Scrubber({.maximum = 127, .formatter = &SegmentedNoteFormatter::sharedSegmentedNoteFormatter()});
    auto* learn = new WsLearnButton;
    // Drops the colon of the label: "Low Key:" gives the names "Low Key" and "Learn Low Key". The
    // label must therefore not be empty.
    note->setAccessibleName(label.chopped(1));
    learn->setAccessibleName(tr("Learn %1").arg(label.chopped(1)));
    learn->setToolTip(learned == Controller::LearnedKey::Low
            ? tr("Click, and press the lowest key that plays this sound.")
            : tr("Click, and press the highest key that plays this sound."));
    auto* row = new QHBoxLayout(field);
    row->setContentsMargins({});
    row->addWidget(note, 1);
    row->addWidget(learn);
    QObject::connect(note, &Scrubber::taken, &form, [&form, key](double value) { form.write(key, value); });
    QObject::connect(learn, &WsLearnButton::learnModeChanged, &controller, [&controller, learned](bool isLearning) {
        // Switching off counts only while this row's key is still the learned one. If the High
        // button has taken over from the Low button, a late "off" from Low must not cancel the
        // learning of High.
        if (isLearning || controller.learnedKey() == learned)
            controller.setLearnedKey(isLearning ? learned : Controller::LearnedKey::None);
    });
    // The pulse follows the controller's state and not the click, so it also stops when the other
    // row takes over or KeyRow ends the learning.
    QObject::connect(&controller, &Controller::learnedKeyChanged, learn,
        [&controller, learn, learned] { learn->cell().setPulsating(controller.learnedKey() == learned); });
    // The form sees only the compound widget, so the two directions are wired separately: this
    // callback shows a value, and the connection to Scrubber::taken writes one.
    form.field(label, key, field, [note](const QVariant& value) { note->showNumber(value.toInt()); })
        .enabled("hasKeyRange");
    return *note;
}

WsGraphOpenButton* newGraphButton(Controller& controller, const QString& title, Controller::GraphMode mode)
{
    auto* button = new WsGraphOpenButton(title);
    // With the controller as context, the connection ends when the controller is destroyed, and
    // the captured reference is not used after that.
    QObject::connect(
        button, &QAbstractButton::clicked, &controller, [&controller, mode] { controller.openGraphPanel(mode); });
    return button;
}

// The row's label stays empty because the button carries the title. The picture is an ordinary
// value under imageKey, so a new one reaches the button like any other change of a field.
void addGraphRow(
    Form& form, Controller& controller, const QString& title, const QString& imageKey, Controller::GraphMode mode)
{
    auto* button = newGraphButton(controller, title, mode);
    form.field({}, imageKey, button, [button](const QVariant& image) { button->setImage(image.value<Picture>()); })
        .enabled("hearsMIDI");
}

// The row has a button that also resets the controllers.
void addTransformRow(Form& form, Controller& controller)
{
    auto* graph = newGraphButton(controller, tr("Controller Graph"), Controller::TransformGraphMode);
    auto* reset = new QPushButton(tr("Reset"));
    reset->setAccessibleName(tr("Reset Controller Transform"));
    QObject::connect(
        reset, &QPushButton::clicked, &controller, [&controller] { controller.resetControllerTransform(); });
    auto* field = new QWidget;
    auto* row = new QHBoxLayout(field);
    row->setContentsMargins({});
    row->addWidget(graph, 1);
    row->addWidget(reset);
    // The Reset button has no key of its own: its state is read again only when an image arrives.
    // Whatever changes canResetControllerTransform() must therefore also announce
    // "transformGraphImage".
    form.field({}, "transformGraphImage", field, [&controller, graph, reset](const QVariant& image) {
        graph->setImage(image.value<Picture>());
        reset->setEnabled(controller.canResetControllerTransform());
    });
}

// The position of a title is the value that gets written, so the titles must be in the order of
// the controller numbers without gaps: the title at index 7 writes 7.
QList<Form::Choice> controllerChoices()
{
    QList<Form::Choice> choices;
    const auto titles = Controller::controllerTitles();
    for (int controller = 0; controller < titles.size(); ++controller)
        choices.append({titles[controller], controller});
    return choices;
}

// The form is returned without a parent and without an object to show; newColumns() supplies both.
Form* newKeyboardForm(Controller& controller)
{
    auto* form = new Form;
    form->title(tr("Keyboard Input"));
    // The first key holds the chosen row, the second the titles. These come from the controller,
    // unlike the fixed choices in newGraphForm().
    form->popUp(tr("Keyboard:"), "keyboardRow", "keyboardTitles").enabled("hearsMIDI").toolTipFrom("keyboardTooltip");
    form->number(tr("Transpose:"), "keyboardLayer.transposition", {.minimum = -128, .maximum = 127})
        .enabled("hearsMIDI");
    auto& low = addKeyRow(*form, controller, tr("Low Key:"), "keyboardLayer.lowNote", Controller::LearnedKey::Low);
    auto& high = addKeyRow(*form, controller, tr("High Key:"), "keyboardLayer.highNote", Controller::LearnedKey::High);
    Scrubber::joinEnds(low, high);
    form->number(tr("Low Velocity:"), "keyboardLayer.lowVelocity", {.maximum = 127}).enabled("hasKeyRange");
    form->number(tr("High Velocity:"), "keyboardLayer.highVelocity", {.maximum = 127}).enabled("hasKeyRange");
    form->checkBox({}, "keyboardLayer.overridesParentsKeyZone")
        .titleFrom("overrideParentsKeyZoneTitle")
        .enabled("canOverrideParentsKeyZone");
    return form;
}

// Needs no controller, since its rows work through keys alone, and these are looked up in the
// object that newColumns() sets.
Form* newFilterForm()
{
    struct Filter {
        QString title;
        const char* key;
        const char* toolTipKey;
    };
    // The table is built anew for each form because tr() runs here; a static one would keep the
    // titles in the language of its first use.
    const Filter filters[] {
        {tr("Pitch Bend"), "channel.shouldFilterPitchBend", "pitchBendTooltip"},
        {tr("Sustain"), "channel.shouldFilterSustain", "sustainTooltip"},
        {tr("Modulation"), "channel.shouldFilterModulation", "modulationTooltip"},
        {tr("Expression"), "channel.shouldFilterExpression", "expressionTooltip"},
        {tr("Aftertouch"), "channel.shouldFilterAftertouch", "aftertouchTooltip"},
    };
    auto* form = new Form;
    form->title(tr("Filter Out"));
    for (const auto& [title, key, toolTipKey] : filters)
        form->checkBox(title, key).enabled("hearsMIDI").toolTipFrom(toolTipKey);
    return form;
}

// Only the controller transform has an input and an output to choose. The velocity and key scaling
// graphs get just a button, which opens the same panel in another mode.
Form* newGraphForm(Controller& controller)
{
    auto* form = new Form;
    form->title(tr("Transform"));
    form->popUp(tr("Input:"), "channel.controllerTransformIn", controllerChoices());
    form->popUp(tr("Output:"), "channel.controllerTransformOut", controllerChoices());
    addTransformRow(*form, controller);
    addGraphRow(*form, controller, tr("Velocity Graph"), "velocityGraphImage", Controller::VelocityGraph);
    addGraphRow(*form, controller, tr("Key Scaling Graph"), "keyScalingGraphImage", Controller::KeyScalingGraph);
    return form;
}

// Columns side by side, as wide as necessary. Across the whole pane, fields would be far from their labels.
std::unique_ptr<QWidget> newColumns(
    const std::shared_ptr<WsChannelController>& controller, std::initializer_list<Form*> forms)
{
    auto view = std::make_unique<QWidget>();
    auto* columns = new FormColumns(view.get());
    columns->setContentsMargins({});
    for (auto* form : forms) {
        // The callbacks of the rows hold the controller by reference or raw pointer. The share of
        // ownership passed here keeps it alive for them.
        form->setObject(controller);
        // The layout makes the view the parent of the form, which ends the loose ownership of the
        // raw pointers in `forms`.
        columns->addWidget(form, 0, Qt::AlignTop);
    }
    columns->addStretch();
    return view;
}

// Play button, return button and note for the strip's song, hidden while there is none. Each of
// the three observed keys leads to showSong(), which reads the whole state again, so the order in
// which they change does not matter.
class SongBar : public QWidget {
public:
    explicit SongBar(const std::shared_ptr<WsChannelController>& controller) : m_controller(controller)
    {
        auto* row = new QHBoxLayout(this);
        auto* toStart = new QPushButton(Controller::tr("To Start"));
        toStart->setToolTip(Controller::tr("Return to the beginning of the song"));
        // m_play and m_onStage are created by their member initializers, so they already exist
        // here. Adding them to the row makes the bar their parent.
        for (auto* button : {m_play, toStart}) {
            row->addWidget(button);
            button->setFocusPolicy(Qt::TabFocus);  // a click leaves the keys to the mixer
        }
        // A long note makes the bar taller instead of forcing the inspector to be wider.
        m_onStage->setWordWrap(true);
        m_onStage->setForegroundRole(QPalette::PlaceholderText);
        row->addSpacing(8);
        row->addWidget(m_onStage, 1);
        auto colors = m_play->palette();  // stands out, as newcomers look for it in the tool bar
        colors.setColor(QPalette::Button, colors.color(QPalette::Highlight));
        m_play->setPalette(colors);
        connect(toStart, &QPushButton::clicked, this, [this] { m_controller->returnSongToStart(); });
        // Toggles from the controller's state at the time of the click. The button's text follows
        // later, when "isSongPlaying" is reported.
        connect(m_play, &QPushButton::clicked, this,
            [this] { m_controller->setSongPlaying(!m_controller->isSongPlaying()); });
        m_observation = controller->observeKeys([this](const QString& key) {
            if (key == "hasSong" || key == "isSongPlaying" || key == "songOnStageNote")
                showSong();
        });
        // Shows the state at creation; the observer above takes care of later changes.
        showSong();
    }

private:
    void showSong()
    {
        setVisible(m_controller->hasSong());
        m_onStage->setText(m_controller->songOnStageNote());
        m_play->setText(m_controller->isSongPlaying() ? Controller::tr("Stop Song") : Controller::tr("Play Song"));
    }

    const std::shared_ptr<WsChannelController> m_controller;
    QPushButton* const m_play = new QPushButton;
    QLabel* const m_onStage = new QLabel;
    // Its handler captures `this`, so it must not outlive the bar. As the last member it is
    // destroyed first, before m_controller is released.
    Observation m_observation;
};

}  // namespace

std::unique_ptr<QWidget> withSong(const std::shared_ptr<WsChannelController>& controller, std::unique_ptr<QWidget> view)
{
    auto both = std::make_unique<QWidget>();
    auto* rows = new QVBoxLayout(both.get());
    rows->setContentsMargins({});
    rows->setSpacing(0);
    rows->addWidget(new SongBar(controller));
    // The layout hands the view to `both` as its parent, so the unique_ptr has to give it up. The
    // stretch of 1 leaves the view all the height that the bar does not need.
    rows->addWidget(view.release(), 1);
    return both;
}

std::unique_ptr<QWidget> newAttributesView(const std::shared_ptr<WsChannelController>& controller)
{
    auto form = std::make_unique<Form>();
    auto& row = WsColorPopUp::addTo(*form, tr("Color:"), "color", WsColorSource::channelColors);
    // The cast relies on WsColorPopUp::addTo() having put a WsColorPopUp into the row as its
    // field.
    auto* colors = static_cast<WsColorPopUp*>(row.field());
    colors->takeDefault = [controller = controller.get()] { controller->setDefaultColor(); };
    // Strips show their colour a shade lighter.
    colors->colorFromPanel = [](const QColor& color) { return WsColorSource::modifiedColorForColor(color, -0.5F); };
    addIconRow(*form, *controller);
    form->checkBox(tr("Feedback Protection"), "channel.isFeedbackProtectionEnabled").shown("hasAudioInput");
    form->setObject(controller);
    return form;
}

std::unique_ptr<QWidget> newMIDIInputView(const std::shared_ptr<WsChannelController>& controller)
{
    return newColumns(controller, {newKeyboardForm(*controller), newFilterForm(), newGraphForm(*controller)});
}

std::unique_ptr<QWidget> newMIDIOutputView(const std::shared_ptr<WsChannelController>& controller)
{
    constexpr int none = -1;
    QList<Form::Choice> channels {{WsMIDISourceController::nameForMIDIChannelAbbreviatePort(none, false, {}), none}};
    // Channels count from 1, so the values are -1 and then 1 to 16, without 0. The entry for
    // "none" takes index 0, which puts channel 10 at index 10.
    for (int channel = 1; channel <= 16; ++channel)
        channels.append({WsMIDISourceController::nameForMIDIChannelAbbreviatePort(channel, false, {}), channel});
    auto* form = new Form;
    form->popUp(tr("MIDI Port:"), "outputPortRow", "outputPortTitles");
    form->popUp(tr("Channel:"), "channel.MIDIOutputChannel", channels);
    form->number(tr("Program Change:"), "channel.MIDIOutputProgram", WsExtProgramChangeFormatter::range());
    // A single form goes through newColumns() as well, which sets its object and keeps it from
    // spreading across the pane.
    return newColumns(controller, {form});
}
