// What the inspector of a channel strip shows, and what it does to the channels.
#include <gtest/gtest.h>

#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <algorithm>

#include "corvina/Source/Controllers/Focus/WsPaneTabView.h"
#include "corvina/Source/Controllers/Focus/WsTabbedViewObject.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/MappingEvents.h"
#include "corvina/Source/Mixer/Graph/WsGraphPanelController.h"
#include "corvina/Source/Mixer/Inspector/ChannelInspectorViews.h"
#include "corvina/Source/Mixer/Inspector/WsChannelController.h"
#include "corvina/Source/Mixer/Views/WsMixerViewController.h"
#include "corvina/Source/Patchlist/Models/WsSet.h"
#include "corvina/tests/Mixer/ConcertWithEffects.h"
#include "corvina/tests/Workspace/ConcertWithLayout.h"
#include "frameworks/KxDSP/Loops/LoopPlugIn.h"
#include "frameworks/Tessel/Scrubber.h"
#include "pelionpro/core/PnApplication.h"
#include "pelionpro/core/Strips/PnStrip.h"
#include "pelionpro/core/tests/Catalogue.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/testing/Command.h"
#include "platform/testing/Screen.h"
#include "platform/testing/TemporaryFolder.h"
#include "platform/ui/Form.h"
#include "platform/ui/NumberField.h"

namespace {

// Checks the controller behind a channel strip's inspector together with the views built on it.
// Most tests act on one side, through the controller, a widget or a posted MIDI event, and read
// the result on the other: the channel, its keyboard layer, the shared graph panel or a label.
// Changes made behind the controller's back, such as an undo, have to reach the views as well.
// Some views follow through the event loop, which is why settle() or eventually() often stands
// before a check. The tests of the tabs use a concert with effects and the main window's inspector
// pane.
NumberField& numberField(const QWidget& view, const QString& label)
{
    const auto labels = view.findChildren<QLabel*>();
    const auto found = std::ranges::find(labels, label, &QLabel::text);
    // The label leads to its field as its buddy. A missing label and a buddy of another type both
    // end in the exception below, so the caller gets a valid reference or a failed test.
    auto* field = found == labels.end() ? nullptr : qobject_cast<NumberField*>((*found)->buddy());
    if (!field)
        throw std::runtime_error("no field " + label.toStdString());
    return *field;
}

// Types as a user does: the old text is selected so that the new one replaces it, and Return
// commits the number.
void enter(NumberField& field, const char* text)
{
    field.setFocus();
    field.selectAll();
    QTest::keyClicks(&field, text);
    QTest::keyClick(&field, Qt::Key_Return);
}

// Two instrument strips in one patch, with the first one selected. The controller is a shared
// pointer because the views are built from one.
struct ChannelInspector : testing::Test, ConcertWithLayout {
    using Controller = WsChannelController;
    using Keyboard = Controller::Keyboard;

    ChannelInspector() { controller->setChannels({piano}); }
    ~ChannelInspector() override { WsGraphPanelController::releaseSharedInstance(); }

    // Posts the notification that the engine sends for incoming MIDI, so no port is needed. The
    // upper half of the status byte is the kind of message and the lower half the channel counted
    // from 0: 0x95 is a note-on on channel 6.
    void play(uint8_t status, uint8_t note, uint8_t velocity) const
    {
        NotificationCenter::defaultCenter().post(WsCorvinaEngine::MIDIActivityNotification, document.corvinaEngine(),
            {.mb0 = status, .mb1 = note, .mb2 = velocity});
    }

    const std::shared_ptr<WsAbstractChannel> piano = add(WsChannelType::Instrument, patch);
    const std::shared_ptr<WsAbstractChannel> strings = add(WsChannelType::Instrument, patch);
    const std::shared_ptr<Controller> controller = std::make_shared<Controller>(&document);
};

TEST_F(ChannelInspector, colourAndIconGoToAllChannelsAndTheRestToTheFirst)
{
    controller->setChannels({piano, strings});
    controller->setColor(Qt::red);
    controller->setIconID(3);
    // The key path goes through "channel", which is the first of the selected strips; the colour
    // and the icon are set on all of them.
    controller->setValueForKey(true, "channel.shouldFilterSustain");
    for (const auto& channel : {piano, strings}) {
        EXPECT_EQ(channel->color(), QColor(Qt::red));
        EXPECT_EQ(channel->iconID(), 3);
        EXPECT_EQ(channel->shouldFilterSustain(), channel == piano);
    }
}

TEST_F(ChannelInspector, everyRowOfItsFormsHasAKey)
{
    for (const auto& view :
        {newAttributesView(controller), newMIDIInputView(controller), newMIDIOutputView(controller)}) {
        auto forms = view->findChildren<Form*>();
        // findChildren leaves out the view itself, which may be a form too.
        if (auto* form = qobject_cast<Form*>(view.get()))
            forms.append(form);
        // Without a form the loop below would pass without having checked anything.
        EXPECT_FALSE(forms.isEmpty());
        for (const auto* form : std::as_const(forms))
            EXPECT_EQ(form->keysThatNoObjectHad(), QStringList());
    }
}

TEST_F(ChannelInspector, aKeyboardThatTheLayoutLacksIsNamedAndKept)
{
    const auto layer = piano->keyboardLayer();
    layer->setMultitimbralEnabled(true);
    // Index 4 is a keyboard that the layout does not have. Titles count from 1, so it appears as
    // "Keyboard 5 (missing)" instead of being dropped.
    layer->setMultitimbralSettings({{0, 1}, {4, 2}});
    EXPECT_EQ(controller->keyboardTitles(),
        QStringList({"None", "Keyboard", "Keyboard 5 (missing)", "-", "Multitimbral..."}));
    // A reference, so the changes made below show up in it. There is a row for each of the 16 MIDI
    // channels; a row without a setting has keyboard -1 and its own channel, as {-1, 3} in the
    // third row.
    const auto& rows = controller->multitimbralSettings();
    ASSERT_EQ(rows.size(), 16);
    EXPECT_EQ(rows[1], (WsMultitimbralSetting {4, 2}));
    EXPECT_EQ(rows[2], (WsMultitimbralSetting {-1, 3}));

    // The layer stores only rows that have a keyboard, so row 7 becomes its third entry, while the
    // controller keeps it in row 7.
    controller->setMultitimbralSettingAtRow({0, 9}, 7);
    const QList<WsMultitimbralSetting> expected {{0, 1}, {4, 2}, {0, 9}};
    EXPECT_EQ(layer->multitimbralSettings(), expected);
    EXPECT_EQ(rows[7], (WsMultitimbralSetting {0, 9})) << "the row stays where it is";
    // Keyboard -1 empties the row and takes its entry out of the layer; the other two keep their
    // order.
    controller->setMultitimbralSettingAtRow({-1, 1}, 0);
    EXPECT_EQ(layer->multitimbralSettings(), expected.mid(1));
}

TEST_F(ChannelInspector, aKeyboardIsNamedAnewWhenItsDeviceComesOrGoes)
{
    JackClient jack("Corvina", "no server");
    WsMIDIStartup(jack);
    assign(*addKeyboard(), WsMIDIFindOrCreatePort(Port::Hardware, true, 0, "Keys"), 1);
    const auto view = newMIDIInputView(controller);
    const auto& keyboard = *view->findChild<QComboBox*>();
    const auto before = keyboard.currentText();
    // The device disappears with the shutdown, but the combo box hears of it through the
    // notification posted next. The shutdown also comes before the JACK client goes out of scope.
    WsMIDIShutdown();
    NotificationCenter::defaultCenter().post(MIDIConfChangedNotification);
    EXPECT_TRUE(eventually([&] { return keyboard.currentText() != before; }));
}

TEST_F(ChannelInspector, multitimbralAndASingleKeyboardExcludeEachOther)
{
    const auto layer = piano->keyboardLayer();
    controller->setKeyboardIndex(Keyboard::multitimbral);
    EXPECT_TRUE(layer->multitimbralEnabled());
    EXPECT_EQ(controller->keyboardTitles().value(controller->keyboardRow()), "Multitimbral...");
    // Row 0 is "None": it ends multitimbral mode as well as clearing the keyboard.
    controller->setKeyboardRow(0);
    EXPECT_FALSE(layer->multitimbralEnabled());
    EXPECT_EQ(layer->keyboardIndex(), Keyboard::none);
}

TEST_F(ChannelInspector, theMultitimbralWindowClosesWhenTheChannelIsNoLongerMultitimbral)
{
    // The window is found by the end of its title among the visible top-level windows, since the
    // controller gives no access to it here.
    const auto isOpen = [] {
        return std::ranges::any_of(QApplication::topLevelWidgets(), [](const auto* window) {
            return window->isVisible() && window->windowTitle().endsWith("Multitimbral Settings");
        });
    };
    // Clears what the fixture has done, so that the single undo below takes back the choice of the
    // row.
    undo.removeAllActions();
    // "Multitimbral..." is the last title, however many keyboards come before it. Choosing it also
    // opens the window.
    controller->setKeyboardRow(int(controller->keyboardTitles().size()) - 1);
    EXPECT_TRUE(isOpen());
    undo.undo();
    EXPECT_FALSE(piano->keyboardLayer()->multitimbralEnabled());
    EXPECT_FALSE(isOpen());
}

TEST_F(ChannelInspector, learnsTheKeysThatArePressedAndNotThoseThatAreReleased)
{
    const auto layer = piano->keyboardLayer();
    controller->setLearnedKey(Controller::LearnedKey::Low);
    play(0x95, 40, 100);
    // A note-on with velocity 0 is a release in MIDI, 0x85 is a note-off and 0xB0 a controller.
    // Their numbers 30, 31 and 32 are all below 40, so any of them would show if it were learned.
    play(0x95, 30, 0);
    play(0x85, 31, 64);
    play(0xB0, 32, 64);
    EXPECT_EQ(layer->lowNote(), 40);
    controller->setLearnedKey(Controller::LearnedKey::High);
    // Velocity 1 is the softest note that still counts as pressed.
    play(0x90, 80, 1);
    EXPECT_EQ(layer->lowNote(), 40);
    EXPECT_EQ(layer->highNote(), 80);
    // Selecting another strip ends the learning, so the key 50 changes neither strip, and the new
    // one keeps its full range up to 127.
    controller->setChannels({strings});
    play(0x90, 50, 100);
    EXPECT_EQ(strings->keyboardLayer()->highNote(), 127) << "learning ends with the selection";
}

TEST_F(ChannelInspector, learningEndsWithTheFirstKeyOfItsKeyboardThatIsReleased)
{
    const auto layer = piano->keyboardLayer();
    assign(*addKeyboard(), Port::all(), 3);
    assign(*addKeyboard({120, 10, 86, 20}), Port::all(), 4);
    // Index 1 is the keyboard on channel 4, heard as 0x93; index 0 is on channel 3, heard as 0x92.
    layer->setKeyboardIndex(1);
    // The two ways in which a release arrives: a note-off, and a note-on with velocity 0.
    for (const auto release : {0x83, 0x93}) {
        // A range is a first number and a length, so this is 0 to 127, every key.
        layer->setNoteRange({0, 128});
        controller->setLearnedKey(Controller::LearnedKey::Low);
        play(0x92, 72, 100);
        play(0x82, 72, 0);
        // Neither the press nor the release of 72 on the other keyboard counts, so the learning
        // goes on and the 40 that follows is taken.
        EXPECT_EQ(layer->lowNote(), 0) << "a key of the other keyboard";
        play(0x93, 40, 100);
        play(uint8_t(release), 40, 0);
        // The release of 40 has ended the learning, so 60 is just played and the low end stays.
        play(0x93, 60, 100);
        EXPECT_EQ(layer->lowNote(), 40) << "it is only played";
        EXPECT_EQ(controller->learnedKey(), Controller::LearnedKey::None);
    }
    layer->setMultitimbralEnabled(true);
    // Now keyboard 0 plays the instrument. The 50 on channel 4 is ignored, and the 72 on channel 3
    // is learned.
    layer->setMultitimbralSettings({{0, 1}});
    controller->setLearnedKey(Controller::LearnedKey::Low);
    play(0x93, 50, 100);
    play(0x92, 72, 100);
    EXPECT_EQ(layer->lowNote(), 72) << "a keyboard of the multitimbral instrument";
}

TEST_F(ChannelInspector, aLearnedKeyBeyondTheRangeMovesItsOtherEndOnlyUntilTheNextKey)
{
    const auto layer = piano->keyboardLayer();
    // Sends no release, because that would end the learning; several keys can then be tried in a
    // row.
    const auto learned = [&](uint8_t key) {
        play(0x90, key, 100);
        return std::pair(layer->lowNote(), layer->highNote());
    };
    // 36 with a length of 25 is the range from 36 to 60.
    layer->setNoteRange({36, 25});
    controller->setLearnedKey(Controller::LearnedKey::Low);
    EXPECT_EQ(learned(72), std::pair(72, 72));
    // 72 was above the high end and pushed it up to 72. With 48 the pushed end returns to its 60
    // and does not stay at 72.
    EXPECT_EQ(learned(48), std::pair(48, 60));
    layer->setHighNote(64);
    EXPECT_EQ(learned(50), std::pair(50, 64)) << "what the user has entered since holds";
    controller->setLearnedKey(Controller::LearnedKey::High);
    // The same the other way round: 40 is below the low end of 50 and takes it along, and 70
    // brings the 50 back.
    EXPECT_EQ(learned(40), std::pair(40, 40));
    EXPECT_EQ(learned(70), std::pair(50, 70));
}

TEST_F(ChannelInspector, learnsNoMoreKeysAfterEscapeOrWhenTheButtonIsOutOfSight)
{
    const auto view = newMIDIInputView(controller);
    // The window handle is fetched when the lambda runs, after the view has been shown.
    const std::pair<const char*, std::function<void()>> cases[] {
        {"Escape", [&] { QTest::keyClick(view->windowHandle(), Qt::Key_Escape); }}, {"hidden", [&] { view->hide(); }}};
    for (const auto& [name, end] : cases) {
        showOnScreen(*view);
        controller->setLearnedKey(Controller::LearnedKey::Low);
        play(0x90, 40, 100);
        end();
        // 30 is below 40, so the low end would move if the learning were still on.
        play(0x90, 30, 100);
        EXPECT_EQ(piano->keyboardLayer()->lowNote(), 40) << name;
    }
}

TEST_F(ChannelInspector, anEndOfTheKeyRangeThatIsDraggedTooFarBringsTheOtherOneBack)
{
    const auto view = newMIDIInputView(controller);
    showOnScreen(*view);
    const auto layer = piano->keyboardLayer();
    const auto keys = [&] {
        settle();
        return std::pair(layer->lowNote(), layer->highNote());
    };
    // From 36 to 50, raising the low end by 20 gives 56 and takes the high end along; lowering the
    // high end by 20 gives 30 and takes the low end along. Upwards on the screen is negative,
    // hence the -20.
    for (const auto& [label, distance, there, back] : {
             std::tuple("Low Key", -20, std::pair(56, 56), std::pair(36, 50)),
             std::tuple("High Key", 20, std::pair(30, 30), std::pair(36, 50)),
         }) {
        layer->setNoteRange({36, 15});
        settle();
        const auto fields = view->findChildren<Scrubber*>();
        const auto field = std::ranges::find(fields, label, &QWidget::accessibleName);
        ASSERT_NE(field, fields.end());
        // The mouse events go to the line edit inside the scrubber, as it is the widget under the
        // pointer.
        auto& text = *(*field)->findChild<QLineEdit*>();
        const QPoint start = text.rect().center();
        Mouse mouse {text};
        mouse.press(start);
        // Moves one step at a time and settles after each, so that the changed range comes back to
        // the fields during the drag. This is where a pushed end could be mistaken for one that
        // the user has set.
        for (int step = 1; step <= 20; ++step) {
            mouse.move(start + QPoint(0, Scrubber::pixelsPerStep * step * distance / 20));
            settle();
        }
        EXPECT_EQ(keys(), there) << label;
        // Goes back the same way to step 0 without a release. Within one drag the other end
        // returns to its old value.
        for (int step = 19; step >= 0; --step) {
            mouse.move(start + QPoint(0, Scrubber::pixelsPerStep * step * distance / 20));
            settle();
        }
        EXPECT_EQ(keys(), back) << label;
        mouse.release(start);
    }
}

TEST_F(ChannelInspector, aLayerIsPlayedByTheVelocitiesThatTheUserEnters)
{
    const auto view = newMIDIInputView(controller);
    showOnScreen(*view);
    auto& low = numberField(*view, "Low Velocity:");
    auto& high = numberField(*view, "High Velocity:");
    const auto layer = piano->keyboardLayer();
    enter(high, "79");
    // The highest velocity counts as part of the layer: 0 to 79 is a start of 0 and a length of
    // 80.
    EXPECT_EQ(layer->velocityRange(), (WsMIDIRange {0, 80}));
    enter(low, "100");
    // A low end above the high one moves it too, which leaves the single velocity 100. The other
    // field has to show this after settle().
    EXPECT_EQ(layer->velocityRange(), (WsMIDIRange {100, 1})) << "one end takes the other along";
    settle();
    EXPECT_EQ(high.value(), 100);
    enter(high, "40");
    EXPECT_EQ(layer->velocityRange(), (WsMIDIRange {40, 1}));
    settle();
    EXPECT_EQ(low.value(), 40);
}

TEST_F(ChannelInspector, feedbackProtectionIsSwitchedForStripsThatCanFeedBack)
{
    const auto view = newAttributesView(controller);
    showOnScreen(*view);
    const auto boxes = view->findChildren<QCheckBox*>();
    const auto box = std::ranges::find(boxes, "Feedback Protection", &QCheckBox::text);
    ASSERT_NE(box, boxes.end());
    // The box exists for each strip and is hidden where it does not apply, so visibility is
    // checked and not presence.
    EXPECT_FALSE((*box)->isVisible()) << "a software instrument has no audio input";

    const auto voice = add(WsChannelType::Audio, patch);
    controller->setChannels({voice});
    settle();
    EXPECT_TRUE((*box)->isVisible());
    // Closes the action that added the strip, so that the undo below takes back the click alone.
    endAction();
    (*box)->click();
    EXPECT_TRUE(voice->isFeedbackProtectionEnabled());
    endAction();
    undo.undo();
    settle();
    EXPECT_FALSE((*box)->isChecked());
}

TEST_F(ChannelInspector, graphsAreEditedInThePanel)
{
    auto& graph = WsGraphPanelController::graph();
    const auto layer = piano->keyboardLayer();
    const auto plain = controller->velocityGraphImage().image();
    const TransformGraph bent {{0, 0.5}, {1, 1}};

    controller->openGraphPanel(Controller::VelocityGraph);
    // Sets the view's points without telling the controller. The inversion that follows is the
    // edit, and it brings the whole graph into the layer.
    graph.setGraphPoints(bent);
    graph.yInvertGraph();
    EXPECT_EQ(layer->velocityResponseGraph(), yInvert(bent));
    EXPECT_NE(controller->velocityGraphImage().image(), plain);
    undo.undo();
    // The layer had no graph of its own and is empty again after the undo; the panel shows the
    // default line for it.
    EXPECT_TRUE(layer->velocityResponseGraph().isEmpty());
    EXPECT_EQ(graph.graphPoints(), defaultTransformGraph());
    EXPECT_EQ(controller->velocityGraphImage().image(), plain);

    // 36 with a length of 61 ends at 96, which becomes the right end of the graph. Its outputs are
    // offsets from -127 to 127, so the flat line at 0.5 stands for 0.
    layer->setNoteRange({36, 61});
    controller->openGraphPanel(Controller::KeyScalingGraph);
    EXPECT_EQ(graph.xmin(), 36);
    EXPECT_EQ(graph.xmax(), 96);
    EXPECT_EQ(graph.ymin(), -127);
    EXPECT_EQ(graph.graphPoints(), (TransformGraph {{0, 0.5}, {1, 0.5}}));
    // The open panel follows the layer's range without being opened again.
    layer->setHighNote(72);
    EXPECT_EQ(graph.xmax(), 72);

    controller->openGraphPanel(Controller::TransformGraphMode);
    controller->presetSelectedWithGraph("/a/preset", bent);
    EXPECT_EQ(piano->transformGraphControlPoints(), bent) << "a preset is heard as an edit is";
    controller->setTransformGraphFeedback(64);
    EXPECT_EQ(graph.statusInput(), 64);

    controller->setChannels({});
    // With no channel selected the graph has no delegate, so later edits in the panel reach no
    // strip.
    EXPECT_EQ(graph.delegate(), nullptr);
}

TEST_F(ChannelInspector, whatIsBegunInAGraphStaysInItWhenAPatchChangeSelectsAnotherChannel)
{
    const TransformGraph bent {{0, 0}, {.x = 0.5, .y = 0.5, .isSelected = true}, {1, 1}};
    piano->setTransformGraphControlPoints(bent);
    strings->setTransformGraphControlPoints(bent);
    auto& panel = WsGraphPanelController::sharedInstance();
    auto& graph = WsGraphPanelController::graph();
    controller->openGraphPanel(Controller::TransformGraphMode);
    ASSERT_TRUE(becomesActive(*panel.graphPanel()));
    // Clears the selection before setting the new one, so that the controller passes through a
    // moment without channels.
    const auto selectOther = [&](const WsChannels& channels) {
        controller->setChannels({});
        controller->setChannels(channels);
    };

    panel.openPopUpEditorAtPointWithXY(graph.mapToGlobal(QPoint(50, 200)), 63, 63);
    ASSERT_TRUE(eventually([] { return QApplication::activePopupWidget() != nullptr; }));
    settle();
    // Typed but not confirmed. The change of strip closes the editor, and the 20 goes to the piano
    // for which it was typed, as 20 / 127, about 0.157.
    QTest::keyClicks(QApplication::activePopupWidget()->focusWidget(), "20");
    selectOther({strings});
    EXPECT_FALSE(QApplication::activePopupWidget());
    EXPECT_EQ(strings->transformGraphControlPoints(), bent);
    EXPECT_NEAR(piano->transformGraphControlPoints().at(1).x, 20.0 / 127, 0.001);

    // Restores the piano's points. The press below begins in the graph of the strings, and the
    // piano is selected before the mouse moves, so neither strip may receive the drag.
    piano->setTransformGraphControlPoints(bent);
    Mouse mouse(graph);
    mouse.press({100, 200});
    selectOther({piano});
    mouse.move({120, 150});
    mouse.release({120, 150});
    EXPECT_EQ(piano->transformGraphControlPoints(), bent);
    EXPECT_EQ(strings->transformGraphControlPoints(), bent);
}

TEST_F(ChannelInspector, aControllerTransformIsResetInOneStep)
{
    const auto view = newMIDIInputView(controller);
    showOnScreen(*view);
    const auto buttons = view->findChildren<QPushButton*>();
    const auto found = std::ranges::find(buttons, "Reset Controller Transform", &QWidget::accessibleName);
    ASSERT_NE(found, buttons.end());
    // Both values are still the defaults, so there is nothing to reset; the button becomes enabled
    // once either of them differs.
    EXPECT_FALSE((*found)->isEnabled());
    const TransformGraph bent {{0, 0.5}, {1, 1}};
    piano->setControllerTransformIn(1);
    piano->setTransformGraphControlPoints(bent);
    settle();
    EXPECT_TRUE((*found)->isEnabled());
    endAction();
    (*found)->click();
    settle();
    EXPECT_EQ(piano->controllerTransformIn(), 11);
    EXPECT_EQ(piano->transformGraphControlPoints(), defaultTransformGraph());
    EXPECT_FALSE((*found)->isEnabled());
    endAction();
    // A single undo restores the controller number and the graph together.
    undo.undo();
    EXPECT_EQ(piano->controllerTransformIn(), 1);
    EXPECT_EQ(piano->transformGraphControlPoints(), bent);
}

TEST_F(ChannelInspector, namesTheFoldersWhoseRangesAreOverridden)
{
    EXPECT_EQ(controller->overrideParentsKeyZoneTitle(), "Override Concert Ranges");
    const auto set = make<WsSet>(&document);
    document.concert()->addSet(set);
    const auto inner = WsPatch::patchWithNameAndDocument("Inner", &document);
    set->addPatch(inner);
    document.setCurrentNode(inner);
    const auto pad = add(WsChannelType::Instrument, inner);
    controller->setChannels({pad});
    EXPECT_FALSE(controller->canOverrideParentsKeyZone());
    // As long as no strip above uses the keyboard, the title names both folders and the command is
    // not available. When the set has one on the same keyboard, the title names the set alone.
    EXPECT_EQ(controller->overrideParentsKeyZoneTitle(), "Override Concert and Set Ranges");

    const auto shared = add(WsChannelType::Instrument, set);
    shared->keyboardLayer()->setKeyboardIndex(pad->keyboardLayer()->keyboardIndex());
    EXPECT_TRUE(controller->canOverrideParentsKeyZone());
    EXPECT_EQ(controller->overrideParentsKeyZoneTitle(), "Override Set Ranges");

    // So does an organ that is played on several keyboards.
    controller->setKeyboardIndex(WsChannelController::Keyboard::multitimbral);
    // In multitimbral mode the keyboards come from the rows, and none is filled yet. The next line
    // gives one of them the keyboard of the set's strip.
    EXPECT_FALSE(controller->canOverrideParentsKeyZone());
    controller->setMultitimbralSettingAtRow({shared->keyboardLayer()->keyboardIndex(), 1}, 1);
    EXPECT_TRUE(controller->canOverrideParentsKeyZone());
    EXPECT_EQ(controller->overrideParentsKeyZoneTitle(), "Override Set Ranges");
}

// ---- The tabs ------------------------------------------------------------------------------------------------------

using ChannelInspectorTabs = ConcertWithEffects;

TEST_F(ChannelInspectorTabs, theLayerEditorIsForStripsThatArePlayedOnKeysJustNow)
{
    document.showWindows();
    auto& mixer = *document.mainWindowController()->mixerViewController();
    const auto track = add(WsChannelType::Instrument, patch);
    mixer.setSelectedChannels({track});
    const auto tabs = mixer.inspectors();
    // Searched by title, as the tab's position may differ.
    const auto layers = std::ranges::find(tabs, "Layer Editor", [](const auto& tab) { return tab->title(); });
    ASSERT_NE(layers, tabs.end());
    EXPECT_FALSE((*layers)->disabled());
    ASSERT_TRUE(track->setCurrentPlugInIndexForSlot(plugInWithID(kPnPlayback), 0));
    EXPECT_TRUE((*layers)->disabled()) << "a backing track hears no MIDI";
    // -1 empties the slot. An instrument strip without a plug-in counts as played on keys again.
    ASSERT_TRUE(track->setCurrentPlugInIndexForSlot(-1, 0));
    EXPECT_FALSE((*layers)->disabled());
}

TEST_F(ChannelInspectorTabs, comeBackAsChosenAfterOtherStripsWereSelected)
{
    document.showWindows();
    auto& mixer = *document.mainWindowController()->mixerViewController();
    const auto first = add(WsChannelType::Instrument, patch);
    const auto second = add(WsChannelType::Instrument, patch);
    const auto track = add(WsChannelType::Instrument, patch);
    ASSERT_TRUE(track->setCurrentPlugInIndexForSlot(plugInWithID(kPnPlayback), 0));
    auto& pane = *document.mainWindowController()->focusController().inspectorView();
    const auto select = [&](const WsChannels& strips) {
        mixer.setSelectedChannels(strips);
        settle();
    };
    select({first});
    // Index 3 is the Layer Editor for an instrument strip, as the next line makes sure.
    pane.selectTabAtIndexPerformAction(3, true);
    ASSERT_EQ(pane.selectedTab()->title(), "Layer Editor");
    // Several strips at once and a backing track both lack this tab, so the pane has to show
    // another one for a while.
    for (const auto& others : {WsChannels {first, second}, {track}}) {
        select(others);
        EXPECT_NE(pane.selectedTab()->title(), "Layer Editor");
        // A different strip from the one where the tab was chosen: the choice belongs to the pane
        // and not to the strip.
        select({second});
        EXPECT_EQ(pane.selectedTab()->title(), "Layer Editor");
    }
}

TEST_F(ChannelInspectorTabs, closeTheGraphPanelWithTheTabThatOpensIt)
{
    document.showWindows();
    document.mainWindowController()->mixerViewController()->setSelectedChannels(
        {add(WsChannelType::Instrument, patch)});
    settle();
    auto& pane = *document.mainWindowController()->focusController().inspectorView();
    pane.selectTabAtIndexPerformAction(2, true);
    auto& panel = WsGraphPanelController::sharedInstance();
    panel.openGraphPanel();
    // The panel was opened with tab 2 in front; leaving that tab closes it.
    pane.selectTabAtIndexPerformAction(1, true);
    EXPECT_FALSE(panel.graphPanel()->isVisible());
}

TEST_F(ChannelInspectorTabs, aSongIsPlayedAndStoppedAboveWhatItShowsOfItsStrip)
{
    const auto file = (folder.path() / "song.wav").string();
    // A minute of sound, long enough that the song is still playing when the test stops it.
    outputOf("sox -n " + file + " synth 60 sine 440");
    const auto piano = add(WsChannelType::Instrument, patch);
    const auto controller = std::make_shared<WsChannelController>(&document);
    controller->setChannels({piano});
    const auto view = withSong(controller, std::make_unique<QWidget>());
    auto* play = view->findChild<QPushButton*>();
    view->show();
    // The button stays hidden until the strip is a backing track with a file, even though the view
    // around it is shown.
    EXPECT_FALSE(play->isVisible());
    ASSERT_TRUE(piano->setCurrentPlugInIndexForSlot(plugInWithID(kPnPlayback), 0));
    ASSERT_TRUE(piano->loadAudioFileAtPath(QString::fromStdString(file)));
    EXPECT_TRUE(play->isVisible());
    const auto isOn = [&] { return PnStripGetParam(document.pelionDocument(), piano->instID(), 0, LoopPlugIn::Play); };
    EXPECT_EQ(play->text(), "Play Song");
    play->click();
    EXPECT_EQ(isOn(), 1);
    EXPECT_EQ(play->text(), "Stop Song");
    PnApplicationIdle(document.pelionDocument());
    // The stop comes from the document and not from the button. The label follows once
    // PnApplicationIdle has run.
    document.stopPlaying();
    PnApplicationIdle(document.pelionDocument());
    EXPECT_EQ(play->text(), "Play Song");
}

TEST_F(ChannelInspectorTabs, aSongOfOnePatchTellsHowItsButtonWorksInAll)
{
    // Puts a song into the given patch or concert and returns the note above it. The text is
    // copied out before the temporary view is destroyed.
    const auto noteFor = [this](const std::shared_ptr<WsAbstractNode>& owner) {
        const auto song = add(WsChannelType::Instrument, owner);
        EXPECT_TRUE(song->setCurrentPlugInIndexForSlot(plugInWithID(kPnPlayback), 0));
        const auto controller = std::make_shared<WsChannelController>(&document);
        controller->setChannels({song});
        return withSong(controller, std::make_unique<QWidget>())->findChild<QLabel*>()->text().toStdString();
    };
    document.concert()->addPatch(make<WsPatch>(&document));
    patch->setName({});
    const auto note = noteFor(patch);
    EXPECT_THAT(note, testing::HasSubstr("first move the song"));
    EXPECT_THAT(note, testing::Not(testing::HasSubstr("“”"))) << "the patch is called after its sound";
    EXPECT_THAT(noteFor(document.concert()), testing::HasSubstr("drag a Button there"));

    const auto controller = std::make_shared<WsChannelController>(&document);
    // Relies on the song that the noteFor call above has put into the concert. Its alias lies in
    // the patch, but the note treats it as the concert's song.
    const auto alias = WsChannelAlias::aliasOfChannel(document.concert()->channels().first());
    patch->addChannelInteractively(alias, false);
    controller->setChannels({alias});
    EXPECT_THAT(controller->songOnStageNote().toStdString(), testing::HasSubstr("drag a Button there"))
        << "the concert has it";
    controller->setChannels({patch->channels().first()});
    const auto view = withSong(controller, std::make_unique<QWidget>());
    // The existing view follows the new name, and then the file's name, without being built again.
    patch->setName("Waltz");
    EXPECT_THAT(view->findChild<QLabel*>()->text().toStdString(), testing::HasSubstr("Only “Waltz” has this song"));
    document.setFilePath("/shows/Ball.concert");
    EXPECT_THAT(view->findChild<QLabel*>()->text().toStdString(), testing::HasSubstr("click “Ball”"));
    patch->setName(" ");
    EXPECT_EQ(patch->name(), "Waltz") << "nobody could see a blank";
}

TEST_F(ChannelInspectorTabs, aSongWithoutAFileIsShownAsStopped)
{
    const auto piano = add(WsChannelType::Instrument, patch);
    ASSERT_TRUE(piano->setCurrentPlugInIndexForSlot(plugInWithID(kPnPlayback), 0));
    const auto controller = std::make_shared<WsChannelController>(&document);
    controller->setChannels({piano});
    const auto view = withSong(controller, std::make_unique<QWidget>());
    auto* play = view->findChild<QPushButton*>();
    play->click();
    // The click switches the label at once, although there is nothing to play. PnApplicationIdle
    // has to run before it returns, perhaps more than once, so it is called within the wait.
    EXPECT_EQ(play->text(), "Stop Song");
    EXPECT_TRUE(eventually([&] {
        PnApplicationIdle(document.pelionDocument());
        return play->text() == "Play Song";
    }));
}

}  // namespace
