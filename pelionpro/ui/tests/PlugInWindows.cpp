/*
 * Opens the windows of plug-ins on a strip of the stage and works them as a user would, through
 * named controls, keys and clicks. The fixture fills a slot, opens its window and remembers it,
 * which has to come before a control is looked for. The tests then compare the document's values,
 * the sound that the stage plays and the window's messages. The later ones write sounds, let the
 * sampler make instruments of them and read the saved zones back.
 */
#include <gtest/gtest.h>
#include <sys/inotify.h>

#include "kxaudioengine/tests/Sampler/SamplerHost.h"
#include "pelionpro/core/PnCallbacks.h"
#include "pelionpro/core/tests/SquareInstrument.h"
#include "pelionpro/core/tests/Stage.h"

#include <QAbstractItemView>
#include <QAccessible>
#include <QCheckBox>
#include <QComboBox>
#include <QFile>
#include <QFileDialog>
#include <QInputDialog>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QPushButton>
#include <QSlider>
#include <QTest>

#include "pelionpro/ui/CPnPluginManager.h"
#include "pelionpro/ui/CPnPluginWindow.h"
#include "pelionpro/ui/PlugInCurveView.h"
#include "pelionpro/ui/PlugInForm.h"
#include "platform/base/Descriptor.h"
#include "platform/testing/AnotherUser.h"
#include "platform/testing/AudioChunks.h"
#include "platform/testing/Benchmark.h"
#include "platform/testing/Command.h"
#include "platform/testing/EnvironmentVariable.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/HangingServer.h"
#include "platform/testing/Screen.h"

namespace {

// The place of Low Peak Gain among the parameters. Its values are tenths of a decibel counted from
// 240: 300 is +6.0 dB, 250 is +1, and 120 is -12, since (120 - 240) / 10 = -12.
constexpr int peakGain = 11;

// Controls are found by the names that screen readers are told, so the tests need not know the
// layout. What the user saves goes to the stage's folder, as XDG_DATA_HOME points there.
struct PlugInWindows : testing::Test {
    void insertEQ(int32_t instance, int slot = 1)
    {
        ASSERT_TRUE(PnInsertSet(stage.document, instance, slot, plugInWithID(270)));
    }
    void open(int slot)
    {
        ASSERT_TRUE(manager->openPlugin(strip, slot));
        window = manager->pluginControllers().last();
    }
    template <typename Widget>
    Widget& control(const QString& name) const
    {
        for (auto* widget : window->findChildren<Widget*>()) {
            if (widget->accessibleName() == name)
                return *widget;
        }
        // Googletest turns the exception into a failure of the test, so a missing control is not
        // dereferenced.
        throw std::runtime_error("no control named " + name.toStdString());
    }
    // Goes through key events instead of setText(), so the field takes the text as the user's, and
    // Return commits it. The text may have its unit, as in "440 Hz"; an empty one leaves the field
    // cleared.
    void type(const QString& name, const QString& text) const
    {
        auto& field = control<QLineEdit>(name + " value");
        field.selectAll();
        QTest::keyClick(&field, Qt::Key_Delete);
        QTest::keyClicks(&field, text);
        QTest::keyClick(&field, Qt::Key_Return);
    }
    int32_t value(int slot, int index) const { return PnStripGetParam(stage.document, strip, slot, index); }
    QString message() const { return control<QLabel>("Message").text(); }
    void keepPicture(const char* name) const
    {
        if (const auto folder = qEnvironmentVariable("CORVINA_PICTURES"); !folder.isEmpty())
            window->grab().save(folder + '/' + name);
    }

    Stage stage;
    const EnvironmentVariable dataHome {"XDG_DATA_HOME", stage.folder.path()};
    const int32_t strip = stage.addSampler(0);
    const std::unique_ptr<CPnPluginManager> manager = CPnPluginManager::pluginManagerWithDocument(stage.document);
    // Not reset when the window closes, so a test has to open one again before it uses this.
    CPnPluginWindow* window = nullptr;
};

TEST_F(PlugInWindows, anEQIsInsertedTurnedBypassedAndRemovedWithoutAClick)
{
    stage.play(0.1);
    stage.press(strip, 69);
    stage.play(0.4);
    const double level = stage.measure(0.2).peak;
    // The edit happens while a note sounds, when a click could be heard. The level is measured
    // after 0.3 s more, against the one without the equalizer: a quarter of the peak, 0.251, is 20
    // * log10(0.251) = -12 dB.
    const auto expectLevelAfter = [&](double decibels, const std::function<void()>& edit) {
        stage.play(0.4, edit);
        EXPECT_LT(stage.click(), 0.002) << decibels;
        stage.play(0.3);
        EXPECT_NEAR(20 * std::log10(stage.measure(0.2).peak / level), decibels, 0.1);
    };
    expectLevelAfter(0, [&] { insertEQ(strip); });
    reportTime("Opening a plug-in window", timeOf([&] { open(1); }), std::chrono::milliseconds(100));
    // Key 69 sounds at 440 Hz, so the band sits on the note and its gain shows in full.
    type("Low Peak Frequency", "440 Hz");
    expectLevelAfter(-12, [&] { type("Low Peak Gain", "-12"); });
    window->refresh();
    keepPicture("eq.png");
    EXPECT_NEAR(control<PlugInCurveView>("Curve").points().boundingRect().top(), 0.25, 0.005);
    // The first click turns the bypass on and the second turns it off: the level goes to 0 and
    // back to -12.
    expectLevelAfter(0, [&] { control<QPushButton>("Bypass").click(); });
    expectLevelAfter(-12, [&] { control<QPushButton>("Bypass").click(); });
    expectLevelAfter(0, [&] { PnInsertSet(stage.document, strip, 1, -1); });
    const QPointer<QWidget> shown = window;
    EXPECT_TRUE(eventually([&] { return !shown || !shown->isVisible(); }));
}

TEST_F(PlugInWindows, leaveThePedalsKeysToTheMainWindowDuringAPerformance)
{
    struct MainWindow : QWidget {
        int numKeys = 0;
        void keyPressEvent(QKeyEvent*) override { ++numKeys; }
    } main;
    showOnScreen(main);
    manager->mainWindow = &main;
    insertEQ(strip);
    open(1);
    ASSERT_TRUE(becomesActive(*window));
    auto& field = control<QLineEdit>("Low Peak Gain value");
    field.setFocus();
    // Sends Left to the window as the window system would, so that it goes to whatever has the
    // focus. The count tells whether the main window got it in the end.
    const auto leavesKey = [&] {
        const int before = main.numKeys;
        QTest::keyClick(window->windowHandle(), Qt::Key_Left);
        return main.numKeys > before;
    };
    EXPECT_FALSE(leavesKey());
    PnApplicationSetLiveMode(true);
    EXPECT_TRUE(leavesKey());
    // Text that is not yet committed keeps the arrows for the cursor; Return commits it and gives
    // them back to the pedal.
    QTest::keyClicks(&field, "-1");
    EXPECT_FALSE(leavesKey()) << "the cursor moves in what is typed";
    QTest::keyClick(&field, Qt::Key_Return);
    EXPECT_TRUE(leavesKey());
    QMenu menu;
    // An open menu needs the arrows itself, also during a performance.
    menu.popup(window->pos());
    EXPECT_FALSE(leavesKey());
    // Live mode is set for the application, not for this document, so it could last into the next
    // test.
    PnApplicationSetLiveMode(false);
}

TEST_F(PlugInWindows, closeWhileAnotherConcertIsBeingActivated)
{
    // Runs its function from inside the activation, before Qt has finished changing from one
    // window to the other.
    struct OtherConcert : QWidget {
        std::function<void()> activated;
        bool event(QEvent* event) override
        {
            if (event->type() == QEvent::WindowActivate && activated)
                activated();
            return QWidget::event(event);
        }
    } other;
    showOnScreen(other);
    insertEQ(strip);
    open(1);
    ASSERT_TRUE(becomesActive(*window));
    const QPointer<QWidget> closed = window;
    other.activated = [&] {
        // Deleting the window at once would take it from under Qt in the middle of the change, so
        // it has to last until the events go on.
        manager->closeAllPlugins();
        EXPECT_TRUE(closed) << "Qt has yet to deactivate it";
    };
    other.activateWindow();
    EXPECT_TRUE(eventually([&] { return !closed; }));
}

TEST_F(PlugInWindows, reportsTheUsersMovesButNotTheProgramsAlsoAfterThePlugInIsMadeAnew)
{
    std::vector<std::array<int32_t, 4>> changes;
    PnApplicationRegisterPluginUIParameterchangeCallback(stage.document, [&](const PnParameterChange& change) {
        changes.push_back({change.slot, change.index, change.value, change.hint});
    });
    insertEQ(strip);
    open(1);
    PnStripSetParam(stage.document, strip, 1, peakGain, 300);
    auto& slider = control<QSlider>("Low Peak Gain");
    EXPECT_TRUE(eventually([&] { return slider.value() == 300; }));
    auto& field = control<QLineEdit>("Low Peak Gain value");
    EXPECT_EQ(field.text(), "+6.0 dB");
    // Escape drops the typed 9, and Return then finds the text unchanged, so neither counts as a
    // move.
    for (const auto key : {Qt::Key_9, Qt::Key_Escape, Qt::Key_Return})
        QTest::keyClick(&field, key);
    EXPECT_EQ(field.text(), "+6.0 dB");

    // Makes the plug-in anew with the same data under the open window, whose controls must then
    // work on the new one.
    PnInsertSetData(stage.document, strip, 1, PnInsertGetData(stage.document, strip, 1));
    slider.setValue(100);
    // "loud" cannot be read and changes nothing, while an empty field goes back to 240, or 0 dB.
    // With the slider's 100 this makes two reports.
    type("Low Peak Gain", "loud");
    type("Low Peak Gain", "");
    PnApplicationIdle(stage.document);
    EXPECT_EQ(changes, (decltype(changes) {{1, peakGain, 100, 0}, {1, peakGain, 240, 0}}));
}

TEST_F(PlugInWindows, tellScreenReadersTheValuesThatTheyShow)
{
    insertEQ(strip);
    open(1);
    auto& slider = control<QSlider>("Low Peak Gain");
    // A plain slider would tell its whole number; this one has to tell decibels, 6 and not 300.
    auto* const value = QAccessible::queryAccessibleInterface(&slider)->valueInterface();
    ASSERT_TRUE(value);
    type("Low Peak Gain", "6");
    EXPECT_DOUBLE_EQ(value->currentValue().toDouble(), 6);
    EXPECT_LT(value->minimumValue().toDouble(), 0);
    // One unit of the slider is 0.1 dB, so a key has to move it by more than two of them.
    QTest::keyClick(&slider, Qt::Key_Right);
    EXPECT_GT(value->currentValue().toDouble(), 6.2) << "a step that is heard";
    value->setCurrentValue(-12.0);
    auto& field = control<QLineEdit>("Low Peak Gain value");
    EXPECT_EQ(field.text(), "-12.0 dB");
    field.selectAll();
    // Full-width signs, as Japanese input methods write them, are read as the plain ones.
    field.insert("－６．５");
    QTest::keyClick(&field, Qt::Key_Return);
    EXPECT_EQ(field.text(), "-6.5 dB");
}

TEST_F(PlugInWindows, savesAndStepsThroughSettingsAndRefusesBadOnes)
{
    insertEQ(strip);
    open(1);
    // With numbers compared as numbers, Up 2 comes before Up 10. Compared letter by letter it
    // would come last, and paths[1] would be Up 10.
    for (const auto& [name, gain] : {std::pair("Up", "1"), std::pair("Up 2", "2"), std::pair("Up 10", "3")}) {
        type("Low Peak Gain", gain);
        window->saveSettingAs(name);
    }
    // The ending is not added twice, so the same file is written again and three settings remain.
    window->saveSettingAs("Up 10.pst");  // the same one
    // These would leave the folder, name a folder or show nothing as a name.
    for (const char* name : {"../Out", "a/b", "..", " "}) {
        window->saveSettingAs(name);
        EXPECT_NE(message(), "") << name;
    }
    const auto paths = PnPlugInSettingPaths(stage.document, strip, 1);
    ASSERT_EQ(paths.size(), 3U);
    // The last one saved is Up 10, so Next goes round to the first, with the gain 240 + 10 = 250.
    control<QPushButton>("Next").click();
    EXPECT_EQ(value(1, peakGain), 250);
    EXPECT_EQ(control<QPushButton>("Setting").text(), "Up");

    // Cut to 60 bytes, Up 2 is damaged but still there. The sampler's setting is whole, but for
    // another plug-in. Both have to be refused without touching the values.
    QFile::resize(QString::fromStdString(paths[1]), 60);
    const auto foreign = stage.folder.path() / "Sampler.pst";
    PnPlugInSaveFile(stage.document, strip, 0, foreign);
    for (const std::string& path : {paths[1], foreign.string()}) {
        window->loadSetting(QString::fromStdString(path));
        EXPECT_TRUE(message().contains("could not be loaded"));
        EXPECT_EQ(value(1, peakGain), 250);
    }
    // From Up past Up 2 to Up 10, whose gain of 3 dB is 270.
    control<QPushButton>("Next").click();
    EXPECT_EQ(value(1, peakGain), 270) << "the damaged one is passed over";
}

TEST_F(PlugInWindows, passTheKeyboardOnWhenTheyAreClosed)
{
    QWidget main;
    showOnScreen(main);
    manager->mainWindow = &main;
    insertEQ(strip, 1);
    insertEQ(strip, 2);
    // Opened in the order 0, 1, 2, so closing goes back through 1 to 0.
    open(0);
    const QPointer<QWidget> first = window;
    open(1);
    const QPointer<QWidget> second = window;
    open(2);
    ASSERT_TRUE(becomesActive(*window));
    for (const auto& next : {second, first}) {
        QTest::keyClick(QApplication::activeWindow(), Qt::Key_W, Qt::ControlModifier);
        ASSERT_TRUE(eventually([&] { return next && QApplication::activeWindow() == next; }));
        // The window system may move the focus again a little later, so it is watched for 200 ms.
        EXPECT_TRUE(staysTrue([&] { return next->isActiveWindow(); }, std::chrono::milliseconds(200)));
    }

    // The main window keeps it when it closes one of them.
    open(1);
    ASSERT_TRUE(eventually([&] { return QApplication::activeWindow() == window; }));
    // The user works in the main window now, and closing the plug-in's window from there must not
    // hand the keyboard to another of them.
    main.activateWindow();
    ASSERT_TRUE(eventually([&] { return QApplication::activeWindow() == &main; }));
    EXPECT_TRUE(manager->closePlugin(strip, 1));
    EXPECT_TRUE(staysTrue([&] { return QApplication::activeWindow() == &main; }, std::chrono::milliseconds(200)));
}

TEST_F(PlugInWindows, aLinkedWindowShowsTheNextSlotThatIsOpened)
{
    const int32_t other = stage.addSampler(1);
    insertEQ(other);
    EXPECT_FALSE(manager->openPlugin(strip, 1));
    open(0);
    control<QPushButton>("Link").click();
    EXPECT_TRUE(manager->openPlugin(other, 1));
    // The one window has changed its contents instead of a second one being opened.
    EXPECT_EQ(manager->pluginControllers(), QList {window});
    EXPECT_EQ(std::pair(window->channelStripIndex(), window->insert()), std::pair(other, 1));
    EXPECT_EQ(window->windowTitle(), "Channel EQ");

    // It also follows the selection, but leaves the keyboard to where the user works.
    QWidget mixer;
    showOnScreen(mixer);
    EXPECT_TRUE(manager->showInLinkedWindow(strip, 0));
    EXPECT_EQ(std::pair(window->channelStripIndex(), window->insert()), std::pair(strip, 0));
    EXPECT_TRUE(staysTrue([&] { return mixer.isActiveWindow(); }, std::chrono::milliseconds(200)));
    EXPECT_TRUE(manager->showInLinkedWindow(other, 1));

    // Hiding keeps the window in the manager: the next toggle shows it again, and the one after
    // that closes it.
    manager->hideAllPlugins();
    EXPECT_FALSE(window->isVisible());
    manager->togglePlugin(other, 1);
    EXPECT_TRUE(window->isVisible());
    manager->togglePlugin(other, 1);
    EXPECT_TRUE(manager->pluginControllers().isEmpty());
}

TEST_F(PlugInWindows, aLinkedWindowStaysWithThePlugInForWhichADialogWasOpened)
{
    const int32_t other = stage.addSampler(1);
    insertEQ(strip);
    insertEQ(other);
    PnStripSetParam(stage.document, strip, 1, peakGain, 300);
    const int32_t untouched = value(1, peakGain - 1);
    open(1);
    control<QPushButton>("Link").click();
    const auto choose = [&](const QString& title) {
        auto* menu = control<QPushButton>("Setting").menu();
        // Stands for opening the menu, which gives the window the chance to bring its items up to
        // date.
        emit menu->aboutToShow();
        for (auto* item : menu->actions()) {
            if (item->text() == title)
                return item->trigger();
        }
        FAIL() << title.toStdString();
    };
    const auto followsTo = [&](int32_t shown) {
        return eventually([&] { return window->channelStripIndex() == shown; });
    };

    const auto openDialog = [&]() -> QInputDialog& {
        settle();  // deletes the former one
        choose("Save Setting As…");
        return *window->findChild<QInputDialog*>();
    };

    auto& name = openDialog();
    // The manager agrees but the window stays, so the name given in the dialog goes to the plug-in
    // for which it was opened.
    EXPECT_TRUE(manager->showInLinkedWindow(other, 1));  // as a program change does
    settle();
    name.setTextValue("Bright");
    name.accept();
    EXPECT_TRUE(followsTo(other));
    // The saved setting is loaded into the other strip: 300 there shows that it was made of this
    // strip's plug-in, whose gain was set to 300.
    window->loadSetting(QString::fromStdString(PnPlugInSettingPath(stage.document, strip, 1)));
    EXPECT_EQ(PnStripGetParam(stage.document, other, 1, peakGain), 300);
    EXPECT_EQ(value(1, peakGain - 1), untouched);

    // Two program changes, there and back.
    auto& cancelled = openDialog();
    // The second request names what the window shows already, so after cancelling there is nothing
    // left to follow.
    EXPECT_TRUE(manager->showInLinkedWindow(strip, 1));
    EXPECT_TRUE(manager->showInLinkedWindow(other, 1));
    cancelled.reject();
    EXPECT_TRUE(staysTrue([&] { return window->channelStripIndex() == other; }, std::chrono::milliseconds(100)));

    auto& slider = control<QSlider>("Low Peak Gain");
    // A slider that is held keeps the window, too. The value 100 goes to the other strip, and once
    // the slider is let go the window follows to this one, which still has 300.
    slider.setSliderDown(true);
    EXPECT_TRUE(manager->showInLinkedWindow(strip, 1));
    slider.setValue(100);
    EXPECT_EQ(PnStripGetParam(stage.document, other, 1, peakGain), 100);
    slider.setSliderDown(false);
    EXPECT_TRUE(followsTo(strip));
    EXPECT_EQ(value(1, peakGain), 300);
}

TEST_F(PlugInWindows, settingsAreLoadedFromWhereTheyAreSaved)
{
    insertEQ(strip);
    open(1);
    window->saveSettingAs("Bright");
    auto* menu = control<QPushButton>("Setting").menu();
    emit menu->aboutToShow();
    // The first item opens the dialog for loading, which has to start in the folder that
    // saveSettingAs() wrote to.
    menu->actions().first()->trigger();
    const auto* dialog = window->findChild<QFileDialog*>();
    ASSERT_TRUE(dialog);
    EXPECT_TRUE(dialog->directory().exists("Bright.pst")) << dialog->directory().path().toStdString();
}

TEST_F(PlugInWindows, settingsDoNotWaitForTheServerOfTheLibrary)
{
    const HangingServer server(stage.folder);
    // Mounting needs rights that a machine may not give, and the test is left out there.
    if (!server.isThere)
        GTEST_SKIP() << "nothing can be mounted here";
    // Hides the fixture's variable of the same name: the user's data now depend on the server.
    const EnvironmentVariable dataHome("XDG_DATA_HOME", server.folderWithLink("Pelion"));
    insertEQ(strip);
    open(1);
    server.hang();
    auto* menu = control<QPushButton>("Setting").menu();
    emit menu->aboutToShow();
    menu->actions()[0]->trigger();
    EXPECT_TRUE(window->findChild<QFileDialog*>());
    menu->actions()[1]->trigger();
    emit window->findChild<QInputDialog*>()->textValueSelected("Bright");
    // Saving fails with a message instead of stopping the window until the server answers.
    EXPECT_EQ(message(), "The setting \"Bright\" could not be saved.");
    server.answer();
}

TEST_F(PlugInWindows, aSliderIsNotTurnedByScrollingPastIt)
{
    insertEQ(strip);
    open(1);
    auto& slider = control<QSlider>("Low Peak Gain");
    const int before = slider.value();
    const QPointF at = slider.rect().center();
    // One notch down, sent straight to the slider as if the pointer were over it.
    QWheelEvent wheel(at, slider.mapToGlobal(at), {}, {0, -120}, {}, {}, Qt::NoScrollPhase, false);
    QCoreApplication::sendEvent(&slider, &wheel);
    EXPECT_EQ(slider.value(), before);
}

TEST_F(PlugInWindows, theSamplerMakesAPlayableInstrumentOfAudioFiles)
{
    // Each is in tune at another key than its name says, so that one can hear which of them plays.
    QStringList files;
    for (const auto& [key, hertz] : {std::pair(48, 200), {60, 440}, {72, 1500}}) {
        std::vector<float> samples(88200);
        for (size_t i = 0; i < samples.size(); ++i)
            samples[i] = float(0.5 * std::sin(2 * std::numbers::pi * hertz * double(i) / 44100));
        const auto path = stage.folder.path() / "Bells" / ("Bell_" + std::to_string(key) + ".wav");
        writeSound(path, samples);
        files << QString::fromStdString(path);
    }
    open(0);
    auto& form = *window->findChild<PlugInForm*>();
    QStringList lost;
    // The line break in a name must not break the message, and of 400 files five are named before
    // the ellipsis. As none can be read, nothing is saved.
    for (int i = 0; i < 400; ++i)
        lost << QString("/nowhere/Lost\n%1.wav").arg(i, 3, 10, QChar('0'));
    form.makeInstrument(lost);
    EXPECT_EQ(message(),
        "Lost 000.wav, Lost 001.wav, Lost 002.wav, Lost 003.wav, Lost 004.wav, …: The file cannot be read.\n"
        "No instrument was saved.");
    {
        // With the stage's folder as HOME the sounds lie within it, and no message is expected.
        // Outside this block the same files bring one.
        const EnvironmentVariable home("HOME", stage.folder.path());
        form.makeInstrument(files);
        EXPECT_EQ(message(), "");
    }
    // Appends to files itself. The unreadable file is named and left out, and the rest becomes a
    // second instrument from the folder Bells, hence Bells 2.
    form.makeInstrument(files << "/nowhere/Lost.wav");
    EXPECT_TRUE(message().startsWith("Lost.wav: The file cannot be read.\nCorvina plays \"Bell_48.wav\", "))
        << message().toStdString();
    PnApplicationWaitForInstruments();
    window->refresh();
    auto& chooser = control<QComboBox>("Instrument");
    EXPECT_EQ(chooser.currentText(), "Bells 2");
    for (const auto& [button, instrument] : {std::pair("Previous", "Bells"), {"Next", "Bells 2"}}) {
        control<QPushButton>(button).click();
        PnApplicationWaitForInstruments();
        window->refresh();
        EXPECT_EQ(chooser.currentText(), instrument);
    }

    stage.play(0.1);
    // The keys are split halfway between 48 and 60: 54 plays the first sound at 200 * 2^(6/12) =
    // 282.8 Hz, 55 the second at 440 * 2^(-5/12) = 329.6 Hz. Key 36 is an octave below 48 and so
    // gives 100 Hz.
    for (const auto& [key, hertz] : {std::pair(36, 100.0), {54, 282.8}, {55, 329.6}, {72, 1500}}) {
        stage.press(strip, key);
        stage.play(0.4);
        // Two percent is less than half a semitone, which is about three, so a neighbouring key
        // would fail.
        EXPECT_NEAR(stage.measure(0.2, 0.2).frequency, hertz, hertz / 50) << key;
        stage.release(strip, key);
    }
    stage.press(strip, 36);
    stage.play(0.1);
    // Twenty quiet notes at velocity 1 compete for voices with the bass note that is held.
    for (int key = 80; key < 100; ++key)
        stage.press(strip, key, 1);
    stage.play(0.1);
    for (int key = 80; key < 100; ++key)
        stage.release(strip, key);
    stage.play(0.5);
    EXPECT_NEAR(stage.measure(0.3, 0.2).frequency, 100, 2) << "A bass note outlasts many others";
    stage.release(strip, 36);
    stage.press(strip, 60);
    stage.play(0.4);
    // Let go while the stage plays, so the end of the note falls into what is measured.
    stage.play(0.4, [&] { stage.release(strip, 60); });
    EXPECT_LT(stage.click(), 0.0008) << "A note ends without a click";

    auto& groups = control<QListWidget>("Groups");
    groups.setCurrentItem(groups.findItems("LFOs", Qt::MatchExactly).value(0));
    // A rate can be typed as a note length; 1/4 becomes the value 12 of this parameter.
    type("LFO 1 Rate", "1/4");
    EXPECT_EQ(value(0, 39), 12);
    deliverEvents();
    keepPicture("sampler.png");

    // In somebody else's project, an instrument can have the same name.
    const auto others = stage.folder.path() / "Gala/Sampler Instruments/Bells 2.ovt";
    std::filesystem::create_directories(others.parent_path());
    std::filesystem::copy_file(PnPlugInUsedFiles(stage.document, strip, 0).front(), others);
    // The file is a copy of the instrument in use and has its name, so the chooser adds the
    // project's folder, here Gala.
    EXPECT_EQ(PnPlugInLoadFile(stage.document, strip, 0, others), 0);
    PnApplicationWaitForInstruments();
    window->refresh();
    EXPECT_EQ(chooser.currentText(), "Bells 2 (Gala)");
}

TEST_F(PlugInWindows, soundsThatHaveMovedGoBackToTheirInstrumentInAllChannelStrips)
{
    const auto other = stage.addSampler(1);
    const auto before = stage.folder.path() / "Bells", now = stage.folder.path() / "Archive" / "Old Bells";
    QStringList moved;
    for (const int key : {48, 60}) {
        std::vector<float> samples(88200);
        for (size_t i = 0; i < samples.size(); ++i)
            samples[i] = float(0.5 * std::sin(2 * std::numbers::pi * 440 * double(i) / 44100));
        const auto name = "Bell_" + std::to_string(key) + ".wav";
        writeSound(before / name, samples);
        moved << QString::fromStdString(now / name);
    }
    // Made while the sounds are still in their first folder, which is then moved away, so the
    // instrument loads but finds none of them.
    const auto made = PnSamplerMakeInstrument(
        PnInsertGet(stage.document, strip, 0)->plugIn, {before / "Bell_48.wav", before / "Bell_60.wav"}, -2, {});
    std::filesystem::create_directory(now.parent_path());
    std::filesystem::rename(before, now);
    for (const auto instance : {strip, other})
        ASSERT_EQ(PnPlugInLoadFile(stage.document, instance, 0, made.path), 0);
    PnApplicationWaitForInstruments();
    const auto peakOf = [&](int32_t instance) {
        stage.press(instance, 60);
        stage.play(0.3);
        const auto peak = stage.measure(0.2).peak;
        stage.release(instance, 60);
        // Lets the note fade, or the next measurement could still hear it.
        stage.play(1);
        return peak;
    };
    EXPECT_LT(peakOf(other), 0.0001);
    open(0);
    // The names are the same in another folder, so the old instrument is mended instead of a
    // second being made: the chooser says Bells and not Bells 2. The other strip hears the sounds
    // too, though its window is not open.
    window->findChild<PlugInForm*>()->makeInstrument(moved);
    PnApplicationWaitForInstruments();
    window->refresh();
    EXPECT_EQ(control<QComboBox>("Instrument").currentText(), "Bells");
    EXPECT_GT(peakOf(strip), 0.01);
    EXPECT_GT(peakOf(other), 0.01);
}

TEST_F(PlugInWindows, anInstrumentWhoseSoundIsAwayDoesNotTakeOneOfTheSameNameAndSize)
{
    const auto music = stage.folder.path() / "Music";
    const auto make = [&](const char* song) {
        const auto file = (music / song / "Riff.wav").string();
        // Both songs get a file of the same name, length and contents, so none of these can tell
        // them apart.
        writeSound(file, std::vector<float>(4410, 0.5F));
        return PnSamplerMakeInstrument(plugIn("SAX2"), {file}).path;
    };
    const auto first = make("First Song");
    std::filesystem::rename(music / "First Song", music / "Away");
    // Taking the second Riff.wav for the moved first one would change the first song's instrument.
    EXPECT_NE(make("Second Song"), first);
}

TEST_F(PlugInWindows, aDamagedInstrumentIsPassedOnTheWayToTheNext)
{
    const auto library = stage.folder.path() / "Pelion/Sampler/Sampler Instruments";
    const std::filesystem::path made = writeSquareInstrument(library);
    for (const char* name : {"AA 1.ovt", "AA 3.ovt"})
        std::filesystem::copy_file(made, library / name);
    stage.folder.write("Pelion/Sampler/Sampler Instruments/AA 2.ovt", "damaged");
    ASSERT_EQ(PnPlugInLoadFile(stage.document, strip, 0, library / "AA 1.ovt"), 0);
    PnApplicationWaitForInstruments();
    open(0);
    const auto press = [&](const char* button, const char* expected) {
        control<QPushButton>(button).click();
        PnApplicationWaitForInstruments();
        window->refresh();
        EXPECT_EQ(PnPlugInInstrumentPath(stage.document, strip, 0), library / expected) << button;
    };
    // Next tries AA 2, which cannot be loaded, so AA 1 stays, but the position has moved on and a
    // second press gets to AA 3. The way back goes the same.
    press("Next", "AA 1.ovt");
    press("Next", "AA 3.ovt");
    press("Previous", "AA 3.ovt");
    press("Previous", "AA 1.ovt");

    // Large ones take a while.
    for (int i = 0; i < 2; ++i)
        control<QPushButton>("Next").click();
    // The presses before did not wait for the loading: Next to AA 2, Next to AA 3, and now
    // Previous to AA 2. So AA 2 is the one tried last, while AA 1 is what is loaded.
    press("Previous", "AA 1.ovt");
    EXPECT_TRUE(eventually([&] { return PnPlugInTriedPath(stage.document, strip, 0) == library / "AA 2.ovt"; }));
}

// In a shared project, somebody else can make a link to a closed instrument of the user.
TEST_F(PlugInWindows, theSamplerOffersNoInstrumentBehindALinkThatTheUserMustNotFollow)
{
    const auto home = stage.folder.path() / "home", project = stage.folder.path() / "Show";
    const auto instruments = project / "Sampler Instruments";
    std::filesystem::create_directories(home);
    std::filesystem::create_directories(instruments);
    const std::filesystem::path own = writeSquareInstrument(home);
    std::filesystem::copy_file(own, instruments / "Bells.ovt");
    // Both links lead to the same file; what differs is their owner, once Mate.ovt is given to
    // somebody else.
    for (const char* name : {"Own.ovt", "Mate.ovt"})
        std::filesystem::create_symlink(own, instruments / name);
    if (!giveToStranger(instruments / "Mate.ovt"))
        GTEST_SKIP() << "needs the administrator";
    // Other users cannot look into the home now, so Mate.ovt leads to something that its owner may
    // not read.
    std::filesystem::permissions(home, std::filesystem::perms(0700));
    PnDocumentSetFlag(stage.document, kPnIsProject, true);
    PnSaveToken token;
    ASSERT_EQ(PnDocumentPrepareSave(stage.document, kPnSave, project / "Show.concert", token), 0);
    ASSERT_EQ(PnDocumentConcludeSave(stage.document, true, token), 0);
    open(0);
    const auto& chooser = control<QComboBox>("Instrument");
    for (const auto& [name, isOffered] : {std::pair("Bells", true), {"Own", true}, {"Mate", false}})
        EXPECT_EQ(chooser.findText(name) >= 0, isOffered) << name;
}

TEST_F(PlugInWindows, theSamplerDoesNotWaitForTheServerOfItsInstrument)
{
    const HangingServer server(stage.folder);
    if (!server.isThere)
        GTEST_SKIP() << "nothing can be mounted here";
    ASSERT_EQ(PnPlugInLoadFile(stage.document, strip, 0, writeSquareInstrument(server.path)), 0);
    PnApplicationWaitForInstruments();
    // Loaded before the server hangs, so the window can tell the name without asking for the file.
    server.hang();
    open(0);
    EXPECT_EQ(control<QComboBox>("Instrument").currentText(), "Square");
    server.answer();
}

TEST_F(PlugInWindows, aClickOnTheNameOfASwitchTurnsIt)
{
    ASSERT_TRUE(PnInsertSet(stage.document, strip, 0, plugInWithID(kPnPlayback)));
    open(0);
    showOnScreen(*window);
    const auto labels = window->findChildren<QLabel*>();
    const auto name = std::ranges::find(labels, "Cycle", &QLabel::text);
    ASSERT_NE(name, labels.end());
    for (const bool isOn : {true, false}) {
        QTest::mouseClick(*name, Qt::LeftButton);
        EXPECT_EQ(control<QCheckBox>("Cycle").isChecked(), isOn);
    }
}

TEST_F(PlugInWindows, aWindowThatHasOpenedLeavesSpaceToTheMusic)
{
    ASSERT_TRUE(PnInsertSet(stage.document, strip, 0, plugInWithID(kPnPlayback)));
    open(0);
    showOnScreen(*window);
    const auto& bypass = control<QPushButton>("Bypass");
    // Sent to the window, so it reaches the control with the focus: a button that had it would be
    // pressed by Space.
    QTest::keyClick(window->windowHandle(), Qt::Key_Space);
    EXPECT_FALSE(bypass.isChecked());

    control<QLineEdit>("Level value").setFocus();
    type("Level", "-3");
    QWidget other;
    showOnScreen(other);
    showOnScreen(*window);
    QTest::keyClick(window->windowHandle(), Qt::Key_Space);
    EXPECT_FALSE(bypass.isChecked()) << "when it is used again after a value was typed";
}

TEST_F(PlugInWindows, aSwitchThatWasClickedLeavesSpaceToTheMusic)
{
    ASSERT_TRUE(PnInsertSet(stage.document, strip, 0, plugInWithID(kPnPlayback)));
    open(0);
    showOnScreen(*window);
    auto& cycle = control<QCheckBox>("Cycle");
    cycle.setChecked(false);
    QTest::mouseClick(&cycle, Qt::LeftButton, {}, QPoint(8, cycle.height() / 2));
    EXPECT_TRUE(cycle.isChecked());
    // Nothing may have the focus after the click, and then the key goes to the window.
    QTest::keyClick(window->focusWidget() ? window->focusWidget() : window, Qt::Key_Space);
    EXPECT_TRUE(cycle.isChecked());
}

TEST_F(PlugInWindows, whateverWasUsedLastLeavesSpaceToTheMusic)
{
    struct MainWindow : QWidget {
        int spaces = 0;
        void keyPressEvent(QKeyEvent* event) override { spaces += event->key() == Qt::Key_Space; }
    } main;
    showOnScreen(main);
    manager->mainWindow = &main;
    insertEQ(strip);
    // Counts the spaces that arrive in the main window after a click on the part: 1 means that the
    // part has not kept the key.
    const auto spacesAfterClick = [&](QWidget& part) {
        showOnScreen(*window);
        Mouse {part}.click(part.rect().center());
        if (auto* menu = qobject_cast<QComboBox*>(&part)) {
            EXPECT_TRUE(eventually([&] { return menu->view()->isVisible(); }));
            // The click has opened the chooser's list, which would take the key as long as it is
            // open.
            menu->hidePopup();
            EXPECT_TRUE(eventually([&] { return !menu->view()->isVisible(); }));
        }
        const int before = main.spaces;
        QTest::keyClick(window->windowHandle(), Qt::Key_Space);
        return main.spaces - before;
    };
    open(1);
    EXPECT_EQ(spacesAfterClick(control<QSlider>("Low Peak Gain")), 1);
    open(0);
    EXPECT_EQ(spacesAfterClick(control<QComboBox>("Instrument")), 1);
    // Clicks on a list arrive at its viewport, not at the list itself.
    EXPECT_EQ(spacesAfterClick(*control<QListWidget>("Groups").viewport()), 1);
}

TEST_F(PlugInWindows, playbackNamesTheFileThatItCannotPlay)
{
    const auto path = (stage.folder.path() / "Phone.wav").string();
    outputOf("sox -n -r 8000 -e a-law " + path + " synth 0.1 sine 400");
    ASSERT_TRUE(PnInsertSet(stage.document, strip, 0, plugInWithID(kPnPlayback)));
    open(0);
    auto& button = control<QPushButton>("Audio File");
    button.click();
    // Stands for choosing the file in the dialog. The refused one leaves the button as it was.
    emit window->findChild<QFileDialog*>()->fileSelected(QString::fromStdString(path));
    EXPECT_TRUE(message().contains("\"Phone.wav\". Its sound")) << message().toStdString();
    EXPECT_EQ(button.text(), "Choose a File…");
    const auto song = (stage.folder.path() / "Sun & Rain.wav").string();
    outputOf("sox -n -r 48000 '" + song + "' synth 0.1 sine 400");
    emit window->findChild<QFileDialog*>()->fileSelected(QString::fromStdString(song));
    // A single & in a button's text would mark the next letter as a shortcut, so it is doubled.
    // Screen readers get the name as it is.
    EXPECT_EQ(button.text(), "Sun && Rain.wav");
    EXPECT_EQ(button.accessibleDescription(), "Sun & Rain.wav");
    const auto folder = QString::fromStdString(stage.folder.path());
    button.click();
    EXPECT_EQ(window->findChildren<QFileDialog*>().last()->directory().path(), folder);
    // A new plug-in without a file, so the folder has to be remembered outside of it.
    ASSERT_TRUE(PnInsertSet(stage.document, strip, 0, -1));
    ASSERT_TRUE(PnInsertSet(stage.document, strip, 0, plugInWithID(kPnPlayback)));
    open(0);
    control<QPushButton>("Audio File").click();
    EXPECT_EQ(window->findChildren<QFileDialog*>().last()->directory().path(), folder) << "where the last song was";
}

TEST_F(PlugInWindows, playbackTellsThatItsSongIsMissing)
{
    const auto song = (stage.folder.path() / "Ferry.wav").string();
    outputOf("sox -n -r 48000 '" + song + "' synth 0.1 sine 400");
    ASSERT_TRUE(PnInsertSet(stage.document, strip, 0, plugInWithID(kPnPlayback)));
    ASSERT_TRUE(PnPlugInSetFile(stage.document, strip, 0, 0, song));
    const auto renamed = stage.folder.path() / "Boat.wav";
    // After the rename the message stays empty. Once the file is deleted, the message has the name
    // under which the song was chosen, not Boat.wav.
    std::filesystem::rename(song, renamed);
    open(0);
    EXPECT_EQ(message(), "") << "it still plays";
    window->close();
    std::filesystem::remove(renamed);
    open(0);
    EXPECT_EQ(message(), "\"Ferry.wav\" is missing.");
}

TEST_F(PlugInWindows, anotherSongCanBeChosenWhileTheServerOfTheFormerOneHangs)
{
    const HangingServer server(stage.folder);
    if (!server.isThere)
        GTEST_SKIP() << "nothing can be mounted here";
    const auto song = server.path + "/Ferry.wav";
    outputOf("sox -n -r 48000 '" + song + "' synth 0.1 sine 400");
    ASSERT_TRUE(PnInsertSet(stage.document, strip, 0, plugInWithID(kPnPlayback)));
    ASSERT_TRUE(PnPlugInSetFile(stage.document, strip, 0, 0, song));
    open(0);
    server.hang();
    // The folder of the present song does not answer, and the dialog has to open all the same.
    control<QPushButton>("Audio File").click();
    EXPECT_TRUE(window->findChild<QFileDialog*>());
    server.answer();
}

TEST_F(PlugInWindows, theUsersSongIsNotLookedForAmongThoseOfTheProgram)
{
    const auto folder = stage.folder.path() / "share/corvina/Backing Tracks";
    std::filesystem::create_directories(folder);
    const auto song = (folder / "Ferry.wav").string();
    outputOf("sox -n -r 48000 '" + song + "' synth 0.1 sine 400");
    ASSERT_TRUE(PnInsertSet(stage.document, strip, 0, plugInWithID(kPnPlayback)));
    ASSERT_TRUE(PnPlugInSetFile(stage.document, strip, 0, 0, song));
    open(0);
    control<QPushButton>("Audio File").click();
    EXPECT_NE(window->findChildren<QFileDialog*>().last()->directory().path().toStdString(), folder.string());
}

// Read as samples, anything would play as loud noise.
TEST_F(PlugInWindows, noInstrumentIsMadeOfAFileThatIsNoSound)
{
    const auto damaged = stage.folder.write("Damaged.wav", std::string(10000, 'x'));
    const auto made = PnSamplerMakeInstrument(plugIn("SAX2"), {damaged});
    EXPECT_EQ(made.path, "");
    EXPECT_EQ(made.unreadableFiles, std::vector {damaged});
}

// As "low-high", in the order of the files.
TEST_F(PlugInWindows, soundsWithoutARootKeyGetAKeyEach)
{
    // The files are alike apart from their names, so the ranges follow from the names alone. "
    // whole" marks zones that play on when the key is let go.
    const auto rangesOf = [this](const std::vector<std::string>& names) {
        std::vector<std::string> files, ranges;
        for (const auto& name : names) {
            files.push_back((stage.folder.path() / "Kit" / (name + ".wav")).string());
            writeSound(files.back(), std::vector<float>(100, 0.5F));
        }
        CSamplerInst instrument(false);
        EXPECT_EQ(instrument.Load(CFileRef(PnSamplerMakeInstrument(plugIn("SAX2"), files).path.c_str())), 0);
        for (const auto& zone : instrument.all<CSamplerZone>())
            ranges.push_back(std::to_string(zone.data.keyLow) + "-" + std::to_string(zone.data.keyHigh)
                + (zone.data.flags & kZoneOneShot ? " whole" : ""));
        return ranges;
    };
    using Ranges = std::vector<std::string>;
    EXPECT_EQ(rangesOf({"Kick", "Snare 1", "Snare 2"}), Ranges({"36-36 whole", "37-37 whole", "38-38 whole"}));
    // The basses name their keys, 36 and 60, and Kick gets 37, the next one free. Halfway between
    // the basses would be 48, but their border moves to the kick's key and leaves 0-36 and 38-127.
    EXPECT_EQ(rangesOf({"Kick", "Bass_36", "Bass_60"}), Ranges({"37-37 whole", "0-36", "38-127"}));
    EXPECT_EQ(rangesOf({"Voice"}), Ranges({"0-127"}));
    // 20 and 21 follow one another like a count, so 60 is no key either.
    EXPECT_EQ(rangesOf({"Take 20", "Take 21", "Take 60"}), Ranges({"36-36 whole", "37-37 whole", "38-38 whole"}))
        << "counted";
    EXPECT_EQ(rangesOf({"01 Bell", "02 Owl 2", "36 Storm"}), Ranges({"36-36 whole", "37-37 whole", "38-38 whole"}))
        << "in the order of a play";
    EXPECT_EQ(rangesOf({"A1 Kick", "A7 Clap", "A8 Hat", "B1 Zap"}),
        Ranges({"36-36 whole", "37-37 whole", "38-38 whole", "39-39 whole"}))
        << "named after their pads";
    // With C3 at 60, C7 is 108 and C8 is 120, and the border lies halfway at 114.
    EXPECT_EQ(rangesOf({"Harp C7", "Harp C8"}), Ranges({"0-114", "115-127"}));
    // C9 would be 132 by that count, more than the highest key, 127. The names have to be taken
    // for keys all the same, so the first sound is no hit.
    for (const auto* another : {"Harp G#2", "Harp Eb3", "Harp C0"})
        EXPECT_EQ(rangesOf({"Harp C8", "Harp C9", another})[0].find("whole"), std::string::npos) << another;
    EXPECT_EQ(rangesOf({"Kick 14", "Snare 36", "808 52"}), Ranges({"36-36 whole", "37-37 whole", "38-38 whole"}))
        << "from sample packs";
    EXPECT_EQ(rangesOf({"1 Kick 14", "2 Snare 36", "3 808 52"}), Ranges({"36-36 whole", "37-37 whole", "38-38 whole"}))
        << "in an order of one's own";
    EXPECT_EQ(rangesOf({"Beat 92 Kick", "Beat 92 Snare", "Beat 92 Hat", "Beat 92 Tom", "Beat 92 Clap"}),
        Ranges({"36-36 whole", "37-37 whole", "38-38 whole", "39-39 whole", "40-40 whole"}))
        << "from a song";
    // The 88 is the same in all of them and is no key. E4 is 76 and A4 is 81, so the border is (76
    // + 81) / 2, rounded down to 78.
    EXPECT_EQ(rangesOf({"Grand 88 E4", "Grand 88 A4", "Grand 88 E5", "Grand 88 A5", "Grand 88 E6"}),
        Ranges({"0-78", "79-84", "85-90", "91-96", "97-127"}));
    EXPECT_EQ(rangesOf({"Organ 60 C1", "Organ 60 C2", "Organ 60 C3", "Organ 60 C4", "Organ 60 C5"}),
        Ranges({"0-42", "43-54", "55-66", "67-78", "79-127"}));
    // Noise 3 gets the free key 37, and the ranges of 36 and 48 leave it out.
    EXPECT_EQ(rangesOf({"Bass 36", "Bass 48", "Noise 3"}), Ranges({"0-36", "38-127", "37-37 whole"}));
    EXPECT_EQ(rangesOf({"36 Bass 1", "48 Bass 1", "60 Bass 1", "Noise 3"}),
        Ranges({"0-36", "38-54", "55-127", "37-37 whole"}));
    // Here the numbers in front count, and those at the end are the keys 36 and 38.
    EXPECT_EQ(rangesOf({"1 Kick 36", "2 Snare 38"}), Ranges({"0-37", "38-127"}));
    EXPECT_EQ(rangesOf({"Pad 18 C3", "Pad 19 C4"}), Ranges({"0-66", "67-127"})) << "counted, but with keys";
    EXPECT_EQ(rangesOf({"Pad 30", "Pad 36"}), Ranges({"0-33", "34-127"}));
    std::vector<std::string> many;
    for (int i = 1; i <= 100; ++i)
        many.push_back("Hit " + std::to_string(i));
    // From 36 to 127 there are 92 keys, fewer than the 100 hits, so counting up from 36 would not
    // be enough.
    const auto ranges = rangesOf(many);
    EXPECT_EQ(std::set(ranges.begin(), ranges.end()).size(), many.size());
}

TEST_F(PlugInWindows, hitsGetTheirKeysInTheOrderOfTheirNames)
{
    QStringList files;
    // By letters Hit 10 would come before Hit 2, but it has to get the last key, 38, in whatever
    // order the dialog gives the files.
    for (const auto* name : {"Hit 10.wav", "Hit 2.wav", "Hit 1.wav"}) {
        const auto path = stage.folder.path() / "Kit" / name;
        writeSound(path, std::vector<float>(100, 0.5F));
        files << QString::fromStdString(path);
    }
    open(0);
    control<QPushButton>("New…").click();
    emit window->findChild<QFileDialog*>()->filesSelected(files);
    CSamplerInst instrument(false);
    ASSERT_EQ(instrument.Load(CFileRef(PnPlugInInstrumentPath(stage.document, strip, 0).c_str())), 0);
    std::map<int, std::string> names;  // by key
    for (const auto& zone : instrument.all<CSamplerZone>())
        names[zone.data.rootKey] = zone.file->name();
    EXPECT_EQ(names, (std::map<int, std::string> {{36, "Hit 1.wav"}, {37, "Hit 2.wav"}, {38, "Hit 10.wav"}}));
}

// Drum pads let go of a key at once.
TEST_F(PlugInWindows, hitsWhoseNamesTellTheKeyPlayOnWhenItIsLetGo)
{
    // Half a second at 0.5, then the rest at the given level: with 0 the sound dies away, with 0.4
    // it is held to the end.
    const auto areWhole = [this](const std::vector<std::string>& names, int seconds, float end = 0) {
        std::vector<std::string> files;
        std::vector<float> samples(size_t(seconds) * 44100, 0.5F);
        std::fill(samples.begin() + 22050, samples.end(), end);
        for (const auto& name : names) {
            files.push_back((stage.folder.path() / "Kit" / (name + ".wav")).string());
            writeSound(files.back(), samples);
        }
        CSamplerInst instrument(false);
        EXPECT_EQ(instrument.Load(CFileRef(PnSamplerMakeInstrument(plugIn("SAX2"), files).path.c_str())), 0);
        const auto isWhole = [](const CSamplerZone& zone) { return (zone.data.flags & kZoneOneShot) != 0; };
        return std::ranges::all_of(instrument.all<CSamplerZone>(), isWhole);
    };
    // Length does not decide: drums of one second and of four are hits, while pianos of one and
    // four are not, though they die away as well.
    EXPECT_TRUE(areWhole({"Studio Kick C1", "Studio Snare D1 soft", "Studio Snare D1 loud", "Studio Crash C#2"}, 4));
    EXPECT_TRUE(areWhole({"Snare D1 soft", "Snare D1 loud"}, 1));
    EXPECT_FALSE(areWhole({"Piano C3 soft", "Piano C3 loud"}, 4));
    EXPECT_FALSE(areWhole({"Cello C2", "Viola C3", "Violin G3"}, 4, 0.4F));
    EXPECT_FALSE(areWhole({"PianoC2 soft", "PianoC2 loud", "PianoEb2 soft", "PianoG2 soft", "PianoG2 loud"}, 1));
}

TEST_F(PlugInWindows, theMiddleCThatEditorsWriteIntoEachFileIsNotTheKeyOfHits)
{
    // Writes files that store a root key: 60 in all but the last, which can be given another.
    const auto keysOf = [this](const std::vector<std::string>& names, uint8_t storedInLast = 60) {
        std::vector<std::string> files;
        std::vector<int> keys;
        const auto sound = waveChunk("data", little(int16_t(0), int16_t(900), int16_t(-900), int16_t(0)));
        for (const auto& name : names) {
            const auto key = name == names.back() ? storedInLast : uint8_t(60);
            // In this order: root key, tuning and gain, lowest and highest key, lowest and highest
            // velocity.
            const auto stored =
                waveChunk("inst", little(key, zeros(2), uint8_t(0), uint8_t(127), uint8_t(1), uint8_t(127)));
            files.push_back(stage.folder.write(name + ".wav", waveFile(waveFormat(1, 1, 16, 44100) + stored + sound)));
        }
        CSamplerInst instrument(false);
        EXPECT_EQ(instrument.Load(CFileRef(PnSamplerMakeInstrument(plugIn("SAX2"), files).path.c_str())), 0);
        for (const auto& zone : instrument.all<CSamplerZone>())
            keys.push_back(zone.data.rootKey);
        return keys;
    };
    EXPECT_EQ(keysOf({"Kick", "Snare", "Hat"}), std::vector({36, 37, 38}));
    // One stored key that differs, 41, does not make the hits' keys credible either.
    EXPECT_EQ(keysOf({"Kick", "Snare", "Low Tom"}, 41), std::vector({36, 37, 38})) << "of several sample packs";
    EXPECT_EQ(keysOf({"Piano", "High Piano"}, 72), std::vector({60, 72}));
    EXPECT_EQ(keysOf({"Bell 72", "Bell 84"}), std::vector({72, 84}));
    // A single file has no others to compare with, and its 60 is kept.
    EXPECT_EQ(keysOf({"Bell"}), std::vector({60}));
    // Gis and H show German names, where B is the key below H: 58 and 59. Without such a sign, as
    // in the last case, B2 is 59.
    EXPECT_EQ(keysOf({"Cello Gis2", "Cello B2", "Cello H2"}), std::vector({56, 58, 59}));
    EXPECT_EQ(keysOf({"10 Cello B2", "11 Cello H2"}), std::vector({58, 59}));
    EXPECT_EQ(keysOf({"Cello A2", "Cello B2"}), std::vector({57, 59}));
}

// As "low-high", in the order of the files.
TEST_F(PlugInWindows, recordingsOfOneKeyShareItsVelocities)
{
    struct Recording {
        std::string name;
        int16_t peak;
        uint8_t lowVelocity = 0, highVelocity = 0;  // 0: the file does not name them
    };
    // Velocities are written into the file if they are given; recordings without them are told
    // apart by their peaks.
    const auto rangesOf = [this](const std::vector<Recording>& recordings) {
        std::vector<std::string> files, ranges;
        for (const auto& [name, peak, low, high] : recordings) {
            const auto instrument =
                low == 0 ? "" : waveChunk("inst", little(uint8_t(60), zeros(2), uint8_t(0), uint8_t(127), low, high));
            const auto sound = waveChunk("data", little(int16_t(0), peak, int16_t(-peak), int16_t(0)));
            files.push_back(
                stage.folder.write(name + ".wav", waveFile(waveFormat(1, 1, 16, 44100) + instrument + sound)));
        }
        CSamplerInst instrument(false);
        EXPECT_EQ(instrument.Load(CFileRef(PnSamplerMakeInstrument(plugIn("SAX2"), files).path.c_str())), 0);
        for (const auto& zone : instrument.all<CSamplerZone>())
            ranges.push_back(!(zone.data.flags & kZoneVelocityOn)
                    ? "all"
                    : std::to_string(zone.data.velocityLow) + "-" + std::to_string(zone.data.velocityHigh));
        return ranges;
    };
    using Ranges = std::vector<std::string>;
    // Two recordings of C3 share it by loudness: the softer gets 0-63, the louder 64-127. C4 is
    // alone on its key and needs no range.
    EXPECT_EQ(rangesOf({{"Loud C3", 20000}, {"Soft C3", 2000}, {"C4", 9000}}), Ranges({"64-127", "0-63", "all"}));
    // The stored velocities come before the peaks: b is louder and still gets the lower part. Its
    // 1 becomes 0, so no gap is left at the bottom.
    EXPECT_EQ(rangesOf({{"a", 20000, 81, 127}, {"b", 30000, 1, 80}}), Ranges({"81-127", "0-80"}));
    EXPECT_EQ(rangesOf({{"c", 20000, 1, 80}}), Ranges({"all"})) << "alone";
}

// All its packets are counted each time.
TEST_F(PlugInWindows, aCompressedSoundIsDescribedOnceForANewInstrument)
{
    // The length is given, since a zero byte inside the literal would end the string too early.
    constexpr std::string_view emptyFrame("\xFF\xF1\x50\x80\x01\x1F\xFC\0", 8);
    std::string contents;
    for (int i = 0; i < 1000; ++i)
        contents += emptyFrame;
    const std::vector files {stage.folder.write("Kick C1.aac", contents), stage.folder.write("Snare C1.aac", contents)};
    const Descriptor watch(::inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
    ASSERT_GE(::inotify_add_watch(watch.get(), files.front().c_str(), IN_OPEN | IN_CLOSE), 0);
    size_t asked = 0;
    // Asked with 0 and then with 1, once for each file; a false answer would cancel.
    const auto made = PnSamplerMakeInstrument(plugIn("SAX2"), files, -2, [&](size_t done) { return done == asked++; });
    EXPECT_NE(made.path, "");
    EXPECT_EQ(asked, files.size());
    std::array<inotify_event, 100> events {};
    const auto size = ::read(watch.get(), events.data(), sizeof events);
    // A watch on a file, unlike one on a folder, gives events without a name, so they have a fixed
    // size and can be counted by it. A failed read counts as none.
    const auto opened =
        std::count_if(events.begin(), events.begin() + std::max<ssize_t>(size, 0) / ssize_t(sizeof(inotify_event)),
            [](const auto& event) { return (event.mask & IN_OPEN) != 0; });
    EXPECT_GE(opened, 1);
    EXPECT_LE(opened, 3) << "for its beginning, its packets and its samples";

    // Goes on at 0 and stops at 1, so the making ends before it is done and says so.
    EXPECT_TRUE(PnSamplerMakeInstrument(plugIn("SAX2"), files, -2, [](size_t done) { return done == 0; }).isCancelled);
}

// Three seconds of it could fill the memory.
TEST_F(PlugInWindows, onlyTheBeginningOfASoundIsReadAlsoIfItClaimsAnySampleRate)
{
    const auto fileOf = [this](const std::string& name, uint32_t sampleRate, int16_t atBeginning, int16_t later) {
        std::string samples = little(atBeginning) + std::string(2'000'000, '\0') + little(later);
        return stage.folder.write(name, waveFile(waveFormat(1, 1, 16, sampleRate) + waveChunk("data", samples)));
    };
    // Three seconds at this rate would be 6,000,000,000 samples, or 12 GB. At the beginning a has
    // 2000 and b has 9000, so a is the softer; had its 30000 at the end been read, it would be the
    // louder.
    const std::vector files {fileOf("a C3.wav", 2'000'000'000, 2000, 30000), fileOf("b C3.wav", 44100, 9000, 0)};
    CSamplerInst instrument(false);
    ASSERT_EQ(instrument.Load(CFileRef(PnSamplerMakeInstrument(plugIn("SAX2"), files).path.c_str())), 0);
    EXPECT_EQ(instrument.all<CSamplerZone>().front().data.velocityLow, 0) << "the softer one";
}

TEST_F(PlugInWindows, aHybridSamplerIsOfferedOnceItHasInstruments)
{
    const int32_t hybrid = plugIn("SAX2");
    EXPECT_FALSE(PnPlugInIsOffered(hybrid));
    const auto sound = stage.folder.path() / "Flat_69.wav";
    writeSound(sound, std::vector<float>(1000, 0.5F));
    const auto made = PnSamplerMakeInstrument(hybrid, {sound});
    EXPECT_TRUE(PnPlugInIsOffered(hybrid));

    ASSERT_TRUE(PnInsertSet(stage.document, strip, 0, hybrid));
    ASSERT_EQ(PnPlugInLoadFile(stage.document, strip, 0, made.path), 0);
    PnApplicationWaitForInstruments();
    open(0);
    control<QSlider>("Glide").setValue(70);
    const auto stored = PnInsertGetData(stage.document, strip, 0);
    // The plug-in is gone before its data come back, so nothing of the former one can supply the
    // values.
    PnInsertSet(stage.document, strip, 0, -1);
    PnApplicationIdle(stage.document);
    PnInsertSetData(stage.document, strip, 0, stored);
    PnApplicationWaitForInstruments();
    EXPECT_EQ(value(0, 3), 70);
    EXPECT_EQ(PnPlugInParamText(stage.document, strip, 0, 1, value(0, 1)), "Flat_69");
}

}  // namespace
