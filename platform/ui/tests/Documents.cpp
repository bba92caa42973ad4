#include "platform/ui/Document.h"

#include <gtest/gtest.h>

#include <QEventLoop>
#include <QTest>
#include <QTimer>

#include "platform/testing/Eventually.h"
#include "platform/testing/Screen.h"
#include "platform/ui/WindowController.h"

namespace {

struct MainWindow : WindowController {
    MainWindow() : WindowController(std::make_unique<QWidget>()) {}
    bool shouldCloseDocument() const override { return true; }
};

struct Documents : testing::Test {
    void edit()
    {
        undo()->registerUndo([this] { edit(); });
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);  // ends the user action
    }
    UndoManager* undo() { return document.undoManager(); }

    Document document;
};

TEST_F(Documents, keepsWhatIsEditedWhileASaveGoesOn)
{
    edit();
    document.updateChangeCount(Document::ChangeKind::Done);
    const auto saved = document.savePoint();
    edit();
    document.wasSaved(saved);
    EXPECT_TRUE(document.isDocumentEdited());
    undo()->undo();
    EXPECT_FALSE(document.isDocumentEdited());
}

TEST_F(Documents, isUnchangedExactlyWhereItWasSaved)
{
    using Kind = Document::ChangeKind;
    int changes = 0;
    QObject::connect(&document, &Document::editedChanged, [&] { ++changes; });
    struct Step {
        const char* what;
        std::function<void()> run;
        bool isEdited;
    };
    const Step steps[] = {
        {"edit", [&] { edit(); }, true},
        {"undo", [&] { undo()->undo(); }, false},
        {"redo", [&] { undo()->redo(); }, true},
        {"save", [&] { document.updateChangeCount(Kind::Cleared); }, false},
        {"undo what was saved", [&] { undo()->undo(); }, true},
        {"another edit in its place", [&] { edit(); }, true},
        {"save again", [&] { document.updateChangeCount(Kind::Cleared); }, false},
        {"change without undo", [&] { document.updateChangeCount(Kind::Done); }, true},
        {"undo something else", [&] { undo()->undo(); }, true},
        {"redo", [&] { undo()->redo(); }, true},
        {"take the change back", [&] { document.updateChangeCount(Kind::Undone); }, false},
        {"forget how to undo", [&] { undo()->removeAllActions(); }, false},
    };
    for (const auto& step : steps) {
        step.run();
        EXPECT_EQ(document.isDocumentEdited(), step.isEdited) << step.what;
    }
    EXPECT_EQ(changes, 8);
}

TEST_F(Documents, isChangedAgainWhenWhatWasUndoneBeforeSavingIsRedone)
{
    for (int i = 0; i < 60; ++i) {
        edit();
        undo()->beginUndoGrouping();  // something that the user has cancelled
        undo()->registerUndo([] {});
        undo()->endUndoGrouping();
        undo()->undoNestedGroup();
        edit();
    }
    const auto undoAll = [&] {
        while (undo()->canUndo())
            undo()->undo();
    };
    for (int round = 0; round < 3; ++round) {
        undoAll();
        document.updateChangeCount(Document::ChangeKind::Cleared);
        EXPECT_FALSE(document.isDocumentEdited());
        while (undo()->canRedo()) {
            undo()->redo();
            EXPECT_TRUE(document.isDocumentEdited());
        }
    }

    undoAll();
    document.updateChangeCount(Document::ChangeKind::Cleared);
    undo()->registerUndo([] {});
    undo()->removeAllActions();  // in the midst of an action, of which only the rest can be taken back
    edit();
    undoAll();
    EXPECT_TRUE(document.isDocumentEdited());
}

TEST(Autosaving, copiesChangesAfterTheDelayAndOnlyOnce)
{
    struct Copied : Document {
        void writeAutosavedCopy() override
        {
            ++copies;
            didAutosave(!fails);
        }
        bool isGoodTimeToAutosave() const override { return isGoodTime; }
        int copies = 0;
        bool fails = false;
        bool isGoodTime = true;
    } document;
    const auto change = [&] { document.updateChangeCount(Document::ChangeKind::Done); };
    const auto copiesNothing = [&] { return staysTrue([&] { return document.copies == 0; }); };
    const auto copiesOnce = [&] {
        return eventually([&] { return document.copies > 0; }) && std::exchange(document.copies, 0) == 1
            && copiesNothing();
    };
    change();
    EXPECT_TRUE(copiesNothing()) << "off at first";
    document.setAutosavingDelay(0.02);
    EXPECT_TRUE(copiesOnce()) << "also what was changed before";
    EXPECT_FALSE(document.hasUnautosavedChanges());
    EXPECT_TRUE(document.isDocumentEdited());
    change();
    document.updateChangeCount(Document::ChangeKind::Cleared);
    EXPECT_TRUE(copiesNothing()) << "saved meanwhile";

    document.isGoodTime = false;
    change();
    EXPECT_TRUE(copiesNothing());
    document.isGoodTime = true;
    EXPECT_TRUE(copiesOnce()) << "put off";
    document.fails = true;
    change();
    EXPECT_TRUE(eventually([&] { return document.copies > 1; })) << "tried again";
    document.setAutosavingDelay(0);
    document.copies = 0;
    EXPECT_TRUE(copiesNothing());
    EXPECT_TRUE(document.hasUnautosavedChanges());
}

TEST_F(Documents, itsWindowShowsNameAndChangeMarkAndClosesIt)
{
    auto controller = std::make_unique<MainWindow>();
    const QPointer<QWidget> window = controller->window();
    document.addWindowController(std::move(controller));
    document.showWindows();
    EXPECT_EQ(window->windowTitle(), "Untitled[*]");
    document.setFilePath("/tmp/Songs[*].concert");
    edit();
    EXPECT_EQ(window->windowTitle(), "Songs[*][*].concert[*]");
    EXPECT_TRUE(window->isWindowModified());

    int closed = 0;
    QObject::connect(&document, &Document::closed, [&] { ++closed; });
    window->close();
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
    EXPECT_GE(afterDrag, 5);
    // Two clicks that wait already, so that the event loop hands them out in one go.
    for (int click = 0; click < 2; ++click) {
        for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease})
            qt_handleMouseEvent(window, {10, 10}, window->mapToGlobal(QPointF(10, 10)),
                type == QEvent::MouseButtonPress ? Qt::LeftButton : Qt::NoButton, Qt::LeftButton, type, {}, click * 1000);
    }
    settle();
    ASSERT_EQ(knob.value, afterDrag + 4);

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
    undo()->undo();
    EXPECT_EQ(knob.value, 2);
    undo()->undo();
    EXPECT_EQ(knob.value, 0);
    EXPECT_EQ(inDialog.value, 0);
}

}  // namespace
