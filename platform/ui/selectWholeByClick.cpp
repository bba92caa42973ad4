#include "platform/ui/selectWholeByClick.h"

#include <QAbstractSpinBox>
#include <QKeyEvent>
#include <QLineEdit>
#include <utility>

namespace {

class ClickSelection : public QObject {
public:
    explicit ClickSelection(QLineEdit& text) : QObject(&text), m_text(text), m_spinBox(text.focusProxy())
    {
        text.installEventFilter(this);
        if (m_spinBox)
            m_spinBox->installEventFilter(this);
    }

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override
    {
        if (event->type() == QEvent::FocusIn)
            m_isNew = static_cast<QFocusEvent*>(event)->reason() == Qt::MouseFocusReason;
        if (event->type() == QEvent::KeyPress)
            m_isNew = static_cast<QKeyEvent*>(event)->key() == Qt::Key_Return;
        if (receiver != &m_text)
            return false;
        const bool isDoubleClick = event->type() == QEvent::MouseButtonDblClick;
        const bool isFirstClick = event->type() == QEvent::MouseButtonRelease && std::exchange(m_isNew, false);
        if (isDoubleClick || (isFirstClick && !m_text.hasSelectedText()))
            selectAll();
        return isDoubleClick;
    }

private:
    void selectAll()
    {
        if (auto* spinBox = qobject_cast<QAbstractSpinBox*>(m_spinBox))
            spinBox->selectAll();  // keeps the unit
        else
            m_text.selectAll();
    }

    QLineEdit& m_text;
    QWidget* const m_spinBox;  // has the keyboard focus in its place; null for a field by itself
    bool m_isNew = false;      // the next click begins to edit the value
};

}  // namespace

void selectWholeByClick(QLineEdit& text) { new ClickSelection(text); }
