// What the panes of the preferences window offer and apply, with a made-up audio device.
#include <gtest/gtest.h>

#include <QCheckBox>
#include <QLineEdit>
#include <QListView>
#include <QMenu>
#include <QPushButton>
#include <QTest>
#include <QTextBlock>
#include <QWindow>
#include <future>

#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/Help/HelpMenu.h"
#include "corvina/Source/Controllers/Help/HelpViewer.h"
#include "corvina/Source/Controllers/Preferences/AudioDriverPopUp.h"
#include "corvina/Source/Controllers/Preferences/OutputPopUp.h"
#include "corvina/Source/Controllers/Preferences/WsPreferencesAudio.h"
#include "corvina/Source/Controllers/Preferences/WsPreferencesController.h"
#include "corvina/Source/Controllers/Preferences/WsPreferencesGlobal.h"
#include "corvina/Source/Controllers/Preferences/WsPreferencesMIDI.h"
#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/UI/Views/WsSlider.h"
#include "corvina/tests/Mixer/OpenConcert.h"
#include "kxaudioengine/tests/TestDevice.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "pelionpro/core/PnApplication.h"
#include "platform/audio/AudioDevices.h"
#include "platform/model/application/EngineServices.h"
#include "platform/model/values/NoteFormatter.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/Screen.h"
#include "platform/testing/TemporaryFolder.h"
#include "platform/ui/NumberField.h"
#include "platform/ui/ancestorOfType.h"

namespace {

// Gives each test a made-up device with six outputs and two inputs. The engine is not running
// until begin() is called, so a test can first change or remove the device.
struct PreferencesPanes : testing::Test {
    PreferencesPanes()
    {
        installEngineServices();
        devices.add(box);
        // Registered as defaults and not set, so removing a key brings back 256 frames or 48000
        // Hz.
        settings.registerDefaults({{"AudioLatency", 256}, {"sampleRate", 48000}});
    }
    ~PreferencesPanes() override
    {
        // Also runs for tests that have already stopped the engine. It comes before the keys are
        // removed, so the engine does not run on while its preferences change.
        PnApplicationExit();
        // The settings outlive the fixture, and what one test has chosen must not reach the next.
        // Keys that are not listed here are removed by the tests that set them.
        for (const char* key : {"AudioLatency", "AudioSafetyBuffer", "sampleRate", "OutputAudioDriverName",
                 "InputAudioDriverName", "globalTuning", "recordingOutputIndex", "AudioHardwareIds"})
            settings.remove(key);
    }
    // Starts the engine with a device that is also the stored choice, as at a program start. A
    // failed assertion leaves only this function, not the test that called it.
    void begin(const QString& output)
    {
        settings.setValue(output, "OutputAudioDriverName");
        ASSERT_EQ(PnApplicationInit({"Test", output.toStdString(), "None", -1, false}), 0);
    }
    static void choose(QComboBox& popUp, const QString& text)
    {
        const int row = popUp.findText(text);
        ASSERT_GE(row, 0) << text.toStdString();
        popUp.setCurrentIndex(row);
        // Qt sends activated() only when a user chooses, not for setCurrentIndex(). Without this
        // line the panes would take the change for one of their own.
        emit popUp.activated(row);
    }
    static QComboBox& popUp(const QWidget& pane, const QString& name)
    {
        for (auto* found : pane.findChildren<QComboBox*>())
            if (found->accessibleName() == name)
                return *found;
        // The result is a reference, so there is no null to return. The exception ends the test
        // with the name that was not found.
        throw std::runtime_error("There is no " + name.toStdString());
    }
    static QStringList titles(const QComboBox& popUp)
    {
        QStringList titles;
        for (int row = 0; row < popUp.count(); ++row)
            titles.append(popUp.itemText(row));
        return titles;
    }

    AudioDevices devices;
    // Shared with the list of devices, so the tests can take the device away, change it and bring
    // it back.
    const std::shared_ptr<TestDevice> box = std::make_shared<TestDevice>("Stage Box", 6, 2);
    UserSettings& settings = UserSettings::standard();
};

TEST_F(PreferencesPanes, offerOutputsInPairsAndKeepTheOneThatIsAway)
{
    begin("Stage Box");
    QComboBox popUp;
    // The index counts pairs from zero: index 1 stands for outputs 3 and 4, and index 5 for
    // outputs 11 and 12.
    WsPreferencesController::configureOutputPopUpWithSelectedIndex(popUp, 1);
    EXPECT_EQ(titles(popUp), (QStringList {"1-2", "3-4", "5-6"}));
    EXPECT_EQ(popUp.currentText(), "3-4");
    WsPreferencesController::configureOutputPopUpWithSelectedIndex(popUp, 5);
    EXPECT_EQ(popUp.currentText(), "11-12");
    EXPECT_EQ(popUp.currentData(), 5);
    // The pair that the device lacks is shown as the current choice but hidden in the list, so it
    // cannot be chosen anew. It is in row 3, after the three real pairs, while its data remains
    // the index 5.
    EXPECT_TRUE(dynamic_cast<QListView&>(*popUp.view()).isRowHidden(3));
    PnApplicationExit();
    // An odd last output still gets a pair, so that it can be chosen: one output gives "1-2", and
    // three give "1-2" and "3-4".
    for (const auto& [outputs, pairs] : {std::pair(1, QStringList {"1-2"}), std::pair(3, QStringList {"1-2", "3-4"})}) {
        box->channels[0] = outputs;
        begin("Stage Box");
        WsPreferencesController::configureOutputPopUpWithSelectedIndex(popUp, 0);
        EXPECT_EQ(titles(popUp), pairs);
        EXPECT_TRUE(popUp.isEnabled());
        PnApplicationExit();
    }
    // The engine is stopped here, so there is nothing to offer.
    WsPreferencesController::configureOutputPopUpWithSelectedIndex(popUp, 0);
    EXPECT_EQ(popUp.currentText(), "No Outputs");
    EXPECT_EQ(popUp.currentData(), -1);
    EXPECT_FALSE(popUp.isEnabled());
}

// The click for the stage's in-ears must not reach the audience because its output was chosen anew at home.
TEST_F(PreferencesPanes, bringBackTheOutputThatWasChosenOnALargerDevice)
{
    constexpr const char* preference = "recordingOutputIndex";
    // One visit with a device of the given size, on which the user may choose an output. The
    // engine is then started again and a new pop-up is read, so the result is what was stored and
    // not what the first pop-up still shows.
    const auto outputAfter = [&](int numOutputs, const QString& choice) {
        box->channels[0] = numOutputs;
        begin("Stage Box");
        OutputPopUp popUp(preference);
        if (!choice.isEmpty())
            choose(popUp, choice);
        PnApplicationExit();
        begin("Stage Box");
        const auto shown = OutputPopUp(preference).currentText();
        PnApplicationExit();
        return shown;
    };
    EXPECT_EQ(outputAfter(6, "3-4"), "3-4");
    EXPECT_EQ(outputAfter(2, {}), "3-4") << "missing";
    // A choice on the small device counts there, while "3-4" is still kept for the larger one.
    EXPECT_EQ(outputAfter(2, "1-2"), "1-2");
    // Choosing the same again must not replace the kept "3-4" with "1-2". The next line would show
    // it.
    EXPECT_EQ(outputAfter(2, "1-2"), "1-2");
    EXPECT_EQ(outputAfter(6, {}), "3-4");
    EXPECT_EQ(outputAfter(2, {}), "1-2");
    // A choice on the larger device replaces what was kept for it, so "3-4" does not come back in
    // the last step.
    EXPECT_EQ(outputAfter(6, "1-2"), "1-2");
    EXPECT_EQ(outputAfter(2, {}), "1-2");
    EXPECT_EQ(outputAfter(6, {}), "1-2") << "chosen there";
    // The fixture does not remove this second key.
    settings.remove("recordingOutputIndexOnLargerDevice");
}

TEST_F(PreferencesPanes, applyWhatWasChosenWhenTheUserLeaves)
{
    begin("Stage Box");
    WsPreferencesAudio pane;
    pane.awakeFromNib();
    EXPECT_EQ(popUp(pane, "Output Device").currentText(), "Stage Box");
    EXPECT_EQ(popUp(pane, "Input Device").currentText(), "None");
    EXPECT_EQ(titles(popUp(pane, "Sample Rate")), (QStringList {"48000 Hz", "44100 Hz"}));
    choose(popUp(pane, "I/O Buffer Size"), "256 Samples");
    EXPECT_FALSE(WsPreferencesAudio::driverNeedsUpdate()) << "it has that already";
    choose(popUp(pane, "I/O Buffer Size"), "64 Samples");
    choose(popUp(pane, "Sample Rate"), "44100 Hz");
    choose(popUp(pane, "Input Device"), "Stage Box");
    // The pane only gathers the choices. They are applied together when it is removed from the
    // window.
    EXPECT_EQ(settings.intForKey("AudioLatency"), 256) << "not yet";
    pane.removeFromWindow();
    EXPECT_EQ(settings.intForKey("AudioLatency"), 64);
    EXPECT_EQ(box->currentRate, 44100);
    EXPECT_EQ(settings.stringForKey("InputAudioDriverName"), "Stage Box");
    EXPECT_GE(PnAudioGetActiveDriver(AudioSide::Input).driver, 0);
    EXPECT_FALSE(WsPreferencesAudio::driverNeedsUpdate());
}

// Opening a concert takes its locks after the MIDI lock, too.
TEST_F(PreferencesPanes, takeTheMIDILockBeforeThoseOfConcerts)
{
    begin("Stage Box");
    // Declared outside the observer on purpose. The destructor of a future from std::async waits
    // for its thread, and that thread waits for the lock which is held during the notification, so
    // a future that ended in there would never return.
    std::future<void> other;
    bool isLocked = false;
    const auto observation =
        NotificationCenter::defaultCenter().addObserver(audioDriverWillChangeNotification, [&](const auto&) {
            // The lock is tried from another thread, as this one may be its holder. If the attempt
            // is still waiting after 100 ms, the lock is taken.
            other = std::async(std::launch::async, [] {
                WsMIDILock();
                WsMIDIUnlock();
            });
            isLocked = other.wait_for(std::chrono::milliseconds(100)) == std::future_status::timeout;
        });
    WsPreferencesAudio::setBufferSize(64);
    EXPECT_TRUE(isLocked);
}

// Otherwise a look at the preferences without the stage's interface would end its use.
TEST_F(PreferencesPanes, keepADeviceThatIsAwayAsTheUsersChoice)
{
    // Removed before the engine starts, so the stored name leads to no device from the beginning.
    devices.remove(box->id());
    begin("Stage Box");
    WsPreferencesAudio pane;
    pane.awakeFromNib();
    EXPECT_EQ(popUp(pane, "Output Device").currentText(), "No Audio Device");
    // Something has to change, or leaving the pane would apply nothing and the check of the
    // device's name would prove little.
    choose(popUp(pane, "I/O Buffer Size"), "64 Samples");
    pane.removeFromWindow();
    EXPECT_EQ(settings.stringForKey("OutputAudioDriverName"), "Stage Box");
    devices.add(box);
    // The second function is called during the wait. Nothing else in this test gives the engine
    // the time to notice that the device is back.
    EXPECT_TRUE(eventually([] { return PnAudioGetNumOutputs() == 6; }, [] { PnApplicationIdle(nullptr); }));
}

TEST_F(PreferencesPanes, chooseTheDeviceThatPlaysInPlaceOfAMissingOne)
{
    begin("Box at Home");
    WsPreferencesAudio pane;
    pane.awakeFromNib();
    EXPECT_EQ(popUp(pane, "Output Device").currentText(), "Stage Box");
    // The row does not change, as the pop-up already shows this device. Choosing it must count all
    // the same and replace "Box at Home" in the settings.
    choose(popUp(pane, "Output Device"), "Stage Box");
    pane.removeFromWindow();
    EXPECT_EQ(settings.stringForKey("OutputAudioDriverName"), "Stage Box");
}

TEST_F(PreferencesPanes, keepADeviceThatIsAwayThoughAnEqualOneHasItsName)
{
    box->hardware = "S1";
    // The first run lets the program learn which hardware belongs to the chosen name. Later the
    // name alone no longer tells the two devices apart.
    begin("Stage Box");
    PnApplicationExit();
    const auto other = std::make_shared<TestDevice>("Stage Box", 6, 2);
    other->hardware = "S2";
    devices.remove(box->id());
    devices.add(other);
    begin("Stage Box");
    WsPreferencesAudio pane;
    pane.awakeFromNib();
    EXPECT_EQ(popUp(pane, "Output Device").currentText(), "Stage Box");
    // The pane was opened and left without a choice, so the device that plays for the absent one
    // must not become the chosen one.
    pane.removeFromWindow();
    PnApplicationExit();
    // The box returns under another name while its equal still has the old one. The engine is
    // started with the old name and must find the box by its hardware.
    box->deviceName = "Stage Box 2";
    devices.add(box);
    begin("Stage Box");
    EXPECT_EQ(PnAudioGetDeviceID(PnAudioGetActiveDriver(AudioSide::Output).driver, AudioSide::Output), box->id());
}

TEST_F(PreferencesPanes, keepTheChosenDeviceWhileAnEqualOneWithItsNamePlaysAConcert)
{
    box->hardware = "S1";
    begin("Stage Box");
    OpenConcert concert;
    int numTold = 0;
    const auto observation = NotificationCenter::defaultCenter().addObserver(
        WsDocument::audioDeviceChangedNotification, nullptr, [&](const auto&) { ++numTold; });
    // True when the device plays and documents have been told since the last success. The exchange
    // sets the count back to zero, so the second call needs a notification of its own.
    const auto playsOn = [&](const TestDevice& device) {
        const auto active = [] {
            return PnAudioGetDeviceID(PnAudioGetActiveDriver(AudioSide::Output).driver, AudioSide::Output);
        };
        return eventually([&] { return active() == device.id() && std::exchange(numTold, 0) > 0; },
            [&] { PnApplicationIdle(concert.document.pelionDocument()); });
    };
    const auto other = std::make_shared<TestDevice>("Stage Box", 6, 2);
    other->hardware = "S2";
    devices.remove(box->id());
    devices.add(other);
    // With the box gone, the device with the same name plays in its place.
    EXPECT_TRUE(playsOn(*other));
    box->deviceName = "Stage Box 2";
    devices.add(box);
    // The box is preferred again as soon as it is back, although its name has changed and the
    // other one still plays.
    EXPECT_TRUE(playsOn(*box));
}

TEST_F(PreferencesPanes, showWhatPlaysWhenTheDeviceIsPulled)
{
    begin("Stage Box");
    WsPreferencesAudio pane;
    pane.awakeFromNib();
    devices.remove(box->id());
    const auto& output = popUp(pane, "Output Device");
    EXPECT_TRUE(
        eventually([&] { return output.currentText() == "No Audio Device"; }, [] { PnApplicationIdle(nullptr); }));
    // The device must also be gone from the list and not merely be no longer the current one.
    EXPECT_EQ(output.findText("Stage Box"), -1);
    // Were a change pending here, leaving the pane would store the replacement as if the user had
    // chosen it.
    EXPECT_FALSE(WsPreferencesAudio::driverNeedsUpdate());
    EXPECT_EQ(settings.stringForKey("OutputAudioDriverName"), "Stage Box") << "what stands in is nobody's choice";
}

TEST_F(PreferencesPanes, keepWhatWasNotAppliedWhenDevicesChange)
{
    begin("Stage Box");
    WsPreferencesAudio pane;
    pane.awakeFromNib();
    auto& output = popUp(pane, "Output Device");
    auto& input = popUp(pane, "Input Device");
    auto& buffer = popUp(pane, "I/O Buffer Size");
    // The first check box of the pane, and the assertion on its text makes sure that it is the
    // right one.
    auto* safetyBuffer = pane.findChild<QCheckBox*>();
    ASSERT_EQ(safetyBuffer->text(), "Safety Buffer");
    choose(output, "System Setting");
    choose(input, "Stage Box");
    choose(buffer, "64 Samples");
    safetyBuffer->click();
    // Nothing has been applied yet. When the pop-ups are filled anew, the pane must carry over the
    // choices, except the input that no longer exists.
    devices.remove(box->id());
    EXPECT_TRUE(eventually([&] { return output.findText("Stage Box") < 0; }, [] { PnApplicationIdle(nullptr); }));
    EXPECT_EQ(output.currentText(), "System Setting");
    EXPECT_EQ(input.currentText(), "None") << "the device is gone";
    EXPECT_EQ(buffer.currentText(), "64 Samples");
    EXPECT_TRUE(safetyBuffer->isChecked());
    pane.removeFromWindow();
    // The pop-up says "System Setting", but the preference is stored as "System Default".
    EXPECT_EQ(settings.stringForKey("OutputAudioDriverName"), "System Default");
    EXPECT_EQ(settings.intForKey("AudioLatency"), 64);
    EXPECT_TRUE(settings.boolForKey("AudioSafetyBuffer"));
}

TEST_F(PreferencesPanes, tuneTheConcertThatIsPlayedAndLetAlertsSpeakAgain)
{
    OpenConcert concert;
    WsDocumentController documents;
    // The pane tunes the current document, so the controller has to be told which one that is.
    documents.setCurrentDocument(&concert.document);
    WsPreferencesGlobal pane;
    pane.awakeFromNib();
    auto* slider = pane.findChild<WsSlider*>();
    // Unlike the choices in the audio pane, the tuning is applied at once, both to the preference
    // and to the concert's engine.
    slider->setValue(-20);
    EXPECT_EQ(settings.intForKey("globalTuning"), -20);
    EXPECT_EQ(concert.document.corvinaEngine()->corvinaConfiguration().globalTuning(), -20);
    slider->resetToDefault();
    EXPECT_EQ(concert.document.corvinaEngine()->corvinaConfiguration().globalTuning(), 0);

    settings.setValue(true, "dontWarnAgain_addFeedback");
    // This key merely resembles the ones that are reset, which begin with "dontWarnAgain_". It
    // must survive.
    settings.setValue(true, "warnAgain");
    WsPreferencesGlobal::showAlerts();
    EXPECT_FALSE(settings.boolForKey("dontWarnAgain_addFeedback"));
    EXPECT_TRUE(settings.boolForKey("warnAgain"));
    settings.remove("warnAgain");
}

TEST_F(PreferencesPanes, renameTheNotesInAllFields)
{
    NumberField field({.maximum = 127, .formatter = &NoteFormatter::sharedNoteFormatter()});
    field.showNumber(60);
    EXPECT_EQ(field.text(), "C3");
    WsPreferencesMIDI pane;
    pane.awakeFromNib();
    // No showNumber() follows: a field that already shows note 60 has to change its text as soon
    // as the preference does. The default calls this note C3, and the value 1 calls it C4.
    settings.setValue(1, "MiddleC");
    EXPECT_EQ(field.text(), "C4");
    settings.remove("MiddleC");
    EXPECT_EQ(field.text(), "C3");
}

TEST_F(PreferencesPanes, areAllReachedByKeys)
{
    begin("Stage Box");
    auto& window = WsPreferencesController::sharedPreferencesController();
    showOnScreen(window);
    // Each step starts from the pane that the one before has reached, so the rows cannot be
    // reordered. The keys lead forward to "Global" and then back to "MIDI", with both pairs of
    // keys used in both directions.
    const std::tuple<Qt::Key, Qt::KeyboardModifiers, const char*> steps[] {
        {Qt::Key_PageDown, Qt::ControlModifier, "Audio"},
        {Qt::Key_Tab, Qt::ControlModifier, "MIDI"},
        {Qt::Key_PageDown, Qt::ControlModifier, "Display"},
        {Qt::Key_PageDown, Qt::ControlModifier, "Global"},
        {Qt::Key_PageUp, Qt::ControlModifier, "Display"},
        {Qt::Key_Backtab, Qt::ControlModifier | Qt::ShiftModifier, "MIDI"},
    };
    for (const auto& [key, modifiers, name] : steps) {
        // Sent to the window and not to a widget, so Qt passes the key on to whatever has the
        // focus, as with a real keyboard.
        QTest::keyClick(window.windowHandle(), key, modifiers);
        settle();
        // Changing the visible pane is not enough. The focus has to move into it, or the next key
        // would have no effect there.
        const auto* pane = ancestorOfType<PreferencesPane>(QApplication::focusWidget());
        ASSERT_TRUE(pane) << name;
        EXPECT_EQ(pane->accessibleName(), name);
    }
    // The shared window would otherwise outlive the test.
    WsPreferencesController::releaseSharedInstance();
}

TEST(MenuDefinitions, makeItemsThatLeadSomewhere)
{
    QWidget window;
    QMenu menu;
    setupHelpMenu(menu, window);
    // Called twice on purpose: the menu is not to get its items a second time, which the count of
    // one below checks.
    setupHelpMenu(menu, window);
    const auto items = menu.actions();
    EXPECT_EQ(std::ranges::count(items, QString("Create Support Profile..."), &QAction::text), 1);
    // An empty menu would pass the loop below without a single check.
    ASSERT_GT(items.size(), 3);
    EXPECT_TRUE(std::ranges::any_of(items, &QAction::isSeparator));
    for (const auto* item : items) {
        const auto page = item->data().toUrl();
        // Separators and items that do something other than open a page have no address and are
        // skipped.
        if (page.isValid())
            EXPECT_TRUE(QFile::exists(page.toLocalFile())) << page.toString().toStdString();
    }
}

// The window is made with the first page, and hidden when the user has read it.
TEST(HelpViewer, scrollsToTheHeadingAlsoWhenItWasHidden)
{
    TemporaryFolder folder;
    std::string text = "# Top\n\n";
    // Puts the heading amid sixty paragraphs, so the viewer has to scroll to bring it to the top.
    for (int i = 0; i < 60; ++i)
        text += "A paragraph.\n\n" + std::string(i == 30 ? "## 9. While you play\n\n" : "");
    folder.write("page.md", text);
    auto page = QUrl::fromLocalFile(QString::fromStdString((folder.path() / "page.md").string()));
    // The heading "9. While you play" in lower case, without its full stop and with hyphens for
    // spaces.
    page.setFragment("9-while-you-play");
    auto& viewer = HelpViewer::sharedInstance();
    QWidget stage;
    stage.show();
    // In the second round the viewer exists but has been closed, which is the other case that the
    // test is about.
    for (int time = 0; time < 2; ++time) {
        viewer.showPage(page, &stage);
        EXPECT_EQ(viewer.windowHandle()->transientParent(), stage.windowHandle()) << "the user reads while working";
        EXPECT_EQ(viewer.windowType(), Qt::Dialog) << "Qt keeps no ordinary window above another";
        // The text at the upper left corner is the heading itself, so it is not just somewhere on
        // the screen.
        EXPECT_EQ(viewer.cursorForPosition({0, 0}).block().text(), "9. While you play");
        viewer.close();
    }
    HelpViewer::releaseSharedInstance();
}

TEST(HelpViewer, findsWordsInAllPagesAndThenFromTheTopAgain)
{
    TemporaryFolder folder;
    folder.write("page.md", "Transpose a song.\n\nSave it.\n\nTranspose a set.");
    // Enough text before and after the match that it can only be seen after scrolling, and that
    // there are lines to show below it.
    const auto much = QString("\n\nA paragraph.\n\n").repeated(60).toStdString();
    // The line break in the source falls within the phrase searched for below. Markdown turns it
    // into a space, so the search has to go through the text as shown and not through the file.
    folder.write("other.md", much + "Choose a knob to\ntranspose while you play." + much);
    // Has none of the words, so the search must pass over this page.
    folder.write("scripts.md", "Write a script.");
    auto& viewer = HelpViewer::sharedInstance();
    viewer.showPage(QUrl::fromLocalFile(QString::fromStdString((folder.path() / "page.md").string())));
    QTest::keyClick(&viewer, Qt::Key_F, Qt::ControlModifier);
    auto* field = viewer.findChild<QLineEdit*>();
    ASSERT_EQ(viewer.focusWidget(), field);
    // Types the words, presses Return and gives the paragraph with the match, or an empty text if
    // nothing was selected.
    const auto found = [&](const char* words) {
        field->setText(words);
        QTest::keyClick(field, Qt::Key_Return);
        return viewer.textCursor().hasSelection() ? viewer.textCursor().block().text() : QString();
    };
    // The open page comes first with both of its paragraphs, then the other page, then the first
    // match again. Upper and lower case make no difference.
    for (const auto* paragraph :
        {"Transpose a song.", "Transpose a set.", "Choose a knob to transpose while you play.", "Transpose a song."})
        EXPECT_EQ(found("transpose"), paragraph);
    EXPECT_EQ(found("knob to transpose"), "Choose a knob to transpose while you play.");
    EXPECT_LT(viewer.cursorRect().bottom(), viewer.height() / 2) << "the lines below are on the screen, too";
    HelpViewer::releaseSharedInstance();
}

TEST(HelpViewer, leavesSpaceBelowCodeButNotBetweenItsLines)
{
    TemporaryFolder folder;
    folder.write("page.md", "```\nfirst\nlast\n```\nA paragraph.");
    auto& viewer = HelpViewer::sharedInstance();
    viewer.showPage(QUrl::fromLocalFile(QString::fromStdString((folder.path() / "page.md").string())));
    const auto first = viewer.document()->firstBlock();
    // Each line of code is a block of its own in the document, so a margin that is meant for the
    // whole piece may only be given to the last one.
    ASSERT_EQ(first.next().text(), "last");
    EXPECT_EQ(first.blockFormat().bottomMargin(), 0);
    EXPECT_GT(first.next().blockFormat().bottomMargin(), 0);
    HelpViewer::releaseSharedInstance();
}

// The guide to controller scripts has a link to an example.
TEST(HelpViewer, showsScriptsLineByLineAndThePageAsBeforeOnTheWayBack)
{
    TemporaryFolder folder;
    // The script has a "<", an indented line and single line breaks, which would not all survive
    // if it were read as Markdown.
    const QString script = "if a < 1 then\n    play()\nend";
    folder.write("example.lua", script.toStdString());
    folder.write("page.md", "A paragraph.\n\nAnother one.");
    const auto page = [&](const char* name) {
        return QUrl::fromLocalFile(QString::fromStdString((folder.path() / name).string()));
    };
    auto& viewer = HelpViewer::sharedInstance();
    viewer.showPage(page("page.md"));
    // Remembered before the script is shown, to compare with the page after the way back.
    const auto space = viewer.document()->firstBlock().blockFormat().bottomMargin();
    EXPECT_GT(space, 0);
    viewer.setSource(page("example.lua"));
    EXPECT_EQ(viewer.toPlainText().toStdString(), script.toStdString());
    // Going back sets the page's text anew, so the space below its paragraphs has to be given to
    // it once more.
    viewer.backward();
    EXPECT_EQ(viewer.document()->firstBlock().text(), "A paragraph.");
    EXPECT_EQ(viewer.document()->firstBlock().blockFormat().bottomMargin(), space);
    HelpViewer::releaseSharedInstance();
}

}  // namespace
