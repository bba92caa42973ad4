// The picture of the computer's keyboard. It lights held keys, labels them with their characters, displays octave,
// velocity and pitch bend, and reports which key the mouse is on. It plays nothing itself, and is initially disabled.
// Main thread only.
#pragma once

#include <QBasicTimer>
#include <QSet>
#include <QWidget>

#include "corvina/Source/Keyboard/ComputerKeys.h"
#include "platform/model/application/Picture.h"

class WsNewCapsLockKeyboardView : public QWidget {
    Q_OBJECT
public:
    explicit WsNewCapsLockKeyboardView(QWidget* parent = nullptr);

    // For all keys except those for modulation: of these, the one for the current step is lit.
    bool isKeyPressed(KeyCode key) const { return m_pressedKeys.contains(key); }
    void setKeyPressed(KeyCode key, bool isPressed);
    // For the note keys only.
    void allVisualKeysUp();
    void setModulation(size_t step);
    void setResultingOctave(int octave);
    void setResultingVelocity(int velocity);

    void setKeyboardStringsDictionary(const computerKeys::Strings& strings);

    // ---- Offered: Corvina does not call these ----

    const computerKeys::Strings& keyboardStrings() const { return m_keyboardStrings; }

signals:
    // Emitted with the key under the mouse, or None. A disabled view only reports releases. A release is reported even
    // if a menu or dialog has received the mouse event instead.
    void mouseDown(KeyCode key);
    void mouseDragged(KeyCode key);
    void mouseUp();
    // Emitted for note keys only.
    void mouseEntered(KeyCode key);
    void mouseExited(KeyCode key);

protected:
    bool event(QEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void timerEvent(QTimerEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    void releaseMouse();
    void hoverOver(KeyCode key);
    void drawPressedKeycaps(QPainter& painter, bool areWhite) const;
    void drawValues(QPainter& painter) const;

    QSet<KeyCode> m_pressedKeys;
    size_t m_modulation = 0;
    int m_resultingOctave = 0;
    int m_resultingVelocity = 0;
    computerKeys::Strings m_keyboardStrings;
    Picture m_keyboardStringsOverlayImage;
    KeyCode m_hoveredKey = KeyCode::None;
    QBasicTimer m_mouseWatch;  // runs while the button is down
};
