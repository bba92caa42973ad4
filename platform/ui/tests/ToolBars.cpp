/*
 * Tests a toolbar that is built from a map of items and a default order, with custom views
 * supplied by a callback. The fixture puts it into a visible window. The tests then check the
 * centering, the data of segment actions, the hover state around a dialog, and the customization,
 * whose result is stored in the user settings and picked up by another toolbar of the same name.
 */
#include "platform/ui/ToolBar.h"

#include <gtest/gtest.h>

#include <QAction>
#include <QDialog>
#include <QDialogButtonBox>
#include <QLabel>
#include <QListWidget>
#include <QMainWindow>
#include <QPushButton>
#include <QToolButton>

#include "platform/model/application/UserSettings.h"
#include "platform/testing/Screen.h"

namespace {

// The two lists differ on purpose. "open" is described but not in the default set, so it has no
// button until the user chooses it; "unknown" is in the set but not described, and no button is
// expected for it.
const QVariantMap description {
    {"default set",
        QStringList {"save", "step", "mode", "NSToolbarFlexibleSpaceItemIdentifier", "CenteringSpacer", "meter",
            "CenteringSpacer", "NSToolbarFlexibleSpaceItemIdentifier", "unknown"}},
    {"toolbar array",
        QVariantList {QVariantMap {{"identifier", "save"}, {"label", "Save"}},
            QVariantMap {{"identifier", "open"}, {"label", "Open"}},
            QVariantMap {{"identifier", "step"}, {"label", "Step"},
                {"segments", QVariantList {QVariantMap {{"label", "Back"}}, QVariantMap {{"label", "On"}}}}},
            QVariantMap {{"identifier", "mode"},
                {"segments", QVariantList {QVariantMap {{"label", "Edit"}}, QVariantMap {{"label", "Play"}}}}},
            QVariantMap {{"identifier", "meter"}, {"class", "Meter"}, {"paletteLabel", "Activity"}}}},
};

struct ToolBars : testing::Test {
    ToolBars()
    {
        window.addToolBar(&toolBar);
        window.resize(900, 200);
        showOnScreen(window);
    }
    // Otherwise the customization saved by one test would change the toolbar of the next.
    ~ToolBars() override { UserSettings::standard().remove("Toolbar Configuration Test"); }

    // Searches all levels, so the buttons of segments count too. Hidden ones, such as Qt's own
    // extension button while everything fits, are left out.
    QStringList buttons() const
    {
        QStringList titles;
        for (const auto* button : toolBar.findChildren<QToolButton*>())
            if (button->isVisible())
                titles.append(button->text());
        return titles;
    }

    // Gives null for every class but "Meter".
    static QWidget* makeView(const QString& className)
    {
        auto* view = className == "Meter" ? new QLabel("meter") : nullptr;
        if (view)
            view->setFixedWidth(100);
        return view;
    }

    QMainWindow window;
    // Declared after the window, so it is destroyed first and the window does not delete it.
    ToolBar toolBar {"Test", description, nullptr, makeView};
};

TEST_F(ToolBars, keepTheMeterInTheMiddle)
{
    // The two results fill up the sides to equal widths: 32 + 5 = 24 + 13 = 37, and 10 + 45 = 50 +
    // 5 = 55. The narrower spacer gets 5 in both cases.
    EXPECT_EQ(ToolBar::centeringWidths(32, 24), std::pair(5, 13));
    EXPECT_EQ(ToolBar::centeringWidths(10, 50), std::pair(45, 5));
    const auto* meter = toolBar.findChild<QLabel*>({}, Qt::FindDirectChildrenOnly);
    ASSERT_TRUE(meter);
    // The layout must be finished before positions can be compared.
    settle();
    EXPECT_NEAR(meter->geometry().center().x(), toolBar.rect().center().x(), 12);
}

TEST_F(ToolBars, tellTheSegmentThatWasClicked)
{
    const auto actions = toolBar.findChildren<QAction*>();
    const auto found = std::ranges::find_if(actions, [](const auto* action) { return action->text() == "On"; });
    ASSERT_NE(found, actions.end());
    // Segments count from 0, and "On" is the second one of "step".
    EXPECT_EQ((*found)->data(), 1);
}

TEST_F(ToolBars, showNoButtonAsPointedAtAfterADialogThoughNobodyToldItSo)
{
    auto* button = toolBar.findChild<QToolButton*>();
    // Delivers the event by hand, without moving the real pointer, and tells whether the button
    // now counts as pointed at. Asserting this first gives the later checks for false a meaning.
    const auto enter = [&] {
        QEnterEvent event({1, 1}, {1, 1}, button->mapToGlobal(QPointF(1, 1)));
        QCoreApplication::sendEvent(button, &event);
        return button->underMouse();
    };
    ASSERT_TRUE(enter());
    QDialog dialog(&window);
    // Unlike exec(), open() returns at once, so the test can go on while the dialog is shown.
    dialog.open();
    ASSERT_TRUE(becomesActive(dialog));
    EXPECT_FALSE(button->underMouse());
    dialog.close();
    QEvent activation(QEvent::WindowActivate);
    QCoreApplication::sendEvent(&window, &activation);
    ASSERT_TRUE(enter());
    // A point in the window but away from the button. No leave event is sent by hand here either.
    QTest::mouseMove(window.windowHandle(), {600, 180});
    settle();
    EXPECT_FALSE(button->underMouse());
}

TEST_F(ToolBars, showWhatTheUserChoosesAlsoTheNextTime)
{
    EXPECT_EQ(buttons(), (QStringList {"Save", "Back", "On", "Edit", "Play"}));
    toolBar.runCustomizationPalette();
    auto* palette = window.findChild<QDialog*>();
    ASSERT_TRUE(palette);
    auto& list = *palette->findChild<QListWidget*>();
    // Swaps one button for another: "Open" is ticked and "Save" is unticked.
    for (int row = 0; row < list.count(); ++row)
        if (const auto title = list.item(row)->text(); title == "Open" || title == "Save")
            list.item(row)->setCheckState(title == "Open" ? Qt::Checked : Qt::Unchecked);
    palette->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Ok)->click();
    settle();
    // The newly chosen item comes last, while the others keep their order.
    const QStringList chosen {"Back", "On", "Edit", "Play", "Open"};
    EXPECT_EQ(buttons(), chosen);
    EXPECT_TRUE(toolBar.findChild<QLabel*>({}, Qt::FindDirectChildrenOnly)) << "the meter stays";
    EXPECT_EQ(toolBar.configuration().identifiers.count("CenteringSpacer"), 2) << "in the middle";

    // Created after the change, so it can know the choice only from what was stored.
    const ToolBar next("Test", description, nullptr, makeView);
    EXPECT_EQ(next.configuration().identifiers, toolBar.configuration().identifiers);

    // Same items, other style: the first toolbar is changed, and the second must follow.
    toolBar.setConfiguration({toolBar.configuration().identifiers, ToolBar::Labels});
    settle();
    EXPECT_EQ(buttons(), chosen);
    EXPECT_EQ(next.toolButtonStyle(), Qt::ToolButtonTextOnly) << "in the other window, too";
}

}  // namespace
