/*
 * Checks menus that mark one item as chosen across nested submenus, the title prefixes of WsMenu,
 * and the pop-up button that shows a menu's selection. The fixture builds one menu tree whose
 * items append their tag to a list, so a test can tell which actions ran apart from which item is
 * marked. Marks and the indicator item at the top change through setSelectedItem; triggering an
 * item there only runs its action. The pop-up tests build their own menus and hand them to the
 * button.
 */
#include <gtest/gtest.h>

#include "corvina/Offered/UI/WsMenu.h"
#include "corvina/Source/UI/Menus/WsPopUpButton.h"
#include "corvina/Source/UI/Menus/WsRadioMenu.h"
#include "platform/testing/Screen.h"

namespace {

// None, Output > (1-2, 3-4), Bus > (Bus 1, Group > (Bus 2)).
class Menus : public testing::Test {
protected:
    Menus()
    {
        const auto chosen = [this](QAction* item) { tags << item->data().toInt(); };
        addMenuItem(menu, "No Output", -1, chosen);
        menu.addSeparator();
        for (const auto* title : { "Output", "Bus" })
            addMenuItem(menu, title)->setMenu(new WsRadioMenu(title, &menu));
        // Position 2, after the first item and the separator. The indicator copy is not in
        // items(), although it is the first of actions().
        output = qobject_cast<WsRadioMenu*>(menu.items()[2]->menu());
        bus = qobject_cast<WsRadioMenu*>(menu.items()[3]->menu());
        addMenuItem(*output, "1-2", 0, chosen);
        addMenuItem(*output, "3-4", 1, chosen);
        addMenuItem(*bus, "Drums & Bass", 1000, chosen);
        // A plain QMenu on purpose of the tree: the marks have to pass through it as well,
        // although it is no radio menu.
        group = new QMenu("Group", bus);
        addMenuItem(*bus, "Group")->setMenu(group);
        addMenuItem(*group, "Bus 2", 1001, chosen);
    }

    // Where marks are, by titles: "Bus-, Group-, Bus 2+".
    static QString marks(const QMenu& menu)
    {
        // For a radio menu items() is used, so that the indicator copy does not add a mark of its
        // own. A checked item gets a plus, and an icon, which shows that the choice lies deeper, a
        // minus.
        const auto* radioMenu = qobject_cast<const WsRadioMenu*>(&menu);
        QStringList found;
        for (const auto* item : radioMenu ? radioMenu->items() : menu.actions()) {
            if (item->isChecked())
                found << item->text() + '+';
            if (!item->icon().isNull())
                found << item->text() + '-';
            if (item->menu() && !marks(*item->menu()).isEmpty())
                found << marks(*item->menu());
        }
        return found.join(", ");
    }
    QString indicator() const
    {
        const auto* item = menu.actions().first();
        return item->isVisible() ? item->text() : QString("hidden");
    }

    WsRadioMenu menu { "Output" };
    WsRadioMenu* output;
    WsRadioMenu* bus;
    QMenu* group;
    QList<int> tags;
};

TEST_F(Menus, oneItemIsTheChosenOne)
{
    // The steps run on one menu, so each also proves that the marks of the step before are gone.
    // An item at the top level needs no indicator. Tag 7 finds no item, and selecting null clears
    // everything. The ampersand is doubled because Qt takes a single one as the sign of a shortcut
    // letter.
    struct Step {
        int tag;
        QString marks;
        QString indicator;
    };
    const Step steps[] = {
        { -1, "No Output+", "hidden" },
        { 1, "Output-, 3-4+", "3-4" },
        { 1001, "Bus-, Group-, Bus 2+", "Bus 2" },
        { 1000, "Bus-, Drums && Bass+", "Drums && Bass" },
        { 0, "Output-, 1-2+", "1-2" },
        { 7, "", "hidden" },    // there is none
    };
    for (const auto& [tag, marks, indicator] : steps) {
        auto* item = menuItemWithTag(menu, tag);
        menu.setSelectedItem(item);
        EXPECT_EQ(menu.selectedItem(), item);
        EXPECT_EQ(this->marks(menu), marks) << tag;
        EXPECT_EQ(this->indicator(), indicator) << tag;
    }
}

TEST_F(Menus, theUsersClickLeavesTheMarkToTheProgram)
{
    // Qt toggles a checkable action when it is triggered, so both a click on the marked item and
    // one on another must leave the mark where the program set it.
    menu.setSelectedItem(menuItemWithTag(menu, 1));
    menuItemWithTag(menu, 1)->trigger();
    menuItemWithTag(menu, 0)->trigger();
    EXPECT_EQ(marks(menu), "Output-, 3-4+");
    menu.actions().first()->trigger();  // the copy at the top
    // The last 1 comes from the copy, which runs the action of the item it stands for.
    EXPECT_EQ(tags, (QList<int> { 1, 0, 1 }));
    EXPECT_EQ(indicator(), "3-4");

    menu.setShowsIndicatorItem(false);
    EXPECT_EQ(indicator(), "hidden");
}

TEST_F(Menus, aDeletedItemIsForgotten)
{
    menu.setSelectedItem(menuItemWithTag(menu, 1001));
    delete menuItemWithTag(menu, 1001);
    EXPECT_EQ(menu.selectedItem(), nullptr);
    EXPECT_EQ(marks(menu), "");
    EXPECT_EQ(indicator(), "hidden");
    // The indicator has no item behind it any more, and triggering it must still be harmless.
    menu.actions().first()->trigger();
}

TEST_F(Menus, titlesSayMoreThanTheirText)
{
    WsMenu titles;
    // One leading character is taken off: a minus disables, an exclamation mark hides, and the
    // rest is plain text, so "-!" is a disabled "!". A minus alone is a separator.
    for (const auto* title : { "Piano", "-", "-Offline", "!Multiple Selected", "-!", "!-", "--", "!" })
        titles.addItemWithTitle(title, [this](QAction*) { tags << 0; });
    QStringList seen;
    for (auto* item : titles.actions()) {
        item->trigger();
        seen << (item->isSeparator() ? "separator" : item->text())
                + (item->isVisible() ? item->isEnabled() ? "" : " disabled" : " hidden");
    }
    EXPECT_EQ(seen, (QStringList { "Piano", "separator", "Offline disabled", "Multiple Selected hidden", "! disabled",
                        "- hidden", "- disabled", " hidden" }));
    // Every item was triggered, but only Piano was both visible and enabled, so only its action
    // ran.
    EXPECT_EQ(tags.size(), 1);
}

TEST_F(Menus, aPopUpButtonShowsWhatIsSelected)
{
    WsPopUpButton button;
    auto* channels = new WsRadioMenu;
    for (const int tag : { 1, 2, 3 })
        addMenuItem(*channels, QString("Channel %1").arg(tag), tag, [&button](QAction* item) {
            EXPECT_EQ(button.selectedItem(), item) << "selected before its action runs";
            // Selecting from within the action has to win over the choice that led to it, so the
            // button must not set its own selection again afterwards.
            if (item->data() == 3)
                button.selectItem(menuItemWithTag(*button.menu(), 1));  // refused
        });
    channels->setSelectedItem(menuItemWithTag(*channels, 2));
    // The button owns the menu from here on; the raw pointer stays valid only as long as the
    // button keeps it.
    button.setMenu(std::unique_ptr<QMenu>(channels));
    EXPECT_EQ(button.text(), "Channel 2");

    showOnScreen(button);
    for (const int downs : { 1, 3 }) {
        Mouse { button }.press(button.rect().center());
        ASSERT_TRUE(becomesVisible(*button.menu()));
        for (int i = 0; i < downs; ++i)
            QTest::keyClick(button.menu(), Qt::Key_Down);
        QTest::keyClick(button.menu(), Qt::Key_Return);
        EXPECT_EQ(button.text(), "Channel 1");
    }
    EXPECT_EQ(channels->selectedItem()->data(), 1);
}

TEST_F(Menus, aPopUpButtonShowsAnItemThatIsChosenForTheSecondTime)
{
    WsPopUpButton button;
    auto* channels = new WsRadioMenu;
    for (const int tag : { 1, 2 })
        addMenuItem(*channels, QString("Channel %1").arg(tag), tag,
            [channels](QAction* item) { channels->setSelectedItem(item); });
    button.setMenu(std::unique_ptr<QMenu>(channels));
    // Each tag comes up twice, so an item must also update the text when it was chosen before,
    // even though its own action sets the menu's selection.
    for (const int tag : { 2, 1, 2, 1 }) {
        menuItemWithTag(*channels, tag)->trigger();
        EXPECT_EQ(button.text(), QString("Channel %1").arg(tag));
    }
}

}  // namespace
