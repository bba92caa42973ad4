/*
 * Sends editing commands to a line edit, the line edit within a spin box, or a text edit.
 * takesTextCommand() has to be true before isTextCommandEnabled() or performTextCommand() is
 * called, as these use the widget without testing for another kind.
 */
#include "platform/ui/TextCommands.h"

#include <QAbstractSpinBox>
#include <QClipboard>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMimeData>
#include <QTextEdit>

namespace {

const QLineEdit* lineIn(const QWidget* widget)
{
    // A spin box is not a line edit itself but holds one as a child. Null and other widgets give
    // null.
    const auto* line = qobject_cast<const QLineEdit*>(widget);
    return line || !qobject_cast<const QAbstractSpinBox*>(widget) ? line : widget->findChild<QLineEdit*>();
}

}  // namespace

bool takesTextCommand(const QWidget* widget, const QString& command)
{
    const auto* line = lineIn(widget);
    const auto* text = qobject_cast<const QTextEdit*>(widget);
    if (!line && !text)
        return false;
    if (command == "undo")
        return line ? line->isUndoAvailable() : text->document()->isUndoAvailable();
    if (command == "redo")
        return line ? line->isRedoAvailable() : text->document()->isRedoAvailable();
    return command == "cut" || command == "copy" || command == "paste" || command == "delete_"
        || command == "selectAll";
}

bool isUndoKeyForProgram(const QKeyEvent& key, const QWidget* widget)
{
    const bool isUndo = key.matches(QKeySequence::Undo);
    // "selectAll" is accepted for any text field, so it serves as the test for one.
    return (isUndo || key.matches(QKeySequence::Redo)) && takesTextCommand(widget, "selectAll")
        && !takesTextCommand(widget, isUndo ? "undo" : "redo");
}

bool isTextCommandEnabled(const QWidget* widget, const QString& command)
{
    const auto* line = lineIn(widget);
    const auto* text = qobject_cast<const QTextEdit*>(widget);
    const bool isReadOnly = line ? line->isReadOnly() : text->isReadOnly();
    const bool hasSelection = line ? line->hasSelectedText() : text->textCursor().hasSelection();
    if (command == "copy")
        return hasSelection;
    if (command == "cut" || command == "delete_")
        return hasSelection && !isReadOnly;
    if (command == "paste")
        return !isReadOnly && QGuiApplication::clipboard()->mimeData()->hasText();
    // Undo and redo need no test here, as takesTextCommand() has already refused them when there
    // is nothing to undo or redo.
    return true;
}

void performTextCommand(QWidget* widget, const QString& command)
{
    auto* text = qobject_cast<QTextEdit*>(widget);
    auto* line = const_cast<QLineEdit*>(lineIn(widget));
    // The other commands have the names of slots that both kinds of field share, so they are
    // called by name; "delete_" is not one.
    if (command != "delete_")
        QMetaObject::invokeMethod(text ? static_cast<QWidget*>(text) : line, command.toLatin1().constData());
    else if (line)
        line->del();
    else
        text->textCursor().removeSelectedText();
}
