// What the main window shows and does for whoever performs: its meter, its alerts, the remote control.
#include <gtest/gtest.h>

#include <QPointingDevice>

#include "corvina/Source/Controllers/Document/WsDocumentController.h"
#include "corvina/Source/Controllers/Remote/KorvanRemote.h"
#include "corvina/Source/Controllers/Scripts/KorvanScript.h"
#include "corvina/Source/Controllers/Window/StageMessage.h"
#include "corvina/Source/Controllers/Window/Swipe.h"
#include "corvina/Source/Controllers/Window/WsMeterView.h"
#include "corvina/Source/Controllers/WsLoadInfo.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Models/WsPreferences.h"
#include "corvina/tests/Mixer/OpenConcert.h"
#include "frameworks/KxCore/ui/KeyRepeatDetector.h"
#include "pelionpro/core/Engine/PnAudio.h"
#include "platform/base/Log.h"
#include "platform/model/application/UserSettings.h"
#include "platform/model/observing/NotificationCenter.h"
#include "platform/testing/AlertAnswer.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/Screen.h"

namespace {

TEST(Meter, showsAMessageByItsKind)
{
    // The channel is the low half of the status byte plus 1: 0x93 gives 4 and 0xEF gives 16. A
    // note off reads OFF in spite of its velocity of 64. A program change, 0xC2, has a single data
    // byte, so the second 5 is not shown. 0x40 lacks the top bit that marks a status byte, which
    // gives -1 and three empty texts.
    const struct {
        uint8_t status, first, second;
        QString texts;
    } cases[] {
        {0xB0, 7, 100, "16: 1 7 100"},
        {0x93, 60, 100, "0: 4 C3 100"},
        {0x83, 60, 64, "0: 4 C3 OFF"},
        {0xEF, 0, 64, "40: 16 0 64"},
        {0xC2, 5, 5, "8: 3 5 "},
        {0x40, 1, 1, "-1:   "},
    };
    for (const auto& test : cases) {
        const auto shown =
            WsMeterView::textsOf({.mb0 = test.status, .mb1 = test.first, .mb2 = test.second});
        const auto texts = QString("%1: %2 %3 %4").arg(shown.glyph).arg(shown.channel, shown.value, shown.velocity);
        EXPECT_EQ(texts.toStdString(), test.texts.toStdString());
    }
}

TEST(Meter, hasATickForEachPartOfALoad)
{
    // A full meter has 22 ticks, and a part of a tick counts as a whole one: 0.1 * 22 = 2.2 gives
    // 3, and 0.85 * 22 = 18.7 gives 19. A load above 1 stays at 22.
    const std::pair<double, int> cases[] {{0, 0}, {0.1, 3}, {0.5, 11}, {0.85, 19}, {1, 22}, {1.7, 22}};
    for (const auto& [load, ticks] : cases)
        EXPECT_EQ(WsMeterView::tickCount(load), ticks) << load;
}

TEST(Meter, showsAHeldNoteWhileAClockTicks)
{
    OpenConcert concert;
    concert.document.showWindows();
    WsMeterView meter(*concert.document.mainWindowController());
    const auto pictureAfter = [&](const MIDIActivity& message) {
        NotificationCenter::defaultCenter().post(
            WsCorvinaEngine::MIDIActivityNotification, concert.document.corvinaEngine(), message);
        return meter.grab().toImage();
    };
    const auto before = meter.grab().toImage();
    const auto note = pictureAfter({.mb0 = 0x90, .mb1 = 60, .mb2 = 100});
    EXPECT_NE(note, before);
    // Timing clock and active sensing can arrive many times a second. If they replaced the last
    // message, a note would vanish as soon as it was shown.
    EXPECT_EQ(pictureAfter({.mb0 = 0xF8}), note);
    EXPECT_EQ(pictureAfter({.mb0 = 0xFE}), note);
}

TEST(Meter, showsTheLoadsAndIsDrawnOnlyWhenTheyLookDifferent)
{
    OpenConcert concert;
    concert.document.showWindows();
    WsMeterView meter(*concert.document.mainWindowController());
    // Counts the paint events on their way to the meter; returning false lets them through.
    struct Paints : QObject {
        bool eventFilter(QObject*, QEvent* event) override
        {
            count += event->type() == QEvent::Paint;
            return false;
        }
        int count = 0;
    } paints;
    meter.installEventFilter(&paints);
    meter.show();
    settle();
    // Counts from a fresh start at each call, since grab() sends the meter a paint event too.
    // sendPostedEvents() carries out a waiting repaint at once, so that the difference belongs to
    // this load.
    const auto paintsAfter = [&](uint64_t freeMemory) {
        const int before = paints.count;
        WsLoadInfo::sharedInstance().take({.memory = 1000, .freeMemory = freeMemory, .usedByProgram = 100});
        QCoreApplication::sendPostedEvents();
        return paints.count - before;
    };
    // Sets the picture to start from. After it, a change by a thousandth of the memory must cost
    // no repaint, and the drop from 799 to 200 exactly one.
    paintsAfter(800);
    const auto before = meter.grab().toImage();
    EXPECT_EQ(paintsAfter(799), 0);
    EXPECT_EQ(paintsAfter(200), 1);
    EXPECT_NE(meter.grab().toImage(), before);
}

TEST(Overload, isToldOnceInFiveSecondsAndOffersTheNextLargerBuffer)
{
    OpenConcert concert;
    concert.document.showWindows();
    UserSettings::standard().setValue(256, "AudioLatency");
    // The answer is in place before the post, and the messages are read right after it, so the
    // alert has to come and go within post(). Its button doubles the stored 256 to 512.
    const auto reset = [] {
        const AlertAnswer answer("Use a Buffer of 512 Samples");
        NotificationCenter::defaultCenter().post(audioEngineResetNotification);
        return answer.messages();
    };
    UserSettings::standard().setValue(true, "AudioShowOverloadMessage");
    EXPECT_EQ(reset(), QStringList("System Overload."));
    EXPECT_EQ(UserSettings::standard().intForKey("AudioLatency"), 512);
    EXPECT_EQ(reset(), QStringList()) << "a moment after the last one";
    for (const char* key : {"AudioShowOverloadMessage", "AudioLatency"})
        UserSettings::standard().remove(key);
}

// Keys choose the next patch, and would go to the message until somebody has clicked it away.
TEST(Messages, leaveAPerformerTheKeyboard)
{
    OpenConcert concert;
    WsDocumentController documents;
    concert.document.showWindows();
    auto* controller = concert.document.mainWindowController();
    ASSERT_TRUE(becomesActive(*controller->window()));
    documents.setCurrentDocument(&concert.document);
    controller->setWindowMode(WsWindowMode::Perform);
    // One round ends with a button, the other by closing the box. The second also shows that a
    // message that is gone does not hold back the next.
    for (const bool isGone : {false, true}) {
        korvanScript::showError("no good");  // returns at once
        auto* message = controller->window()->findChild<QMessageBox*>();
        ASSERT_TRUE(message && message->isVisible()) << "also after another one";
        settle();
        EXPECT_FALSE(QApplication::activeModalWidget());
        EXPECT_TRUE(controller->window()->isActiveWindow());
        korvanScript::showError("and again");
        EXPECT_EQ(controller->window()->findChildren<QMessageBox*>().size(), 1);
        // Both branches must have the type void, and close() returns a bool.
        isGone ? void(message->close()) : message->buttons().first()->click();
        // The box may be deleted some time after it closes. Until then the next round could find
        // the old one.
        ASSERT_TRUE(eventually([&] { return !controller->window()->findChild<QMessageBox*>(); }));
    }

    // Recording cannot start in a folder that is not there, so both presses fail, and one box has
    // to do for them.
    WsPreferences::setAudioRecordingsFolder("/nowhere");
    const AlertAnswer answer("OK");
    for (int press = 0; press < 2; ++press)
        controller->toggleRecording(nullptr);
    EXPECT_EQ(controller->window()->findChildren<QMessageBox*>().size(), 1)
        << "the foot that started the recording goes on playing, and tries it again";
    ASSERT_TRUE(eventually([&] { return !controller->window()->findChild<QMessageBox*>(); }));
    UserSettings::standard().remove("recordingsFolder");
}

// Such as about two keyboards of the same name.
TEST(Messages, thatAreOpenAlreadyAnswerAllWhoAsk)
{
    OpenConcert concert;
    WsDocumentController documents;
    concert.document.showWindows();
    auto* controller = concert.document.mainWindowController();
    documents.setCurrentDocument(&concert.document);
    controller->setWindowMode(WsWindowMode::Perform);
    Alert question(Alert::Critical, "MIDI Loop detected");
    question.setButtons("Take online", "Keep offline");
    QList<Alert::Answer> answers;
    // Two callers ask the same question and share one box. The single click below must run both
    // callbacks, or one caller would never learn the answer.
    for (int port = 0; port < 2; ++port)
        showStageMessage(question, [&](Alert::Answer answer) { answers.append(answer); });
    const auto boxes = controller->window()->findChildren<QMessageBox*>();
    ASSERT_EQ(boxes.size(), 1);
    boxes.first()->buttons().first()->click();
    EXPECT_TRUE(eventually([&] { return answers == QList {Alert::Default, Alert::Default}; }));
}

TEST(Messages, aboutFeedbackDoNotInterruptAPerformance)
{
    OpenConcert concert;
    const auto voice = concert.add(WsChannelType::Audio, concert.patch);
    voice->setNumChannels(2);
    voice->setInputIndexIsBus(0, false);
    voice->setFeedbackProtectionEnabled(true);
    concert.document.showWindows();
    auto* controller = concert.document.mainWindowController();
    controller->setWindowMode(WsWindowMode::FullScreen);
    settle();
    voice->debugSimulateFeedback();
    NotificationCenter::defaultCenter().post(WsDocument::audioDidFeedBackNotification, &concert.document);
    // Turns null if the box is deleted, so that the checks below fail rather than touch a dead
    // object.
    const QPointer<QMessageBox> question = controller->window()->findChild<QMessageBox*>();
    ASSERT_TRUE(question && question->isVisible());
    EXPECT_EQ(controller->windowMode(), WsWindowMode::Perform);
    EXPECT_FALSE(QApplication::activeModalWidget()) << "the stage can be played on";
    EXPECT_TRUE(voice->isBypassingInput());
    // Unlike an ordinary error, which waits until full screen ends, this question stays in sight.
    controller->setWindowMode(WsWindowMode::FullScreen);
    EXPECT_TRUE(question && question->isVisible()) << "the microphone waits for it";
    // Closing the box without a choice is an answer too: the input is no longer bypassed, but the
    // channel is muted in its place.
    question->close();
    EXPECT_TRUE(eventually([&] { return !voice->isBypassingInput(); }));
    EXPECT_TRUE(voice->isMuted());
}

TEST(Messages, waitForTheEndOfFullScreenOrEndIt)
{
    OpenConcert concert;
    WsDocumentController documents;
    concert.document.showWindows();
    auto* controller = concert.document.mainWindowController();
    documents.setCurrentDocument(&concert.document);
    // A message that waits may have no box yet or a hidden one; both count as not shown.
    const auto isShown = [&] {
        const auto* message = controller->window()->findChild<QMessageBox*>();
        return message && message->isVisible();
    };
    controller->setWindowMode(WsWindowMode::FullScreen);
    korvanScript::showError("no good");
    settle();
    EXPECT_FALSE(isShown()) << "it would cover the stage";
    EXPECT_EQ(controller->windowMode(), WsWindowMode::FullScreen);
    controller->setWindowMode(WsWindowMode::Perform);
    EXPECT_TRUE(isShown());
    controller->window()->findChild<QMessageBox*>()->close();
    ASSERT_TRUE(eventually([&] { return !controller->window()->findChild<QMessageBox*>(); }));

    controller->setWindowMode(WsWindowMode::FullScreen);
    Alert urgent(Alert::Warning, "The keyboard is gone.");
    // The same alert is sent twice, first with this key set and then without it. Silenced, nobody
    // sees it, so it has no reason to change the mode.
    urgent.setDontWarnDefaultsKey("dontWarnAgain_test", Alert::Default);
    UserSettings::standard().setValue(true, "dontWarnAgain_test");
    showStageMessage(
        urgent, [](auto) {}, InFullScreen::EndsIt);
    EXPECT_EQ(controller->windowMode(), WsWindowMode::FullScreen) << "a message that is silenced does not end it";
    UserSettings::standard().remove("dontWarnAgain_test");
    showStageMessage(
        urgent, [](auto) {}, InFullScreen::EndsIt);
    EXPECT_EQ(controller->windowMode(), WsWindowMode::Perform);
    EXPECT_TRUE(isShown());
}

TEST(Touchpad, stepsWithSwipesButNotWithPinches)
{
    // Plays one gesture with three fingers: half the way, a zoom if it is a pinch, the other half.
    // Just the step at the end counts. One Swipe serves all the calls, so a gesture must not leave
    // its way to the next.
    auto step = [swipe = Swipe()](QPointF way, bool isPinch) mutable {
        const auto send = [&](Qt::NativeGestureType type, double value = 0, QPointF delta = {}) {
            return swipe.stepAfter(QNativeGestureEvent(
                type, QPointingDevice::primaryPointingDevice(), 3, {}, {}, {}, value, delta));
        };
        send(Qt::BeginNativeGesture);
        send(Qt::PanNativeGesture, 0, way / 2);
        if (isPinch)
            send(Qt::ZoomNativeGesture, 0.1);
        send(Qt::PanNativeGesture, 0, way / 2);
        return send(Qt::EndNativeGesture);
    };
    // Left and up step forward, right steps back, and the longer axis decides: (10, -100) counts
    // as up. (40, 40) has no longer axis and gives no step. A single zoom undoes even a way of
    // 200.
    EXPECT_EQ(step({-100, 20}, false), 1);
    EXPECT_EQ(step({100, 20}, false), -1);
    EXPECT_EQ(step({10, -100}, false), 1);
    EXPECT_EQ(step({40, 40}, false), 0);
    EXPECT_EQ(step({-200, 0}, true), 0);
}

// A key event as the X server causes it.
struct RealKey : QKeyEvent {
    // An event built by hand is not spontaneous, that is, not from the window system, until it is
    // marked so. The time is in milliseconds.
    RealKey(Type type, int key, quint32 scanCode, Qt::KeyboardModifiers modifiers = {}, quint64 time = 0)
        : QKeyEvent(type, key, modifiers, scanCode, 0, 0)
    {
        QSpontaneKeyEvent::setSpontaneous(this);
        setTimestamp(time);
    }
};

TEST(KeyRepeats, areMarkedUntilTheKeyIsReleasedPerhapsElsewhere)
{
    const RealKey press(QEvent::KeyPress, Qt::Key_Delete, 119);
    const RealKey release(QEvent::KeyRelease, Qt::Key_Delete, 119);
    KeyRepeatDetector detector;
    // A second press with no release between them is a repeat, and the result is a copy marked as
    // one. That copy must need no correction itself, or sending it on would never end.
    EXPECT_FALSE(detector.correctionOf(press));
    const auto repeat = detector.correctionOf(press);
    ASSERT_TRUE(repeat && repeat->isAutoRepeat() && repeat->key() == press.key());
    EXPECT_FALSE(detector.correctionOf(*repeat));
    EXPECT_FALSE(detector.correctionOf(release) || detector.correctionOf(press));
    // The release may have gone to another window, so when the focus returns, a key that is no
    // longer held has to be forgotten.
    detector.correctionOf(QFocusEvent(QEvent::FocusIn));
    EXPECT_FALSE(detector.correctionOf(press)) << "the keyboard has no key down";
    // The last press was at 0. After 1500 ms this one cannot be a repeat, so it counts as new
    // although no release was seen.
    const RealKey later(QEvent::KeyPress, Qt::Key_Delete, 119, {}, 1500);
    EXPECT_FALSE(detector.correctionOf(later)) << "a held key repeats sooner";

    // Qt offers a key as a ShortcutOverride before its press, and no press follows if a shortcut
    // takes it. So the offer alone has to count as the key going down.
    const RealKey offer(QEvent::ShortcutOverride, Qt::Key_R, 27, Qt::ControlModifier);
    EXPECT_FALSE(detector.correctionOf(offer));
    EXPECT_TRUE(detector.correctionOf(offer)) << "a shortcut has taken the key";
    detector.correctionOf(RealKey(QEvent::KeyRelease, Qt::Key_R, 27, Qt::ControlModifier));
    EXPECT_FALSE(detector.correctionOf(offer));
}

TEST(KeyRepeats, areNotTheCopiesThatQtPostsForAScreenReader)
{
    const RealKey press(QEvent::KeyPress, Qt::Key_PageDown, 117);
    // Has the key and scan code of the real press but is not spontaneous. It must neither be
    // marked as a repeat nor make the detector forget that the key is down.
    const QKeyEvent copy(QEvent::KeyPress, Qt::Key_PageDown, {}, 117, 0, 0);
    KeyRepeatDetector detector;
    EXPECT_FALSE(detector.correctionOf(press));
    EXPECT_FALSE(detector.correctionOf(copy));
    EXPECT_TRUE(detector.correctionOf(press)) << "without a release";
}

// Tells what a test makes up.
struct Receiver : RemoteSource {
    // Refers to the test's own function, which must outlive the receiver. open() puts the remote's
    // listener there, so the test plays a burst by calling it, and close() empties it.
    explicit Receiver(std::function<void(const Burst&)>& hear) : hear(hear) {}
    bool open(bool, std::function<void(const Burst&)> listener) override
    {
        hear = std::move(listener);
        return true;
    }
    void close() override { hear = nullptr; }

    std::function<void(const Burst&)>& hear;
};

TEST(RemoteControl, tellsButtonsByTheirBursts)
{
    std::function<void(const RemoteSource::Burst&)> hear;
    KorvanRemote remote(std::make_unique<Receiver>(hear));
    QStringList reports;
    remote.setDelegate([&](int button, bool isPressed) {
        reports.append(QString("%1 %2").arg(button).arg(isPressed ? "pressed" : "released"));
    });
    remote.startListening();
    ASSERT_TRUE(hear);
    // The same four numbers stand for button 0 both times. The value beside 31 tells a press, 1,
    // from a release, 0.
    hear({{31, 1}, {29, 0}, {28, 0}, {18, 0}});
    hear({{31, 0}, {29, 0}, {28, 0}, {18, 0}});
    EXPECT_EQ(std::exchange(reports, {}), (QStringList {"0 pressed", "0 released"}));

    LogCapture log;
    // This one pair reports button 10 as released, makes its value 150 the remote's id and leaves
    // a line in the log, whose capture therefore begins before it.
    hear({{19, 150}});
    EXPECT_EQ(reports, QStringList("10 released"));
    EXPECT_EQ(remote.remoteId(), 150);
    EXPECT_NE(log.take().find("Unknown button for cookiestring "), std::string::npos);
    remote.stopListening();
    // close() has emptied the function, so no further burst can reach the remote.
    EXPECT_FALSE(hear);
    EXPECT_FALSE(KorvanRemote().isRemoteAvailable());
}

}  // namespace
