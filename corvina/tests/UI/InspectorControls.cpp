/*
 * Drives inspector controls with simulated mouse and keys: learn buttons, a slider, an icon
 * picker, inline text editing and the edit commands. Each test builds its widgets on the stack,
 * shows them before sending input, and collects signals or calls in a local list whose order is
 * then checked. The picker and the command tests keep the state that the controls ask for, such as
 * the selected icon, on their own side. The two widget classes declared here have Q_OBJECT, so the
 * generated moc source is included at the end.
 */
#include <gtest/gtest.h>

#include <QAction>
#include <QApplication>

#include "corvina/Offered/UI/WsCellAdditions.h"
#include "corvina/Offered/UI/WsViewAdditions.h"
#include "corvina/Source/UI/Views/WsIconPicker.h"
#include "corvina/Source/UI/Views/WsLearnButton.h"
#include "corvina/Source/UI/Views/WsSlider.h"
#include "platform/testing/Eventually.h"
#include "platform/testing/Screen.h"
#include "platform/ui/Commands.h"
#include "platform/ui/TextField.h"

namespace {

TEST(LearnButtons, glowAndReportEachChangeOnce)
{
    WsLearnButton button;
    QList<bool> reports;
    QObject::connect(&button, &WsLearnButton::learnModeChanged, [&](bool isOn) { reports << isOn; });
    showOnScreen(button);
    Mouse {button}.click({10, 10});
    button.setPulsating(true);
    EXPECT_EQ(button.segment(0).label(), "Learning");

    button.cell().setPulsating(true);
    // A spot near the left edge and low on the face, away from the middle where the label is
    // likely to be drawn over it.
    const QPoint face(4, 3 * button.height() / 4);
    const auto bright = button.grab().toImage().pixelColor(face);
    QList<int> tenths;
    // The pulse starts at 1.0 and moves by a tenth per step, down to 0 and up again, so 20 steps
    // are one full period. Rounding to tenths keeps the small errors of repeated addition out of
    // the comparison.
    for (int step = 0; step < 20; ++step) {
        button.cell().firePulse();
        tenths << qRound(button.cell().pulseStatus() * 10);
    }
    EXPECT_EQ(tenths, QList({9, 8, 7, 6, 5, 4, 3, 2, 1, 0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10}));
    // After the full period the pulse is back at its brightest, and nothing here fires it any
    // more. Only the button's own timer can make the screen dimmer.
    EXPECT_TRUE(eventually([&] {
        const auto shown = screenOf(button).pixelColor(face);
        return shown.red() > 200 && shown.green() < bright.green() - 10;
    }));

    Mouse {button}.click({10, 10});
    EXPECT_EQ(button.segment(0).label(), "Learn");
    EXPECT_EQ(reports, QList({true, false}));
    EXPECT_TRUE(isUpToDate(button));
}

TEST(LearnButtons, takeADoubleClickForOneClick)
{
    WsLearnButton button;
    showOnScreen(button);
    // If both presses toggled, the second would undo the first and learning would end as it began.
    Mouse {button}.doubleClick({10, 10});
    EXPECT_TRUE(button.learning());
    Mouse {button}.doubleClick({10, 10});
    EXPECT_FALSE(button.learning());
}

TEST(LearnButtons, takeWhatIsTypedBesideThemFirst)
{
    QWidget window;
    TextField field(&window);
    WsLearnButton button(&window);
    button.setGeometry(150, 0, 100, 24);
    QStringList reports;
    QObject::connect(&field, &TextField::taken, [&](const QString& text) { reports << text; });
    QObject::connect(&button, &WsLearnButton::learnModeChanged, [&] { reports << "learns"; });
    showOnScreen(window);
    field.setFocus();
    QTest::keyClicks(&field, "C3");
    Mouse {button}.click({10, 10});
    // Stands for the learned value arriving after the click. The typed C3 must have been taken
    // before learning began, or it could later replace E1; showing a text is not reported as
    // taken.
    field.showText("E1");
    EXPECT_EQ(reports, QStringList({"C3", "learns"}));
    EXPECT_EQ(field.text(), "E1") << "what was learned";
}

TEST(Sliders, returnToTheirDefaultOnAnAlternateClick)
{
    WsSlider slider;
    slider.setDefaultValue(30);
    showOnScreen(slider);
    // An ordinary click this near the right end would set a high value, so 30 can only come from
    // the modifier.
    const auto end = QPoint(slider.width() - 3, slider.height() / 2);
    for (const auto modifier : {Qt::AltModifier, Qt::ShiftModifier}) {
        slider.setValue(50);
        Mouse {slider}.click(end, modifier);
        EXPECT_EQ(slider.value(), 30);
    }
    slider.setUsesDefault(false);
    // The slider still stands at 30 from the loop, so a value above it proves that the click was
    // handled as an ordinary one.
    Mouse {slider}.click(end, Qt::AltModifier);
    EXPECT_GT(slider.value(), 30);
}

TEST(IconPickers, takeAnIconFromTheirGridByMouseOrKeys)
{
    QWidget window;
    WsIconPicker picker(&window);
    auto& grid = picker.popUp();
    int selected = 125;
    // The grid reads the selection through the last function and picked writes it back, so this
    // local variable is the only place that holds it here.
    grid.dataSource = {[] { return 130; }, [](int) { return Picture::named("plus"); }, [&] { return selected; }};
    QObject::connect(&picker, &WsIconPicker::picked, [&](int index) { selected = index; });
    picker.reloadData();
    showOnScreen(window);
    const auto open = [&] {
        Mouse {picker}.click({20, 20});
        ASSERT_TRUE(becomesVisible(grid));
    };

    open();
    EXPECT_EQ(grid.x(), picker.mapToGlobal(QPoint(60, 0)).x());
    EXPECT_EQ(grid.viewport()->size(), QSize(591, 591));
    EXPECT_TRUE(grid.viewport()->rect().contains(grid.frameOfIcon(125)));
    Mouse {grid}.click(grid.frameOfIcon(63).center());
    EXPECT_EQ(selected, 63);
    EXPECT_FALSE(grid.isVisible() || picker.isDown());

    // Escape must drop the moves and Return keep them. Up goes back 10 and Right goes on 1, so
    // Return turns 63 into 54; had Escape kept its moves too, the end would be 45.
    for (const auto last : {Qt::Key_Escape, Qt::Key_Return}) {
        open();
        for (const auto key : {Qt::Key_Up, Qt::Key_Right, last})
            QTest::keyClick(grid.windowHandle(), key);
        EXPECT_FALSE(grid.isVisible());
    }
    EXPECT_EQ(selected, 54);
    EXPECT_TRUE(isUpToDate(window));

    open();
    const auto contrast = [&] {
        const auto shown = grid.grab().toImage();
        // The pixel at the corner of the selected icon's frame is compared with the one diagonally
        // outside it, so the difference is the strength of the selection mark.
        const auto corner = grid.frameOfIcon(54).topLeft();
        return std::abs(shown.pixelColor(corner).lightness() - shown.pixelColor(corner - QPoint(1, 1)).lightness());
    };
    const int usual = contrast();
    grid.setEnabled(false);
    EXPECT_LT(contrast(), usual) << "it looks disabled";
}

TEST(EditingFrames, surroundTheTextAndCanBeCancelled)
{
    // The frame lies 2 outside the text on every side, one pixel of line and one of gap, which the
    // two pixel checks below confirm.
    EXPECT_EQ(editingRectForTextRect(WsEditingFrame::Bordered, {10, 10, 50, 14}), QRectF(8, 8, 54, 18));
    const auto bordered = Picture::drawn({70, 30}, [](QPainter& painter) {
        drawEditingFrameForTextRect(painter, WsEditingFrame::Bordered, {10, 10, 50, 14});
    }).image();
    EXPECT_EQ(bordered.pixelColor(8, 15), QColor(Qt::black));
    EXPECT_EQ(bordered.pixelColor(9, 15).alpha(), 0);

    CellView view;
    showOnScreen(view);
    auto* editor = view.editText({0, 0, 80, 20}, "Old", [](const QString&) { ADD_FAILURE() << "the text was taken"; });
    QTest::keyClicks(editor, "New");
    cancelEditing(*editor);
    EXPECT_FALSE(editor->isVisible());
}

// Hands both validation and key presses to the shared functions under test. The target is not
// owned and has to outlive its use here.
class SelectingView : public QWidget, public CommandValidator {
    Q_OBJECT
public:
    using QWidget::QWidget;
    bool validate(const QString& command, QAction& item) override
    {
        return validateUserInterfaceItem(command, item, target, hasSelection);
    }
    QObject* target = nullptr;
    bool hasSelection = false;

protected:
    void keyPressEvent(QKeyEvent* event) override { performDefaultKeyDown(*this, *event); }
};

class EditingWindow : public QWidget {
    Q_OBJECT
public:
    QStringList log;

public slots:
    // Named with an underscore because delete is a C++ keyword.
    void delete_(QObject*) { log << "delete"; }
    void selectAll(QObject*) {}

protected:
    // Receives the keys that the view lets pass, as Qt offers an ignored key press to the parent.
    void keyPressEvent(QKeyEvent*) override { log << "key"; }
};

TEST(EditCommands, needASelectionAndKeepTheDeleteKeys)
{
    EditingWindow window;
    SelectingView view(&window);
    view.target = &window;
    Commands::setOwner(&view, &window);
    showOnScreen(window);
    view.setFocus();
    QAction item;
    EXPECT_TRUE(view.validate("selectAll", item));
    EXPECT_FALSE(view.validate("paste", item));
    for (const bool hasSelection : {false, true}) {
        view.hasSelection = hasSelection;
        for (const auto key : {Qt::Key_Backspace, Qt::Key_Delete, Qt::Key_A})
            QTest::keyClick(window.windowHandle(), key);
    }
    // Without a selection, both delete keys are swallowed and only A gets through to the window;
    // with one, each of them calls delete_ and A still passes.
    EXPECT_EQ(window.log, QStringList({"key", "delete", "delete", "key"}));
}

}  // namespace

#include "InspectorControls.moc"
