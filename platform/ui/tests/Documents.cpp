/*
 * Checks the title, change mark and closing of a document's window, and how changes are gathered
 * into steps of undo. The fixture's document supplies the undo manager that the tests register
 * with. A Knob raises its value by one and registers an undo for each mouse event, so the value
 * that an undo brings back tells how many events made up one step. The tests send real mouse
 * events and let the event loop run between them, within a drag and within a nested dialog loop.
 */
#include <gtest/gtest.h>

#include <QEventLoop>
#include <QTest>
#include <QTimer>

#include "platform/testing/Screen.h"
#include "platform/ui/tests/DocumentWithWindow.h"

namespace {

struct MainWindow : WindowController {
    MainWindow() : WindowController(std::make_unique<QWidget>()) {}
    bool shouldCloseDocument() const override { return true; }
};

struct Documents : testing::Test {
    // The registered action calls edit() again, so undoing it registers its own opposite.
    void edit()
    {
        undo()->registerUndo([this] { edit(); });
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);  // ends the user action
    }
    UndoManager* undo() { return document.undoManager(); }

    DocumentWithWindow document;
};

TEST_F(Documents, itsWindowShowsNameAndChangeMarkAndClosesIt)
{
    auto controller = std::make_unique<MainWindow>();
    // Becomes null when the widget is destroyed, so the test can watch it after the controller has
    // been given away.
    const QPointer<QWidget> window = controller->window();
    document.addWindowController(std::move(controller));
    document.windowController()->showWindow();
    EXPECT_EQ(window->windowTitle(), "Untitled[*]");
    document.setFilePath("/tmp/Songs[*].concert");
    edit();
    // Qt takes "[*]" in a title as the place of the change mark and shows a doubled one as plain
    // text. The file's own "[*]" is therefore doubled, and the last one is the real mark.
    EXPECT_EQ(window->windowTitle(), "Songs[*][*].concert[*]");
    EXPECT_TRUE(window->isWindowModified());

    int closed = 0;
    QObject::connect(&document, &Document::closed, [&] { ++closed; });
    window->close();
    // Closing the window has closed the document already, as shouldCloseDocument() returns true.
    // This second close must not send the signal again.
    document.close();
    EXPECT_EQ(closed, 1);
    EXPECT_FALSE(window->isVisible());
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    EXPECT_EQ(window, nullptr);
}

// A knob that sets its value with each move of the mouse, as the program's own do.
struct Knob : QWidget {
    void mousePressEvent(QMouseEvent*) override { set(value + 1); }
    void mouseMoveEvent(QMouseEvent*) override { set(value + 1); }
    void mouseReleaseEvent(QMouseEvent*) override { set(value + 1); }
    void set(int next)
    {
        // Undoing calls set() with the old value, which registers the way back. Going from 3 to 4
        // registers a return to 3.
        undo->registerUndo(this, [old = value](Knob& knob) { knob.set(old); });
        value = next;
    }
    UndoManager* undo = nullptr;
    int value = 0;
};

TEST_F(Documents, aDragIsOneStepOfUndoAndSoIsEachClick)
{
    Knob knob;
    knob.undo = undo();
    knob.resize(100, 100);
    knob.show();
    ASSERT_TRUE(becomesVisible(knob));
    auto* window = knob.windowHandle();

    QTest::mousePress(window, Qt::LeftButton, {}, {10, 10});
    for (int x = 20; x < 60; x += 10) {
        QTest::mouseMove(window, {x, 10});
        settle();  // the event loop has control while the button is down
    }
    QTest::mouseRelease(window, Qt::LeftButton, {}, {60, 10});
    const int afterDrag = knob.value;
    // Press, four moves and release make 6 at most; one event fewer is tolerated.
    EXPECT_GE(afterDrag, 5);
    // Two clicks that wait already, so that the event loop hands them out in one go.
    for (int click = 0; click < 2; ++click) {
        // The time stamps of the two clicks are 1000 ms apart, so that the second press does not
        // count as part of a double click.
        for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease})
            qt_handleMouseEvent(window, {10, 10}, window->mapToGlobal(QPointF(10, 10)),
                type == QEvent::MouseButtonPress ? Qt::LeftButton : Qt::NoButton, Qt::LeftButton, type, {}, click * 1000);
    }
    settle();
    ASSERT_EQ(knob.value, afterDrag + 4);

    // With 6 after the drag and 10 after the clicks, the undos give 8, 6 and 0: one step for each
    // click and one for the whole drag.
    for (const int value : {afterDrag + 2, afterDrag, 0}) {
        undo()->undo();
        EXPECT_EQ(knob.value, value);
    }
    EXPECT_FALSE(undo()->canUndo());
}

TEST_F(Documents, isChangedByTheRestOfADragDuringWhichItWasSaved)
{
    Knob knob;
    knob.undo = undo();
    knob.show();
    ASSERT_TRUE(becomesVisible(knob));
    const auto moveTo = [&](int x) {
        QTest::mouseMove(knob.windowHandle(), {x, 10});
        settle();
    };
    QTest::mousePress(knob.windowHandle(), Qt::LeftButton, {}, {10, 10});
    moveTo(20);
    EXPECT_TRUE(document.isDocumentEdited());
    // Clears the mark in the middle of the step. The moves that follow join a step begun before
    // the save, and must still mark the document as changed.
    document.updateChangeCount(Document::ChangeKind::Cleared);
    moveTo(30);
    QTest::mouseRelease(knob.windowHandle(), Qt::LeftButton, {}, {30, 10});
    EXPECT_TRUE(document.isDocumentEdited());
}

TEST_F(Documents, aDialogWithinAnActionBelongsToIt)
{
    Knob knob, inDialog;
    for (auto* each : {&knob, &inDialog}) {
        each->undo = undo();
        each->show();
        ASSERT_TRUE(becomesVisible(*each));
    }
    const auto click = [](QWidget& widget) { QTest::mouseClick(widget.windowHandle(), Qt::LeftButton, {}, {1, 1}); };
    QEventLoop application;
    // The outer action sets the knob, runs a dialog in its own event loop and sets the knob again.
    // Everything up to its return has to be one step, though the inner loop handles whole clicks
    // meanwhile.
    QTimer::singleShot(0, &application, [&] {
        knob.set(1);
        QEventLoop dialog;
        QTimer::singleShot(0, &dialog, [&] {
            click(inDialog);
            QTimer::singleShot(1, &dialog, [&] {
                click(inDialog);
                QTimer::singleShot(1, &dialog, &QEventLoop::quit);
            });
        });
        dialog.exec();
        knob.set(2);
        QTimer::singleShot(0, &application, [&] {
            click(knob);
            QTimer::singleShot(1, &application, &QEventLoop::quit);
        });
    });
    application.exec();
    ASSERT_EQ(inDialog.value, 4);
    ASSERT_EQ(knob.value, 4);
    // The first undo takes back the last click, 4 to 2. The second takes back the action with both
    // clicks in the dialog, so both knobs return to 0.
    undo()->undo();
    EXPECT_EQ(knob.value, 2);
    undo()->undo();
    EXPECT_EQ(knob.value, 0);
    EXPECT_EQ(inDialog.value, 0);
}

}  // namespace
