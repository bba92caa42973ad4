// The windows that plug-ins bring themselves, worked with the pointer of the X server.
#include <gtest/gtest.h>

#include <QCheckBox>
#include <QDialog>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QPushButton>
#include <QSlider>
#include <QTreeWidget>

#include "frameworks/KxAudioUnitSupport/tests/TestBundles.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "pelionpro/core/PlugIns/PnLv2PlugIns.h"
#include "pelionpro/core/PlugIns/PnPlugInEditor.h"
#include "pelionpro/core/PnCallbacks.h"
#include "pelionpro/core/tests/Stage.h"
#include "pelionpro/ui/CPnPluginManager.h"
#include "pelionpro/ui/CPnPluginWindow.h"
#include "pelionpro/ui/PlugInForm.h"
#include "pelionpro/ui/PlugInOwnView.h"
#include "pelionpro/ui/PnAudioUnitManager.h"
#include "pelionpro/ui/ProgramKeys.h"
#include "platform/base/Notices.h"
#include "platform/base/Sanitizers.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/Screen.h"

namespace {

// Test plug-ins are added as bundles, scanned, and put into slots of a sampler's strip.
// TestBundles::probe() is the view into them: it counts calls and can make a plug-in refuse its
// window. Clicks and keys come from xdotool, another process, so their effects are awaited with
// eventually().
struct OwnWindows : testing::Test {
    void scan()
    {
        // The scan goes on in the background, so plug-ins are looked up by name after it has
        // ended.
        PnLv2PlugInsScan();
        EXPECT_TRUE(eventually([] { return !PnLv2PlugInsAreScanning(); }));
        PnApplicationIdle(stage.document);
    }
    void keepPicture(QWidget& window, const char* name) const
    {
        // Taken from the screen, because QWidget::grab() would lack what a plug-in draws in its
        // own X window. Nothing is saved unless the variable names a folder.
        if (const auto folder = qEnvironmentVariable("CORVINA_PICTURES"); !folder.isEmpty())
            window.screen()->grabWindow(0).save(folder + '/' + name);
    }

    // Destroyed in reverse order: the manager goes first, then the stage, and the bundles last.
    TestBundles bundles;
    Stage stage;
    const int32_t strip = stage.addSampler(0);
    const std::unique_ptr<CPnPluginManager> manager = CPnPluginManager::pluginManagerWithDocument(stage.document);
};

TEST_F(OwnWindows, turnControlsThatAreHeardAndReported)
{
    bundles.add("window", TestBundles::Sound | TestBundles::Window);
    scan();
    std::vector<std::pair<int32_t, int32_t>> changes;
    PnApplicationRegisterPluginUIParameterchangeCallback(
        stage.document, [&](const PnParameterChange& change) { changes.emplace_back(change.index, change.hint); });
    ASSERT_TRUE(PnInsertSet(stage.document, strip, 1, plugInNamed("Test window: 1/2")));
    PnStripSetParam(stage.document, strip, 1, 3, 3333);
    stage.press(strip, 69);
    stage.play(0.5);
    // Silent before the click, so the sound measured later must come from the window's message.
    EXPECT_LT(stage.measure(0.3).peak, 0.001);

    ASSERT_TRUE(manager->openPlugin(strip, 1));
    auto* window = manager->pluginControllers().first();
    auto* view = window->findChild<PlugInOwnView*>();
    ASSERT_TRUE(view);
    EXPECT_TRUE(eventually([&] { return view->size() == QSize(200, 100); })) << "it never asks for its size";
    // Watched for 300 ms, because a window that rounds 3333 to what it can show might write that
    // back a little later.
    EXPECT_TRUE(staysTrue([&] { return PnStripGetParam(stage.document, strip, 1, 3) == 3333; }, std::chrono::milliseconds(300)))
        << "it shows less than the plug-in knows";
    settle();
    keepPicture(*window, "own-window.png");
    // The window turns the place of a click into the value: 150 of 200 pixels is 0.75, or 7500.
    // After the later move by 100 pixels to the left, 50 of 200 gives 2500.
    const auto at = view->mapToGlobal(QPoint(150, 50));
    outputOf("xdotool mousemove " + std::to_string(at.x()) + " " + std::to_string(at.y()) + " click 1");
    EXPECT_TRUE(eventually([&] { return PnStripGetParam(stage.document, strip, 1, 3) == 7500; }));
    stage.play(0.5);
    for (const int side : {1, 2})
        EXPECT_GT(stage.measure(0.3, 1e4, side).peak, 0.01) << "its message must reach both copies of a mono effect";
    EXPECT_EQ(changes, (decltype(changes) {{3, 0}})) << "what it was told and wrote back is no touch";

    // Made anew under the open window, and closed with it.
    PnInsertSetData(stage.document, strip, 1, PnInsertGetData(stage.document, strip, 1));
    outputOf("xdotool mousemove_relative -- -100 0");
    // The click is repeated, since the first may come before the new window is there. A click at
    // the same place sets the same value, so repeating does no harm.
    EXPECT_TRUE(eventually([&] {
        outputOf("xdotool click 1");
        return PnStripGetParam(stage.document, strip, 1, 3) == 2500;
    }));

    // One that cannot be opened again gives way to the form.
    auto& probe = TestBundles::probe();
    probe.refusesWindow = true;
    const int numOpenings = probe.numOpenings;
    PnInsertSetData(stage.document, strip, 1, PnInsertGetData(stage.document, strip, 1));
    EXPECT_TRUE(eventually([&] { return window->findChild<PlugInForm*>() != nullptr; }));
    // One more opening and no further ones: a refusal must not lead to endless attempts.
    EXPECT_TRUE(staysTrue([&] { return probe.numOpenings == numOpenings + 1; }, std::chrono::milliseconds(300)));
    probe.refusesWindow = false;

    // -1 empties the slot, and the window of the plug-in goes with it.
    PnInsertSet(stage.document, strip, 1, -1);
    EXPECT_TRUE(eventually([&] { return manager->pluginControllers().isEmpty(); }));
}

// As drawbars of an organ, which are no parameters.
TEST_F(OwnWindows, reportWhatNoParameterShows)
{
    bundles.add("busy", TestBundles::Sound | TestBundles::Window);
    scan();
    std::vector<std::pair<int, int>> changes;
    const notices::Listener listener([&](const Notice& notice) {
        // Other notices may carry other details, and std::any_cast would throw for them.
        if (notice.name == plugInChangedInWindowNotification)
            changes.emplace_back(std::any_cast<PnPlugInChange>(notice.details).instID,
                std::any_cast<PnPlugInChange>(notice.details).slot);
    });
    ASSERT_TRUE(PnInsertSet(stage.document, strip, 1, plugInNamed("Test busy: 1/2")));
    const int numSaved = TestBundles::probe().numSaved;
    ASSERT_TRUE(manager->openPlugin(strip, 1));
    // Opening saves the state once, which gives the later checks something to compare with.
    EXPECT_EQ(TestBundles::probe().numSaved, numSaved + 1) << "saving can take a while";
    const auto check = [&](size_t expected) {
        PnPlugInCheckOwnWindows(stage.document);
        EXPECT_EQ(changes.size(), expected);
    };
    check(0);
    // The state differs from the saved one, so the first check reports it. The second compares
    // with the state just reported and adds nothing, so the count stays 1.
    ++TestBundles::probe().state;
    check(1);
    check(1);
    PnStripSetParam(stage.document, strip, 1, 3, 3333);
    check(1);  // a parameter reports its changes itself
    // No check is called after this change: the click that reaches the plug-in has to bring the
    // second report by itself.
    ++TestBundles::probe().state;
    const auto* view = manager->pluginControllers().first()->findChild<PlugInOwnView*>();
    ASSERT_TRUE(view);
    EXPECT_TRUE(eventually([&] {
        const auto at = view->mapToGlobal(view->rect().center());
        outputOf("xdotool mousemove " + std::to_string(at.x()) + " " + std::to_string(at.y()) + " click 1");
        // A click may come too early to be received, so it is tried again after a second without a
        // report.
        return within(std::chrono::seconds(1), [&] { return changes.size() == 2; });
    })) << "after a click that sends the plug-in a message";
    // Changed just before closing, which reports it as the third. The change after closing stays
    // unreported, so the count remains 3.
    ++TestBundles::probe().state;
    manager->closeAllPlugins();
    EXPECT_EQ(changes, (decltype(changes) {{strip, 1}, {strip, 1}, {strip, 1}}));
    ++TestBundles::probe().state;
    check(3);
}

// Its idle function would run the program's events.
TEST_F(OwnWindows, runWithTheProgramIfTheyAreMadeWithItsQt)
{
    bundles.add("window", TestBundles::Sound | TestBundles::Window);
    scan();
    ASSERT_TRUE(PnInsertSet(stage.document, strip, 1, plugInNamed("Test window: 1/2")));
    ASSERT_TRUE(manager->openPlugin(strip, 1));
    auto* window = manager->pluginControllers().first();
    const auto& probe = TestBundles::probe();
    // Idle means that the count of calls into the window stands still for 300 ms, starting from
    // its value when this is called.
    const auto isIdle = [&] {
        return staysTrue([calls = probe.numWindowCalls.load(), &probe] { return probe.numWindowCalls == calls; },
            std::chrono::milliseconds(300));
    };
    EXPECT_FALSE(isIdle());

    // Moving a window of the test's own Qt into the plug-in's view makes it look as if the plug-in
    // had made it with that Qt. The plug-in is then made anew, so that this is found when its
    // window opens.
    QWidget ofThisQt;
    const auto its = std::to_string(ofThisQt.winId());
    // xdotool talks to the X server on another connection, so the server must know the window
    // first.
    QGuiApplication::sync();
    outputOf("xdotool windowreparent " + its + " " + std::to_string(window->findChild<PlugInOwnView*>()->winId()));
    const int before = probe.numOpenings;
    PnInsertSetData(stage.document, strip, 1, PnInsertGetData(stage.document, strip, 1));
    ASSERT_TRUE(eventually([&] { return probe.numOpenings > before; }));
    settle();
    EXPECT_TRUE(isIdle());
    manager->closeAllPlugins();
}

// The plug-in may be waiting for it, in the middle of its window's code.
TEST_F(OwnWindows, stayWhileADialogIsOpen)
{
    bundles.add("window", TestBundles::Sound | TestBundles::Window);
    scan();
    // The same plug-in in two slots gives the linked window something to change to.
    for (const int slot : {1, 2})
        ASSERT_TRUE(PnInsertSet(stage.document, strip, slot, plugInNamed("Test window: 1/2")));
    ASSERT_TRUE(manager->openPlugin(strip, 1));
    auto* window = manager->pluginControllers().first();
    const auto buttons = window->findChildren<QPushButton*>();
    (*std::ranges::find(buttons, "Link", &QPushButton::text))->click();
    QDialog dialog;
    dialog.setModal(true);
    showOnScreen(dialog);
    // The request is accepted but put off: the window stays at slot 1 until the dialog is closed,
    // then goes to 2 without being asked again.
    ASSERT_TRUE(manager->showInLinkedWindow(strip, 2));
    EXPECT_TRUE(staysTrue([&] { return window->insert() == 1; }, std::chrono::milliseconds(300)));
    dialog.close();
    EXPECT_TRUE(eventually([&] { return window->insert() == 2; }));
    manager->closeAllPlugins();
}

// As when the sound server comes back with another rate. The engine resamples until then.
TEST_F(OwnWindows, letTheEngineRestartOnceTheirDialogIsClosed)
{
    bundles.add("window", TestBundles::Sound | TestBundles::Window);
    scan();
    ASSERT_TRUE(PnInsertSet(stage.document, strip, 1, plugInNamed("Test window: 1/2")));
    ASSERT_TRUE(manager->openPlugin(strip, 1));
    QDialog dialog;
    dialog.setModal(true);
    showOnScreen(dialog);
    const double before = PnAudioGetSampleRate();
    // Whichever of the two is not in use, so that there is a change to wait for.
    const double wanted = before == 48000 ? 44100 : 48000;
    // The restart takes place during idle, so asking for the rate has to run it.
    const auto rate = [&] {
        PnApplicationIdle(stage.document);
        return PnAudioGetSampleRate();
    };
    // Gives the rate still in use, as the restart is put off while the dialog is open.
    EXPECT_EQ(PnAudioSetSampleRate(wanted), before);
    EXPECT_TRUE(staysTrue([&] { return rate() == before; }, std::chrono::milliseconds(300)));
    dialog.close();
    EXPECT_TRUE(eventually([&] { return rate() == wanted; }));
    manager->closeAllPlugins();
}

// With the pointer on the plug-in's window the X server sends it all keys.
TEST_F(OwnWindows, leaveTheProgramItsKeys)
{
    struct MainWindow : QWidget {
        int numPedalKeys = 0, numEscapes = 0;
        void keyPressEvent(QKeyEvent* event) override
        {
            numPedalKeys += event->key() == Qt::Key_PageDown;
            numEscapes += event->key() == Qt::Key_Escape;
        }
    } main;
    const auto addAction = [&](const QKeySequence& keys, int& count) {
        auto* action = new QAction(&main);
        action->setShortcut(keys);
        main.addAction(action);
        QObject::connect(action, &QAction::triggered, &main, [&count] { ++count; });
    };
    // They count the shortcuts that the program took, while probe.numKeys counts the keys that
    // went to the plug-in.
    int numPanics = 0, numCopies = 0;
    addAction(QKeySequence("Ctrl+."), numPanics);
    addAction(QKeySequence::Copy, numCopies);
    showOnScreen(main);
    manager->mainWindow = &main;
    bundles.add("window", TestBundles::Sound | TestBundles::Window);
    scan();
    ASSERT_TRUE(PnInsertSet(stage.document, strip, 1, plugInNamed("Test window: 1/2")));
    ASSERT_TRUE(manager->openPlugin(strip, 1));
    auto* window = manager->pluginControllers().first();
    const auto* view = window->findChild<PlugInOwnView*>();
    ASSERT_TRUE(view);
    ASSERT_TRUE(becomesActive(*window));
    auto& probe = TestBundles::probe();
    const int atFirst = probe.numKeys;
    // The plug-in's own part of the window may appear later.
    ASSERT_TRUE(eventually([&] {
        const auto at = view->mapToGlobal(view->rect().center());
        outputOf("xdotool mousemove " + std::to_string(at.x()) + " " + std::to_string(at.y()));
        outputOf("xdotool key a");
        return within(std::chrono::milliseconds(500), [&] { return probe.numKeys > atFirst; });
    }));
    // With 3 keys so far, before is 4: Ctrl+. ends at 4, as the program takes the period. Ctrl+C
    // makes 6, the pedal outside live mode 7 and later 8, and the last Escape 9.
    const int before = probe.numKeys + 1;  // Ctrl itself
    outputOf("xdotool key ctrl+period");
    EXPECT_TRUE(eventually([&] { return numPanics == 1 && probe.numKeys == before; }));
    outputOf("xdotool key ctrl+c");
    EXPECT_TRUE(eventually([&] { return probe.numKeys == before + 2; })) << "a text field of the plug-in needs it";
    EXPECT_EQ(numCopies, 0);
    EXPECT_TRUE(window->isActiveWindow());

    const auto pressPedal = [&](bool isLive) {
        PnApplicationSetLiveMode(isLive);
        // The window takes over the live mode here; without this it could still treat the key as
        // before.
        window->refresh();
        // Next is the X name of Page Down.
        outputOf("xdotool key Next");
    };
    pressPedal(false);
    EXPECT_TRUE(eventually([&] { return probe.numKeys == before + 3; }));
    pressPedal(true);
    EXPECT_TRUE(eventually([&] { return main.numPedalKeys == 1; })) << "a pedal steps through the patches";
    pressPedal(false);
    EXPECT_TRUE(eventually([&] { return probe.numKeys == before + 4; }));

    const auto pressEscape = [&] {
        window->refresh();
        outputOf("xdotool key Escape");
    };
    {
        // The program needs the key as long as this object lives, so the block ends before Escape
        // is pressed again.
        const NeededKeys learning({KeyCode::Escape});
        pressEscape();
        EXPECT_TRUE(eventually([&] { return main.numEscapes == 1; })) << "ends learning";
    }
    pressEscape();
    EXPECT_TRUE(eventually([&] { return probe.numKeys == before + 5; })) << "closes the plug-in's menu";

    // Some plug-ins make their windows with the same Qt, which would give the key to the window with the focus.
    QLineEdit field;
    field.resize(view->size());
    // winId() makes the field a window of its own for the X server, which can then be moved into
    // the plug-in's.
    const auto fieldWindow = std::to_string(field.winId());
    QGuiApplication::sync();
    outputOf("xdotool windowreparent " + fieldWindow + " " + std::to_string(view->winId()));
    field.show();
    field.setFocus();
    settle();
    outputOf("xdotool key 7");
    // Exactly one 7: the key must reach the field, and not twice.
    EXPECT_TRUE(eventually([&] { return field.text() == "7"; }));
    manager->closeAllPlugins();
}

#if !CORVINA_THREAD_SANITIZER  // which holds signals back
TEST_F(OwnWindows, giveWayToAMessageOnceThePlugInHangs)
{
    bundles.add("stuck", TestBundles::Sound | TestBundles::Window);
    scan();
    ASSERT_TRUE(PnInsertSet(stage.document, strip, 1, plugInNamed("Test stuck: 1/2")));
    ASSERT_TRUE(manager->openPlugin(strip, 1));
    auto* window = manager->pluginControllers().first();
    ASSERT_TRUE(window->findChild<PlugInOwnView*>());
    // The note is what makes this plug-in hang, and the stage has to go on playing between the
    // tries for that to be noticed.
    stage.press(strip, 69);
    EXPECT_TRUE(eventually([&] { return PnPlugInIsStuck(stage.document, strip, 1); }, [&] { stage.play(0.1); }));

    // Taken once it hangs. Closing, opening and removing must get by without a call into the
    // window's code.
    const int calls = TestBundles::probe().numWindowCalls;
    const auto says = [&](const QString& text) {
        return std::ranges::any_of(window->findChildren<QLabel*>(),
            [&](const auto* label) { return label->isVisible() && label->text().contains(text); });
    };
    EXPECT_TRUE(eventually([&] { return says("does not respond"); }));
    EXPECT_FALSE(window->findChild<PlugInOwnView*>());
    keepPicture(*window, "hanging-plug-in.png");
    window->close();
    ASSERT_TRUE(manager->openPlugin(strip, 1));
    PnInsertSet(stage.document, strip, 1, -1);
    EXPECT_TRUE(eventually([&] { return manager->pluginControllers().isEmpty(); }));
    EXPECT_EQ(TestBundles::probe().numWindowCalls, calls) << "it might never return";
}
#endif

TEST_F(OwnWindows, haveNoListForASingleGroupOfControls)
{
    bundles.add("broken", TestBundles::Sound | TestBundles::ManyControls);
    scan();
    ASSERT_TRUE(PnInsertSet(stage.document, strip, 1, plugInNamed("Test broken: 1/2")));
    ASSERT_TRUE(manager->openPlugin(strip, 1));
    const auto* form = manager->pluginControllers().first()->findChild<PlugInForm*>();
    ASSERT_TRUE(form);
    EXPECT_TRUE(form->findChild<QSlider*>()->isVisible());
    // The list exists but stays hidden, so looking for it alone would not do.
    EXPECT_FALSE(form->findChild<QListWidget*>()->isVisible());
}

TEST_F(OwnWindows, scrollAFormThatIsHigherThanTheScreen)
{
    bundles.add("window", TestBundles::Sound | TestBundles::TallForm);
    scan();
    ASSERT_TRUE(PnInsertSet(stage.document, strip, 1, plugInNamed("Test window: 1/2")));
    ASSERT_TRUE(manager->openPlugin(strip, 1));
    auto* window = manager->pluginControllers().first();
    settle();
    keepPicture(*window, "tall-form.png");
    const int screen = window->screen()->availableSize().height();
    const auto sliders = window->findChildren<QSlider*>();
    ASSERT_GT(sliders.size(), 20);
    // If the form asked for its full height, the window could not be made smaller than the screen.
    EXPECT_LT(window->minimumSizeHint().height(), screen);
    window->resize(window->width(), screen / 2);
    settle();
    EXPECT_TRUE(sliders.last()->visibleRegion().isEmpty());
    sliders.last()->setFocus();
    // Setting the focus does not scroll, but moving it by Tab does. So it goes back one control
    // and returns to the last slider.
    QTest::keyClick(sliders.last(), Qt::Key_Backtab);
    QTest::keyClick(window->focusWidget(), Qt::Key_Tab);
    EXPECT_FALSE(sliders.last()->visibleRegion().isEmpty());
}

TEST_F(OwnWindows, theManagerListsHidesAndTellsWhyOneFailed)
{
    bundles.add("notes", TestBundles::Midi);
    bundles.add("abort", TestBundles::Sound);
    scan();
    PnAudioUnitManager();
    QTreeWidget* list = nullptr;
    // The manager's window is found by its list, the first tree in a top-level window.
    for (auto* window : QApplication::topLevelWidgets())
        list = list ? list : window->findChild<QTreeWidget*>();
    ASSERT_TRUE(list);
    settle();
    keepPicture(*list->window(), "plug-in-manager.png");
    ASSERT_EQ(list->topLevelItemCount(), 2);
    auto* notes = list->findItems("Test notes: 1/2", Qt::MatchExactly).value(0);
    ASSERT_TRUE(notes);
    EXPECT_EQ(notes->text(2), "Instrument");
    const int32_t plugIn = plugInNamed("Test notes: 1/2");
    EXPECT_TRUE(PnPlugInIsOffered(plugIn));
    notes->setCheckState(0, Qt::Unchecked);
    EXPECT_FALSE(PnPlugInIsOffered(plugIn));
    notes->setCheckState(0, Qt::Checked);
    EXPECT_TRUE(PnPlugInIsOffered(plugIn));
    // One that crashed when it was scanned stays in the list, with the reason in column 3.
    auto* failed = list->findItems("Test abort: 1/2", Qt::MatchExactly).value(0);
    ASSERT_TRUE(failed);
    EXPECT_TRUE(failed->text(3).contains("crashed"));
    list->window()->close();
}

}  // namespace
