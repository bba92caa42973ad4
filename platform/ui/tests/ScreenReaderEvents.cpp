/*
 * Checks what a screen reader would say when the focus or the text cursor moves. Events made by
 * hand go through the handler that correctScreenReaderEvents() installs, and a recording handler
 * behind it collects the names that come out in one list. The fixture shows a window with a tree,
 * a table and a combo box, the two lists sharing one small model, and empties the record before
 * each test.
 */
#include "platform/ui/screenReaderEvents.h"

#include <gtest/gtest.h>

#include <QAccessible>
#include <QComboBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QStandardItemModel>
#include <QTableView>
#include <QTreeView>

#include "platform/testing/Screen.h"

namespace {

// Without a screen reader, Qt sends no events. The tests send those that Qt (6.4) would.
struct ScreenReaderEvents : testing::Test {
    static QAccessible::UpdateHandler correct()
    {
        // Runs once per process, and the order matters. The recorder is installed first, so that
        // the correcting handler has something to pass its events on to. Installing null then
        // hands back the correcting handler and detaches it from Qt, so that only events from the
        // tests reach it.
        static const auto handler = [] {
            QAccessible::installUpdateHandler([](QAccessibleEvent* event) {
                // Value changes are not recorded, so the combo box test asks the interface for its
                // texts instead.
                if (event->type() == QAccessible::Focus || event->type() == QAccessible::TextCaretMoved)
                    read << event->accessibleInterface()->text(QAccessible::Name);
            });
            correctScreenReaderEvents();
            return QAccessible::installUpdateHandler(nullptr);
        }();
        return handler;
    }
    static void send(QAccessibleEvent&& event) { correct()(&event); }

    // Static because the recorder is a plain function pointer and cannot capture the fixture.
    static inline QStringList read;

    void SetUp() override
    {
        read.clear();
        auto* set = new QStandardItem("Set");
        set->appendRow(new QStandardItem("Slow Tide"));
        set->appendRow(new QStandardItem("Warm Pad"));
        model.appendRow(set);
        model.appendRow(new QStandardItem("Encore"));
        auto* row = new QHBoxLayout(&window);
        for (auto* list : std::initializer_list<QAbstractItemView*> {&tree, &table}) {
            list->setModel(&model);
            list->setAccessibleName("List");
            row->addWidget(list);
        }
        row->addWidget(&box);
        tree.expandAll();
        showOnScreen(window);
    }

    QStandardItemModel model;
    // Declared before its child widgets, so these are destroyed first and the window does not
    // delete them as its children.
    QWidget window;
    QTreeView tree {&window};
    QTableView table {&window};
    QComboBox box {&window};
};

TEST_F(ScreenReaderEvents, ListsWithTheKeysSayTheirCurrentRow)
{
    // "Warm Pad", a nested row, then "Encore" and "Set" at the top level.
    for (const auto& row : {model.index(1, 0, model.index(0, 0)), model.index(1, 0), model.index(0, 0)}) {
        tree.setCurrentIndex(row);
        tree.setFocus();
        send({&tree, QAccessible::Focus});
        EXPECT_EQ(read.takeLast(), row.data().toString());
    }
    table.setCurrentIndex(model.index(1, 0));
    table.setFocus();
    send({&table, QAccessible::Focus});
    EXPECT_EQ(read, QStringList("Encore"));
    // Now there is no current row to read, so the name of the list itself is expected.
    model.clear();
    send({&table, QAccessible::Focus});
    EXPECT_EQ(read.last(), "List") << "without rows";
}

TEST_F(ScreenReaderEvents, ListsWithoutTheKeysAreSilent)
{
    // Takes the focus, so that neither list has it.
    QLineEdit name(&window);
    name.show();
    name.setFocus();
    for (auto* list : std::initializer_list<QAbstractItemView*> {&tree, &table}) {
        QAccessibleEvent event(list, QAccessible::Focus);
        // The event is about a child of the list this time, not the list itself.
        event.setChild(1);
        correct()(&event);
    }
    EXPECT_EQ(read, QStringList());
}

TEST_F(ScreenReaderEvents, HiddenFieldsAreSilent)
{
    QLineEdit field(&window);
    field.setAccessibleName("Beats");
    // A child added to a window that is already shown stays hidden until show().
    send(QAccessibleTextCursorEvent(&field, 1));
    EXPECT_EQ(read, QStringList());
    field.show();
    send(QAccessibleTextCursorEvent(&field, 1));
    EXPECT_EQ(read, QStringList("Beats"));
}

// Screen readers read the label, or else the name, and then the description.
TEST_F(ScreenReaderEvents, PopUpsSayBothWhatTheyAreAndTheirValue)
{
    box.addItems({"Keyboard 1", "Keyboard 2"});
    box.setAccessibleName("MIDI Input");
    box.setToolTip("Where notes come from");
    box.setFocus();
    const auto* shown = QAccessible::queryAccessibleInterface(&box);
    send({&box, QAccessible::Focus});
    EXPECT_EQ(shown->text(QAccessible::Name), "Keyboard 1");
    EXPECT_EQ(shown->text(QAccessible::Description), "MIDI Input, Where notes come from");
    QLabel label("MIDI Input:", &window);
    // The label is now read in place of the name, so the value has to move to the description.
    label.setBuddy(&box);
    send({&box, QAccessible::Focus});
    EXPECT_EQ(shown->text(QAccessible::Description), "Keyboard 1, Where notes come from");
    box.setCurrentIndex(1);
    send(QAccessibleValueChangeEvent(&box, "Keyboard 2"));
    // The description may follow a little later, so it is polled.
    EXPECT_TRUE(
        eventually([&] { return shown->text(QAccessible::Description) == "Keyboard 2, Where notes come from"; }));
}

}  // namespace
