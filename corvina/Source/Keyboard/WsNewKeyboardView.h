// The piano in the keyboard window: all 128 notes, played with the mouse. Notes are handled as if they came in from a
// MIDI port. The lower on the key the click, the higher the velocity. The parent widget shows a section of the piano.
// The piano is initially disabled; disabling or hiding it releases all notes. Main thread only.
#pragma once

#include <QBasicTimer>
#include <QWidget>
#include <array>

#include "corvina/Source/Keyboard/WsKeyboardDataInfo.h"
#include "frameworks/KxCore/ui/DfOctavePickerView.h"

class WsNewKeyboardView : public QWidget {
    Q_OBJECT
public:
    explicit WsNewKeyboardView(QWidget* parent = nullptr);
    ~WsNewKeyboardView() override;

    WsKeyboardSize sizeIndex() const { return m_sizeIndex; }
    void setSizeIndex(WsKeyboardSize size);
    const WsKeyboardDataInfo& currentDataInfo() const { return WsKeyboardDataInfo::ofSize(m_sizeIndex); }

    // -1 if there is no key.
    int keyHitTest(QPointF point) const;
    QRectF rectOfKeyWithNum(int note) const;

    // Presses or releases a key. Each press needs its own release.
    void setKeyState(bool isDown, int note, int velocity = 0);
    void allKeysUp();
    // Only changes the display.
    void setVisualKeyState(bool isDown, int note);
    void allVisualKeysUp();

    // The visible white keys.
    WhiteKeyRange keyRange() const;
    // Scrolls until this white key is the leftmost one, as far as possible.
    void scrollToKey(int whiteKey);
    // The first step goes to the nearest C in that direction.
    void scrollLeft(int octaves);
    void scrollRight(int octaves);

    // ---- Offered: Corvina does not call these ----

    // The first size whose window has at least that height, or else the small one.
    static WsKeyboardSize getSizeIndexForHeight(int height);

protected:
    bool event(QEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void timerEvent(QTimerEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    QRect scrollVisibleRect() const;
    void scrollTo(int x);
    QRect displayRectOfKey(int note) const;
    int velocityAt(QPointF point) const;
    void playKeyUnderneathMouse(QPointF point);
    void drawTiles(QPainter& painter, const QRect& dirty, bool isBlack) const;
    void drawPressedKeys(QPainter& painter, bool isBlack) const;
    void drawKeyLabels(QPainter& painter) const;

    WsKeyboardSize m_sizeIndex = WsKeyboardSize::Small;
    std::array<int, 128> m_pressedKeys {};
    std::array<int, 128> m_pressedDisplayKeys {};
    int m_lastKeyUnderneathMouse = -1;
    QBasicTimer m_mouseWatch;  // runs while the mouse holds a key
};
