/*
 * Tests the buttons of a DfDragMatrix: how they look in each state, how they are dragged to
 * another place, and how they are used by key. The fixture installs a picture provider that paints
 * each state in its own colour, so a single pixel of the screen tells the state. It lays out six
 * toggle buttons in two rows of three, each tagged with its original index, so the tags reveal a
 * new order.
 */
#include <gtest/gtest.h>

#include <QContextMenuEvent>
#include <QPainter>

#include "frameworks/KxCore/ui/DfDragMatrix.h"
#include "platform/testing/Screen.h"

namespace {

constexpr int plainImage = 7;

// Fills a button with another colour in each state.
class Colors : public JxResourceProvider {
public:
    // State 2 has hue 120, for example. Hues end at 359, so this works for state values up to 5.
    static QColor of(JxState state) { return QColor::fromHsv(int(state) * 60, 255, 255); }

    Picture imageForIDAndState(int id, JxState state) override
    {
        if (id != plainImage)
            return {};
        return Picture::drawn({40, 20}, [=](QPainter& painter) { painter.fillRect(0, 0, 40, 20, of(state)); });
    }
};

struct Buttons : testing::Test {
    Buttons()
    {
        // The provider is shared by the whole program, so the destructor puts a plain one back for
        // other tests.
        JxResourceProvider::setDefaultResourceProvider(std::make_unique<Colors>());
        matrix.setColumns(3);
        matrix.setCellSize({40, 20}, {2, 2});
        for (int i = 0; i < 6; ++i) {
            auto button = matrix.addButton();
            setUpJxButtonCell(*button, JxButtonStyle::Toggle, plainImage);
            button->tag = i;
        }
        matrix.resize(matrix.sizeHint());
    }
    ~Buttons() override { JxResourceProvider::setDefaultResourceProvider(std::make_unique<JxResourceProvider>()); }

    std::vector<int> tags() const
    {
        std::vector<int> tags;
        for (const auto& button : matrix.buttons())
            tags.push_back(button->tag);
        return tags;
    }
    // Cells of 40 by 20 with gaps of 2 repeat every 42 and 22 pixels, so column 1, row 1 has its
    // middle at (62, 32). The button there has index 1 * 3 + 1 = 4.
    QPoint middleOf(int column, int row) const { return {column * 42 + 20, row * 22 + 10}; }

    DfDragMatrix matrix;
    Mouse mouse {matrix};
};

TEST_F(Buttons, ShowTheirState)
{
    showOnScreen(matrix);
    auto& button = *matrix.buttons()[4];
    const auto at = middleOf(1, 1);
    const auto shows = [&](JxState state) {
        EXPECT_TRUE(isUpToDate(matrix));
        return screenOf(matrix).pixel(at) == Colors::of(state).rgb();
    };
    EXPECT_TRUE(shows(JxState::Off));
    mouse.press(at);
    EXPECT_TRUE(shows(JxState::OffPressed));
    mouse.release(at);
    EXPECT_TRUE(shows(JxState::On));
    button.setEnabled(false);
    EXPECT_TRUE(shows(JxState::OnDisabled));

    button.setEnabled(true);
    button.style = JxButtonStyle::Momentary;
    // The style is a plain member, so changing it does not repaint the button by itself.
    button.setNeedsDisplay();
    EXPECT_TRUE(shows(JxState::Off));
    mouse.press(at);
    // A momentary button shows the pressed picture of the On state, where the toggle button showed
    // that of Off.
    EXPECT_TRUE(shows(JxState::OnPressed));
    mouse.release(at);
}

TEST_F(Buttons, AreDraggedToAnotherPlace)
{
    showOnScreen(matrix);
    // Button 1 must keep its place although the drag passes over it.
    matrix.buttons()[1]->isMovable = false;
    int clicks = 0;
    for (const auto& button : matrix.buttons())
        button->action = [&](Click) { ++clicks; };
    int reordered = 0;
    QObject::connect(&matrix, &DfDragMatrix::reordered, [&] { ++reordered; });

    mouse.press(middleOf(0, 0), Qt::ControlModifier);
    EXPECT_TRUE(matrix.inMoveMode());
    mouse.move(middleOf(1, 0));
    mouse.move(middleOf(1, 1));
    mouse.move(middleOf(2, 1));
    mouse.release(middleOf(2, 1));
    // Button 0 changes places with 4 in the middle of the lower row, and then with 5 at its end.
    // The whole drag is reported once.
    EXPECT_EQ(tags(), std::vector({4, 1, 2, 3, 5, 0}));
    EXPECT_EQ(reordered, 1);
    EXPECT_TRUE(isUpToDate(matrix));

    mouse.press(middleOf(0, 0), Qt::ControlModifier);
    mouse.move(middleOf(2, 0));
    // Aborting restores the order from before this drag and reports nothing. The rest of the
    // mouse's way has no effect, and neither drag counts as a click.
    matrix.abortMoveMode();
    mouse.move(middleOf(0, 1));
    mouse.release(middleOf(0, 1));
    EXPECT_EQ(tags(), std::vector({4, 1, 2, 3, 5, 0}));
    EXPECT_EQ(reordered, 1);
    EXPECT_EQ(clicks, 0);
    EXPECT_FALSE(matrix.inMoveMode());
}

TEST_F(Buttons, AreClickedByKey)
{
    matrix.buttons()[1]->setEnabled(false);
    QPoint menuPosition;
    matrix.buttons()[5]->showContextMenu = [&](const QPoint& position) { menuPosition = position; };
    showOnScreen(matrix);
    matrix.setFocus(Qt::TabFocusReason);
    const auto press = [&](Qt::Key key) { QTest::keyClick(matrix.windowHandle(), key); };
    // Goes from button 0 to 2; the next key leads down to 5.
    press(Qt::Key_Right);  // over the disabled one
    press(Qt::Key_Down);
    press(Qt::Key_Down);   // there is none
    press(Qt::Key_Space);
    EXPECT_TRUE(matrix.buttons()[5]->isOn());
    EXPECT_EQ(matrix.buttons()[5]->accessibleValue(), "On");
    EXPECT_TRUE(isUpToDate(matrix));

    QContextMenuEvent menuKey(QContextMenuEvent::Keyboard, {}, {});
    QCoreApplication::sendEvent(&matrix, &menuKey);
    // The event carries no position, so the menu opens at the lower left corner of button 5: 2 *
    // 42 = 84 across and 22 + 20 = 42 down.
    EXPECT_EQ(menuPosition, matrix.mapToGlobal(QPoint(84, 42)));
}

}  // namespace
