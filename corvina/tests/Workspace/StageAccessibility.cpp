/*
 * Checks what a screen reader learns from the stage: the tree of children with their names, values
 * and descriptions, the focus events, and the messages about changes. The fixture shows a stage
 * with two controls, one of them mapped to the volume of a strip. Some tests query the accessible
 * interface of the performance view, some poll StageAnnouncements, and those that depend on real
 * events skip themselves while QAccessible is inactive.
 */
#include <QAccessible>
#include <QMessageBox>

#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/Focus/WsFocusController.h"
#include "corvina/Source/Controllers/Focus/WsPaneTabView.h"
#include "corvina/Source/Controllers/Window/StageMessage.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/Patchlist/WsPatchListOutlineView.h"
#include "corvina/Source/Workspace/Controls/Decoration/WsPBackgroundPlugin.h"
#include "corvina/Source/Workspace/Controls/Tuner/SpokenPitch.h"
#include "corvina/Source/Workspace/Standard/Window/StageAnnouncements.h"
#include "corvina/Source/Workspace/Standard/Window/WsInsertView.h"
#include "corvina/Source/Workspace/Standard/Window/WsPerformanceView.h"
#include "corvina/Source/Workspace/Standard/Window/WsStandardWorkspaceController.h"
#include "corvina/tests/Controllers/Notifications.h"
#include "corvina/tests/Mixer/PlayedConcert.h"
#include "corvina/tests/Workspace/Mixer/MixerStage.h"
#include "corvina/tests/Workspace/RecordingControl.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Screen.h"
#include "platform/ui/NumberField.h"

namespace {

using enum WsWindowMode;

// The strip and both controls are members with initialisers, so they exist before the
// constructor's body maps one to the other. They are made in the order of their declaration, after
// the base class that provides patch and stage.
class StageAccessibility : public testing::Test, protected ConcertWithLayout {
protected:
    StageAccessibility()
    {
        select(patch);
        document.showWindows();
        // Showing the windows does not wait for the drawing, so this makes sure that a frame
        // exists before a test asks for places on the screen.
        EXPECT_TRUE(eventually([&] { return stage().frameCount() > 0; }));
        piano->setName("Piano");
        // The mapping goes by the identity of the knob. The other control gets none, so that tests
        // can compare a mapped control with an unmapped one.
        patch->setMappingAtIndexForPluginIdentity(
            WsBaseplateParameterMapping::mappingWithChannelParameterIndex(piano, kPnVolume), 0, knob->identity());
        endAction();
    }

    WsPerformanceView& view() const
    {
        return *document.mainWindowController()->standardWorkspaceController()->insertView()->performanceView();
    }
    // Qt keeps one interface for each object and owns it, so nobody deletes it here and two calls
    // give the same one.
    QAccessibleInterface& shown() const { return *QAccessible::queryAccessibleInterface(&view()); }
    // Looks at the end of the description, because the value and a custom label come before the
    // kind, as in "..., Grand, round knob". Gives the first match, or null if no child is of this
    // kind, which tests use to show that a control is missing from the tree.
    QAccessibleInterface* child(const QString& kind) const
    {
        for (int index = 0; index < shown().childCount(); ++index) {
            if (shown().child(index)->text(QAccessible::Description).endsWith(kind))
                return shown().child(index);
        }
        return nullptr;
    }

    std::shared_ptr<WsAbstractChannel> piano = add(WsChannelType::Instrument, patch);
    MixerControl knob = addMixerControl(stage(), "Round Knob", {20, 40, 12, 20});
    MixerControl free = addMixerControl(stage(), "Button", {60, 40, 12, 20});
};

}  // namespace

TEST_F(StageAccessibility, listsTheControlsWithoutBeingAskedForAPointFirst)
{
    EXPECT_EQ(shown().childCount(), 2);
    auto* const first = shown().child(0);
    // The second query has to give the same pointer, so children are kept between calls and not
    // made anew for each one.
    EXPECT_EQ(shown().child(0), first) << "a control stays the same";
    EXPECT_EQ(shown().indexOfChild(first), 0);
    EXPECT_EQ(first->parent(), &shown());
    EXPECT_TRUE(shown().rect().contains(first->rect())) << "it lies where it is drawn";
    const auto centre = first->rect().center();
    EXPECT_EQ(shown().childAt(centre.x(), centre.y()), first);

    // The active control of the stage counts as the focused child, although nothing here has given
    // the view the keyboard focus.
    stage().setActivePluginIdentity(knob->identity());
    EXPECT_EQ(shown().focusChild(), child("round knob"));

    // The removed control has to leave the kept children as well, or a reader would walk to
    // something that is gone.
    stage().removeViewItems({free});
    EXPECT_EQ(shown().childCount(), 1);
}

// A screen reader asks for each child and for their number, while the window waits.
TEST_F(StageAccessibility, listsManyControlsInReasonableTime)
{
    // The controls are made and added before the clock starts, so only the listing is measured.
    WsStandardWorkspace::Controls many;
    const auto* itemClass = stage().workspaceManager().themeEngine()->classInCurrentThemeForKey("Button");
    for (int i = 0; i < 1500; ++i)
        many.push_back(WsPMixerItem::itemOfClass(itemClass)->pluginWithRectInShelfStandardWorkspace(
            {60, 40, 12, 20}, stage().shelfManager()->backingShelf(), stage()));
    stage().addViewItems(many);
    int numValid = 0;
    const auto time = timeOf([&] {
        // The number of children is asked for again in each round. If that took a walk over the
        // controls, 1502 rounds over 1502 children would make about 2.3 million steps.
        for (int index = 0; index < shown().childCount(); ++index)
            numValid += shown().child(index)->isValid();
    });
    // The 1500 new controls and the two of the fixture, each of which adds 1 when it is valid.
    EXPECT_EQ(numValid, 1502);
    reportTime("A screen reader lists 1500 controls", time, Milliseconds(1000));
}

// Needs a session with the accessibility bus, and QT_LINUX_ACCESSIBILITY_ALWAYS_ON=1.
TEST_F(StageAccessibility, readsOutTheControlThatIsSelected)
{
    if (!QAccessible::isActive())
        GTEST_SKIP() << "no screen reader can listen";
    // Static because Qt takes a plain function pointer as its handler: a lambda that captured a
    // local list would not convert to one.
    static QStringList read;
    const auto former = QAccessible::installUpdateHandler([](QAccessibleEvent* event) {
        if (event->type() == QAccessible::Focus)
            read.append(event->accessibleInterface()->text(QAccessible::Description));
    });
    view().setFocus();
    for (const auto& [control, kind] : {std::pair(knob, "round knob"), {free, "button"}}) {
        stage().setActivePluginIdentity(control->identity());
        // With an empty list this asks for index -1, for which value() gives an empty string, so
        // the check fails instead of crashing.
        EXPECT_TRUE(read.value(read.size() - 1).endsWith(kind));
        // Telling the same selection again must not read it out again. Neither kind contains the
        // other's text, so the filter counts each control by itself.
        stage().selectionChanged();
        EXPECT_EQ(read.filter(kind).size(), 1);
    }
    // The handler is global to the process and would otherwise go on collecting events in later
    // tests.
    QAccessible::installUpdateHandler(former);
}

// Needs the same.
TEST_F(StageAccessibility, readsOutThePatchThatIsChosenWhilePerforming)
{
    if (!QAccessible::isActive())
        GTEST_SKIP() << "no screen reader can listen";
    const Notifications notifications;
    // A reference to the running list, so that later checks see what has been added since.
    const auto& read = notifications.texts;
    const auto next = WsPatch::patchWithNameAndDocument("Lead", &document);
    document.concert()->addPatch(next);
    auto* list = document.mainWindowController()->window()->findChild<WsPatchListOutlineView*>();
    list->setFocus();
    select(next);
    EXPECT_EQ(read, QStringList()) << "the patch list tells it";
    // Goes back first, so that choosing the other patch is a change again, this time with the
    // focus on the stage and in Perform mode.
    select(patch);
    view().setFocus();
    document.mainWindowController()->setWindowMode(Perform);
    select(next);
    // Looks for one entry instead of comparing the list, since the change of mode may be read out
    // too.
    EXPECT_TRUE(eventually([&] { return read.contains("Lead"); })) << "after what was said before";
}

// Needs the same.
TEST_F(StageAccessibility, readsOutWhichOfSeveralSelectedPatchesIsPlayedButNoneInLayout)
{
    if (!QAccessible::isActive())
        GTEST_SKIP() << "no screen reader can listen";
    const Notifications notifications;
    const auto& read = notifications.texts;
    const auto next = addPatch("Lead");
    document.corvinaEngine()->mainThreadDeliverInDocument(&document);
    auto& window = *document.mainWindowController();
    window.outlineController()->takeFocus();
    // Both patches are selected in the list before one is chosen from outside. The selection keeps
    // its size of 2, so only the patch that is played tells the two apart.
    window.outlineController()->selectItemsByExtendingSelection({patch, next}, false);
    select(next);  // by a pedal
    EXPECT_EQ(window.outlineController()->selectedNodes().size(), 2);
    EXPECT_TRUE(eventually([&] { return read.contains("Lead"); }));

    // Layout mode makes another node the current one, which must not be read out like a patch.
    // With the list emptied here, the single entry counted at the end can only be the name of the
    // mode.
    Notifications::texts.clear();
    window.setWindowMode(Layout);
    EXPECT_TRUE(eventually([&] { return read.contains("Layout"); }));
    EXPECT_TRUE(staysTrue([&] { return read.size() == 1; })) << read.join(", ").toStdString();
}

// Needs the same.
TEST_F(StageAccessibility, readsOutMessagesThatLeaveAPerformerTheKeyboard)
{
    if (!QAccessible::isActive())
        GTEST_SKIP() << "no screen reader can listen";
    WsDocumentController documents;
    documents.setCurrentDocument(&document);
    document.mainWindowController()->setWindowMode(Perform);
    const Notifications notifications;
    showStageMessage(Alert(Alert::Warning, "Keyboard lost.", "Plug it in again."), nullptr);
    // Both parts of the alert arrive as one text, joined by a line break.
    EXPECT_EQ(notifications.texts, QStringList("Keyboard lost.\nPlug it in again."));
    // The call that showed the message has returned while its box is still open, so the box has to
    // be closed here.
    document.mainWindowController()->window()->findChild<QMessageBox*>()->close();
    settle();
}

// Needs the same.
TEST_F(StageAccessibility, readsOutTheMarkOfAControlWithoutMapping)
{
    if (!QAccessible::isActive())
        GTEST_SKIP() << "no screen reader can listen";
    // Differs from its base in this one answer, so the mark that is read out can come from nothing
    // else.
    struct UnmappedControl : RecordingControl {
        bool isMappedToParameter() const override { return false; }
    };
    const auto mapped = addControl<RecordingControl>({80, 40, 12, 20});
    const auto unmapped = addControl<UnmappedControl>({100, 40, 12, 20});
    const Notifications notifications;
    view().setFocus();
    // The list names the base type because the two pointers have different types, from which no
    // common one would be deduced.
    for (const auto& control : std::initializer_list<std::shared_ptr<RecordingControl>> {mapped, unmapped})
        stage().setActivePluginIdentity(control->identity());
    // The comparison is exact: the mapped control, selected first, must add nothing.
    EXPECT_EQ(notifications.texts, QStringList("Moves nothing in this patch"));
}

TEST_F(StageAccessibility, readsOutWhatChangesWhilePlaying)
{
    StageAnnouncements announcements(view());
    auto& window = *document.mainWindowController();
    auto& configuration = document.corvinaEngine()->corvinaConfiguration();
    // What holds when the object is made is the starting point and no news. Two calls are added up
    // here and below, so a message may come with either of them but must not come with both.
    EXPECT_EQ(announcements.takeChanges() + announcements.takeChanges(), QStringList());
    // Each change starts from the state that the one before it has left, so the order matters:
    // "Recording ended" needs the recording that was started just before.
    const std::pair<std::function<void()>, const char*> changes[] {
        {[&] { window.setWindowMode(Perform); }, "Perform"},
        {[&] { configuration.setIsRecordingFromMapping(true, nullptr); }, "Recording"},
        {[&] { configuration.setIsRecordingFromMapping(false, nullptr); }, "Recording ended"},
        {[&] { configuration.setIsMasterMutedFromMapping(true, nullptr); }, "All muted"},
        {[&] { configuration.setIsMasterMutedFromMapping(false, nullptr); }, "All no longer muted"},
        {[&] { configuration.setIsPlaying(true); }, "Playing"},
        {[&] { piano->setMuted(true); }, "Piano muted"},
        {[&] { piano->setMuted(false); }, "Piano no longer muted"},
    };
    const Notifications notifications;
    for (const auto& [change, message] : changes) {
        change();
        // With the accessibility bus, the announcements take their changes themselves.
        EXPECT_TRUE(eventually([&] {
            // One notification may carry several messages, so the texts are joined and split again
            // at the commas: "Playing, Piano muted" becomes two entries, of which one can match.
            return (announcements.takeChanges() + notifications.texts.join(", ").split(", ")).contains(message);
        })) << message;
    }
}

using StageWithSound = PlayedConcert;

TEST_F(StageWithSound, readsOutOnceInAPatchThatItIsTooLoud)
{
    document.showWindows();
    const auto& stage = *document.mainWindowController()->standardWorkspaceController();
    const auto piano = addSampler(patch);
    StageAnnouncements announcements(*stage.insertView()->performanceView());
    // Lets the sound go on for a while after the keys have changed, since the level is known only
    // once something has been played.
    const auto changesAfter = [&](const std::function<void()>& playing) {
        playing();
        play(0.5);
        return announcements.takeChanges() + announcements.takeChanges();
    };
    // A single key stays below the limit, which shows that the message needs the chord.
    EXPECT_EQ(changesAfter([&] { press(piano); }), QStringList());
    const auto playChord = [&] {
        // Sixty keys at once, from 40 to 99, are loud enough to clip.
        for (int key = 40; key < 100; ++key)
            Stage::press(piano->instID(), key);
    };
    EXPECT_EQ(changesAfter(playChord), QStringList("Clipping"));
    const auto releaseChord = [&] {
        for (int key = 40; key < 100; ++key)
            Stage::release(piano->instID(), key);
        // Gives the chord time to die away, so that the next one is a new overload and not the
        // rest of the first.
        play(4);
    };
    EXPECT_EQ(changesAfter(releaseChord), QStringList());
    // It clips again in the same patch but is not told a second time.
    EXPECT_EQ(changesAfter(playChord), QStringList());
}

TEST_F(StageAccessibility, doesNotReadOutAStripThatHasGotAnotherName)
{
    StageAnnouncements announcements(view());
    // Takes what there may be to tell before the name changes. Messages contain the name of a
    // strip, as in "Piano muted", so a new name could pass for a change of the strip.
    announcements.takeChanges();
    piano->setName("Finger Bass");  // as by its sound from the library
    EXPECT_EQ(announcements.takeChanges() + announcements.takeChanges(), QStringList());
}

TEST_F(StageAccessibility, readsOutAWarningThatAppearsInTheInspector)
{
    const auto other = addPatch("Organ");
    // The patches start with different numbers, 1 and 2, so there is nothing to warn about yet.
    for (const auto& [node, number] : {std::pair(patch, 1), {other, 2}}) {
        node->setHasProgramChange(true);
        node->setPatchChangeNumber(number);
    }
    auto& window = *document.mainWindowController();
    // Key strokes and the focus of the field depend on the window being active.
    ASSERT_TRUE(becomesActive(*window.window()));
    window.outlineController()->takeFocus();
    settle();
    auto& inspectors = *window.focusController().inspectorView();
    inspectors.selectTabAtIndexPerformAction(1, true);
    auto* number = inspectors.findChild<NumberField*>();
    ASSERT_TRUE(number);
    number->setFocus();
    // With the old number selected, the typed 2 replaces the 1 and is not added to it.
    number->selectAll();
    StageAnnouncements announcements(view());
    EXPECT_EQ(announcements.takeChanges() + announcements.takeChanges(), QStringList());
    // The tab ends the editing and takes the focus away. Only then does the number collide with
    // that of the other patch.
    QTest::keyClicks(number, "2\t");
    settle();
    EXPECT_FALSE(number->hasFocus());
    EXPECT_EQ(announcements.takeChanges() + announcements.takeChanges(),
        QStringList("Another patch has the same program change number."));
}

TEST_F(StageAccessibility, showsTheTunerInPlaceOfTheControls)
{
    document.mixerModel()->setTunerEnabledNumChannelsInputIndexInputIsBus(true, 1, 0, false);
    ASSERT_EQ(shown().childCount(), 1);
    auto* const tuner = shown().child(0);
    EXPECT_EQ(tuner->text(QAccessible::Name), "Tuner");
    EXPECT_EQ(tuner->text(QAccessible::Value), "No Note");
    const auto drawn = stage().frameCount();
    // Waits for at least two more frames, so that the tuner has really been drawn before it is
    // switched off again.
    EXPECT_TRUE(eventually([&] { return stage().frameCount() > drawn + 1; }));
    document.mixerModel()->setTunerEnabledNumChannelsInputIndexInputIsBus(false, 1, 0, false);
    EXPECT_EQ(shown().childCount(), 2);
}

TEST(SpokenPitch, isSaidWhenItHasSettled)
{
    constexpr int f = 6, fSharp = 7;
    // A reading has the note, the cents and the octave. The 12.4 cents are rounded to 12, and
    // their sign becomes the word "flat".
    EXPECT_EQ(SpokenPitch::text({fSharp, -12.4F, 3}), "F sharp 3, 12 cents flat");
    SpokenPitch pitch;
    // Feeds the same reading several times and drops the empty strings that come while there is
    // nothing to say, so what remains are the texts that would be spoken.
    const auto said = [&](const TunerReading& reading, int numCalls = 10) {
        QStringList all;
        for (int call = 0; call < numCalls; ++call)
            all.append(pitch.advance(reading));
        all.removeAll(QString());
        return all;
    };
    // Three calls for each pitch are too few for it to settle, so a string that is being tuned
    // stays unspoken.
    EXPECT_EQ(said({f, 20, 3}, 3) + said({f, 30, 3}, 3) + said({f, 40, 3}, 3), QStringList()) << "still moving";
    EXPECT_EQ(said({f, 40.4F, 3}), QStringList {"F 3, 40 cents sharp"}) << "once";
    // Less than a whole cent off, 0.6, already counts as in tune.
    EXPECT_EQ(said({f, 0.6F, 3}), QStringList {"F 3, in tune"});
    // The same pitch is told again only because a reading without a note came in between.
    EXPECT_EQ(said({}) + said({f, 0.6F, 3}), QStringList {"F 3, in tune"}) << "plucked anew";
}

TEST_F(StageAccessibility, tellsWhatAControlDoesAndItsValue)
{
    auto* const volume = child("round knob");
    ASSERT_TRUE(volume);
    EXPECT_EQ(volume->text(QAccessible::Name), "Volume in Piano");
    ASSERT_TRUE(volume->valueInterface());
    EXPECT_EQ(volume->valueInterface()->minimumValue(), 0);
    EXPECT_GT(volume->valueInterface()->maximumValue().toInt(), volume->valueInterface()->currentValue().toInt());
    EXPECT_TRUE(volume->text(QAccessible::Value).contains("dB")) << qPrintable(volume->text(QAccessible::Value));
    // A description is built from the value, then the custom label if there is one, then the kind.
    EXPECT_EQ(volume->text(QAccessible::Description), volume->text(QAccessible::Value) + ", round knob");
    knob->setCustomLabel("Grand");
    // The interface was fetched before the label was set, so it has to read the control anew for
    // each question.
    EXPECT_EQ(volume->text(QAccessible::Description), volume->text(QAccessible::Value) + ", Grand, round knob");

    auto* const unmapped = child("button");
    ASSERT_TRUE(unmapped);
    EXPECT_EQ(unmapped->text(QAccessible::Name), "");
    // Without a mapping there is no value to change, so the interface for values is null.
    EXPECT_FALSE(unmapped->valueInterface());
}

TEST_F(StageAccessibility, readsOutWhatAControlHasLearnedAlsoOnceLearningHasEnded)
{
    document.mainWindowController()->setWindowMode(Layout);
    const auto keyboard = addKeyboard();
    // The keyboard is selected before the announcements begin, which leaves its new name as the
    // only change to tell.
    stage().setActivePluginIdentity(keyboard->identity());
    StageAnnouncements announcements(view());
    EXPECT_EQ(announcements.takeChanges() + announcements.takeChanges(), QStringList());
    keyboard->setName("Organ (1)");
    EXPECT_EQ(announcements.takeChanges() + announcements.takeChanges(), QStringList("Organ (1)"));
}

TEST_F(StageAccessibility, tellsWhichHardwareIsAssignedWhileTheLayoutIsEdited)
{
    const WsController wheel(Port(), 0, 7, WsController::Absolute);
    manager.hardwareSetup()->setPluginIdentityForController(knob->identity(), wheel);
    document.mainWindowController()->setWindowMode(Perform);
    EXPECT_EQ(shown().text(QAccessible::Description), "Perform, play your gig.");

    document.mainWindowController()->setWindowMode(Layout);
    EXPECT_EQ(shown().text(QAccessible::Description), "Layout, assign and position objects.");
    // In Layout mode the name tells the assigned hardware and no longer the mapped parameter, and
    // the value is empty.
    EXPECT_EQ(child("round knob")->text(QAccessible::Name), wheel.accessibilityDescription());
    EXPECT_EQ(child("round knob")->text(QAccessible::Value), "");
    EXPECT_EQ(child("button")->text(QAccessible::Name), "");

    const auto plate = addControl<WsPBackgroundPlugin>({10, 30, 90, 40});
    stage().setActivePluginIdentity(plate->identity());
    EXPECT_EQ(shown().focusChild(), child("background")) << "Tab leads to it, too";
    // Guards the comparison above, which would also hold if both sides were null.
    ASSERT_TRUE(shown().focusChild());
    document.mainWindowController()->setWindowMode(Edit);
    // The plate is still on the stage, but outside Layout mode it is no child for the reader.
    EXPECT_FALSE(child("background"));
}
