/*
 * Holds back typed text until it is committed. isModified() tells typing from text set by the
 * program, since setText() clears that flag; m_text is the text last shown or taken, to which
 * Escape returns. The functions at the end also work on fields of other classes.
 */
#include "platform/ui/TextField.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QKeyEvent>
#include <QPointer>

#include "platform/ui/ancestorOfType.h"

TextField::TextField(QWidget* parent) : QLineEdit(parent)
{
    connect(this, &QLineEdit::editingFinished, this, [this] {
        // Return and the later loss of focus both end editing. The flag, cleared by setText()
        // below, keeps the text from being emitted twice.
        if (!isModified())
            return;
        m_text = text();
        const int cursor = cursorPosition();
        setText(m_text);  // clears the field's undo history, so that undo goes to the program
        setCursorPosition(cursor);
        emit taken(m_text);
    });
}

void TextField::showText(const QString& text)
{
    m_text = text;
    if (!(isModified() && hasFocus()) && text != this->text())
        setText(text);
}

void TextField::keyPressEvent(QKeyEvent* event)
{
    if (event->key() == Qt::Key_Escape && isModified())
        setText(m_text);
    else
        QLineEdit::keyPressEvent(event);
}

bool takesTyping(const QWidget* widget)
{
    return widget && widget->testAttribute(Qt::WA_InputMethodEnabled)
        && !qobject_cast<const QAbstractItemView*>(widget);
}

bool hasTypedText(const QWidget* widget)
{
    if (!takesTyping(widget))
        return false;
    const auto* line = qobject_cast<const QLineEdit*>(widget);
    if (!line)
        line = widget->findChild<QLineEdit*>();  // of a number field
    return line && line->isModified();
}

void commitEditing()
{
    // Weak pointers, as losing the focus can delete the field, such as the editor of a list.
    const QPointer<QWidget> field = QApplication::focusWidget();
    if (!takesTyping(field))
        return;
    // A list closes its editor when that loses the focus. Then the list gets the focus.
    const QPointer<QWidget> list = ancestorOfType<QAbstractItemView>(field->parentWidget());
    field->clearFocus();
    // If the commit has moved the focus elsewhere, it stays there.
    if (QApplication::focusWidget())
        return;
    if (list)
        list->setFocus();
    else if (field)
        field->setFocus();
}
