// The editor of a text on the stage. It has no undo of its own: that goes through the concert's. What is pasted looks
// like what is typed there, as colours that suit a page can be lost on the stage. Main thread only.
#pragma once

#include <QTextEdit>

#include "corvina/Source/Workspace/Standard/Render/Text/AttributedString.h"

class WsMonoFontTextView : public QTextEdit {
    Q_OBJECT
public:
    explicit WsMonoFontTextView(QWidget* parent = nullptr);

    AttributedString attributedString() const;
    // What is typed into an empty view gets `typingAttributes`. The cursor stays where it is, as far as it can.
    void showText(const AttributedString& text, const TextAttributes& typingAttributes);
    void showBackgroundColor(const QColor& color);

    // These restyle the selection or, without one, the whole text; none of them sends typed().
    void applyFont(const QFont& font);
    void applyColor(const QColor& color);
    void applyAlignment(TextAlignment alignment);

signals:
    // The user has changed the text.
    void typed();
    // Also sent before something is dropped into it.
    void editingBegan();
    void editingEnded();

protected:
    bool event(QEvent* event) override;
    void insertFromMimeData(const QMimeData* source) override;
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;

private:
    QTextCursor restyledPart() const;
    void resetTypingAttributes();

    TextAttributes m_typingAttributes;
    bool m_isShowing = false;  // the change is not the user's
};
