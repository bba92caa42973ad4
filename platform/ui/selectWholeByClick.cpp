/*
 * Turns the first click into a line edit, and a double click at any time, into a selection of its
 * whole text. Events of the line edit and of its focus proxy meet in one filter: gaining the focus
 * or ending an entry by key marks the next click as the first, another key clears the mark, and
 * the next mouse release uses it up.
 */
#include "platform/ui/selectWholeByClick.h"

#include <QAbstractSpinBox>
#include <QApplication>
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
            m_isNew = true;
        if (event->type() == QEvent::KeyPress) {
            const int key = static_cast<QKeyEvent*>(event)->key();
            m_isNew = key == Qt::Key_Return || key == Qt::Key_Enter || key == Qt::Key_Escape;
        }
        // Focus and keys count from both widgets, but the mouse counts from the line edit alone.
        if (receiver != &m_text)
            return false;
        const auto time = event->isInputEvent() ? static_cast<QInputEvent*>(event)->timestamp() : 0;
        const auto longestPause = quint64(QApplication::doubleClickInterval());
        // With an interval of 400 ms, a double click at 1000 swallows a press at 1300, but not one
        // at 1400.
        if (event->type() == QEvent::MouseButtonPress)
            return time < m_doubleClickAt + longestPause;  // the third click changes nothing
        const bool isDoubleClick = event->type() == QEvent::MouseButtonDblClick;
        if (isDoubleClick)
            m_doubleClickAt = time;
        // Dragging over a part uses up the mark too, but keeps the part selected.
        const bool isFirstClick = event->type() == QEvent::MouseButtonRelease && std::exchange(m_isNew, false);
        if (isDoubleClick || (isFirstClick && !m_text.hasSelectedText()))
            selectAll();
        // Swallowed, or the line edit would select just the word under the mouse.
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
    quint64 m_doubleClickAt = 0;
};

}  // namespace

void selectWholeByClick(QLineEdit& text) { new ClickSelection(text); }
