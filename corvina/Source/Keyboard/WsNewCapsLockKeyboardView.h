// The picture of the computer's keyboard: it lights the keys that are held, prints on each what it types, shows octave,
// velocity and pitch bend, and tells which key the mouse is on. It plays nothing itself, and starts disabled. Main
// thread only.
#pragma once

#include <QBasicTimer>
#include <QSet>
#include <QWidget>

#include "corvina/Source/Keyboard/ComputerKeys.h"
#include "platform/ui/Picture.h"

class WsNewCapsLockKeyboardView : public QWidget {
    Q_OBJECT
public:
    explicit WsNewCapsLockKeyboardView(QWidget* parent = nullptr);

    // Any key but those of the modulation, of which the one of the current step is lit.
    bool isKeyPressed(KeyCode key) const { return m_pressedKeys.contains(key); }
    void setKeyPressed(KeyCode key, bool isPressed);
    // The note keys only.
    void allVisualKeysUp();
    void setModulation(size_t step);
    void setResultingOctave(int octave);
    void setResultingVelocity(int velocity);

    const computerKeys::Strings& keyboardStrings() const { return m_keyboardStrings; }
    void setKeyboardStringsDictionary(const computerKeys::Strings& strings);

signals:
    // With the key under the mouse, or None. A disabled view only reports releases; these come also when a menu or
    // dialog has taken the button's own.
    void mouseDown(KeyCode key);
    void mouseDragged(KeyCode key);
    void mouseUp();
    // For the note keys.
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
    QBasicTimer m_mouseWatch;  // while the button is down
};
