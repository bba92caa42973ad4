#include "corvina/Source/Keyboard/WsNewKeyboardView.h"

#include <QGuiApplication>
#include <QMouseEvent>
#include <QPainter>
#include <algorithm>
#include <cmath>

#include "corvina/Source/Engine/WsMIDILayer.h"
#include "frameworks/Tessel/theme.h"

namespace {

constexpr int viewHeight = 55;
constexpr int ivoryKeyHeight = 53;
constexpr int ebonyKeyTop = 2;
constexpr int depthOfFullVelocity = 25;
constexpr int numTiles = 3;
constexpr QPoint labelInset(2, 3);  // from the lower left

constexpr bool isBlackKey(int note) { return 0x54A >> note % 12 & 1; }

// From the left edge of the octave.
int keyPosition(int pitchClass, int ivoryWidth, int ebonyWidth)
{
    constexpr int loInset = 8, hiInset = 46, distance = 7;
    constexpr std::array<int, 12> place {0, 0, 1, 1, 2, 3, 0, 4, 1, 5, 2, 6};  // among the white keys, or in its group
    if (!isBlackKey(pitchClass))
        return place[pitchClass] * ivoryWidth;
    return (pitchClass < 5 ? loInset : hiInset) + place[pitchClass] * (ebonyWidth + distance);
}

}  // namespace

WsNewKeyboardView::WsNewKeyboardView(QWidget* parent)
    : QWidget(parent), m_ivoryKeyWidth(Picture::named("Ivory_pressed").size().width() - 1),
      m_ebonyKeySize(Picture::named("Ebony_pressed").size())
{
    setFixedSize(numWhiteKeys * m_ivoryKeyWidth - 1, viewHeight);
    setAccessibleName(tr("Keyboard"));
}

WsNewKeyboardView::~WsNewKeyboardView() { allKeysUp(); }

// ---- Where the keys are --------------------------------------------------------------------------------------------

QRectF WsNewKeyboardView::rectOfKeyWithNum(int note) const
{
    const int x = note / 12 * 7 * m_ivoryKeyWidth + keyPosition(note % 12, m_ivoryKeyWidth, m_ebonyKeySize.width());
    if (isBlackKey(note))
        return QRectF(QPointF(x, ebonyKeyTop), m_ebonyKeySize);
    return QRectF(x, viewHeight - ivoryKeyHeight, m_ivoryKeyWidth, ivoryKeyHeight);
}

int WsNewKeyboardView::keyHitTest(QPointF point) const
{
    int hit = -1;
    for (int note = 0; note < 128; ++note) {
        const auto rect = rectOfKeyWithNum(note);
        const bool isInside = point.x() >= rect.left() && point.x() < rect.right() && point.y() >= rect.top()
            && point.y() < rect.bottom();
        if (isInside && (hit < 0 || isBlackKey(note)))
            hit = note;
    }
    return hit;
}

int WsNewKeyboardView::velocityAt(QPointF point) const
{
    return int(std::lround(127 * std::clamp(point.y() / depthOfFullVelocity, 0.0, 1.0)));
}

// ---- Playing -------------------------------------------------------------------------------------------------------

void WsNewKeyboardView::setKeyState(bool isDown, int note, int velocity)
{
    if (note < 0 || note > 127 || (!isDown && !m_pressedKeys[note]))
        return;
    m_pressedKeys[note] += isDown ? 1 : -1;
    setVisualKeyState(isDown, note);
    const auto kind = isDown ? midi::NoteOn : midi::NoteOff;
    WsMIDIInjectEvent(WsMIDIPortReference::all(), kind, uint8_t(note), uint8_t(isDown ? velocity : 0));
}

void WsNewKeyboardView::allKeysUp()
{
    for (int note = 0; note < 128; ++note)
        while (m_pressedKeys[note])
            setKeyState(false, note);
    m_mouseWatch.stop();
}

void WsNewKeyboardView::setVisualKeyState(bool isDown, int note)
{
    if (note < 0 || note > 127 || (!isDown && !m_pressedDisplayKeys[note]))
        return;
    m_pressedDisplayKeys[note] += isDown ? 1 : -1;
    update(rectOfKeyWithNum(note).toRect().adjusted(-1, 0, 0, 0));
}

void WsNewKeyboardView::allVisualKeysUp()
{
    m_pressedDisplayKeys.fill(0);
    update();
}

// ---- The mouse -----------------------------------------------------------------------------------------------------

void WsNewKeyboardView::mousePressEvent(QMouseEvent* event)
{
    if (event->button() == Qt::LeftButton)
        playKeyUnderneathMouse(event->position());
}

void WsNewKeyboardView::mouseMoveEvent(QMouseEvent* event)
{
    if (!(event->buttons() & Qt::LeftButton) || keyHitTest(event->position()) == m_lastKeyUnderneathMouse)
        return;
    allKeysUp();
    if (visibleRegion().contains(event->position().toPoint()))
        playKeyUnderneathMouse(event->position());
    else
        m_lastKeyUnderneathMouse = -1;
}

void WsNewKeyboardView::mouseReleaseEvent(QMouseEvent* event)
{
    if (event->button() == Qt::LeftButton)
        allKeysUp();
}

void WsNewKeyboardView::playKeyUnderneathMouse(QPointF point)
{
    m_lastKeyUnderneathMouse = keyHitTest(point);
    if (m_lastKeyUnderneathMouse < 0)
        return;
    setKeyState(true, m_lastKeyUnderneathMouse, velocityAt(point));
    m_mouseWatch.start(30, this);
}

// A menu or dialog that opens while a key is held takes the release.
void WsNewKeyboardView::timerEvent(QTimerEvent*)
{
    if (!(QGuiApplication::mouseButtons() & Qt::LeftButton))
        allKeysUp();
}

bool WsNewKeyboardView::event(QEvent* event)
{
    const auto type = event->type();
    if (type == QEvent::Hide || type == QEvent::EnabledChange)
        allKeysUp();
    return QWidget::event(event);
}

// ---- Drawing -------------------------------------------------------------------------------------------------------

void WsNewKeyboardView::paintEvent(QPaintEvent* event)
{
    QPainter painter(this);
    drawTiles(painter, event->rect(), "Ivory_keys", "Ivory_keys_sm-half", {});
    drawPressedKeys(painter, false);
    drawTiles(painter, event->rect(), "Ebony_keys", "Ebony_keys_sm-half",
        rectOfKeyWithNum(1).topLeft().toPoint());
    drawPressedKeys(painter, true);
    drawKeyLabels(painter);
    if (!isEnabled())
        painter.fillRect(rect().adjusted(0, 2, 0, 0), QColor(255, 255, 255, 128));
}

// A tile is four octaves of white or of black keys, with a line between two of them.
void WsNewKeyboardView::drawTiles(
    QPainter& painter, const QRect& dirty, const char* tile, const char* lastTile, QPoint origin) const
{
    const int step = Picture::named("Ivory_keys").size().width() + 1;
    for (int i = 0; i < numTiles; ++i) {
        const bool isLast = i == numTiles - 1;
        const auto picture = Picture::named(isLast ? lastTile : tile);
        const QRect frame(origin + QPoint(i * step, 0), picture.size());
        if (frame.adjusted(0, 0, 1, 0).intersects(dirty))
            picture.draw(painter, frame);
        if (origin.isNull() && !isLast)
            theme::drawImage(painter, "Ivory_repeat", QRect((i + 1) * step - 1, 0, 1, viewHeight));
    }
}

void WsNewKeyboardView::drawPressedKeys(QPainter& painter, bool isBlack) const
{
    const auto picture = Picture::named(isBlack ? "Ebony_pressed" : "Ivory_pressed");
    for (int note = 0; note < 128; ++note) {
        if (m_pressedDisplayKeys[note] && isBlackKey(note) == isBlack)
            picture.draw(painter, {rectOfKeyWithNum(note).topLeft() - QPointF(isBlack ? 0 : 1, 0), picture.size()});
    }
}

void WsNewKeyboardView::drawKeyLabels(QPainter& painter) const
{
    painter.setFont(theme::font(7));
    painter.setPen(Qt::black);
    for (int octave = -2; octave <= 8; ++octave) {
        const QPoint place(labelInset.x() + (octave + 2) * 7 * m_ivoryKeyWidth, viewHeight - labelInset.y());
        const auto name = QString("C%1").arg(octave);
        if (const auto picture = octave < 0 ? Picture::named("Keyboard_" + name) : Picture())
            picture.draw(painter, QRect(place - QPoint(0, picture.size().height()), picture.size()));
        else
            painter.drawText(place, name);
    }
}
