// The piano of the keyboard window: all 128 notes, played with the mouse. Whatever it plays goes the way of notes that
// come in at a port. The deeper a key is hit, the louder it sounds. Its parent widget is the opening through which a
// part of it is seen. It starts disabled; disabling or hiding it lets go what it plays. Main thread only.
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
    // The first size whose window is at least that high; the small one when none is.
    static WsKeyboardSize getSizeIndexForHeight(int height);

    // -1 where there is no key.
    int keyHitTest(QPointF point) const;
    QRectF rectOfKeyWithNum(int note) const;

    // Plays a key, or lets it go; each press wants a release of its own.
    void setKeyState(bool isDown, int note, int velocity = 0);
    void allKeysUp();
    // Only what is shown.
    void setVisualKeyState(bool isDown, int note);
    void allVisualKeysUp();

    // The white keys that can be seen.
    WhiteKeyRange keyRange() const;
    // Makes that white key the leftmost one, as far as the piano reaches.
    void scrollToKey(int whiteKey);
    // The first step goes to the nearest C in that direction.
    void scrollLeft(int octaves);
    void scrollRight(int octaves);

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
    QBasicTimer m_mouseWatch;  // while the mouse holds a key
};
