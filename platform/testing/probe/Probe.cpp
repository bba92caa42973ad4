// Tells a test what a running program shows, as a screen reader would hear it. It only looks: input comes through the
// window system, and the program holds no code for tests. Qt loads it when the environment says
//
//     QT_PLUGIN_PATH=<build>/share/probe  QT_QPA_GENERIC_PLUGINS=probe  CORVINA_PROBE=<path of a socket>
//
// Whoever connects to the socket gets one line of JSON, once the program has handled all input that was sent before:
// {"takesKeys": bool, "numClicks": int, "children": [window...]}. A window or control has "name", "description",
// "value", "frame" on the screen, its states and "children".
#include <unistd.h>
#include <xcb/xcb.h>

#include <QAbstractItemView>
#include <QAbstractNativeEventFilter>
#include <QAccessible>
#include <QApplication>
#include <QGenericPlugin>
#include <QJsonArray>
#include <QJsonDocument>
#include <QJsonObject>
#include <QLocalServer>
#include <QLocalSocket>
#include <QPointer>
#include <QTimer>
#include <QTreeView>
#include <QWindow>
#include <cstring>

namespace {

// In pixels, which Qt counts differently with QT_SCALE_FACTOR.
QJsonArray toJson(const QRect& frame)
{
    const auto pixels = [ratio = qApp->devicePixelRatio()](int length) { return qRound(length * ratio); };
    return {pixels(frame.x()), pixels(frame.y()), pixels(frame.width()), pixels(frame.height())};
}

// Qt keeps the accessible rows of a list up to date only while a screen reader runs, so they come from the model.
void addRows(QJsonArray& rows, const QAbstractItemView& view, const QModelIndex& parent)
{
    const auto& model = *view.model();
    const auto* tree = qobject_cast<const QTreeView*>(&view);
    for (int row = 0; row < model.rowCount(parent); ++row) {
        for (int column = 0; model.hasIndex(row, column, parent); ++column) {
            const auto index = model.index(row, column, parent);
            const auto frame = view.visualRect(index) & view.viewport()->rect();
            if (frame.isEmpty())
                continue;
            const auto name = index.data(Qt::AccessibleTextRole);
            rows.append(QJsonObject {
                {"name", (name.isValid() ? name : index.data()).toString()},
                {"frame", toJson(frame.translated(view.viewport()->mapToGlobal(QPoint())))},
                {"enabled", view.isEnabled() && index.flags().testFlag(Qt::ItemIsEnabled)},
                {"checked", index.data(Qt::CheckStateRole).toInt() == Qt::Checked},
                {"selected", view.selectionModel() && view.selectionModel()->isSelected(index)},
            });
        }
        if (const auto first = model.index(row, 0, parent); tree && tree->isExpanded(first))
            addRows(rows, view, first);
    }
}

QJsonObject describe(QAccessibleInterface& control);

// Some descriptions begin with the value, for screen readers that are not told it otherwise.
QString descriptionWithoutValue(const QAccessibleInterface& control)
{
    const auto description = control.text(QAccessible::Description);
    const auto start = control.text(QAccessible::Value) + ", ";
    return description.startsWith(start) ? description.mid(start.size()) : description;
}

// Windows are listed at the top only, also those that have a parent.
void addChild(QJsonArray& children, QAccessibleInterface* child)
{
    if (!child || !child->isValid() || child->state().invisible)
        return;
    if (const auto* widget = qobject_cast<QWidget*>(child->object()); !widget || !widget->isWindow())
        children.append(describe(*child));
}

QJsonObject describe(QAccessibleInterface& control)
{
    QJsonArray children;
    if (const auto* list = qobject_cast<QAbstractItemView*>(control.object()); list && list->model()) {
        addRows(children, *list, list->rootIndex());
        for (auto* editor : list->viewport()->findChildren<QWidget*>(Qt::FindDirectChildrenOnly))
            addChild(children, QAccessible::queryAccessibleInterface(editor));
    } else {
        for (int index = 0; index < control.childCount(); ++index)
            addChild(children, control.child(index));
    }
    const auto state = control.state();
    return {
        {"name", control.text(QAccessible::Name)},
        {"description", descriptionWithoutValue(control)},
        {"value", control.text(QAccessible::Value)},
        {"frame", toJson(control.rect())},
        {"enabled", !state.disabled},
        {"checked", bool(state.checked)},
        {"selected", bool(state.selected)},
        {"focused", bool(state.focused)},
        {"children", children},
    };
}

// The window in which the user can act: an open menu, else a dialog, else the active one.
QWidget* frontWindow()
{
    if (auto* menu = QApplication::activePopupWidget())
        return menu;
    auto* dialog = QApplication::activeModalWidget();
    return dialog ? dialog : QApplication::activeWindow();
}

QJsonObject describeProgram()
{
    auto* front = frontWindow();
    QJsonArray windows;
    for (auto* widget : QApplication::topLevelWidgets()) {
        const auto* window = widget->windowHandle();
        if (!widget->isVisible() || !window || !window->isExposed() || widget->windowType() == Qt::ToolTip)
            continue;
        auto description = describe(*QAccessible::queryAccessibleInterface(widget));
        description["title"] = window->title();
        description["front"] = widget == front;
        description["hasIcon"] = !window->icon().isNull();
        windows.insert(widget == front ? 0 : windows.size(), description);
    }
    const bool takesKeys = front && (front->windowType() == Qt::Popup || front == QApplication::activeWindow());
    return {{"takesKeys", takesKeys}, {"children", windows}};
}

// Created when the program has long been running. If it is destroyed before the program has ended, so are objects that
// other threads still use: the exit code tells it.
class LateObject {
public:
    ~LateObject()
    {
        constexpr int destroyedWhileRunning = 70;
        if (qApp)
            _exit(destroyedWhileRunning);
    }
};

// Sends itself a message through the X server for each question. That arrives behind all input that was sent before.
class Probe : public QObject, public QAbstractNativeEventFilter {
public:
    Probe()
    {
        qunsetenv("QT_QPA_GENERIC_PLUGINS");  // a program that this one starts would take over the socket
        QMetaObject::invokeMethod(this, &Probe::listen, Qt::QueuedConnection);
    }

    bool nativeEventFilter(const QByteArray&, void* message, qintptr*) override
    {
        const auto* event = static_cast<const xcb_client_message_event_t*>(message);
        const auto type = event->response_type & 0x7F;
        m_numClicks += type == XCB_BUTTON_PRESS || (type == XCB_GE_GENERIC && isClick(message));
        if (type != XCB_CLIENT_MESSAGE || event->window != m_mailbox)
            return false;
        answerAfterTurns(m_callers.takeFirst(), 3);
        return true;
    }

private:
    // Whether it is a button press that the input extension reports for the pointer. Each physical device reports the
    // same press once more, even while the window manager holds it back; those are not counted.
    static bool isClick(const void* message)
    {
        constexpr uint16_t pointer = 2;
        const auto* event = static_cast<const xcb_ge_generic_event_t*>(message);
        uint16_t device = 0;
        std::memcpy(&device, event->pad0, sizeof device);
        return event->event_type == XCB_BUTTON_PRESS && device == pointer;
    }

    static xcb_connection_t* display()
    {
        return qGuiApp->nativeInterface<QNativeInterface::QX11Application>()->connection();
    }

    void listen()
    {
        m_mailbox = xcb_generate_id(display());
        xcb_create_window(display(), 0, m_mailbox, xcb_setup_roots_iterator(xcb_get_setup(display())).data->root, 0, 0,
            1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY, XCB_COPY_FROM_PARENT, 0, nullptr);
        qApp->installNativeEventFilter(this);
        connect(&m_server, &QLocalServer::newConnection, this, &Probe::takeQuestions);
        const auto path = qEnvironmentVariable("CORVINA_PROBE");
        QLocalServer::removeServer(path);
        m_server.listen(path);
    }

    void takeQuestions()
    {
        while (auto* caller = m_server.nextPendingConnection()) {
            connect(caller, &QLocalSocket::disconnected, caller, &QObject::deleteLater);
            m_callers.append(caller);
            xcb_client_message_event_t event {};
            event.response_type = XCB_CLIENT_MESSAGE;
            event.format = 32;
            event.window = m_mailbox;
            xcb_send_event(display(), false, m_mailbox, XCB_EVENT_MASK_NO_EVENT, reinterpret_cast<const char*>(&event));
            xcb_flush(display());
        }
    }

    // The turns of the event loop deliver the input, and what that has put off until the next turn.
    void answerAfterTurns(const QPointer<QLocalSocket>& caller, int turns)
    {
        if (turns > 0) {
            QTimer::singleShot(1, this, [=, this] { answerAfterTurns(caller, turns - 1); });
        } else if (caller) {
            static const LateObject late;
            auto answer = describeProgram();
            answer["numClicks"] = m_numClicks;
            caller->write(QJsonDocument(answer).toJson(QJsonDocument::Compact) + '\n');
            caller->flush();
        }
    }

    QLocalServer m_server;
    QList<QPointer<QLocalSocket>> m_callers;
    xcb_window_t m_mailbox = XCB_NONE;
    int m_numClicks = 0;
};

}  // namespace

class ProbePlugin : public QGenericPlugin {
    Q_OBJECT
    Q_PLUGIN_METADATA(IID QGenericPluginFactoryInterface_iid FILE "Probe.json")
public:
    QObject* create(const QString&, const QString&) override { return new Probe; }
};

#include "Probe.moc"
