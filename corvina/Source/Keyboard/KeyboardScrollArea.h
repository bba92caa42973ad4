// Shows a part of the piano, at first around middle C, and scrolls it by octaves. Main thread only.
#pragma once

#include <QScrollArea>

class WsNewKeyboardView;

class KeyboardScrollArea : public QScrollArea {
    Q_OBJECT
public:
    // Takes the piano.
    explicit KeyboardScrollArea(WsNewKeyboardView* keyboard, QWidget* parent = nullptr);

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    WsNewKeyboardView* m_keyboard;
};
