#include "platform/ui/Commands.h"

#include <QAction>
#include <QApplication>
#include <QKeyEvent>
#include <QMenu>
#include <QMenuBar>
#include <QPointer>
#include <QToolBar>
#include <QWindow>
#include <algorithm>

#include "platform/model/undo/Document.h"
#include "platform/ui/TextCommands.h"
#include "platform/ui/TextField.h"
#include "platform/ui/WindowController.h"
#include "platform/ui/ignoreUndoKeys.h"

namespace {

constexpr const char* ownerProperty = "commandOwner";
constexpr const char* commandProperty = "command";
constexpr const char* worksInDialogsProperty = "worksInDialogs";  // may be set for an item with keys
constexpr const char* editedPaneProperty = "editedPane";

std::function<bool(const QString&, QObject*)> gate;

QObject* ownerOf(const QObject* object)
{
    return object->property(ownerProperty).value<QPointer<QObject>>();
}

// The document of a main window; null for other windows. There can be other owners between the window and its
// controller.
Document* documentOf(const QWidget* window)
{
    const auto* owner = window ? ownerOf(window) : nullptr;
    while (owner && !qobject_cast<const WindowController*>(owner))
        owner = ownerOf(owner);
    return owner ? static_cast<const WindowController*>(owner)->document() : nullptr;
}

bool isMainWindow(const QWidget* window) { return documentOf(window); }

// Remembers the last focused widget, and validates tool bars after user actions.
class Watcher : public QObject {
public:
    static Watcher& instance()
    {
        static QPointer<Watcher> watcher;
        if (!watcher)
            watcher = new Watcher;
        return *watcher;
    }

    // Null if the widget's window, or one below that window, has closed: an alert can briefly outlive its concert.
    QWidget* focus() const
    {
        const QWidget* widget = m_focus;
        while (widget && widget->isVisible() && widget->window()->parentWidget())
            widget = widget->window()->parentWidget();
        return widget && widget->isVisible() ? m_focus.data() : nullptr;
    }

    QWidget* mainWindow() const
    {
        if (m_mainWindow && m_mainWindow->isVisible())
            return m_mainWindow;
        const auto windows = QApplication::topLevelWidgets();
        const auto found = std::ranges::find_if(
            windows, [](const QWidget* window) { return window->isVisible() && isMainWindow(window); });
        return found == windows.end() ? nullptr : *found;
    }

    void keepValidated(QToolBar* toolBar)
    {
        m_toolBars.append(toolBar);
        validateSoon();
    }

    void validateSoon()
    {
        if (m_isValidating || m_toolBars.isEmpty())
            return;
        m_isValidating = true;
        QMetaObject::invokeMethod(this, &Watcher::validate, Qt::QueuedConnection);
    }

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override
    {
        switch (event->type()) {
        case QEvent::ShortcutOverride:
            m_isKeyRepeated = static_cast<QKeyEvent*>(event)->isAutoRepeat();
            return receiver->isWidgetType()
                && isUndoKeyForProgram(*static_cast<QKeyEvent*>(event), static_cast<QWidget*>(receiver));
        case QEvent::Shortcut:
            if (const auto* action = qobject_cast<QAction*>(receiver))
                return m_isKeyRepeated && !action->autoRepeat();
            break;
        case QEvent::WindowActivate:
            rememberWindow(qobject_cast<QWidget*>(receiver));
            validateSoon();
            break;
        case QEvent::MouseButtonRelease:
        case QEvent::KeyRelease:
        case QEvent::FocusIn:
        case QEvent::Show:
        case QEvent::Drop:
            validateSoon();
            break;
        default:
            break;
        }
        return false;
    }

private:
    Watcher() : QObject(qApp)
    {
        remember(QApplication::focusWidget());
        connect(qApp, &QApplication::focusChanged, this, [this](QWidget* before, QWidget* now) {
            endTypingByMouse(before);
            remember(now);
        });
        qApp->installEventFilter(this);
        connect(qGuiApp, &QGuiApplication::focusWindowChanged, this, &Watcher::shareKeys);
    }

    // The shortcuts of the main window also work in other windows; in modal ones only those that ask for it, such as
    // Panic. Those windows handle closing, and commands that need a selection, themselves.
    void shareKeys()
    {
        auto* window = QApplication::activeWindow();
        const auto* main = mainWindow();
        if (!window || !main || isMainWindow(window))
            return;
        for (const auto* other : QApplication::topLevelWidgets()) {
            if (other != main && isMainWindow(other)) {
                for (auto* action : other->actions())
                    window->removeAction(action);  // if two actions have the same shortcut, neither works
            }
        }
        for (auto* action : main->actions()) {
            const auto command = action->property(commandProperty).toString();
            const bool isUndo = command == "undo" || command == "redo";
            if (window->isModal() && !action->property(worksInDialogsProperty).toBool())
                continue;
            if (action->shortcut() != QKeySequence(QKeySequence::Close) && !Commands::needsSelection(command)
                && !(isUndo && ignoresUndoKeys(*window)) && !window->actions().contains(action))
                window->addAction(action);
        }
    }

    // A click elsewhere ends typing before it has any other effect. The typed text is an undo step of its own.
    static void endTypingByMouse(const QWidget* field)
    {
        auto* document = takesTyping(field) && QGuiApplication::mouseButtons() ? documentOf(instance().mainWindow()) : nullptr;
        if (auto* undoManager = document ? document->undoManager() : nullptr)
            undoManager->endAction();
    }

    void remember(QWidget* focus)
    {
        // A menu that is opened by key takes the focus, but its commands are for the widget that had it.
        if (!focus || qobject_cast<QMenu*>(focus) || qobject_cast<QMenuBar*>(focus))
            return;
        // The same applies to a floating window without a focused field.
        if (focus->windowType() == Qt::Tool)
            return;
        m_focus = focus;
        if (isMainWindow(focus->window()))
            m_mainWindow = focus->window();
    }

    // For windows in which nothing takes the focus but the menu bar: commands would still go to the window before.
    void rememberWindow(QWidget* window)
    {
        if (window != m_mainWindow && isMainWindow(window))
            m_focus = m_mainWindow = window;
    }

    // True for main windows other than the last used one, which receives the commands. Their items cannot be validated.
    bool isBehind(const QWidget& window) const
    {
        return isMainWindow(&window) && &window != mainWindow() && !window.isActiveWindow();
    }

    void validate()
    {
        m_isValidating = false;
        m_toolBars.removeAll(nullptr);
        for (const auto& toolBar : m_toolBars) {
            for (auto* item : toolBar->isVisible() ? toolBar->findChildren<QAction*>() : QList<QAction*>()) {
                if (isBehind(*toolBar->window()) && !item->property(commandProperty).isNull())
                    item->setEnabled(false);
                else
                    Commands::validate(*item);
            }
        }
    }

    QPointer<QWidget> m_focus;
    QPointer<QWidget> m_mainWindow;
    QList<QPointer<QToolBar>> m_toolBars;
    bool m_isValidating = false;
    bool m_isKeyRepeated = false;  // the key that shortcuts are offered now; Qt itself may not know
};

bool isTextCommand(const QObject* receiver, const QString& command)
{
    return receiver->isWidgetType() && takesTextCommand(static_cast<const QWidget*>(receiver), command);
}

bool hasCommand(const QObject* object, const QString& command)
{
    return object->metaObject()->indexOfMethod((command + "(QObject*)").toLatin1()) >= 0
        || isTextCommand(object, command);
}

// The object or the first of its owners that has the command, or null.
QObject* receiverFrom(QObject* object, const QString& command)
{
    while (object && !hasCommand(object, command))
        object = ownerOf(object);
    return object;
}

// The next widget to search for a command: the last focused one in the pane that an inspector edits, or else the
// parent.
QWidget* nextForCommands(const QWidget& widget)
{
    const auto pane = widget.property(editedPaneProperty).value<QPointer<QWidget>>();
    if (!pane)
        return widget.parentWidget();
    return pane->focusWidget() ? pane->focusWidget() : pane.data();
}

// Whether the command is for the text field with the focus, such as Copy.
bool isForTypedText(const QAction* item)
{
    const auto command = item->property(commandProperty).toString();
    const auto* receiver = command.isEmpty() ? nullptr : Commands::receiverOf(command);
    return receiver && isTextCommand(receiver, command);
}

// The typed text is an undo step of its own, and not part of the command that ends typing.
void commitEditingBeforeCommand()
{
    auto* document = documentOf(Watcher::instance().mainWindow());
    auto* undoManager = document ? document->undoManager() : nullptr;
    const auto before = undoManager ? undoManager->state() : 0;
    commitEditing();
    if (undoManager && undoManager->state() != before)
        undoManager->endAction();
}

}  // namespace

bool Commands::send(const QString& command, QObject* sender)
{
    return (!gate || gate(command, sender)) && sendUnasked(command, sender);
}

bool Commands::sendUnasked(const QString& command, QObject* sender)
{
    auto* receiver = receiverOf(command);
    if (receiver && isTextCommand(receiver, command)) {
        performTextCommand(static_cast<QWidget*>(receiver), command);
        return true;
    }
    commitEditingBeforeCommand();
    receiver = receiverOf(command);
    return receiver
        && QMetaObject::invokeMethod(
            receiver, command.toLatin1().constData(), Qt::DirectConnection, Q_ARG(QObject*, sender));
}

void Commands::setOwner(QObject* object, QObject* owner)
{
    object->setProperty(ownerProperty, QVariant::fromValue(QPointer<QObject>(owner)));
    Watcher::instance();
}

void Commands::setEditedPane(QWidget* inspector, QWidget* pane)
{
    inspector->setProperty(editedPaneProperty, QVariant::fromValue(QPointer<QWidget>(pane)));
}

QObject* Commands::receiverOf(const QString& command)
{
    const auto& watcher = Watcher::instance();
    for (auto* widget = watcher.focus(); widget; widget = nextForCommands(*widget)) {
        if (auto* found = receiverFrom(widget, command))
            return found;
    }
    if (auto* window = watcher.mainWindow()) {
        if (auto* found = receiverFrom(window, command))
            return found;
    }
    return receiverFrom(qApp, command);
}

void Commands::setGate(std::function<bool(const QString& command, QObject* sender)> newGate)
{
    gate = std::move(newGate);
}

QMenu* Commands::menu(const QString& title, const std::vector<MenuItem>& items, QWidget* window)
{
    auto* menu = new QMenu(title, window);
    for (const auto& item : items) {
        if (!item.items.empty()) {
            menu->addMenu(Commands::menu(item.title, item.items, window));
            continue;
        }
        if (item.title.isEmpty()) {
            menu->addSeparator();
            continue;
        }
        auto* action = menu->addAction(item.title);
        action->setShortcut(item.keys);
        action->setAutoRepeat(item.repeats);
        action->setData(item.tag);
        connect(action, item.command);
        if (!item.keys.isEmpty())
            window->addAction(action);
    }
    QObject::connect(menu, &QMenu::aboutToShow, menu, [menu] {
        if (std::ranges::none_of(menu->actions(), isForTypedText))
            commitEditingBeforeCommand();
        for (auto* item : menu->actions())
            validate(*item);
    });
    // Shortcuts of disabled actions do not work, so enable all items while the menu is closed.
    QObject::connect(menu, &QMenu::aboutToHide, menu, [menu] {
        for (auto* item : menu->actions())
            item->setEnabled(true);
    });
    return menu;
}

void Commands::connect(QAction* item, const QString& command)
{
    item->setProperty(commandProperty, command);
    QObject::connect(item, &QAction::triggered, item, [item, command] {
        if (!isForTypedText(item))
            commitEditingBeforeCommand();  // the text may enable the command, such as Save
        const bool isEnabled = validate(*item);
        item->setEnabled(true);
        if (isEnabled)
            send(command, item);
        validateToolBars();
    });
}

bool Commands::validate(QAction& item)
{
    const auto command = item.property(commandProperty).toString();
    if (command.isEmpty())
        return item.isEnabled();
    auto* receiver = receiverOf(command);
    bool isEnabled = receiver;
    if (receiver && isTextCommand(receiver, command))
        isEnabled = isTextCommandEnabled(static_cast<QWidget*>(receiver), command);
    else if (auto* validator = dynamic_cast<CommandValidator*>(receiver))
        isEnabled = validator->validate(command, item);
    item.setEnabled(isEnabled);
    return isEnabled;
}

QStringList Commands::commandsThatNobodyTakes(QWidget& window)
{
    const auto widgets = window.findChildren<QWidget*>() << &window;
    QStringList commands;
    for (const auto* widget : widgets) {
        for (const auto* item : widget->actions())
            commands.append(item->property(commandProperty).toString());
    }
    commands.removeDuplicates();
    commands.removeIf([&](const QString& command) {
        return command.isEmpty() || receiverFrom(qApp, command)
            || std::ranges::any_of(widgets, [&](QWidget* widget) { return receiverFrom(widget, command); });
    });
    commands.sort();
    return commands;
}

bool Commands::needsSelection(const QString& command)
{
    return command == "cut" || command == "copy" || command == "delete_" || command == "duplicate";
}

void Commands::keepValidated(QToolBar* toolBar)
{
    Watcher::instance().keepValidated(toolBar);
}

void Commands::validateToolBars()
{
    Watcher::instance().validateSoon();
}
