/*
 * Checks the menus from which a colour is chosen, and the pop-up button that shows them. The first
 * tests build menus and chips directly and compare tags, names and pixels. The later ones drive a
 * real pop-up with mouse and keys. There a colour goes two ways: a choice in the menu or the
 * colour panel is reported by the signal taken, while showColor() only updates what is displayed.
 * The panel is shared by the pop-ups of a window, so the last test steps depend on which of them
 * is visible.
 */
#include <gtest/gtest.h>

#include <QAccessible>
#include <QColorDialog>
#include <QSignalSpy>

#include "corvina/Source/Foundation/WsColorSource.h"
#include "corvina/Source/UI/Menus/ColorMenus.h"
#include "corvina/Source/UI/Menus/MenuItems.h"
#include "corvina/Source/UI/Menus/WsColorPopUp.h"
#include "platform/base/Log.h"
#include "platform/testing/Screen.h"
#include "platform/ui/accessibleValue.h"

namespace {

// The tags of the last items, with -1 for a separator.
QList<int> lastTags(const QMenu& menu, int count)
{
    // The menu must have at least as many items as are asked for, because last() does not shorten
    // the count.
    QList<int> tags;
    for (const auto* item : menu.actions().last(count))
        tags << (item->isSeparator() ? -1 : item->data().toInt());
    return tags;
}

TEST(ColorMenus, showACustomColourAboveDefault)
{
    const auto presets = WsColorSource::menuColorsForType(0);
    const int last = int(presets.size()) - 1;
    // A preset needs no item of its own, so the tail is the last preset, a separator and the two
    // fixed items. A colour outside the list adds an item tagged 255 and another separator, which
    // makes six.
    EXPECT_EQ(lastTags(*colorMenuWithCustomColorForType(presets[1], 0), 4), QList({last, -1, 511, 256}));
    EXPECT_EQ(lastTags(*colorMenuWithCustomColorForType(QColor(1, 2, 3), 0), 6), QList({last, -1, 255, -1, 511, 256}));
}

TEST(ColorMenus, haveADefaultColourWithoutAList)
{
    // Captures what is logged when a type has no list.
    const LogCapture log;
    EXPECT_TRUE(WsColorSource::defaultColorForType(3).isValid());
    EXPECT_EQ(WsColorSource::objectColorFrom({}), WsColorSource::defaultColorForType(WsColorSource::objectColors));
    EXPECT_EQ(WsColorSource::objectColorFrom(QColor(1, 2, 3)), QColor(1, 2, 3));
    // The list of this type holds just one invalid colour, which becomes the first separator. The
    // second is the one before the fixed items.
    EXPECT_EQ(lastTags(*colorMenuForType(3), 4), QList({-1, -1, 511, 256}));
}

TEST(ColorMenus, tellScreenReadersTheNamesOfColours)
{
    // The second red has a hue of about 355 degrees, so red has to be found at both ends of the
    // colour circle. The grey has a bluish hue, but only 5% saturation.
    const std::pair<QColor, const char*> cases[] {{QColor(95, 180, 238), "blue"}, {QColor(30, 60, 110), "dark blue"},
        {QColor(255, 200, 210), "light pink"}, {Qt::red, "red"}, {QColor(255, 0, 20), "red"}, {Qt::black, "black"},
        {QColor(110, 112, 116), "grey"}};
    for (const auto& [color, name] : cases)
        EXPECT_EQ(colorName(color), name);
}

TEST(ColorMenus, shadeOnlyTheChipsOfChannels)
{
    const QColor color(40, 100, 160);
    const auto flat = colorChipWithColorForType(color, 0).image();
    const auto shaded = colorChipWithColorForType(color, 1).image();
    EXPECT_EQ(flat.size(), QSize(41, 9));
    // The middle has the colour itself, the row next to the edge 80% of it and the edge 40%: 100
    // becomes 80 and 40.
    EXPECT_EQ(flat.pixelColor(20, 4), color);
    EXPECT_EQ(flat.pixelColor(20, 1), QColor(32, 80, 128));
    EXPECT_EQ(flat.pixelColor(20, 0), QColor(16, 40, 64));
    EXPECT_GT(shaded.pixelColor(20, 1).value(), shaded.pixelColor(20, 7).value() + 20);
}

TEST(ColorPopUps, takePresetsTheDefaultAndColoursOfThePanel)
{
    QWidget window;
    WsColorPopUp popUp(WsColorSource::labelColors, &window);
    QList<QColor> taken;
    QObject::connect(&popUp, &WsColorPopUp::taken, [&](const QColor& color) { taken << color; });
    showOnScreen(window);
    // Opens the menu by mouse and picks by keyboard. A failed assertion leaves only this lambda,
    // not the test.
    const auto choose = [&](int tag) {
        Mouse {popUp}.click(popUp.rect().center());
        auto* menu = popUp.menu();
        ASSERT_TRUE(becomesVisible(*menu));
        menu->setActiveAction(menuItemWithTag(*menu, tag));
        QTest::keyClick(menu, Qt::Key_Return);
    };
    choose(1);
    choose(WsColorSource::defaultTag);
    // The default is itself preset 18 of this list, so that item is selected and not the one with
    // the default's tag.
    EXPECT_EQ(popUp.selectedItem()->data(), 18);
    EXPECT_TRUE(isUpToDate(window));

    const auto value = [&] { return QAccessible::queryAccessibleInterface(&popUp)->text(QAccessible::Value); };
    EXPECT_EQ(value(), "white") << "for screen readers";
    popUp.showColor({});
    EXPECT_EQ(value(), "Multiple Selected");
    popUp.showColor(WsColorSource::defaultColorForType(WsColorSource::labelColors));

    choose(WsColorSource::customizeTag);
    // Opening the panel is not yet a choice. Only a change of its colour selects the custom item.
    EXPECT_EQ(popUp.selectedItem()->data(), 18);
    auto* panel = window.findChild<QColorDialog*>();
    ASSERT_TRUE(panel);
    panel->setCurrentColor(QColor(1, 2, 3));
    EXPECT_EQ(popUp.selectedItem()->data(), int(WsColorSource::customColorTag));
    popUp.showColor(QColor(4, 5, 6));
    EXPECT_EQ(panel->currentColor(), QColor(4, 5, 6));
    popUp.showColor(QColor(1, 2, 3));
    EXPECT_EQ(panel->currentColor(), QColor(1, 2, 3)) << "after redo";
    const auto presets = WsColorSource::menuColorsForType(WsColorSource::labelColors);
    // Three choices were made. The colours given to showColor() are missing here, although the
    // panel followed them.
    EXPECT_EQ(taken, QList({presets[1], presets[18], QColor(1, 2, 3)}));

    // The user selects another control, whose inspector takes the place of this one.
    popUp.hide();
    WsColorPopUp next(WsColorSource::labelColors, &window);
    next.showColor(QColor(7, 8, 9));
    next.show();
    settle();
    EXPECT_EQ(panel->currentColor(), QColor(7, 8, 9));
    QSignalSpy takenByNext(&next, &WsColorPopUp::taken);
    // The panel now belongs to the visible pop-up, so the hidden one must not report this colour
    // as a fourth.
    panel->setCurrentColor(QColor(3, 2, 1));
    EXPECT_EQ(takenByNext.count(), 1);
    EXPECT_EQ(taken.size(), 3);
}

TEST(ColorPopUps, keepTheirOpenMenuUntilItIsClosedWhenTheColorChanges)
{
    QWidget window;
    WsColorPopUp popUp(WsColorSource::labelColors, &window);
    showOnScreen(window);
    Mouse {popUp}.click(popUp.rect().center());
    // Becomes null when the menu is deleted, which tells a closed menu from a deleted one.
    const QPointer<QMenu> open = popUp.menu();
    ASSERT_TRUE(becomesVisible(*open));
    popUp.showColor(QColor(1, 2, 3));
    settle();
    ASSERT_TRUE(open && open->isVisible()) << "or else the next click would go to what is below";
    // It stays on screen but takes no more choices.
    EXPECT_FALSE(open->isEnabled());
    open->close();
    settle();
    EXPECT_FALSE(open);
    EXPECT_FALSE(popUp.isDown());
}

}  // namespace
