// A line of text that is taken as a whole: on Return, or when the user leaves the field, and only if it was changed.
// Escape brings the old text back. Main thread only.
#pragma once

#include <QLineEdit>

class TextField : public QLineEdit {
    Q_OBJECT
public:
    explicit TextField(QWidget* parent = nullptr);

    // Shows another text, unless the user is typing just now; then it is what Escape brings back.
    void showText(const QString& text);

signals:
    void taken(const QString& text);

protected:
    bool event(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    QString m_text;
};

// For the event() of text fields: true for the keys of undo and redo while the field has nothing to take back itself.
// They are then the program's, although Qt's fields keep them.
bool isUndoKeyForProgram(const QEvent& event, const QLineEdit& field);

// Whether keys that the widget gets become text. It may be null.
bool takesTyping(const QWidget* widget);

// Takes what the user is typing just now, in whatever field of the program, as though the field were left. The focus
// stays.
void commitEditing();
