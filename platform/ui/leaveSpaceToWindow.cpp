#include "platform/ui/leaveSpaceToWindow.h"

#include <QAbstractButton>
#include <QApplication>
#include <QComboBox>
#include <QKeyEvent>
#include <QPointer>

namespace {

bool isPressedBySpace(const QWidget* widget)
{
    const auto* menu = qobject_cast<const QComboBox*>(widget);
    return qobject_cast<const QAbstractButton*>(widget) || (menu && !menu->isEditable());
}

class SpaceFilter : public QObject {
public:
    explicit SpaceFilter(QWidget& window) : QObject(&window), m_window(window)
    {
        connect(qApp, &QApplication::focusChanged, this, [this](QWidget*, QWidget* now) { focusDidMove(now); });
    }

protected:
    // An event that is taken, but not accepted, goes on to the widgets above.
    bool eventFilter(QObject* receiver, QEvent* event) override
    {
        if (receiver != m_clicked || (event->type() != QEvent::KeyPress && event->type() != QEvent::KeyRelease))
            return false;
        const auto& key = *static_cast<QKeyEvent*>(event);
        if (key.key() != Qt::Key_Space || key.modifiers() != Qt::NoModifier)
            return false;
        event->ignore();
        return true;
    }

private:
    void focusDidMove(QWidget* now)
    {
        // A menu that was opened by a click gets the keyboard back when it closes, and so does the window.
        if (!now || now == m_clicked || now->window() != &m_window)
            return;
        if (m_clicked)
            m_clicked->removeEventFilter(this);
        m_clicked = QGuiApplication::mouseButtons() != Qt::NoButton && isPressedBySpace(now) ? now : nullptr;
        if (m_clicked)
            m_clicked->installEventFilter(this);
    }

    QWidget& m_window;
    QPointer<QWidget> m_clicked;
};

}  // namespace

void leaveSpaceToWindow(QWidget& window) { new SpaceFilter(window); }
