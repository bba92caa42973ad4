#include "platform/ui/closeByKey.h"

#include <QKeyEvent>
#include <QShortcut>
#include <QWidget>

namespace {

class ClosingKey : public QObject {
public:
    using QObject::QObject;

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override
    {
        const bool isPress = event->type() == QEvent::KeyPress;
        if (!(isPress || event->type() == QEvent::ShortcutOverride)
            || !static_cast<QKeyEvent*>(event)->matches(QKeySequence::Close))
            return false;
        event->accept();  // prevents a shortcut; the key then arrives as a key press
        auto* window = static_cast<QWidget*>(receiver);
        if (isPress) {
            window->close();
        } else {
            // A pop-up menu would use the key press to search its items, and not pass it on to the window.
            const auto closeUnlessClosed = [window] { return !window->isVisible() || window->close(); };
            QMetaObject::invokeMethod(window, closeUnlessClosed, Qt::QueuedConnection);
        }
        return true;
    }
};

}  // namespace

void closeByKey(QWidget& window) { window.installEventFilter(new ClosingKey(&window)); }

void closeByEscape(QWidget& window)
{
    QObject::connect(new QShortcut(Qt::Key_Escape, &window), &QShortcut::activated, &window, &QWidget::close);
}
