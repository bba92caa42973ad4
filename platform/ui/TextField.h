// A line edit that commits its text on Return or when it loses the focus, and only if the text was changed. Escape
// restores the old text. Main thread only.
#pragma once

#include <QLineEdit>

class TextField : public QLineEdit {
    Q_OBJECT
public:
    explicit TextField(QWidget* parent = nullptr);

    // Sets the text. While the user is typing, only sets the text that Escape restores.
    void showText(const QString& text);

signals:
    void taken(const QString& text);

protected:
    void keyPressEvent(QKeyEvent* event) override;

private:
    QString m_text;
};

// Whether key presses in this widget are text input. `widget` may be null.
bool takesTyping(const QWidget* widget);

// Whether the user has typed something in this widget that is not committed yet. `widget` may be null.
bool hasTypedText(const QWidget* widget);

// Commits the text that the user is typing in any field of the program, without changing the focus.
void commitEditing();
