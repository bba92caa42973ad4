// The piano of the keyboard window, played with the mouse as it moves on the screen.
#include <QAccessible>
#include <QMenu>

#include "corvina/Source/UI/Views/WsButtonControl.h"
#include "corvina/tests/Keyboard/KeyboardWindowFixture.h"

namespace {

struct Piano : keyboardTests::KeyboardWindowFixture {
    Piano() { open(WsKeyboardViewMode::Piano); }

    // The height on the key sets the velocity: the tests expect 127 at this point, but 25 at a
    // height of 5.
    QPoint pointOf(int note) const { return piano.rectOfKeyWithNum(note).toRect().center() + QPoint(0, 10); }

    WsButtonControl& button(const QString& name) const
    {
        const auto buttons = window.findChildren<WsButtonControl*>();
        // The name is compared with that of the button's first accessible child. One * takes the
        // pointer out of the iterator, the other the button out of the pointer.
        return **std::ranges::find_if(buttons, [&](auto* button) {
            return QAccessible::queryAccessibleInterface(button)->child(0)->text(QAccessible::Name) == name;
        });
    }

    Mouse mouse {piano};
};

TEST_F(Piano, hasTheKeysOfAPianoInEverySize)
{
    for (const auto& [size, keyWidth] :
        {std::pair {WsKeyboardSize::Small, 13}, {WsKeyboardSize::Medium, 27}, {WsKeyboardSize::Large, 54}}) {
        piano.setSizeIndex(size);
        EXPECT_EQ(piano.currentDataInfo().ivoryKeyWidth, keyWidth);
        EXPECT_EQ(piano.keyHitTest({0, 40}), 0);
        EXPECT_EQ(piano.keyHitTest({piano.width() - 1.0, 40}), 127);
        EXPECT_EQ(piano.keyHitTest({40, 0}), -1);
        int white = 0;
        for (int note = 0; note < 128; ++note) {
            const auto rect = piano.rectOfKeyWithNum(note);
            // Just above its lower edge each key must be hit itself, be it a black one or a white
            // one between black ones.
            EXPECT_EQ(piano.keyHitTest({rect.center().x(), rect.bottom() - 1}), note);
            white += rect.width() == keyWidth;
            // Black and white keys together must advance to the right; note 0 has no predecessor
            // to compare with.
            EXPECT_TRUE(!note || rect.center().x() > piano.rectOfKeyWithNum(note - 1).center().x()) << note;
        }
        EXPECT_EQ(white, WhiteKeyRange::keysOfPiano);
    }
}

TEST_F(Piano, playsOneKeyAfterAnotherWhereTheMouseIsDragged)
{
    mouse.press(pointOf(60));
    mouse.move(pointOf(60) + QPoint(1, 1));
    EXPECT_TRUE(isUpToDate(*piano.parentWidget()));
    // Near the top of key 62 this gives "-60 +62/25". Leaving the keys below ends the note, coming
    // back starts it at 127, and note 47 lies just left of the first visible key, 48, so it is not
    // played.
    mouse.move({pointOf(62).x(), 5});
    mouse.move(pointOf(62) + QPoint(0, 300));
    mouse.move(pointOf(62));
    mouse.move(pointOf(47));  // scrolled out of sight
    mouse.release(pointOf(47));
    EXPECT_EQ(heard(), "+60/127 -60 +62/25 -62 +62/127 -62");
    EXPECT_TRUE(isUpToDate(*piano.parentWidget()));
}

TEST_F(Piano, letsGoWhenAMenuTakesTheRelease)
{
    QMenu menu;
    menu.addAction("Anything");
    // The piano gets the press, but the release goes to the menu's window.
    mouse.press(pointOf(61));
    menu.popup({0, 300});
    ASSERT_TRUE(becomesVisible(menu));
    QTest::mouseRelease(menu.windowHandle(), Qt::LeftButton, {}, {5, 5});
    std::string all;
    // Each heard() empties the list, so the parts are joined until the end of the note has come.
    EXPECT_TRUE(eventually([&] { return (all += heard()).ends_with("-61"); })) << all;
}

TEST_F(Piano, letsGoWhenItsWindowCloses)
{
    // Two presses of one key need two ends, or a note would go on sounding after the window has
    // closed.
    piano.setKeyState(true, 60, 100);
    piano.setKeyState(true, 60, 100);
    window.close();
    EXPECT_EQ(heard(), "+60/100 +60/100 -60 -60");
}

TEST_F(Piano, scrollsByOctavesWithButtonsAndPicker)
{
    EXPECT_EQ(picker.keyRange(), WhiteKeyRange({28, 35}));
    // From 24 the button goes to 21, the next multiple of seven below, and not seven keys down to
    // 17.
    pianoArea.setLeftRangeKey(24);
    Mouse {button("Octave down")}.click({6, 14});
    EXPECT_EQ(picker.keyRange(), WhiteKeyRange({21, 35}));

    Mouse holding {button("Octave up")};
    holding.press({6, 14});
    // The piano has 75 white keys and 35 are in sight, so 75 - 35 = 40 is the last place.
    EXPECT_TRUE(eventually([&] { return picker.keyRange().location == 40; })) << "it repeats up to the piano's end";
    holding.release({6, 14});

    Mouse onPicker {picker};
    onPicker.click({5, 10});
    EXPECT_EQ(pianoArea.range().location, 0);
    onPicker.press({10, 10});
    // 52 pixels on the picker are 14 white keys, or two octaves.
    onPicker.move({10 + 13 * 4, 10});
    onPicker.release({10 + 13 * 4, 10});
    EXPECT_EQ(pianoArea.range().location, 14);
    EXPECT_EQ(heard(), "");
}

TEST_F(Piano, snapsItsWindowToWholeKeysAndThreeHeights)
{
    // The rows build on each other, as the height depends on the one before: 154 is still 111 when
    // coming from 111, while 144 stays 188 when coming from 188. Widths go by whole keys: 599 to
    // 626 is one key of 27.
    const std::pair<QSize, QSize> steps[] {
        {{100, 154}, {486, 111}},
        {{506, 111}, {512, 111}},
        {{5000, 20}, {1005, 111}},
        {{610, 155}, {599, 188}},
        {{613, 144}, {626, 188}},
        {{613, 261}, {626, 188}},
        {{613, 262}, {788, 324}},
        {{900, 251}, {896, 324}},
        {{900, 50}, {896, 188}},
        {{486, 143}, {486, 111}},
    };
    for (const auto& [asked, taken] : steps) {
        static_cast<JxTexturedWindow&>(window).resizeForUser(asked);
        EXPECT_EQ(window.size(), taken) << asked.width() << " by " << asked.height();
        EXPECT_EQ(picker.keyRange(), pianoArea.range());
    }
}

TEST_F(Piano, keepsItsLeftmostKeyWhenTheCornerIsDragged)
{
    Mouse corner {window};
    corner.press({480, 105});
    // The corner moves by 120 and 85, which asks for 606 by 196 and snaps to 599 by 188.
    corner.move({600, 190});
    corner.release({600, 190});
    EXPECT_EQ(window.size(), QSize(599, 188));
    EXPECT_EQ(picker.keyRange(), WhiteKeyRange({28, 21}));
    EXPECT_EQ(heard(), "");
}

}  // namespace
