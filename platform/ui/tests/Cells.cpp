/*
 * Tests a widget whose parts are light cells instead of child widgets, so that mouse tracking,
 * redrawing, tool tips and accessibility have to be done by the view. StripView holds a button, a
 * fader that logs its tracking, and a halo laid over the button. The fixture shows it before each
 * test; the tests then send real mouse and key events and compare the logs or the pixels of the
 * screen.
 */
#include <gtest/gtest.h>

#include <QAccessible>
#include <QHelpEvent>
#include <QMenu>
#include <QPainter>
#include <QPointer>
#include <QPushButton>
#include <QToolTip>

#include "platform/testing/Screen.h"
#include "platform/ui/CellView.h"
#include "platform/ui/TextField.h"

namespace {

// Pressed and enabled states change the colour or the text, so a redraw that was left out shows in
// the pixels.
class ColorCell : public Cell {
public:
    explicit ColorCell(Qt::GlobalColor color) : m_color(color) {}

protected:
    // Larger than its frame, as round shapes and shadows are.
    void draw(QPainter& painter) override
    {
        // Five pixels beyond the frame on each side: redrawing just the frame of a cell that moves
        // or goes would leave a rim behind.
        painter.fillRect(frame().adjusted(-5, -5, 5, 5), isPressed() ? Qt::white : m_color);
        painter.setPen(Qt::black);
        painter.drawText(frame(), Qt::AlignCenter, isEnabled() ? "on" : "off");
    }

private:
    QColor m_color;
};

// Takes the mouse like a fader.
class FaderCell : public ColorCell {
public:
    FaderCell() : ColorCell(Qt::darkGreen) {}
    QString accessibleValue() const override { return "-3.0 dB"; }
    // Runs in the middle of startTracking, so that a test can hide, remove or destroy things while
    // the press is still being handled.
    std::function<void()> pressed;
    std::string log;

protected:
    bool startTracking(QPointF, Click) override
    {
        log += "start ";
        if (pressed)
            pressed();
        return true;
    }
    void continueTracking(QPointF) override { log += "move "; }
    // The log ends in "up" for a normal release and in "lost" if tracking was broken off.
    void stopTracking(bool mouseIsUp) override { log += mouseIsUp ? "up" : "lost"; }
};

class StripView : public CellView {
public:
    StripView()
    {
        resize(200, 120);
        button->action = [this](Click click) { clicks << click; };
    }
    // The order of adding is also the order in which screen readers see the cells: the button is
    // child 0, the fader child 1.
    std::shared_ptr<ColorCell> button = add(std::make_shared<ColorCell>(Qt::red));
    std::shared_ptr<FaderCell> fader = add(std::make_shared<FaderCell>());
    std::shared_ptr<ColorCell> halo = addOverlay(std::make_shared<ColorCell>(Qt::yellow));
    QList<Click> clicks;
    int margin = 10;
    int numKeys = 0;

protected:
    void keyPressEvent(QKeyEvent*) override { ++numKeys; }
    void layoutCells() override
    {
        // At a width of 200 and a margin of 10 the button covers x 10 to 70 and y 10 to 40, the
        // fader x 150 to 180.5, and the halo y 36 to 44, over the lower edge of the button. The
        // half pixel tests the redrawing of edges that cut through a pixel.
        button->setFrame(QRectF(margin, 10, 60, 30));
        fader->setFrame(QRectF(width() - 40 - margin, 10, 30.5, 90));
        halo->setFrame(QRectF(margin, 36, 60, 8));
    }
    void drawBackground(QPainter& painter) override { painter.fillRect(rect(), Qt::darkGray); }
};

struct Cells : testing::Test {
    void SetUp() override { showOnScreen(*view); }
    std::string& log() { return view->fader->log; }

    // Held by pointer, as one test destroys the view early and another hands it over to a parent.
    // The mouse refers to it and so must be declared after it.
    std::unique_ptr<StripView> view = std::make_unique<StripView>();
    Mouse mouse {*view};
    const QPoint onButton {30, 20};
    const QPoint onFader {165, 50};
    const QPoint beside {100, 50};
};

TEST_F(Cells, TellTheKindOfClick)
{
    // A double click reports Single for its first press and then Double, so four gestures give
    // five clicks.
    mouse.doubleClick(onButton);
    mouse.click(onButton, Qt::ControlModifier);
    mouse.click(onButton, Qt::AltModifier);
    mouse.click(onButton, Qt::ShiftModifier);
    EXPECT_EQ(view->clicks,
        (QList {Click::Single, Click::Double, Click::Drag, Click::Alternate, Click::Alternate}));
}

TEST_F(Cells, ActWhenTheButtonIsLetGoOnThem)
{
    mouse.press(onButton);
    EXPECT_TRUE(view->button->isPressed());
    EXPECT_TRUE(isUpToDate(*view));
    mouse.move(beside);
    EXPECT_FALSE(view->button->isPressed());
    EXPECT_TRUE(isUpToDate(*view));
    mouse.release(beside);
    EXPECT_TRUE(view->clicks.isEmpty());
    mouse.press(onButton);
    // Leaving the button does not give up the press: coming back before the release still makes it
    // a click.
    mouse.move(beside);
    mouse.release(onButton);
    EXPECT_EQ(view->clicks.size(), 1);
}

TEST_F(Cells, ThatAreDisabledHiddenOrCoveredGetNoClicks)
{
    view->button->setEnabled(false);
    mouse.click(onButton);
    view->button->setEnabled(true);
    view->button->setHidden(true);
    mouse.click(onButton);
    view->button->setHidden(false);
    // A real child widget lies above the cells, so it gets the mouse at (30, 20) in place of the
    // button.
    QPushButton cover(view.get());
    cover.resize(80, 60);
    cover.show();
    mouse.click(onButton);
    EXPECT_TRUE(view->clicks.isEmpty());
    cover.hide();
    // (30, 38) lies in the button and in the halo; an overlay must let the click through.
    mouse.click(onButton + QPoint(0, 18));  // through the halo
    EXPECT_EQ(view->clicks, QList {Click::Single});
}

TEST_F(Cells, FollowTheMouseUntilItIsUpAlwaysAndOnce)
{
    mouse.press(onFader);
    // (190, 110) is outside the fader, which is still told of the move. The release at another
    // place brings the second move before "up".
    mouse.move({190, 110});
    mouse.release(beside);
    EXPECT_EQ(log(), "start move move up");

    QMenu menu(view.get());
    menu.addAction("Item");
    const struct {
        const char* what;
        std::function<void()> happens;
    } losses[] = {
        {"a menu gets the release", [&] { menu.popup(view->mapToGlobal(QPoint(50, 50))); }},
        {"the cell is hidden", [&] { view->fader->setHidden(true); }},
        {"the cell is disabled", [&] { view->fader->setEnabled(false); }},
        {"the view is disabled", [&] { view->setEnabled(false); }},
        {"the view is hidden", [&] { view->hide(); }},
        {"the cell is removed", [&] { view->remove(view->fader); }},
    };
    // Each loss is tried after the press and from within startTracking, where the view does not
    // yet know whether the cell will take the mouse. Both ways must log "start lost" just once.
    for (const bool atOnce : {false, true}) {
        for (const auto& loss : losses) {
            settle();
            log().clear();
            view->fader->pressed = atOnce ? loss.happens : nullptr;
            mouse.press(onFader);
            if (!atOnce)
                loss.happens();
            settle();
            // The late release and move must add nothing to the log, as the tracking is already
            // over.
            mouse.release(onFader);
            menu.close();
            mouse.move(beside);
            EXPECT_EQ(log(), "start lost") << loss.what << (atOnce ? ", by the press itself" : "");
            // Undoes whatever the loss did, so that the next one starts with a visible, enabled
            // fader in a visible view.
            view->fader->setHidden(false);
            view->fader->setEnabled(true);
            view->setEnabled(true);
            if (!view->fader->view())
                view->add(view->fader);
            showOnScreen(*view);
        }
    }
}

TEST_F(Cells, MayCloseTheirView)
{
    // This reference keeps the cell alive when its view is destroyed in the middle of the press,
    // so that its link to the view can be checked afterwards.
    const auto fader = view->fader;
    fader->pressed = [this] { view.reset(); };
    const QPointer<QWidget> window = view.get();
    QTest::mousePress(view->windowHandle(), Qt::LeftButton, {}, onFader);
    EXPECT_FALSE(window);
    EXPECT_EQ(fader->view(), nullptr);
}

TEST_F(Cells, RedrawWhateverChanges)
{
    EXPECT_TRUE(isUpToDate(*view));
    // The changes build on each other in this order: the fader is shown again after it was hidden,
    // and the button is disabled before it is removed.
    const struct {
        const char* what;
        std::function<void()> change;
    } changes[] = {
        {"frames", [&] { view->margin = 25; view->setNeedsLayout(); }},
        {"hidden", [&] { view->fader->setHidden(true); }},
        {"shown", [&] { view->fader->setHidden(false); }},
        {"disabled", [&] { view->button->setEnabled(false); }},
        {"halo moved", [&] { view->halo->setFrame(QRectF(90, 60, 50, 20)); }},
        {"added", [&] { view->add(std::make_shared<ColorCell>(Qt::blue))->setFrame(QRectF(80.5, 20.5, 20, 20)); }},
        {"removed", [&] { view->remove(view->button); }},
        {"resized", [&] { view->resize(240, 130); }},
    };
    for (const auto& change : changes) {
        const auto before = screenOf(*view);
        change.change();
        EXPECT_TRUE(isUpToDate(*view)) << change.what;
        // Proves that the change was visible at all; otherwise the check before it would pass
        // without a redraw.
        EXPECT_NE(screenOf(*view), before) << change.what;
    }
}

TEST_F(Cells, LeaveClicksThatTheyDoNotTakeToTheParent)
{
    struct Parent : QWidget {
        void mousePressEvent(QMouseEvent*) override { ++presses; }
        int presses = 0;
    } parent;
    // Setting a parent hides a widget, so it must be shown again.
    view->setParent(&parent);
    parent.resize(200, 120);
    view->show();
    showOnScreen(parent);
    mouse.click(onButton);
    mouse.click(onFader);
    EXPECT_EQ(parent.presses, 0);
    mouse.click(beside);
    // A button without an action does not take its click, so the parent gets a second press.
    view->button->action = nullptr;
    mouse.click(onButton);
    EXPECT_EQ(parent.presses, 2);
    view.release();  // the parent's
}

TEST_F(Cells, ShowTheirToolTips)
{
    view->button->toolTip = "Mute";
    // The empty place comes first, so that the text of the button cannot be left over from the
    // step before.
    for (const auto at : {beside, onButton}) {
        QHelpEvent help(QEvent::ToolTip, at, view->mapToGlobal(at));
        QCoreApplication::sendEvent(view.get(), &help);
        EXPECT_EQ(QToolTip::text(), at == onButton ? "Mute" : "");
    }
}

TEST_F(Cells, AreKnownToScreenReaders)
{
    view->button->toolTip = "Mute";
    view->fader->accessibleName = "Volume";
    view->fader->setEnabled(false);
    auto* strip = QAccessible::queryAccessibleInterface(view.get());
    // The overlay is no child for screen readers.
    ASSERT_EQ(strip->childCount(), 2);
    auto* button = strip->child(0);
    // The tool tip serves as the name of a cell that has no accessible name.
    EXPECT_EQ(button->text(QAccessible::Name), "Mute");
    EXPECT_EQ(button->role(), QAccessible::Button);
    EXPECT_EQ(strip->indexOfChild(button), 0);
    // Accessibility asks in screen coordinates, not in those of the view.
    const auto inView = view->mapToGlobal(onButton);
    EXPECT_EQ(strip->childAt(inView.x(), inView.y()), button);
    EXPECT_EQ(button->parent(), strip);
    button->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
    EXPECT_EQ(view->clicks, QList {Click::Single});
    auto* fader = strip->child(1);
    EXPECT_EQ(fader->text(QAccessible::Name), "Volume");
    EXPECT_EQ(fader->text(QAccessible::Description), "-3.0 dB");
    EXPECT_TRUE(fader->state().disabled);

    view->remove(view->fader);
    // The interface outlives the removal and has to report that it is no longer valid, even while
    // the test still owns the cell.
    EXPECT_FALSE(fader->isValid());
    view->fader.reset();
    view->button->setHidden(true);
    EXPECT_EQ(strip->childCount(), 0);
}

TEST_F(Cells, EditTextInPlace)
{
    QStringList taken;
    const auto edit = [&] {
        view->editText(QRectF(80, 60, 50, 20), "Piano", [&](const QString& text) { taken << text; });
        return view->findChild<TextField*>();
    };
    // Typing replaces the old text. Whatever ends the editing takes what was typed, even if it
    // equals the old text; Escape drops it, and so does ending without a key typed.
    const struct {
        const char* keys;
        std::function<void()> end;
        QStringList taken;
    } cases[] = {
        {"Organ", [&] { QTest::keyClick(view->windowHandle(), Qt::Key_Return); }, {"Organ"}},
        {"Organ", [&] { QTest::keyClick(view->windowHandle(), Qt::Key_Backtab); }, {"Organ"}},
        {"Organ", [&] { QTest::keyClick(view->windowHandle(), Qt::Key_Escape); }, {}},
        {"Organ", [&] { mouse.click(beside); }, {"Organ"}},
        {"Organ", [&] { commitEditing(); }, {"Organ"}},
        {"Piano", [&] { QTest::keyClick(view->windowHandle(), Qt::Key_Return); }, {"Piano"}},
        {"Piano", [&] { mouse.click(beside); }, {"Piano"}},
        {"", [&] { mouse.click(beside); }, {}},
    };
    // Another widget that could take the focus, so that its return to the view is no accident,
    // above all after Backtab.
    QWidget neighbour(view.get());
    neighbour.setFocusPolicy(Qt::StrongFocus);
    neighbour.show();
    view->setFocusPolicy(Qt::StrongFocus);
    view->setFocus();
    view->numKeys = 0;
    for (const auto& test : cases) {
        taken.clear();
        // Becomes null when the field is deleted, which may happen after the key that ended it and
        // is checked once events have settled.
        const QPointer<TextField> field = edit();
        ASSERT_TRUE(field && field->hasFocus());
        for (const char* key = test.keys; *key; ++key)
            QTest::keyClick(view->windowHandle(), *key);
        test.end();
        EXPECT_EQ(taken, test.taken);
        EXPECT_TRUE(view->hasFocus());
        settle();
        EXPECT_FALSE(field);
        EXPECT_EQ(view->numKeys, 0) << "a key of the text must not open the field again";
        EXPECT_TRUE(isUpToDate(*view));
    }
}

TEST_F(Cells, GoOnWithATextWhenAnotherWindowHasComeAndGone)
{
    QStringList taken;
    view->editText(QRectF(80, 60, 50, 20), "0", [&](const QString& text) { taken << text; });
    const QPointer<TextField> field = view->findChild<TextField*>();
    QTest::keyClicks(field, "-1");
    QWidget other;
    showOnScreen(other);
    settle();
    EXPECT_EQ(taken, QStringList()) << "half a number is another one";
    other.hide();
    showOnScreen(*view);
    ASSERT_TRUE(field && field->hasFocus());
    // The typing goes on at the end of "-1". If the return of the focus selected the text, the
    // result would be "2" instead of "-12".
    QTest::keyClicks(field, "2");
    QTest::keyClick(view->windowHandle(), Qt::Key_Return);
    EXPECT_EQ(taken, QStringList("-12"));
}

}  // namespace
