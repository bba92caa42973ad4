#include "platform/ui/closeByKey.h"

#include <QKeyEvent>
#include <QWidget>

namespace {

class ClosingKey : public QObject {
public:
    using QObject::QObject;

protected:
    bool eventFilter(QObject* window, QEvent* event) override
    {
        const bool isPress = event->type() == QEvent::KeyPress;
        if (!(isPress || event->type() == QEvent::ShortcutOverride)
            || !static_cast<QKeyEvent*>(event)->matches(QKeySequence::Close))
            return false;
        event->accept();  // then it is no shortcut, but comes again as a press
        if (isPress)
            static_cast<QWidget*>(window)->close();
        return true;
    }
};

}  // namespace

void closeByKey(QWidget& window) { window.installEventFilter(new ClosingKey(&window)); }
