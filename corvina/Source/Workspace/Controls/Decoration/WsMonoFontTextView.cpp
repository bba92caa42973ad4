/*
 * Edits a styled text and converts between Qt's document and an AttributedString. showText() fills
 * the document from runs, and attributedString() reads it back block by block. Changes by the user
 * emit typed(); changes by the program set m_isShowing, which keeps the textChanged handler
 * silent. The typing attributes fill gaps in the formats and are applied again whenever the
 * document is empty, as it then has no text to carry a style.
 */
#include "corvina/Source/Workspace/Controls/Decoration/WsMonoFontTextView.h"

#include <QKeyEvent>
#include <QMimeData>
#include <QScopedValueRollback>
#include <QTextBlock>
#include <QTextDocumentFragment>

#include "corvina/Source/Workspace/Standard/Render/Text/WsTextBlockRenderer.h"

namespace {

QTextCharFormat charFormatOf(const TextAttributes& attributes)
{
    QTextCharFormat format;
    format.setFont(attributes.font);
    format.setForeground(attributes.color);
    return format;
}

QTextBlockFormat blockFormatOf(TextAlignment alignment)
{
    QTextBlockFormat format;
    format.setAlignment(qtAlignment(alignment) | Qt::AlignAbsolute);  // as on the stage, also for Hebrew and Arabic
    return format;
}

TextAlignment alignmentOf(const QTextBlock& block)
{
    // Left is not tested but is the result when none of the others is set.
    for (const auto alignment : {TextAlignment::Right, TextAlignment::Center, TextAlignment::Justified})
        if (block.blockFormat().alignment() & qtAlignment(alignment))
            return alignment;
    return TextAlignment::Left;
}

}  // namespace

WsMonoFontTextView::WsMonoFontTextView(QWidget* parent) : QTextEdit(parent)
{
    setAccessibleName(tr("Text"));
    setUndoRedoEnabled(false);  // the concert's undo manager is used instead
    setAcceptRichText(false);
    constexpr int pointsPerInch = 72;
    // Converts points to pixels: at 96 dpi, 36 points would be 48 pixels.
    setTabStopDistance(WsTextBlockRenderer::tabStopPoints * logicalDpiX() / pointsPerInch);
    connect(this, &QTextEdit::textChanged, this, [this] {
        if (m_isShowing)
            return;
        // Comes before typed(), so that once the user has deleted everything, listeners find the
        // view already back in its typing style.
        resetTypingAttributes();
        emit typed();
    });
}

// Each fragment becomes a piece of text with its font, colour and the alignment of its block.
// Blocks are joined by "\n", and the last one gets none, so two lines "A" and "B" give "A\nB".
AttributedString WsMonoFontTextView::attributedString() const
{
    AttributedString string;
    for (auto block = document()->begin(); block.isValid(); block = block.next()) {
        const auto append = [&](QString text, const QTextCharFormat& format) {
            // Properties that the format leaves open are taken from the typing font.
            const auto font = format.font().resolve(m_typingAttributes.font);
            const auto brush = format.foreground();
            string.append(text.remove(QChar::ObjectReplacementCharacter),
                {TextAttributes::fontFromString(font.toString()),
                    brush == Qt::NoBrush ? m_typingAttributes.color : brush.color(), alignmentOf(block)});
        };
        // The line break takes the format of the block's last fragment or, in an empty line, that
        // of the block, so that empty lines keep their font height.
        auto format = block.charFormat();
        for (auto piece = block.begin(); !piece.atEnd(); ++piece) {
            format = piece.fragment().charFormat();
            append(piece.fragment().text(), format);
        }
        if (block.next().isValid())
            append("\n", format);
    }
    return string;
}

void WsMonoFontTextView::showText(const AttributedString& text, const TextAttributes& typingAttributes)
{
    // Restores the former value on leaving, so the nested use in resetTypingAttributes() does not
    // end the protection early.
    const QScopedValueRollback showing(m_isShowing, true);
    m_typingAttributes = typingAttributes;
    // An unchanged text is left alone, which also preserves the user's selection while typing is
    // stored and shown again.
    if (text != attributedString()) {
        const int position = textCursor().position();
        clear();
        QTextCursor cursor(document());
        for (const auto& run : text) {
            // A run can start in the middle of a line, and the alignment belongs to the line, so
            // only the run at its start sets it. Further lines within a run inherit the format.
            if (cursor.atBlockStart()) {
                cursor.setBlockFormat(blockFormatOf(run.alignment));
                cursor.setBlockCharFormat(charFormatOf(run.attributes()));
            }
            cursor.insertText(run.text, charFormatOf(run.attributes()));
        }
        // The cursor now stands at the end of the new text, which limits the old position: 12
        // becomes 5 if only 5 characters are left.
        cursor.setPosition(std::min(position, cursor.position()));
        setTextCursor(cursor);
    }
    resetTypingAttributes();
}

void WsMonoFontTextView::resetTypingAttributes()
{
    // Text that exists keeps its own style.
    if (!document()->isEmpty())
        return;
    // Changing formats can emit textChanged, whose handler would call this function again and
    // report typing.
    const QScopedValueRollback showing(m_isShowing, true);
    textCursor().setBlockFormat(blockFormatOf(m_typingAttributes.alignment));
    textCursor().setBlockCharFormat(charFormatOf(m_typingAttributes));
    setCurrentCharFormat(charFormatOf(m_typingAttributes));
}

void WsMonoFontTextView::showBackgroundColor(const QColor& color)
{
    auto colors = palette();
    colors.setColor(QPalette::Base, color);
    colors.setColor(QPalette::Text, Qt::white);  // colour of the cursor
    setPalette(colors);
}

// Works on a copy of the cursor, so selecting the whole document here does not show as a selection
// in the view.
QTextCursor WsMonoFontTextView::restyledPart() const
{
    auto cursor = textCursor();
    if (!cursor.hasSelection())
        cursor.select(QTextCursor::Document);
    return cursor;
}

void WsMonoFontTextView::applyFont(const QFont& font)
{
    const QScopedValueRollback showing(m_isShowing, true);
    QTextCharFormat format;
    format.setFont(font);
    // Merging changes only the properties set in `format`, so the colours of the text survive a
    // new font.
    restyledPart().mergeCharFormat(format);
}

void WsMonoFontTextView::applyColor(const QColor& color)
{
    const QScopedValueRollback showing(m_isShowing, true);
    QTextCharFormat format;
    format.setForeground(color);
    restyledPart().mergeCharFormat(format);
}

void WsMonoFontTextView::applyAlignment(TextAlignment alignment)
{
    const QScopedValueRollback showing(m_isShowing, true);
    restyledPart().mergeBlockFormat(blockFormatOf(alignment));
}

void WsMonoFontTextView::insertFromMimeData(const QMimeData* source)
{
    // Some programs offer a text only as HTML. A picture must not replace the selected text by nothing.
    auto text = source->text().isEmpty() && source->hasHtml()
        ? QTextDocumentFragment::fromHtml(source->html()).toPlainText()
        : source->text();
    text.remove(QChar::ObjectReplacementCharacter);  // stands for a picture
    // Limits what one insertion can add; the text already in the view is not counted.
    text.truncate(TextAttributes::mostLetters(currentFont()));
    if (text.isEmpty())
        return;
    // Inserts with the style at the cursor, replacing any selection.
    insertPlainText(text);
    ensureCursorVisible();
}

// In an empty line, Qt takes Return as the end of a style: it resets alignment and font instead of adding a line.
void WsMonoFontTextView::keyPressEvent(QKeyEvent* event)
{
    if (isReadOnly() || !event->matches(QKeySequence::InsertParagraphSeparator))
        return QTextEdit::keyPressEvent(event);
    // The new block copies the format of the current one, so alignment and font carry on in the
    // next line.
    textCursor().insertBlock();
    ensureCursorVisible();
}

void WsMonoFontTextView::focusInEvent(QFocusEvent* event)
{
    QTextEdit::focusInEvent(event);
    emit editingBegan();
}

void WsMonoFontTextView::focusOutEvent(QFocusEvent* event)
{
    QTextEdit::focusOutEvent(event);
    emit editingEnded();
}

void WsMonoFontTextView::dragEnterEvent(QDragEnterEvent* event)
{
    // A drag can enter while the view has no focus, so focusInEvent() cannot be relied on to
    // announce the change.
    emit editingBegan();
    QTextEdit::dragEnterEvent(event);
}
