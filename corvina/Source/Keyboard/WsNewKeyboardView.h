// The piano of the keyboard window: all 128 notes, played with the mouse. Whatever it plays goes the way of notes that
// come in at a port. The deeper a key is hit, the louder it sounds. It lies in a scroll area. Main thread only.
#pragma once

#include <QBasicTimer>
#include <QWidget>
#include <array>

class WsNewKeyboardView : public QWidget {
    Q_OBJECT
public:
    explicit WsNewKeyboardView(QWidget* parent = nullptr);
    ~WsNewKeyboardView() override;

    // -1 where there is no key.
    int keyHitTest(QPointF point) const;
    QRectF rectOfKeyWithNum(int note) const;
    static constexpr int numWhiteKeys = 75;
    int whiteKeyWidth() const { return m_ivoryKeyWidth; }

    // Plays a key, or lets it go; each press wants a release of its own.
    void setKeyState(bool isDown, int note, int velocity = 0);
    void allKeysUp();
    // Only what is shown.
    void setVisualKeyState(bool isDown, int note);
    void allVisualKeysUp();

protected:
    bool event(QEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void timerEvent(QTimerEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

private:
    int velocityAt(QPointF point) const;
    void playKeyUnderneathMouse(QPointF point);
    void drawTiles(QPainter& painter, const QRect& dirty, const char* tile, const char* lastTile, QPoint origin) const;
    void drawPressedKeys(QPainter& painter, bool isBlack) const;
    void drawKeyLabels(QPainter& painter) const;

    const int m_ivoryKeyWidth;
    const QSize m_ebonyKeySize;
    std::array<int8_t, 128> m_pressedKeys {};
    std::array<int8_t, 128> m_pressedDisplayKeys {};
    int m_lastKeyUnderneathMouse = -1;
    QBasicTimer m_mouseWatch;  // while the mouse holds a key
};
