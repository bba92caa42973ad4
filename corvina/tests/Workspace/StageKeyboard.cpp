/*
 * Checks an on-screen keyboard from both sides: what it sends when the mouse plays it, and what it
 * shows when layers, patches, window modes or incoming notes change. The fixture stops the stage's
 * own calculation and ticks by hand, and its helpers tick before they hand out zones or keys, so
 * that a test reads the present state. Sent events arrive in a handler that writes them as text
 * into a list under a lock; a test takes that list in portions. The last tests run the whole
 * program instead and judge it by its sound and its picture.
 */
#include <gmock/gmock.h>

#include "corvina/Source/Workspace/Controls/Keyboard/WsPKBDrawKeyboard.h"
#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPActivityPlugin.h"
#include "corvina/Source/Workspace/Standard/Render/Text/WsTextAutoFit.h"
#include "corvina/Source/Workspace/Standard/Workspace/Events/WsMouseEvent.h"
#include "corvina/tests/Program/RunningProgram.h"
#include "corvina/tests/Workspace/ConcertWithLayout.h"
#include "corvina/tests/Workspace/Renderers/ControlStage.h"

namespace {

using testing::ElementsAre;
using testing::FloatNear;
using testing::IsEmpty;
using testing::Pointwise;

// The test makes the ticks itself, so that it may look at what the calculate thread has.
class StageKeyboard : public WithTwoPorts, protected ConcertWithLayout {
protected:
    // The initializer of piano has already added the keyboard when this body runs. The default
    // velocity registered here is the 100 that the expected note-ons carry.
    StageKeyboard()
    {
        stage().pauseCalculate();
        UserSettings::standard().registerDefaults({{"defaultMIDIVelocity", 100}});
        listen(nullptr);
        select(patch);
        stage().viewState()->setWindowMode(WsWindowMode::Perform);
        stage().reshapeWithSize({1280, 800});
        stage().calculate();
    }
    // The handler holds this, so it is taken away while m_lock and m_sent still exist.
    ~StageKeyboard() override
    {
        stage().unpauseCalculate();
        WsMIDIRegisterInputActivityHandler(nullptr, nullptr);
    }

    // An entry is the port, the status in hex and two decimal values: "lower 99 36 100" is a
    // note-on on channel 10, since the low digit of the status counts channels from 0. Any port
    // but lower reads as "other".
    void listen(ConcertDocument* played)
    {
        WsMIDIRegisterInputActivityHandler(played, [this](Port port, const CEv& event) {
            const std::lock_guard lock(m_lock);
            m_sent << QString::asprintf(
                "%s %02X %d %d", port == lower ? "lower" : "other", event.status, event.data1, int(event.value7()));
        });
    }
    // Notifications reach the stage on its own thread.
    void letTheStageTick()
    {
        // Nothing guarantees a tick within these 20 ms, so callers repeat this until they see what
        // they wait for.
        stage().unpauseCalculate();
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        stage().pauseCalculate();
    }
    // Both ends belong to the layer, while the range is stored as start and length: 48 to 72
    // becomes {48, 25}.
    std::shared_ptr<WsKeyboardLayer> addLayer(int low, int high)
    {
        const auto layer = add(WsChannelType::Instrument, patch)->keyboardLayer();
        layer->setNoteRange({low, high - low + 1});
        return layer;
    }
    // Each call ticks first and then collects bare pointers. The coordinator keeps the ownership,
    // so a pointer is good only as long as its zone stays in the array.
    std::vector<WsPKBKeyZone*> zones()
    {
        stage().calculate();
        std::vector<WsPKBKeyZone*> zones;
        for (const auto& zone : piano->drawKeyboard().zoneCoordinator().keyZoneArray())
            zones.push_back(zone.get());
        return zones;
    }
    std::vector<float> rows()
    {
        std::vector<float> rows;
        for (const auto* zone : zones())
            rows.push_back(zone->place().rowOffset);
        return rows;
    }
    const WsPKBKeyFactory& key(int note)
    {
        stage().calculate();
        // The keys are indexed from the start key: with a start of 36, note 40 is at index 4. A
        // note outside the board makes at() throw, also one below the start, whose negative index
        // wraps to a huge one.
        return *piano->drawKeyboard().boardKeys().at(size_t(note - piano->startKey()));
    }
    // On the front of a white key, in the middle of a black one.
    QPointF pixelOf(int note)
    {
        const auto point = key(note).isWhite() ? glPoint3f {0, 0.03F, 0.13F} : glPoint3f {0, 0.041F, 0.05F};
        return stage().projectPointToWindowWithMatrix(point, key(note).keyTypeItem().keyMatrix);
    }
    void mouse(const WsInputEvent& input, const QPointF& pixel)
    {
        stage().mouseEvent(WsMouseEvent::mouseEventWithEventAtLocation(input, pixel));
        stage().calculate();
    }
    void press(int note) { mouse({WsEventType::LeftMouseDown}, pixelOf(note)); }
    // The position does not matter here: the note that ends is the one being held, not the one
    // under the pixel.
    void release() { mouse({WsEventType::LeftMouseUp}, {}); }
    // Goes straight to the model of the board, as if the note had come in on the lower port, and
    // does not tick. A velocity of 0 lifts the key.
    void comesIn(int note, int velocity)
    {
        piano->boardModel().controllerEvent(
            WsController::controllerWithNote(lower, 1, uint8_t(note), uint8_t(velocity)));
    }
    // All that was sent since the last call.
    QStringList takeSent()
    {
        // This event serves as an end mark. It is injected after all that the test has caused, so
        // once it shows up in the list, the earlier events are there too.
        WsMIDIInjectEvent(upper, midi::ControlChange, midi::Breath, 0);
        EXPECT_TRUE(eventually([&] {
            const std::lock_guard lock(m_lock);
            return m_sent.contains("other B0 2 0");
        }));
        const std::lock_guard lock(m_lock);
        // The mark has to be the last entry, so nothing else may be sending while this runs.
        m_sent.removeLast();
        return std::exchange(m_sent, {});
    }

    std::shared_ptr<WsPKBPlugin> piano = addKeyboard();

private:
    std::mutex m_lock;
    QStringList m_sent;
};

// Counts the 52 white keys from the left, in the lowest row of pixels that has both white and shade; -1 for none.
int pressedWhiteKey(stage::RunningProgram& program)
{
    const auto picture = program.pictureOf(stage::theStage());
    for (int y = picture.height() - 1; y > picture.height() / 2; --y) {
        QList<int> white, shade;
        for (int x = 0; x < picture.width(); ++x) {
            const auto color = picture.pixelColor(x, y);
            if (color.red() > 190 && color.green() > 190)
                white << x;
            else if (color.blue() > 150 && color.red() < color.blue() * 0.6)
                shade << x;
        }
        // More than half of the row must be white and more than four pixels shaded, so that a few
        // stray bluish pixels do not pass for a key.
        if (white.size() > picture.width() / 2 && shade.size() > 4) {
            controls::keep(picture, "keyboard");
            // The middle shaded pixel is scaled to the width of the white ones. With white from 0
            // to 1039 and the middle of the shade at 470, 52 * 470 / 1039 gives 23, which is
            // middle C.
            return 52 * (shade[shade.size() / 2] - white.first()) / (white.last() - white.first());
        }
    }
    return -1;
}

}  // namespace

TEST_F(StageKeyboard, keepsItsLayersWhenItsDeletionIsUndone)
{
    const auto upper = addKeyboard({20, 40, 86, 20});
    const auto lamp = addControl<WsPActivityPlugin>({5, 5, 8, 8});
    const auto numbers = manager.hardwareSetup()->keyboardIdentities();
    // The lamp has a number as well: taking away the three items below must leave none of these
    // three numbers.
    ASSERT_EQ(numbers.size(), 3);
    stage().viewState()->setWindowMode(WsWindowMode::Layout);
    // Ends the action that added the controls, so that the single undo further down takes back the
    // removal alone.
    endAction();
    stage().removeViewItems({lamp, upper, stage().pluginForIdentity(numbers[0])});
    endAction();
    EXPECT_TRUE(manager.hardwareSetup()->keyboardIdentities().isEmpty());
    undo.undo();
    EXPECT_EQ(manager.hardwareSetup()->keyboardIdentities(), numbers) << "layers name a keyboard by its number";
}

TEST_F(StageKeyboard, leavesAllInputsToThePatchesWhenOnlyLampsStay)
{
    const auto setup = manager.hardwareSetup();
    addControl<WsPActivityPlugin>({5, 5, 8, 8});
    const auto keyboard = stage().pluginForIdentity(setup->keyboardIdentities().first());
    EXPECT_FALSE(setup->playsFromAllInputs());
    endAction();
    stage().removeViewItems({keyboard});
    endAction();
    EXPECT_TRUE(setup->playsFromAllInputs());
    addControl<WsPActivityPlugin>({15, 5, 8, 8});
    EXPECT_TRUE(setup->playsFromAllInputs()) << "the new lamp took the keyboard's place";
    endAction();
    // The first undo takes back the second lamp, the next one the removal of the keyboard.
    undo.undo();
    undo.undo();
    EXPECT_FALSE(setup->playsFromAllInputs());
}

TEST_F(StageKeyboard, leavesAPadForAllInputsItsOwnChannel)
{
    assign(*piano, lower, 1);
    listen(&document);
    WsMIDISetActiveDocument(&document);
    document.corvinaEngine()->beginProcessing();
    // The event is injected anew on each try, until the engine has begun to pass it on as the
    // keyboard's. A note-off can be repeated without leaving a note held.
    EXPECT_TRUE(eventually([&] {
        WsMIDIInjectEvent(Port::all(), midi::NoteOff, 36, 0);
        return takeSent() == QStringList("lower 80 36 0");
    })) << "a keyboard's window plays the first keyboard";
    // In contrast to the injected event, this one names channel 10 itself and must keep it: the
    // status is 99, and the port does not become the keyboard's.
    WsWorkspaceManager::sendNoteMessage(WsController::controllerWithNote(Port::all(), 10, 36, 100));
    EXPECT_THAT(takeSent(), ElementsAre("other 99 36 100"));
    WsMIDISetActiveDocument(nullptr);
}

TEST_F(StageKeyboard, keysAtTheEndsLackTheNotchOfTheMissingBlackKey)
{
    // Each row has the start key, the requested size, the mesh endings of the first and last key
    // and the resulting number of keys. In the fourth row, ten keys from 64 would end at 73, a
    // black key, so the board goes on to 74 and has eleven.
    const std::tuple<int, int, const char*, const char*, int> boards[] = {
        {60, 12, "C", "B", 12},
        {60, 13, "C", "N", 13},
        {57, 13, "As", "Af", 13},
        {64, 10, "N", "Df", 11},  // would end with a black key
        {62, 1, "Ds", "Ds", 1},
    };
    for (const auto& [start, size, first, last, count] : boards) {
        piano->setStartKey(start);
        piano->setKeyboardSize(size);
        EXPECT_EQ(key(start).meshName(), QString("PianoKeyWhite") + first) << start;
        EXPECT_EQ(key(start + count - 1).meshName(), QString("PianoKeyWhite") + last) << start;
        EXPECT_EQ(piano->drawKeyboard().boardKeys().size(), count);
    }
}

TEST_F(StageKeyboard, groupsOfBlackKeysAreSymmetric)
{
    // Element 12 of the matrix is the shift along x. The pitch below is the distance from C to D,
    // one white key.
    const auto x = [&](int note) { return key(note).keyTypeItem().keyMatrix[12]; };
    const float pitch = x(62) - x(60);
    // The two black keys around D must lie equally far from it, and below, the outer two of the
    // group of three equally far from the middle one.
    EXPECT_NEAR(x(62) - x(61), x(63) - x(62), pitch / 40);
    EXPECT_NEAR(x(68) - x(66), x(70) - x(68), pitch / 100);
    EXPECT_NEAR(key(37).totalOffset(), 0.023 - 0.008788, 1e-6);
}

TEST_F(StageKeyboard, slidingEndsEachNoteBeforeTheNextOnTheAssignedPortAndChannel)
{
    assign(*piano, lower, 10);
    const auto atRest = key(36).keyTypeItem().keyMatrix;
    press(36);
    EXPECT_NE(key(36).keyTypeItem().keyMatrix, atRest);
    mouse({WsEventType::LeftMouseDragged}, pixelOf(37));
    mouse({WsEventType::LeftMouseDragged}, pixelOf(96));
    // This point is off the keys. The note of key 96 goes on sounding there, and its note-off
    // comes with the release.
    mouse({WsEventType::LeftMouseDragged}, {5, 790});
    EXPECT_EQ(key(36).keyTypeItem().keyMatrix, atRest);
    EXPECT_THAT(takeSent(),
        ElementsAre("lower 99 36 100", "lower 89 36 0", "lower 99 37 100", "lower 89 37 0", "lower 99 96 100"));
    release();
    EXPECT_THAT(takeSent(), ElementsAre("lower 89 96 0"));

    mouse({.type = WsEventType::LeftMouseDown, .modifiers = Qt::ControlModifier}, pixelOf(60));
    release();
    EXPECT_THAT(takeSent(), IsEmpty());
    // 0.001 of 127 would round to 0, and a note-on with velocity 0 means note-off in MIDI. The
    // velocity is therefore at least 1.
    mouse({.type = WsEventType::LeftMouseDown, .tabletPressure = 0.001F}, pixelOf(60));
    EXPECT_THAT(takeSent(), ElementsAre("lower 99 60 1")) << "a light touch is no note-off";
}

TEST_F(StageKeyboard, aHeldNoteEndsWhereItBeganWhateverHappensMeanwhile)
{
    // The removal has to come last, since the other rounds need the keyboard on the stage.
    const std::pair<const char*, std::function<void()>> changes[] = {
        {"another assignment", [&] { assign(*piano, upper, 3); }},
        {"other keys", [&] { piano->setStartKey(48); }},
        {"removed", [&] { stage().removeViewItems({piano}); }},
    };
    for (const auto& [what, change] : changes) {
        // Each round starts from the same board: after "other keys" it would begin at 48 and have
        // no key 40.
        piano->setStartKey(36);
        assign(*piano, lower, 0);
        press(40);
        change();
        // The change takes effect in this tick, while the note is still held. The note-off must
        // nevertheless go to the lower port, not to the new assignment.
        stage().calculate();
        release();
        EXPECT_THAT(takeSent(), ElementsAre("lower 90 40 100", "lower 80 40 0")) << what;
    }
}

TEST_F(StageKeyboard, zonesThatShareKeysAreStacked)
{
    addLayer(0, 20);  // they are sorted by their lowest keys
    addLayer(48, 72);
    const auto upperHalf = addLayer(60, 84);
    addLayer(36, 59);
    // In sorted order the zones are 0-20, 36-59, 48-72 and 60-84. The third overlaps the second
    // and moves up a row; the fourth overlaps only the third, so it fits into the lowest row
    // again, right after 59.
    EXPECT_THAT(rows(), Pointwise(FloatNear(1e-6F), {0.F, 0.F, 0.032F, 0.F}));
    EXPECT_FALSE(zones()[0]->layerItem().isVisible) << "beside the board";
    EXPECT_EQ(zones()[1]->place().endLocation, zones()[3]->place().startLocation);

    // From 50 on, this zone overlaps both of the others and needs a third row. The distance
    // between rows shrinks from 0.032 to 0.027 to make room.
    upperHalf->setLowNote(50);
    EXPECT_THAT(rows(), Pointwise(FloatNear(1e-6F), {0.F, 0.F, 0.027F, 0.054F})) << "three rows share the height";
    piano->setEnableLayerDisplay(false);
    for (const auto* zone : zones())
        EXPECT_FALSE(zone->layerItem().isVisible);
}

TEST_F(StageKeyboard, aZoneKeepsItsNoteWhenLayersChangeAndFadesAfterwards)
{
    const auto layer = addLayer(0, 127);
    // This is start and length again, so the layer answers to velocities 64 to 127. The level is
    // the share of that range: 96 gives (96 - 64 + 1) / 64 = 0.515625, 127 gives 1 and 40 lies
    // below it. The bar gets its color only at the full level.
    layer->setVelocityRange({64, 64});
    auto& zone = *zones().at(0);
    const auto& item = zone.layerItem();
    for (const auto& [velocity, level] : {std::pair {40, 0.F}, {127, 1.F}, {96, 0.515625F}}) {
        comesIn(20, velocity);  // beside the board
        stage().calculate();
        EXPECT_EQ(item.fillLevel, level);
        EXPECT_EQ(item.barColor.a, level == 1 ? 1 : 0);
    }
    addLayer(60, 70);
    layer->setName("Strings");
    // If the zone had been replaced, item would refer to a destroyed object, so the test must stop
    // here rather than go on.
    ASSERT_THAT(zones(), testing::Contains(&zone));
    EXPECT_EQ(item.fillLevel, 0.515625F);
    EXPECT_EQ(item.textRenderer->displayString(), "Strings");

    comesIn(20, 0);
    // Calls the zone directly, so that the elapsed time is known: after a quarter of a second,
    // half of the level is left. The ticks that follow must bring it to exactly 0.
    zone.calculateLayers(0.25, WsMatrix::identity(), false);
    EXPECT_NEAR(item.fillLevel, 0.515625 / 2, 1e-4);
    EXPECT_TRUE(eventually([&] { return item.fillLevel == 0; }, [&] { stage().calculate(); }));
}

TEST_F(StageKeyboard, panicAndAnotherConcertLiftTheKeysAndEmptyTheZones)
{
    addLayer(0, 127);
    const auto& item = zones().at(0)->layerItem();
    for (const auto& ending : {WsDocument::panicNotification, WsDocument::didResignMainNotification}) {
        comesIn(60, 90);
        stage().calculate();
        // Without a key that is down, the wait below would succeed at once and prove nothing.
        ASSERT_TRUE(piano->boardModel().isKeyDown(60));
        NotificationCenter::defaultCenter().post(ending, &document);
        const auto isLifted = [&] { return item.fillLevel == 0 && !piano->boardModel().isKeyDown(60); };
        EXPECT_TRUE(eventually(isLifted, [&] { letTheStageTick(); })) << ending.text();
    }
}

TEST_F(StageKeyboard, eachPatchShowsItsOwnZonesAndLayoutModePlaceholders)
{
    addLayer(0, 127);
    // The reference is kept through Layout mode: the patch's zone is hidden while placeholders
    // stand in for it, not destroyed, and is shown again afterwards.
    const auto& own = zones().at(0)->layerItem();
    stage().viewState()->setWindowMode(WsWindowMode::Layout);
    stage().setUpdateMatrix();
    ASSERT_EQ(zones().size(), 3);
    EXPECT_EQ(zones()[2]->layerItem().textRenderer->displayString(), "Keyboard Layers");
    EXPECT_FALSE(own.isVisible);

    stage().viewState()->setWindowMode(WsWindowMode::Edit);
    stage().setUpdateMatrix();
    EXPECT_EQ(zones().size(), 1);
    EXPECT_TRUE(own.isVisible);
    select(addPatch("Empty"));
    EXPECT_THAT(zones(), IsEmpty());
}

TEST(KeyboardOfTheTemplate, soundsTheKeyThatIsClicked)
{
    stage::RunningProgram program;
    program.openConcert();
    program.press("ctrl+3");  // to perform
    program.mouseDown(stage::theStage().at(0.51, 0.94));
    ASSERT_TRUE(program.sounds());
    const auto heard = program.sound.record(0.5);
    int shown = -1;
    ASSERT_TRUE(eventually([&] { return (shown = pressedWhiteKey(program)) >= 0; }));
    // White keys are counted from the low A, note 21, seven to an octave, and the table has their
    // semitones above A. For key 23 this is 21 + 3 * 12 + 3 = 60.
    const int note = 21 + shown / 7 * 12 + std::array {0, 2, 3, 5, 7, 8, 10}[size_t(shown % 7)];
    const auto levelOf = [&](int key) { return heard.levelOf(440 * std::exp2((key - 69) / 12.0)); };
    // The neighbors a semitone away are the measure, so the check does not depend on how loud the
    // instrument is. It fails if the key that lights up is not the one that sounds.
    EXPECT_GT(levelOf(note), 3 * std::max(levelOf(note - 1), levelOf(note + 1))) << note;
    program.mouseUp();
    EXPECT_TRUE(program.isSilent());
    program.press("ctrl+2");  // to edit: nobody is asked whether the performance ends
    EXPECT_EQ(program.quit(), 0);
}

TEST(KeyboardOfTheTemplate, showsWhichKeyIsPlayedOnTheHardware)
{
    stage::RunningProgram program;
    program.openConcert();
    for (const auto& [note, whiteKey] : {std::pair<uint8_t, int> {24, 2}, {60, 23}, {105, 49}}) {
        // Each key is lifted once by its own note-off and once by the controller that ends all
        // notes.
        for (const auto& release : {std::vector<uint8_t> {0x80, note, 0}, {0xB0, midi::AllNotesOff, 0}}) {
            program.keyboard.play({0x90, note, 90});
            EXPECT_TRUE(eventually([&] { return pressedWhiteKey(program) == whiteKey; })) << pressedWhiteKey(program);
            program.keyboard.play(release);
            // The shade has to be gone before the next note, or the next picture could still show
            // the old key.
            EXPECT_TRUE(eventually([&] { return pressedWhiteKey(program) == -1; })) << int(release[0]);
        }
    }
    EXPECT_EQ(program.quit(), 0);
}
