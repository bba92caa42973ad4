#include "platform/ui/scrollPast.h"

#include <QComboBox>
#include <QEvent>

namespace {

class WheelFilter : public QObject {
public:
    using QObject::QObject;

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override
    {
        return isScrollingPast(*static_cast<QWidget*>(receiver), *event);
    }
};

}  // namespace

void scrollPast(QWidget& field)
{
    if (field.focusPolicy() == Qt::WheelFocus)
        field.setFocusPolicy(Qt::StrongFocus);
    field.installEventFilter(new WheelFilter(&field));
}

bool isScrollingPast(const QWidget& field, QEvent& event)
{
    // A menu keeps the focus after a choice, so there the focus does not mean that the wheel is for it.
    const bool isUsed = field.hasFocus() && !qobject_cast<const QComboBox*>(&field);
    if (event.type() != QEvent::Wheel || isUsed)
        return false;
    event.ignore();
    return true;
}
