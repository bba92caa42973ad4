// What the user holds down in a field while the patch changes.
#include <QAccessible>
#include <QColorDialog>
#include <QMenu>
#include <QPushButton>
#include <QStandardItemModel>

#include "corvina/Source/Controllers/Focus/InspectorPane.h"
#include "corvina/Source/Controllers/Focus/WsPaneTabView.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Engine/WsCorvinaEngine.h"
#include "corvina/Source/Mappings/Actions/WsAction.h"
#include "corvina/Source/Patchlist/WsPatchListController.h"
#include "corvina/Source/Workspace/Controls/Inspectors/WsMappingTableView.h"
#include "corvina/tests/Mixer/OpenConcert.h"
#include "platform/base/Clock.h"
#include "platform/base/MainThread.h"
#include "platform/testing/Screen.h"
#include "platform/ui/CellView.h"
#include "platform/ui/ColorPanel.h"
#include "platform/ui/NumberField.h"
#include "platform/ui/TextField.h"

namespace {

// Begins something on one patch, such as a held key or mouse button, a color being picked, an open
// menu or a typed value, then changes the patch in the middle and looks at which patch the rest of
// it reaches. The fixture sets up two patches with the numbers 10 and 20, an active window and the
// number field of the inspector. Gestures must end with the patch and count again when begun anew,
// whereas typed text must be taken while the former patch is still current. Tests with a pedal
// start the engine and run the main thread's work by hand.
struct InterruptedEditing : testing::Test, OpenConcert {
    InterruptedEditing()
    {
        add(WsChannelType::Audio, patch);
        patch->setPatchChangeNumber(10);
        next->setPatchChangeNumber(20);
        document.showWindows();
        auto* window = document.mainWindowController()->window();
        // Qt gives the keyboard focus only to widgets of the active window, so this comes before
        // anything takes it.
        EXPECT_TRUE(becomesActive(*window));
        document.mainWindowController()->outlineController()->takeFocus();
        document.mainWindowController()->focusController().inspectorView()->selectTabAtIndexPerformAction(1, true);
        // The search below skips hidden fields, so the tab must have come up by then. If none
        // matches, the field stays null, which tests that need it assert.
        settle();
        for (auto* field : window->findChildren<NumberField*>()) {
            if (field->isVisible() && QAccessible::queryAccessibleInterface(field)->text(QAccessible::Name) == "Number:")
                number = field;
        }
    }
    void changePatch()
    {
        select(next);
        // What the change has posted is handled here, so that callers see its whole effect.
        settle();
    }

    // Initialized before the constructor's body, which already sets its number.
    std::shared_ptr<WsPatch> next = addPatch("Organ");
    NumberField* number = nullptr;
};

TEST_F(InterruptedEditing, aKeyThatIsHeldHasNoEffectOnTheNextPatch)
{
    ASSERT_TRUE(number);
    // Goes to the window and not to the field, so the key takes the way of a real one and depends
    // on the focus.
    const auto pressUp = [&] { QTest::keyClick(number->window()->windowHandle(), Qt::Key_Up); };
    number->setFocus();
    pressUp();
    EXPECT_EQ(patch->patchChangeNumber(), 11);
    changePatch();
    // Neither press may arrive: 20 must not become 21 or 22.
    pressUp();
    pressUp();
    EXPECT_EQ(next->patchChangeNumber(), 20);
    // A click into the field begins a new edit, after which one press counts again, from 20 to 21.
    Mouse(*number).click({10, 10});
    pressUp();
    EXPECT_EQ(next->patchChangeNumber(), 21) << "the user has gone on";
}

TEST_F(InterruptedEditing, deleteThatIsHeldDeletesNothingOfTheNextPatch)
{
    struct Pane : QWidget {
        using QWidget::QWidget;
        // Leaves the event accepted, so it does not go on to the parent and is counted once.
        void keyPressEvent(QKeyEvent*) override { ++deleted; }
        int deleted = 0;
    };
    auto* window = document.mainWindowController()->window();
    Pane pane(window);
    pane.show();
    pane.setFocus();
    // Made by hand, as the event has to say whether it is a repetition. The window passes it to
    // the widget with the focus.
    const auto press = [&](bool isAutoRepeat) {
        QKeyEvent event(QEvent::KeyPress, Qt::Key_Delete, Qt::NoModifier, {}, isAutoRepeat);
        QCoreApplication::sendEvent(window->windowHandle(), &event);
    };
    press(false);
    press(true);
    EXPECT_EQ(pane.deleted, 2);
    changePatch();
    // Without the focus the pane would get no key at all, and an unchanged count would prove
    // nothing.
    pane.setFocus();
    press(true);
    EXPECT_EQ(pane.deleted, 2);
    // No repetition, hence a new press that belongs to the new patch.
    press(false);
    EXPECT_EQ(pane.deleted, 3);
}

TEST_F(InterruptedEditing, aMouseButtonThatIsHeldHasNoEffectOnTheNextPatch)
{
    ASSERT_TRUE(number);
    // In a field of 80 by 24 this is the point (75, 6), in the upper half at the right edge.
    const QPoint upperArrow(number->width() - 5, number->height() / 4);
    Mouse mouse(*number);
    mouse.press(upperArrow);
    // A single step leads from 10 to 11, so a number above 12 takes at least three and shows that
    // the held button repeats.
    EXPECT_TRUE(eventually([&] { return patch->patchChangeNumber() > 12; })) << "it repeats";
    changePatch();
    // The button is still down. A repetition would come with time, so one look right after the
    // change would not do.
    EXPECT_TRUE(staysTrue([&] { return next->patchChangeNumber() == 20; }, std::chrono::milliseconds(300)));
    mouse.release(upperArrow);
    mouse.click(upperArrow);
    EXPECT_EQ(next->patchChangeNumber(), 21);
}

TEST_F(InterruptedEditing, aColorThatIsPickedOnTheScreenIsNotForTheNextPatch)
{
    auto* window = document.mainWindowController()->window();
    QList<QColor> taken;
    ColorPanel::open(window, Qt::red, [&](const QColor& color) { taken << color; });
    auto* panel = window->findChild<QColorDialog*>();
    for (auto* button : panel->findChildren<QPushButton*>()) {
        if (button->text().contains("Pick"))
            button->click();
    }
    // The grab shows that picking has begun: clicks now go to the dialog wherever the pointer is.
    ASSERT_EQ(QWidget::mouseGrabber(), panel);
    Mouse mouse(*panel);
    mouse.move({40, 40});
    changePatch();
    EXPECT_EQ(QWidget::mouseGrabber(), panel) << "or else the click would go to what lies below";
    mouse.click({5, 40});
    settle();
    EXPECT_EQ(taken, QList<QColor>());
    EXPECT_EQ(panel->currentColor(), QColor(Qt::red));
    panel->setCurrentColor(Qt::blue);
    EXPECT_EQ(taken, QList({QColor(Qt::blue)})) << "the next choice counts again";
    // The callback refers to the local list, so the panel closes before that goes.
    ColorPanel::close();
}

TEST_F(InterruptedEditing, anOpenMenuHasNoEffectOnTheNextPatch)
{
    auto* controller = document.mainWindowController();
    auto* window = controller->window();
    int chosen = 0;
    QMenu menu(window);
    auto* item = menu.addAction("Choose", [&] { ++chosen; });
    const auto itemPlace = [&] { return menu.actionGeometry(item).center(); };
    const auto open = [&] {
        menu.popup(window->mapToGlobal(QPoint(100, 100)));
        EXPECT_TRUE(eventually([&] { return QApplication::activePopupWidget() == &menu; }));
    };
    const struct {
        // Both ways ask for the menu's window when they are called, as there is none before it is
        // first shown.
        const char* way;
        std::function<void()> choose;
    } cases[] = {
        {"mouse", [&] { QTest::mouseClick(menu.windowHandle(), Qt::LeftButton, {}, itemPlace()); }},
        {"key", [&] { QTest::keyClick(menu.windowHandle(), Qt::Key_Return); }},
    };
    for (const auto& [way, choose] : cases) {
        SCOPED_TRACE(way);
        select(patch);
        settle();
        open();
        changePatch();
        EXPECT_TRUE(menu.isVisible());
        choose();
        EXPECT_FALSE(menu.isVisible());
        // Reads the count and sets it back to 0, so each check covers only what came since the
        // last one.
        EXPECT_EQ(std::exchange(chosen, 0), 0);
        open();
        menu.setActiveAction(item);
        choose();
        EXPECT_EQ(std::exchange(chosen, 0), 1) << "it was opened for this patch";
    }
    QWidget other;
    showOnScreen(other);
    // Without its flags, setParent() would turn the menu from a popup into a plain child widget.
    menu.setParent(&other, menu.windowFlags());
    open();
    // The cases have ended on the second patch, so this is a change while the menu is open.
    select(patch);
    settle();
    menu.setActiveAction(item);
    cases[0].choose();
    EXPECT_EQ(std::exchange(chosen, 0), 1) << "such as that of a plug-in";
    menu.setParent(controller->focusController().inspectorView(), menu.windowFlags());
    open();
    changePatch();
    menu.setActiveAction(item);
    cases[0].choose();
    EXPECT_EQ(chosen, 0) << "a tab of the former patch";
    menu.setParent(window, menu.windowFlags());

    controller->setWindowMode(WsWindowMode::Perform);
    settle();
    open();
    // In Perform mode the same menu of the same window keeps its effect, unlike in the cases
    // above.
    select(patch);
    settle();
    cases[0].choose();
    EXPECT_EQ(chosen, 1) << "such as Panic";
}

TEST_F(InterruptedEditing, whatIsTypedIntoAChannelStripIsTakenBeforeThePatchChanges)
{
    auto* strip = document.mainWindowController()->window()->findChild<CellView*>();
    ASSERT_TRUE(strip);
    ManualMainThread mainThread;
    // The limit is static and outlives the test, so the former value is kept to be put back at the
    // end.
    const uint64_t usualWait = WsCorvinaEngine::longestWaitForTyping.exchange(60'000'000);  // for busy machines
    const auto engine = document.corvinaEngine();
    engine->beginProcessing();
    const struct {
        const char* way;
        std::function<void()> change;
    } cases[] = {
        {"the list", [&] { select(next); }},
        {"a pedal, which another thread hears",
            [&] { engine->executeActionTypeValueFlipped(int(WsAction::NextPatch), 127, true); }},
    };
    for (const auto& [way, change] : cases) {
        SCOPED_TRACE(way);
        select(patch);
        settle();
        std::shared_ptr<WsAbstractNode> playing;
        // Notes which node is current when the text is taken. Had the patch changed first, this
        // would be the second one.
        auto* field = strip->editText({0, 0, 50, 20}, "0", [&](const QString&) { playing = document.currentNode(); });
        field->setFocus();
        QTest::keyClick(field->window()->windowHandle(), Qt::Key_3);
        change();
        // Waits for both the text and the change, and runs the main thread's work between looks.
        // The order of the two shows in the noted node.
        EXPECT_TRUE(eventually([&] { return playing && document.currentNode() == next; }, [&] { mainThread.run(); }));
        EXPECT_EQ(playing, patch);
    }
    WsCorvinaEngine::longestWaitForTyping = usualWait;
}

// Shows a table with a single cell and notes which node is current when its value changes. It is
// connected after the cell is filled, so the note comes from later edits.
struct InterruptedTableOfMappings : InterruptedEditing {
    InterruptedTableOfMappings()
    {
        ranges.setItem(0, 0, new QStandardItem("0"));
        table.setModel(&ranges);
        showOnScreen(table);
        QObject::connect(&ranges, &QStandardItemModel::itemChanged, [&] { playing = document.currentNode(); });
    }

    // Declared before the table that shows it, and so destroyed after it.
    QStandardItemModel ranges {1, 1};
    WsMappingTableView table;
    std::shared_ptr<WsAbstractNode> playing;  // when the value was taken
};

TEST_F(InterruptedTableOfMappings, takesWhatWasTypedBeforeThePatchChanges)
{
    table.edit(ranges.index(0, 0));
    auto* field = QApplication::focusWidget();
    // Makes sure that the key goes to the cell's editor and not to the table.
    ASSERT_TRUE(takesTyping(field));
    QTest::keyClick(field, Qt::Key_3);
    changePatch();
    EXPECT_EQ(playing, patch);
}

TEST_F(InterruptedTableOfMappings, takesTheFirstKeyThatOpensAFieldBeforeAPedalChangesThePatch)
{
    ManualMainThread mainThread;
    const uint64_t usualWait = WsCorvinaEngine::longestWaitForTyping.exchange(60'000'000);  // for busy machines
    const auto engine = document.corvinaEngine();
    engine->beginProcessing();
    table.setFocus();
    // The key opens the editor of the current cell, so there has to be one. Here nothing calls
    // edit().
    table.setCurrentIndex(ranges.index(0, 0));
    QTest::keyClick(table.windowHandle(), Qt::Key_3);
    ASSERT_TRUE(takesTyping(QApplication::focusWidget()));
    engine->executeActionTypeValueFlipped(int(WsAction::NextPatch), 127, true);
    EXPECT_TRUE(eventually([&] { return playing && document.currentNode() == next; }, [&] { mainThread.run(); }));
    EXPECT_EQ(playing, patch);
    WsCorvinaEngine::longestWaitForTyping = usualWait;
}

TEST_F(InterruptedEditing, aBusyMainThreadHoldsUpNoPatchWhileTheUserTypes)
{
    const ManualMainThread busy;
    const auto engine = document.corvinaEngine();
    engine->beginProcessing();
    // Tells the engine of typing without any field. As nothing runs the main thread's work here,
    // nobody can answer, and the engine has to go on by itself.
    engine->setIsTyping(true);
    engine->executeActionTypeValueFlipped(int(WsAction::NextPatch), 127, true);
    // Gives up after 20 seconds, so the test ends even if the patch never changes.
    const uint64_t end = microsecondsNow() + 20'000'000;
    while (document.currentNode() != next && microsecondsNow() < end)
        sleepMicroseconds(1000);
    EXPECT_EQ(document.currentNode(), next);
}

}  // namespace
