/*
 * Tests how a command, given by name, finds the object that carries it out. The search begins at
 * the focused widget and goes on through owners, window, controller and document to the
 * application; the first object with a slot of that name gets it. The classes here append what
 * they do to one shared list, which the tests compare and empty with take. Menus, shortcuts and
 * tool bars are checked on top of this, with validation and with text that is still being typed.
 */
#include <gtest/gtest.h>

#include <QAction>
#include <QCheckBox>
#include <QLineEdit>
#include <QMenu>
#include <QMenuBar>
#include <QToolBar>
#include <QVBoxLayout>

#include "platform/testing/Screen.h"
#include "platform/ui/Commands.h"
#include "platform/ui/Form.h"
#include "platform/ui/TextField.h"
#include "platform/ui/ToolBar.h"
#include "platform/ui/tests/DocumentWithWindow.h"

namespace {

// Shared by the receivers of a test, so its order also tells which of them acted first.
QStringList carriedOut;

class PatchList : public QObject, public CommandValidator {
    Q_OBJECT
public:
    // Besides the verdict it may change the item's text and check mark. Without a selection,
    // delete_ is refused while addPatch stays possible.
    bool validate(const QString& command, QAction& item) override
    {
        if (command == "delete_")
            item.setText(hasSelection ? "Delete Patch" : "Delete");
        item.setChecked(hasSelection);
        return hasSelection || !Commands::needsSelection(command);
    }
    bool hasSelection = true;

public slots:
    // Adds two entries, the second being the sender's name. That is why tests expect an empty
    // string after "list addPatch" when the sender is absent or has no name.
    void addPatch(QObject* sender) { carriedOut << "list addPatch" << (sender ? sender->objectName() : QString()); }
    void delete_(QObject*) { carriedOut << "list delete_"; }
    void undo(QObject*) { carriedOut << "list undo"; }
};

// Has its slot on the widget itself, without an owner or a validator, so delete_ is possible
// whenever the search gets here.
class Mixer : public QWidget {
    Q_OBJECT
public slots:
    void delete_(QObject*) { carriedOut << "mixer delete_"; }
};

class Concert : public DocumentWithWindow {
    Q_OBJECT
public slots:
    // The list has this command too. It gets here only if the search starts from a pane without
    // it.
    void addPatch(QObject*) { carriedOut << "document addPatch"; }
    void save(QObject*) { carriedOut << "document save"; }
};

class Application : public QObject {
    Q_OBJECT
public slots:
    void quit(QObject*) { carriedOut << "application quit"; }
};

// Has something to store only when the typed text has arrived.
class Archive : public QObject, public CommandValidator {
    Q_OBJECT
public:
    bool validate(const QString&, QAction&) override { return hasChanges; }
    bool hasChanges = false;

public slots:
    void store(QObject*) { carriedOut << "archive store"; }
};

struct CommandRouting : testing::Test {
    void SetUp() override
    {
        carriedOut.clear();
        auto widget = std::make_unique<QWidget>();
        window = widget.get();
        auto* layout = new QVBoxLayout(window);
        for (QWidget* pane : {list, static_cast<QWidget*>(mixer), static_cast<QWidget*>(name)}) {
            // Lets a click move the focus to a pane, which the tests of typing and tool bars need.
            pane->setFocusPolicy(Qt::StrongFocus);
            pane->setMinimumSize(100, 20);
            layout->addWidget(pane);
        }
        layout->setMenuBar(menuBar);
        // The list widget has no slots for these commands; its owner answers for it.
        Commands::setOwner(list, &patches);
        Commands::setOwner(qApp, &application);
        concert.addWindowController(std::make_unique<WindowController>(std::move(widget)));
        // Others can have a say before the controller.
        Commands::setOwner(window, &arranger);
        // The arranger has no slots of its own, so commands for the document show that the search
        // passes through it.
        Commands::setOwner(&arranger, concert.windowController());
        // The tests use the positions: 0 New Patch, 1 the separator, 2 Delete, 3 Undo, 4 the
        // submenu. The 7 comes back as the data of "Save", and "nothing" is a command without a
        // receiver.
        menu = Commands::menu("Edit",
            {
                {"New Patch", "addPatch", QKeySequence("Ctrl+N")},
                {},
                {"Delete", "delete_", QKeySequence("Ctrl+D")},
                {"Undo", "undo", QKeySequence::Undo},
                {.title = "More", .items = {{"Save", "save", {}, 7}, {"Nobody's", "nothing"}}},
            },
            window);
        menuBar->addMenu(menu);
        showOnScreen(*window);
        list->setFocus();
    }
    void TearDown() override
    {
        // The gate belongs to the program, not to the fixture, and would otherwise judge the
        // commands of the next test.
        Commands::setGate(nullptr);
        concert.close();
        // No event loop runs between tests, so objects that wait for deleteLater are deleted here,
        // before the members that they may refer to.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    QAction* item(int index) { return menu->actions()[index]; }
    // Empties the list while returning it, so that the next check sees new entries only.
    static QStringList take() { return std::exchange(carriedOut, {}); }

    Concert concert;
    PatchList patches;
    Application application;
    QObject arranger;
    // Owned by its controller after SetUp; the panes and the menu bar go with it.
    QWidget* window;
    QWidget* list = new QWidget;
    Mixer* mixer = new Mixer;
    TextField* name = new TextField;
    QMenuBar* menuBar = new QMenuBar;
    QMenu* menu;
};

TEST_F(CommandRouting, listsTheCommandsThatNobodyTakes)
{
    auto* toolBar = new QToolBar(window);
    // The second name is misspelt on purpose. It is reported along with "nothing" from the
    // submenu, whereas the application takes "quit".
    for (const char* command : {"quit", "addPtach"})
        Commands::connect(toolBar->addAction(command), command);
    mixer->setFocus();
    EXPECT_EQ(Commands::commandsThatNobodyTakes(*window), (QStringList {"addPtach", "nothing"}));
}

TEST_F(CommandRouting, beginsAtTheFocusAndEndsAtTheApplication)
{
    const struct {
        QWidget* focus;
        const char* command;
        QStringList expected;
    } cases[] = {
        {list, "addPatch", {"list addPatch", "me"}},
        {mixer, "addPatch", {"document addPatch"}},
        {list, "delete_", {"list delete_"}},
        {mixer, "delete_", {"mixer delete_"}},
        {list, "save", {"document save"}},
        {mixer, "quit", {"application quit"}},
        {list, "hide", {}},
        {list, "close", {}},
    };
    QObject me;
    me.setObjectName("me");
    for (const auto& test : cases) {
        test.focus->setFocus();
        // The result tells whether anyone took the command, so it has to be false exactly where
        // nothing was carried out.
        EXPECT_EQ(Commands::send(test.command, &me), !test.expected.isEmpty()) << test.command;
        EXPECT_EQ(take(), test.expected) << test.command;
    }
    EXPECT_TRUE(list->isVisible());
}

TEST_F(CommandRouting, goesOnFromPanelsToTheMainWindow)
{
    // Has no parent, so nothing but the search itself leads from it to the main window.
    QWidget panel;
    QLineEdit field(&panel);
    showOnScreen(panel);
    field.setFocus();
    EXPECT_TRUE(Commands::send("save"));
    panel.close();
    EXPECT_TRUE(Commands::send("save"));
    EXPECT_EQ(take(), (QStringList {"document save", "document save"}));
}

TEST_F(CommandRouting, leavesOutAClosedMainWindowWhoseAlertIsStillOpen)
{
    QWidget alert(window, Qt::Dialog);
    alert.setFocusPolicy(Qt::StrongFocus);
    showOnScreen(alert);
    alert.setFocus();
    EXPECT_TRUE(Commands::receiverOf("save"));
    // The alert keeps the focus, but the document of a hidden window must no longer be offered the
    // command.
    window->hide();
    EXPECT_FALSE(Commands::receiverOf("save"));
}

TEST_F(CommandRouting, hasItsKeysInAllWindowsThatDoNotBlockTheMainWindow)
{
    for (const bool isModal : {false, true}) {
        QWidget other;
        QLineEdit field(&other);
        // Gives this window a receiver with a selection as well, which makes the refusal of Ctrl+D
        // below meaningful.
        Commands::setOwner(&other, &patches);
        other.setWindowModality(isModal ? Qt::ApplicationModal : Qt::NonModal);
        showOnScreen(other);
        field.setFocus();
        const auto press = [&](Qt::Key key) {
            QTest::keyClick(other.windowHandle(), key, Qt::ControlModifier);
            return take();
        };
        EXPECT_EQ(press(Qt::Key_N), isModal ? QStringList() : QStringList({"list addPatch", ""}));
        // The field's own undo comes first: while it is empty the key goes on to the program, and
        // after a typed letter it takes back that letter, in a modal window too.
        EXPECT_EQ(press(Qt::Key_Z), isModal ? QStringList() : QStringList("list undo"))
            << "the field has nothing to undo";
        EXPECT_EQ(press(Qt::Key_D), QStringList()) << "what is selected in the other window is none of the program's";
        QTest::keyClick(other.windowHandle(), Qt::Key_X);
        EXPECT_EQ(press(Qt::Key_Z), QStringList());
        EXPECT_EQ(field.text(), "");
    }
}

TEST_F(CommandRouting, hasTheKeysOfTheMainWindowThatWasUsedLast)
{
    Concert secondConcert;
    auto* second = new QWidget;
    secondConcert.addWindowController(std::make_unique<WindowController>(std::unique_ptr<QWidget>(second)));
    // The same key stands for another command in this menu, so the command carried out shows whose
    // menu was used.
    Commands::menu("Edit", {{"Save", "save", QKeySequence("Ctrl+N")}}, second);
    QWidget other;
    const auto pressBeside = [&](QWidget& main) {
        showOnScreen(main);
        main.setFocus();
        showOnScreen(other);
        QTest::keyClick(other.windowHandle(), Qt::Key_N, Qt::ControlModifier);
        return take();
    };
    EXPECT_EQ(pressBeside(*window), QStringList("document addPatch"));
    EXPECT_EQ(pressBeside(*second), QStringList("document save"));
    // Back to the first window, to show that the last use decides and not the order of creation.
    EXPECT_EQ(pressBeside(*window), QStringList("document addPatch"));
    secondConcert.close();
}

TEST_F(CommandRouting, goesToTheMainWindowInFrontAlsoIfOnlyItsMenuBarHasTheFocus)
{
    // Takes the focus from the list, so that this window has no focused pane when it comes to the
    // front again.
    menuBar->setFocus();
    Concert secondConcert;
    auto* second = new Mixer;
    secondConcert.addWindowController(std::make_unique<WindowController>(std::unique_ptr<QWidget>(second)));
    showOnScreen(*second);
    second->setFocus();
    EXPECT_TRUE(Commands::send("delete_"));
    EXPECT_EQ(take(), QStringList("mixer delete_"));
    showOnScreen(*window);
    // Neither the mixer in the other window nor the list, which had the focus before that window
    // was used, may get this. The document still takes "save", as it belongs to the window and not
    // to a pane.
    EXPECT_FALSE(Commands::send("delete_"));
    EXPECT_TRUE(Commands::send("save"));
    EXPECT_EQ(take(), QStringList("document save"));
    secondConcert.close();
}

TEST_F(CommandRouting, goesOnFromAnInspectorToThePaneThatItEdits)
{
    QWidget inspector(window);
    auto* box = new QCheckBox("Group", &inspector);
    // The inspector is not inside the mixer, so its parents would not lead there; this link does.
    Commands::setEditedPane(&inspector, mixer);
    inspector.show();
    box->setFocus();
    EXPECT_TRUE(Commands::send("delete_"));
    EXPECT_EQ(take(), QStringList("mixer delete_"));
}

TEST_F(CommandRouting, takesWhatWasTypedAsAStepOfItsOwnWhenTheMouseEndsTheTyping)
{
    auto* undo = concert.undoManager();
    const auto registerStep = [undo](const char* step) {
        undo->registerUndoForTarget(undo, [step] { carriedOut << step; });
    };
    QObject::connect(name, &TextField::taken, [&] { registerStep("name"); });
    name->setFocus();
    QTest::keyClick(window->windowHandle(), Qt::Key_X);
    // The press ends the typing, so the name is registered before the step of the fader, which
    // comes while the button is still down, as in a real drag.
    Mouse(*mixer).press({10, 10});
    registerStep("fader");
    Mouse(*mixer).release({10, 10});
    settle();
    // Two calls are needed for the two steps. If they shared a group, the first undo would bring
    // back the name as well.
    undo->undo();
    EXPECT_EQ(take(), QStringList("fader"));
    undo->undo();
    EXPECT_EQ(take(), QStringList("name"));
}

TEST_F(CommandRouting, asksTheGateFirst)
{
    QString waiting;
    // Returning false holds the command back, and the sender learns that it was not carried out.
    // The name is kept so that it can be sent later.
    Commands::setGate([&](const QString& command, QObject*) {
        if (command != "save")
            return true;
        waiting = command;
        return false;
    });
    EXPECT_FALSE(Commands::send("save"));
    EXPECT_TRUE(Commands::send("quit"));
    // Skips the gate, which would hold back "save" a second time.
    EXPECT_TRUE(Commands::sendUnasked(waiting));
    EXPECT_EQ(take(), (QStringList {"application quit", "document save"}));
}

TEST_F(CommandRouting, validatesMenusWhenTheyOpenAndKeepsTheirKeysAlive)
{
    patches.hasSelection = false;
    // Opening the menu asks the validators, which disable Delete and shorten its text as nothing
    // is selected.
    menu->popup({0, 0});
    EXPECT_TRUE(item(0)->isEnabled());
    EXPECT_FALSE(item(2)->isEnabled());
    EXPECT_EQ(item(2)->text(), "Delete");
    auto* more = item(4)->menu();
    // A submenu is validated when it opens itself.
    more->popup({0, 0});
    EXPECT_TRUE(more->actions()[0]->isEnabled());
    EXPECT_EQ(more->actions()[0]->data(), 7);
    EXPECT_FALSE(more->actions()[1]->isEnabled());
    more->close();
    menu->close();
    settle();

    const auto press = [&](Qt::Key key) {
        QTest::keyClick(window->windowHandle(), key, Qt::ControlModifier);
        return take();
    };
    EXPECT_EQ(press(Qt::Key_D), QStringList()) << "still without a selection";
    patches.hasSelection = true;
    // The item was disabled when the menu was last open. The key has to ask again, or it would
    // stay dead until the next opening.
    EXPECT_EQ(press(Qt::Key_D), QStringList {"list delete_"});
    menuBar->hide();
    EXPECT_EQ(press(Qt::Key_D), QStringList {"list delete_"}) << "without a menu bar";
}

TEST_F(CommandRouting, isNotLedAstrayByAMenuOpenedByKey)
{
    // Unlike after a visit to another window, the list that had the focus just before still
    // counts.
    menuBar->setFocus();
    EXPECT_TRUE(Commands::send("delete_"));
    EXPECT_EQ(take(), QStringList {"list delete_"});
}

TEST_F(CommandRouting, leavesEditingCommandsToTheTextFieldAndTakesItsTextBeforeOthers)
{
    // The owner has delete_ and undo too, so the field has to win against its own owner.
    Commands::setOwner(name, &patches);
    name->showText("Piano");
    QObject::connect(name, &TextField::taken, [](const QString& text) { carriedOut << "taken " + text; });
    name->setFocus();
    name->selectAll();
    EXPECT_TRUE(Commands::send("delete_"));
    EXPECT_EQ(name->text(), "");
    QTest::keyClick(window->windowHandle(), Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(name->text(), "Piano");
    EXPECT_EQ(take(), QStringList());
    // Undo has brought back the selection with the text, so the letter replaces "Piano" and "x" is
    // taken.
    QTest::keyClick(window->windowHandle(), Qt::Key_X);
    // No editing command, so the field first hands over its text and then lets the command pass.
    Commands::send("addPatch");
    EXPECT_EQ(take(), (QStringList {"taken x", "list addPatch", ""}));
    EXPECT_TRUE(name->hasFocus());
    QTest::keyClick(window->windowHandle(), Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(take(), QStringList {"list undo"}) << "the field has nothing left to take back";
}

TEST_F(CommandRouting, takesTypedTextBeforeItAsksWhetherACommandIsPossible)
{
    Archive archive;
    // The search goes on to the owner of the application, its last station here.
    Commands::setOwner(&application, &archive);
    QObject::connect(name, &TextField::taken, [&] { archive.hasChanges = true; });
    auto* file = Commands::menu("File", {{"Store", "store", QKeySequence("Ctrl+S")}}, window);
    // Makes storing impossible again and leaves a letter in the field that has not been taken yet.
    // Both the key and the opening of the menu must take it before they ask the archive, or the
    // command would be refused.
    const auto type = [&] {
        archive.hasChanges = false;
        name->setFocus();
        QTest::keyClick(window->windowHandle(), Qt::Key_X);
    };
    type();
    QTest::keyClick(window->windowHandle(), Qt::Key_S, Qt::ControlModifier);
    EXPECT_EQ(take(), QStringList("archive store"));
    type();
    file->popup({0, 0});
    EXPECT_TRUE(file->actions().first()->isEnabled());
    file->close();
}

TEST_F(CommandRouting, validatesToolBarsAfterWhatTheUserDoes)
{
    // The default set gives the order, so the actions are 0 add, 1 the space and 2 delete_. An
    // item without an "action" uses its identifier as the command.
    const QVariantMap description {
        {"default set", QVariantList {"add", "NSToolbarFlexibleSpaceItemIdentifier", "delete_"}},
        {"toolbar array",
            QVariantList {
                QVariantMap {{"identifier", "add"}, {"label", "Add"}, {"help", "Add a patch"}, {"image", "plus"},
                    {"action", "addPatch"}},
                QVariantMap {{"identifier", "delete_"}, {"image", "action"}, {"imageAlt", "plus"}},
            }},
    };
    ToolBar toolBar("Main", description, window);
    window->layout()->addWidget(&toolBar);
    settle();
    auto* add = toolBar.actions()[0];
    auto* remove = toolBar.actions()[2];
    EXPECT_EQ(add->toolTip(), "Add a patch");
    EXPECT_EQ(add->icon().actualSize({11, 11}), QSize(11, 11));
    EXPECT_TRUE(remove->isEnabled());
    // The check mark comes from the validator of the list, which has the focus.
    EXPECT_TRUE(remove->isChecked());

    patches.hasSelection = false;
    Commands::validateToolBars();
    // The validation may come later than the call, so the test waits before it looks.
    settle();
    EXPECT_FALSE(remove->isEnabled());
    // No call to validateToolBars here: the click itself has to lead to it.
    Mouse {*mixer}.click({5, 5});
    settle();
    EXPECT_TRUE(remove->isEnabled()) << "the mixer has the focus now";
    Mouse {*toolBar.widgetForAction(add)}.click({5, 5});
    // The mixer still has the focus after the click on the tool bar; had the list got it, "list
    // addPatch" would stand here.
    EXPECT_EQ(take(), QStringList {"document addPatch"});
}

TEST_F(CommandRouting, disablesTheToolBarOfAMainWindowBehindAnother)
{
    ToolBar toolBar("Main",
        {{"default set", QVariantList {"save"}},
            {"toolbar array", QVariantList {QVariantMap {{"identifier", "save"}, {"image", "plus"}}}}},
        window);
    window->layout()->addWidget(&toolBar);
    const auto* save = toolBar.actions()[0];
    Concert secondConcert;
    auto* second = new QLineEdit;
    secondConcert.addWindowController(std::make_unique<WindowController>(std::unique_ptr<QWidget>(second)));
    showOnScreen(*second);
    second->setFocus();
    settle();
    // The tool bar belongs to the window behind, so it must not offer commands that would now go
    // to the document in front.
    EXPECT_FALSE(save->isEnabled());
    secondConcert.close();
    showOnScreen(*window);
    settle();
    EXPECT_TRUE(save->isEnabled());
}

TEST_F(CommandRouting, tellsTheSegmentsOfAToolBarApart)
{
    // Two segments share a label, so the label cannot tell them apart. A segment without a tag
    // gets its index, 0 and 1, and the last one its own 7 instead of 2.
    const QVariantMap back {{"label", "Back"}}, end {{"label", "End"}, {"tag", 7}};
    const QVariantMap steps {{"identifier", "addPatch"}, {"segments", QVariantList {back, back, end}}};
    const ToolBar toolBar("Main", {{"default set", QVariantList {"addPatch"}}, {"toolbar array", QVariantList {steps}}});
    QVariantList tags;
    for (const auto* item : toolBar.actions())
        tags.append(item->data());
    EXPECT_EQ(tags, (QVariantList {0, 1, 7}));
    toolBar.actions()[2]->trigger();
    EXPECT_EQ(take().value(0), "list addPatch");
}

}  // namespace

#include "CommandRouting.moc"
