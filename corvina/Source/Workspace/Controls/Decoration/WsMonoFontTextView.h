// The editor of a text on the stage. It has no undo history of its own, but uses the concert's. Pasted text takes the
// style of typed text, because colours that suit a white page can be invisible on the stage. Main thread only.
#pragma once

#include <QTextEdit>

#include "corvina/Source/Workspace/Standard/Render/Text/AttributedString.h"

class WsMonoFontTextView : public QTextEdit {
    Q_OBJECT
public:
    explicit WsMonoFontTextView(QWidget* parent = nullptr);

    AttributedString attributedString() const;
    // Text that is typed into an empty view gets `typingAttributes`. Keeps the cursor position if possible.
    void showText(const AttributedString& text, const TextAttributes& typingAttributes);
    void showBackgroundColor(const QColor& color);

    // Restyle the selection or, without one, the whole text. These functions do not emit typed().
    void applyFont(const QFont& font);
    void applyColor(const QColor& color);
    void applyAlignment(TextAlignment alignment);

signals:
    // The user has changed the text.
    void typed();
    // Emitted when editing starts, and before something is dropped into the view.
    void editingBegan();
    void editingEnded();

protected:
    void insertFromMimeData(const QMimeData* source) override;
    void keyPressEvent(QKeyEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;

private:
    QTextCursor restyledPart() const;
    void resetTypingAttributes();

    TextAttributes m_typingAttributes;
    bool m_isShowing = false;  // the program is changing the text, not the user
};
