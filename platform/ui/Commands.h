// Commands are requested by name from menus, shortcuts, tool bars and mapped controls. A command is a slot of the
// object that executes it. It is sent to the first object that has such a slot, starting at the focused widget. Main
// thread only.
//
//     class PatchListController : public QObject, public CommandValidator {
//     public slots:
//         void addPatch(QObject* sender);
//     public:
//         bool validate(const QString& command, QAction& item) override;
//     };
//     Commands::setOwner(patchList, patchListController);
//     window->menuBar()->addMenu(Commands::menu(tr("Edit"), {
//         {tr("New Patch"), "addPatch", QKeySequence("Ctrl+N")},
//         {},
//         {tr("Undo"), "undo", QKeySequence::Undo},
//     }, window));
//     Commands::send("addPatch");
#pragma once

#include <QKeySequence>
#include <QStringList>
#include <QVariant>
#include <functional>
#include <vector>

class QAction;
class QMenu;
class QToolBar;
class QWidget;

// Implemented by objects with commands: returns whether a command is currently enabled. May also set the item's text,
// icon and check mark.
class CommandValidator {
public:
    virtual ~CommandValidator() = default;
    virtual bool validate(const QString& command, QAction& item) = 0;
};

// A menu item; a separator if empty, a submenu if it has items. The tag becomes the QAction's data().
struct MenuItem {
    QString title = {};
    QString command = {};
    QKeySequence keys = {};
    QVariant tag = {};
    bool repeats = false;  // while its keys are held
    std::vector<MenuItem> items = {};
};

class Commands {
public:
    // Executes the command with `sender` as its argument, after committing text that the user is typing. Returns false
    // if no object has such a command or the gate blocks it.
    static bool send(const QString& command, QObject* sender = nullptr);

    // `owner` receives the commands that `object` does not implement, as a controller does for its pane.
    // WindowController is the owner of its window, and its document comes next.
    static void setOwner(QObject* object, QObject* owner);
    // Commands that nothing in the inspector implements go to the pane whose selection it edits: after clicking a check
    // box, the user can still copy what is selected in the pane.
    static void setEditedPane(QWidget* inspector, QWidget* pane);
    // Returns the object that would currently receive the command, or null. Search order: the last focused widget and
    // its parents, each followed by its owners; then the main window in the same way; then the application.
    static QObject* receiverOf(const QString& command);

    // The gate is called before each command and returns whether to execute it. Send a blocked command later with
    // sendUnasked().
    static void setGate(std::function<bool(const QString& command, QObject* sender)> gate);
    static bool sendUnasked(const QString& command, QObject* sender = nullptr);

    // Creates a menu whose items are validated whenever it opens. Its shortcuts work in the whole window, even while
    // the menu bar is hidden. Those of the main window also work in other windows, except modal ones.
    static QMenu* menu(const QString& title, const std::vector<MenuItem>& items, QWidget* window);
    // Makes a QAction send a command, if that is enabled when the action is triggered.
    static void connect(QAction* item, const QString& command);
    // Enables or disables the item by asking the object that would receive its command.
    static bool validate(QAction& item);
    // For tests: the sorted commands of the window's menus and tool bars that no object implements, wherever the focus
    // is. Such items are always disabled, because the command is misspelt or its slot is missing.
    static QStringList commandsThatNobodyTakes(QWidget& window);
    // True for the commands that act on what is selected, and so are disabled without a selection: cut, copy, delete_
    // and duplicate.
    static bool needsSelection(const QString& command);

    // Validates the tool bar's items after every click, key press and focus change. Call validateToolBars() after other
    // changes.
    static void keepValidated(QToolBar* toolBar);
    static void validateToolBars();
};
