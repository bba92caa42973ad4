// Commands: what menus, keys, tool bars and mapped controls ask for by name. A command is a slot of the object that can
// carry it out, and goes to the first one that has it, beginning where the user works. Main thread only.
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

// An object that has commands says here whether one is enabled just now. It may also set the item's text, picture and
// check mark.
class CommandValidator {
public:
    virtual ~CommandValidator() = default;
    virtual bool validate(const QString& command, QAction& item) = 0;
};

// A line of a menu; a separator when it is empty, a submenu when it has items. The tag is the action's data().
struct MenuItem {
    QString title = {};
    QString command = {};
    QKeySequence keys = {};
    QVariant tag = {};
    std::vector<MenuItem> items = {};
};

class Commands {
public:
    // Has the command carried out; `sender` is handed to it. What the user is typing is taken first. False when nobody
    // has such a command, or when the gate holds it back.
    static bool send(const QString& command, QObject* sender = nullptr);

    // Receives the commands that `object` does not have: a controller those of its pane. WindowController does this for
    // its window, and its document comes after it.
    static void setOwner(QObject* object, QObject* owner);
    // Commands that nothing in the inspector takes are for the pane whose selection it edits: after a tick in a check box
    // the user can still copy what is selected there.
    static void setEditedPane(QWidget* inspector, QWidget* pane);
    // The object that gets the command now, or null: the widget that last had the focus and its parents, each followed
    // by its owners, then the main window in the same way, then the application.
    static QObject* receiverOf(const QString& command);

    // Is asked before each command and answers whether it may pass. One that it holds back can be sent later, with
    // sendUnasked().
    static void setGate(std::function<bool(const QString& command, QObject* sender)> gate);
    static bool sendUnasked(const QString& command, QObject* sender = nullptr);

    // A menu whose items are validated whenever it opens. Its keys work in the whole window, also while the menu bar is
    // hidden.
    static QMenu* menu(const QString& title, const std::vector<MenuItem>& items, QWidget* window);
    // Makes any action send a command, provided that it is enabled at that moment.
    static void connect(QAction* item, const QString& command);
    // Asks the object that would get the item's command, and enables the item accordingly.
    static bool validate(QAction& item);
    // The commands of the window's menus and tool bars that no object takes, wherever in the window the focus may be;
    // sorted. For tests: such an item is disabled for good, so its command is misspelt or has no slot yet.
    static QStringList commandsThatNobodyTakes(QWidget& window);
    // True for the commands that act on what is selected, and so are disabled without a selection: cut, copy, delete_
    // and duplicate.
    static bool needsSelection(const QString& command);

    // From now on the tool bar's items are validated after every click, key and change of focus, and after a call of
    // validateToolBars(), which is for changes that come from elsewhere.
    static void keepValidated(QToolBar* toolBar);
    static void validateToolBars();
};
