// Channel strips as a musician uses them: with the mouse, while a note sounds.
#include <QProcess>

#include "corvina/tests/Mixer/ShownMixer.h"

namespace {

class ChannelStrips : public ShownMixer {
protected:
    // Base classes are built first, so patch is there when this runs. GoogleTest builds a new
    // fixture for each test, which therefore starts with this one sampler.
    Channel piano = addSampler(patch);
};

TEST_F(ChannelStrips, moveTheSoundInOneStepOfUndoEach)
{
    press(piano);
    const double full = peakAfter([] {});
    ASSERT_GT(full, 0.05);
    struct Case {
        const char* what;
        std::function<void()> change;
        double left;
        double right;
    };
    const Case cases[] = {
        {"fader", [&] { drag("Volume", -60); }, 0.405, 0.405},
        {"pan", [&] { drag("Pan", 130); }, 0, 1},
        {"mute", [&] { click("Mute"); }, 0, 0},
    };
    // Every case ends with an undo, so the next starts again from full. The right side must be
    // measured before that undo plays, as it is read from the recording of the change. An empty
    // history afterwards shows that a whole drag, with its many mouse moves, is a single step.
    for (const auto& [what, change, left, right] : cases) {
        const double heard = peakAfter(change) / full;
        const double heardRight = measure(0.5, 0.4, 2).peak / full;
        EXPECT_NEAR(heard, left, 0.02) << what;
        EXPECT_NEAR(heardRight, right, 0.02) << what;
        EXPECT_TRUE(isUpToDate(pane)) << what;
        EXPECT_NEAR(peakAfter([&] { undo.undo(); }) / full, 1, 0.02) << what;
        EXPECT_FALSE(undo.canUndo()) << what;
        EXPECT_TRUE(isUpToDate(pane)) << what;
    }
}

// With the real pointer: the window system has a say in what happens outside of a widget.
TEST_F(ChannelStrips, aDragGoesOnBesideItsStrip)
{
    addSampler(patch);
    settle();
    const auto start = strip().mapToGlobal(middleOf("Volume"));
    const auto point = [&](int x, int y) { return QStringList {"mousemove", QString::number(x), QString::number(y)}; };
    QProcess pointer;
    // Presses on the fader, then moves in two stages to 800 pixels right and 30 down before
    // letting go. Only the way down counts, one step of the fader's scale for each pixel, so 30
    // are expected however far the pointer went sideways.
    pointer.start("xdotool", point(start.x(), start.y()) + QStringList {"mousedown", "1", "sleep", "0.1"}
            + point(start.x() + 80, start.y() + 20) + QStringList {"sleep", "0.1"}
            + point(start.x() + 800, start.y() + 30) + QStringList {"sleep", "0.1", "mouseup", "1"});
    // The state is also NotRunning if xdotool can't be started. The fader then hasn't moved, and
    // the expectation on the volume fails.
    ASSERT_TRUE(eventually([&] { return pointer.state() == QProcess::NotRunning; }));
    settle();
    EXPECT_EQ(PnEvent_AutomationToVolume233(piano->longVolume()), PnEvent_AutomationToVolume233(kPnVolumeUnity) - 30);
    undo.undo();
    EXPECT_EQ(piano->longVolume(), kPnVolumeUnity);
}

TEST_F(ChannelStrips, metersFollowTheNoteAlsoWhileAFaderIsHeld)
{
    const auto level = part("Level");
    EXPECT_TRUE(staysTrue([&] { return level->accessibleValue().isEmpty(); }));
    Mouse mouse {strip()};
    // The button stays down on the fader while the note starts, so the meter has to be updated in
    // the middle of a drag.
    mouse.press(middleOf("Volume"));
    press(piano);
    play(0.3);
    EXPECT_TRUE(eventually([&] { return !level->accessibleValue().isEmpty(); }));
    const auto sounding = level->accessibleValue();
    mouse.release(middleOf("Volume"));
    release(piano);
    play(2);
    EXPECT_TRUE(eventually([&] { return level->accessibleValue().toDouble() < sounding.toDouble(); })) << "it falls in its own time";
    // The note has been released and two seconds were played, but the clipping display keeps its
    // value until it is clicked.
    EXPECT_NE(part("Clipping")->accessibleValue(), "");
    click("Clipping");
    EXPECT_EQ(part("Clipping")->accessibleValue(), "");
    EXPECT_TRUE(isUpToDate(pane));
}

TEST_F(ChannelStrips, aSlowlyTurnedKnobGoesAsFarBothWays)
{
    const auto start = middleOf("Pan");
    Mouse mouse {strip()};
    mouse.press(start);
    // Moves the mouse one pixel at a time, upwards for a positive y. Two pixels make one step and
    // the rest is cut off towards zero: 21 / 2 gives 10, and -21 gives -10. Rounding each move by
    // itself would lose the half steps, and the way back wouldn't end at 0.
    const auto turn = [&](int from, int to) {
        for (int y = from; y != to;) {
            y += from < to ? 1 : -1;
            mouse.move(start - QPoint(0, y));
        }
        return piano->intPan();
    };
    EXPECT_EQ(turn(0, 21), 10);
    EXPECT_EQ(turn(21, 0), 0);
    EXPECT_EQ(turn(0, -21), -10);
    mouse.release(start);
}

TEST_F(ChannelStrips, takeTypedValues)
{
    piano->setLongVolume(PnEvent_AutomationDbToVolume(-12.3F));
    // Read back instead of computed, as the comparisons below are exact.
    const auto volume = piano->longVolume();
    undo.removeAllActions();
    EXPECT_EQ(part("Volume")->accessibleValue(), "-12.3") << "though the fader's knob has no room for the sign";
    type("Volume", {});
    EXPECT_EQ(piano->longVolume(), volume) << "the text was left as it was";
    type("Volume", "");
    EXPECT_EQ(piano->longVolume(), volume) << "an empty text is no value";
    // Text that isn't a number leaves the value as it was and, as the check after the loop shows,
    // no step in the history.
    for (const char* name : {"Volume", "Pan", "Expression"}) {
        const auto value = shown(name);
        type(name, "soft");
        EXPECT_EQ(shown(name), value) << name;
    }
    EXPECT_FALSE(undo.canUndo());
    type("Volume", "-20");
    EXPECT_NEAR(PnEvent_AutomationVolumeToDb(piano->longVolume()), -20, 0.1);
    type("Volume", "-inf");
    EXPECT_EQ(piano->longVolume(), 0);
    undo.undo();
    type("Pan", "12");
    EXPECT_EQ(piano->intPan(), 12);
    type(piano->name(), "Grand");
    EXPECT_EQ(piano->name(), "Grand");
    EXPECT_TRUE(isUpToDate(pane));
    // The "-inf" was already undone, so three steps remain: the volume of -20, the pan and the
    // name. Undoing them must reach the first volume and leave the history empty.
    for (int i = 0; i < 3; ++i)
        undo.undo();
    EXPECT_EQ(piano->longVolume(), volume);
    EXPECT_FALSE(undo.canUndo());

    click("Volume", Qt::AltModifier);
    EXPECT_EQ(piano->longVolume(), kPnVolumeUnity);
}

TEST_F(ChannelStrips, soloOneAmongOthers)
{
    const auto organ = addSampler(patch);
    organ->setSoloed(true);
    click("Solo");
    EXPECT_TRUE(piano->isSoloed() && organ->isSoloed());
    click("Solo");
    // The second click has just ended the piano's solo while the organ's stayed. A plain click
    // therefore adds or removes one solo; with Alt the strip is soloed alone and the organ loses
    // its own.
    click("Solo", Qt::AltModifier);
    EXPECT_TRUE(piano->isSoloed() && !organ->isSoloed());
}

TEST_F(ChannelStrips, followThePatchThatIsPlayed)
{
    const auto organPatch = addPatch("Organ");
    for (const auto* name : {"Drawbars", "Rotor"})
        addSampler(organPatch)->setName(name);
    piano->setName("Grand");
    EXPECT_EQ(names(), QStringList("Grand"));
    select(organPatch);
    settle();
    EXPECT_EQ(names(), QStringList({"Drawbars", "Rotor"}));
    Mouse {strip(1)}.click({30, 4});
    EXPECT_EQ(pane.selectedChannels(), WsChannels {organPatch->channels().last()});
    EXPECT_TRUE(isUpToDate(pane));
    select(patch);
    settle();
    EXPECT_EQ(names(), QStringList("Grand"));
    // The selection belongs to its patch: the strip chosen before is selected again, though the
    // pane showed another patch in between.
    select(organPatch);
    settle();
    EXPECT_EQ(pane.selectedChannels(), WsChannels {organPatch->channels().last()});
}

TEST_F(ChannelStrips, comeAndGoWithTheirChannels)
{
    piano->setName("Grand");
    settle();
    undo.removeAllActions();
    ASSERT_TRUE(Commands::send("addInstrumentChannelStrip"));
    settle();
    ASSERT_EQ(patch->countOfChannels(), 2);
    const auto added = patch->channels().last();
    EXPECT_EQ(pane.selectedChannels(), WsChannels {added});
    const auto sampler = added->currentPlugInForSlot(0);
    EXPECT_TRUE(eventually([&] { return !sampler->settingName().isEmpty(); }, [&] { play(0.05); })) << "it is read";
    EXPECT_EQ(sampler->settingName(), "Electric Piano.ovt");
    // The sampler may not sound yet when its name appears, so each attempt presses a new note and
    // releases it again before the next.
    EXPECT_TRUE(eventually([&] {
        press(added);
        play(0.5);
        const double peak = measure().peak;
        release(added);
        return peak > 0.05;
    }));

    pane.view()->setFocus();
    QTest::keyClick(pane.view(), Qt::Key_Delete);
    settle();
    EXPECT_EQ(names(), QStringList("Grand"));
    EXPECT_EQ(pane.selectedChannels(), WsChannels {piano});
    // The first undo brings back the deleted strip, the second takes back the command that added
    // it. Loading its instrument must not have left a step of its own.
    undo.undo();
    EXPECT_EQ(names().size(), 2);
    undo.undo();
    EXPECT_EQ(names(), QStringList("Grand"));
    EXPECT_FALSE(undo.canUndo()) << "adding an instrument is one step";
    undo.redo();
    EXPECT_EQ(names().size(), 2);
    EXPECT_TRUE(isUpToDate(pane));
}

TEST_F(ChannelStrips, askBeforeAliasesAreDeletedWithTheirChannel)
{
    const auto organPatch = addPatch("Organ");
    organPatch->addChannelInteractively(WsChannelAlias::aliasOfChannel(piano), false);
    pane.selectAll();
    {
        const AlertAnswer answer("No");
        pane.delete_();
        EXPECT_EQ(answer.messages(), QStringList("Confirm Channel Delete"));
        EXPECT_EQ(patch->countOfChannels(), 1);
    }
    const AlertAnswer answer("Yes");
    pane.delete_();
    EXPECT_EQ(patch->countOfChannels(), 0);
}

TEST_F(ChannelStrips, askBeforeTheOnlyAuxIsDeletedThatHearsThem)
{
    // Both auxes listen to bus 3, where the piano is sent. While one of them remains, the other
    // goes without a question; a channel without a parent has been deleted.
    const auto aux = addAux(document.concert(), 3), second = addAux(document.concert(), 3);
    piano->setOutputIndexIsBus(3, true);
    const AlertAnswer answer("No");
    pane.deleteChannels({second});
    EXPECT_FALSE(second->parent());
    EXPECT_EQ(answer.messages(), QStringList()) << "the first one hears the piano, too";
    pane.deleteChannels({aux});
    EXPECT_TRUE(aux->parent());
    EXPECT_EQ(answer.messages(), QStringList("Confirm Channel Delete"));
}

TEST_F(ChannelStrips, areAllKeptWhenEscapeAnswersTheQuestionAboutOneOfThem)
{
    const auto organPatch = addPatch("Organ");
    organPatch->addChannelInteractively(WsChannelAlias::aliasOfChannel(piano), false);
    ASSERT_TRUE(Commands::send("addInstrumentChannelStrip"));
    pane.selectAll();
    ASSERT_EQ(pane.selectedChannels().size(), 2);
    // The pane's delete waits for the answer in the dialog, so the key press is queued beforehand
    // and arrives once the dialog runs. Escape calls off the whole deletion, while "No" spares
    // just the piano, which has the alias.
    QTimer::singleShot(0, [] { QTest::keyClick(QApplication::activeModalWidget(), Qt::Key_Escape); });
    pane.delete_();
    EXPECT_EQ(patch->countOfChannels(), 2);
    const AlertAnswer answer("No");
    pane.delete_();
    EXPECT_EQ(patch->countOfChannels(), 1) << "only the other one is deleted";
}

}  // namespace
