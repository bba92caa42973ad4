/*
 * Draws a piano, finds the key under the mouse and injects its notes as MIDI events. Each note has
 * two counters: m_pressedKeys for notes played through setKeyState(), which end in a note-off, and
 * m_pressedDisplayKeys for what is lit, which can also be changed alone. The mouse handlers play
 * through setKeyState(), and allKeysUp() is the common way to end notes on release, hiding,
 * enabling, disabling and destruction. Scrolling moves the whole widget within its parent, so its
 * position is the only record of the visible section.
 */
#include "corvina/Source/Keyboard/WsNewKeyboardView.h"

#include <QGuiApplication>
#include <QMouseEvent>
#include <QPainter>
#include <algorithm>
#include <cmath>

#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/UI/Drawing/WsImageDrawing.h"
#include "frameworks/Tessel/theme.h"
#include "platform/midi/Midi.h"

namespace {

// Each set bit of the mask is a black key, counted from C: bits 1, 3, 6, 8 and 10. Note 61 gives
// 61 % 12 = 1 and is black; note 60 gives 0 and is white.
constexpr bool isBlackKey(int note) { return 0x54A >> note % 12 & 1; }

}  // namespace

WsNewKeyboardView::WsNewKeyboardView(QWidget* parent) : QWidget(parent)
{
    setAccessibleName(tr("Keyboard"));
    setSizeIndex(WsKeyboardSize::Small);
    setEnabled(false);
}

// Sends the note-offs for keys still held, whose notes would otherwise go on sounding.
WsNewKeyboardView::~WsNewKeyboardView() { allKeysUp(); }

// ---- Positions of the keys -----------------------------------------------------------------------------------------

void WsNewKeyboardView::setSizeIndex(WsKeyboardSize size)
{
    m_sizeIndex = size;
    // The scroll position stays the same in pixels. The caller has to scroll again to keep the
    // leftmost key, as WsNewKeyboardController::layOut() does.
    setFixedSize(currentDataInfo().viewSize);
}

WsKeyboardSize WsNewKeyboardView::getSizeIndexForHeight(int height)
{
    for (const auto size : {WsKeyboardSize::Small, WsKeyboardSize::Medium, WsKeyboardSize::Large}) {
        if (WsKeyboardDataInfo::ofSize(size).windowHeight >= height)
            return size;
    }
    return WsKeyboardSize::Small;
}

QRectF WsNewKeyboardView::rectOfKeyWithNum(int note) const
{
    const auto& info = currentDataInfo();
    // Note 61 lies five octave widths from the left, plus the position of the second key in an
    // octave. The note must not be negative.
    const int x = note / 12 * info.octaveWidth + info.keyPositionInOctave.at(size_t(note % 12));
    if (isBlackKey(note))
        return QRectF(x, info.ebonyKeyVerticalInset, info.ebonyKeyWidth, info.ebonyKeyHeight);
    return WsRectFlipped(
        QRectF(x, info.ivoryKeyBottomVerticalInset, info.ivoryKeyWidth, info.ivoryKeyHeight), height());
}

// The picture of a small key starts on the line to its left.
QRect WsNewKeyboardView::displayRectOfKey(int note) const
{
    return rectOfKeyWithNum(note).toRect().adjusted(-1, 0, 0, 0);
}

int WsNewKeyboardView::keyHitTest(QPointF point) const
{
    int hit = -1;
    for (int note = 0; note < midi::keyCount; ++note) {
        // Black keys lie over white ones, so a black key replaces an earlier hit, while a white
        // key counts only if nothing was hit. Where 60 and 61 overlap, 61 wins; where 61 and 62
        // overlap, it stays 61.
        if (WsPointInRect(point, rectOfKeyWithNum(note)) && (hit < 0 || isBlackKey(note)))
            hit = note;
    }
    return hit;
}

int WsNewKeyboardView::velocityAt(QPointF point) const
{
    // The velocity grows evenly from the top edge and reaches its highest value at
    // keyVelocityStartInset. Anything below that line is equally loud.
    const double depth = std::clamp(point.y() / currentDataInfo().keyVelocityStartInset, 0.0, 1.0);
    return int(std::lround(midi::highestValue * depth));
}

// ---- Scrolling -----------------------------------------------------------------------------------------------------

QRect WsNewKeyboardView::scrollVisibleRect() const
{
    // The position is zero or negative when scrolled, so moving the parent's rectangle by its
    // opposite gives the visible section in own coordinates. A widget that is not a window has a
    // parent.
    return isWindow() ? rect() : parentWidget()->rect().translated(-pos()) & rect();
}

WhiteKeyRange WsNewKeyboardView::keyRange() const
{
    const auto visible = scrollVisibleRect();
    const auto keyAt = [this](int x) { return int(std::lround(double(x) / currentDataInfo().ivoryKeyWidth)); };
    // Both edges are rounded to key borders before subtracting. With keys 10 wide, a section from
    // 30 to 104 gives the borders 3 and 10, so seven keys.
    return {keyAt(visible.x()), keyAt(visible.x() + visible.width()) - keyAt(visible.x())};
}

void WsNewKeyboardView::scrollTo(int x)
{
    // Keeps the piano from leaving a gap at either end. If it is narrower than its parent, the
    // limit is 0 and it stays at the left.
    if (!isWindow())
        move(-std::clamp(x, 0, std::max(width() - parentWidget()->width(), 0)), y());
}

void WsNewKeyboardView::scrollToKey(int whiteKey) { scrollTo(whiteKey * currentDataInfo().ivoryKeyWidth); }

void WsNewKeyboardView::scrollLeft(int octaves)
{
    const int octave = currentDataInfo().octaveWidth;
    // Rounds the position up to a whole octave before going back. With octaves 70 wide, one step
    // from 150 leads to 140, and one from 140 leads to 70.
    if (octaves > 0)
        scrollTo(((-x() + octave - 1) / octave - octaves) * octave);
}

void WsNewKeyboardView::scrollRight(int octaves)
{
    const int octave = currentDataInfo().octaveWidth;
    // Rounds down first: one step from 150 as well as from 140 leads to 210. scrollTo() limits
    // steps beyond the end.
    if (octaves > 0)
        scrollTo((-x() / octave + octaves) * octave);
}

// ---- Playing -------------------------------------------------------------------------------------------------------

void WsNewKeyboardView::setKeyState(bool isDown, int note, int velocity)
{
    // A release without a press is ignored, so no counter becomes negative and no stray note-off
    // is sent.
    if (note < 0 || note > 127 || (!isDown && !m_pressedKeys[note]))
        return;
    m_pressedKeys[note] += isDown ? 1 : -1;
    setVisualKeyState(isDown, note);
    const auto kind = isDown ? midi::NoteOn : midi::NoteOff;
    WsMIDIInjectEvent(WsMIDIPortReference::all(), kind, uint8_t(note), uint8_t(isDown ? velocity : 0));
}

void WsNewKeyboardView::allKeysUp()
{
    // A note pressed several times gets as many note-offs, since each call takes one off its
    // counter.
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
    update(displayRectOfKey(note));
}

void WsNewKeyboardView::allVisualKeysUp()
{
    // Does not touch m_pressedKeys, so held notes go on sounding. Their later releases find a
    // display counter of 0, which setVisualKeyState() leaves alone.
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
    // Moving within a key does not play it again; reaching another key releases the old one and
    // plays the new.
    if (!(event->buttons() & Qt::LeftButton) || keyHitTest(event->position()) == m_lastKeyUnderneathMouse)
        return;
    allKeysUp();
    // While the button is held, moves also arrive from outside the visible section, where keys
    // exist but cannot be seen. Forgetting the last key lets it sound again when the mouse returns
    // to it.
    if (scrollVisibleRect().contains(event->position().toPoint()))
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
    // Runs only while a key is held; allKeysUp() stops it.
    m_mouseWatch.start(30, this);
}

// If a menu or dialog opens while a key is held, the release event is lost. So poll the mouse button.
void WsNewKeyboardView::timerEvent(QTimerEvent*)
{
    if (!(QGuiApplication::mouseButtons() & Qt::LeftButton))
        allKeysUp();
}

bool WsNewKeyboardView::event(QEvent* event)
{
    const auto type = event->type();
    // A disabled widget gets no call of mouseReleaseEvent(), so a key held at that moment has to
    // be released here.
    if (type == QEvent::Hide || type == QEvent::EnabledChange)
        allKeysUp();
    return QWidget::event(event);
}

// ---- Drawing -------------------------------------------------------------------------------------------------------

void WsNewKeyboardView::paintEvent(QPaintEvent* event)
{
    QPainter painter(this);
    // White keys are finished, including the pressed ones, before the black keys are drawn over
    // them.
    for (const bool isBlack : {false, true}) {
        drawTiles(painter, event->rect(), isBlack);
        drawPressedKeys(painter, isBlack);
    }
    drawKeyLabels(painter);
    if (!isEnabled())
        painter.fillRect(rect().adjusted(0, 2, 0, 0), QColor(255, 255, 255, 128));
}

void WsNewKeyboardView::drawTiles(QPainter& painter, const QRect& dirty, bool isBlack) const
{
    const auto& info = currentDataInfo();
    // The black tiles use the step of the white ones too, so that both rows stay aligned.
    const int step = imageInSet(info.ivoryID, info.tile).size().width() + (info.hasOctaveDivider ? 1 : 0);
    const auto origin = isBlack ? QPoint(info.ebonyLoKeyHorizontalInset, info.ebonyKeyVerticalInset) : QPoint();
    for (int i = 0; i < info.octaveImagesCount; ++i) {
        const QRect frame(origin + QPoint(i * step, 0), QSize(step, height()));
        if (!frame.intersects(dirty))
            continue;
        const bool isLast = i == info.octaveImagesCount - 1;
        const auto tile = imageInSet(isBlack ? info.ebonyID : info.ivoryID, isLast ? info.lastTile : info.tile);
        drawAtPoint(painter, tile, frame.topLeft());
        // The divider fills the last column of the step. With a tile 70 wide and a step of 71, the
        // tile covers 0 to 69, topRight() is at 70, and the next tile starts at 71.
        if (info.hasOctaveDivider && !isBlack && !isLast)
            drawAtPoint(painter, imageInSet(info.bevelsID, info.divider), frame.topRight());
    }
}

void WsNewKeyboardView::drawPressedKeys(QPainter& painter, bool isBlack) const
{
    const auto& info = currentDataInfo();
    const auto picture = imageInSet(isBlack ? info.ebonyID : info.ivoryID, info.pressedKey);
    const QPointF inset(isBlack ? 0 : info.ivoryPressedKeyDrawInset, 0);
    for (int note = 0; note < midi::keyCount; ++note) {
        if (m_pressedDisplayKeys[note] && isBlackKey(note) == isBlack)
            drawAtPoint(painter, picture, rectOfKeyWithNum(note).topLeft() + inset);
    }
}

void WsNewKeyboardView::drawKeyLabels(QPainter& painter) const
{
    const auto& info = currentDataInfo();
    painter.setFont(theme::font(7));
    painter.setPen(Qt::black);
    for (int octave = -2; octave <= 8; ++octave) {
        // There is one label per C, from note 0 in octave -2 to note 120 in octave 8. Note 60 is
        // thus labelled C3.
        const QPoint baseline(
            info.labelInset.x() + (octave + 2) * info.octaveWidth, height() - info.labelInset.y() - 3);
        if (octave >= 0) {
            painter.drawText(baseline, QString::asprintf("C%i", octave));
            continue;
        }
        const auto picture = Picture::named(octave == -2 ? "Keyboard_C-2" : "Keyboard_C-1");
        // Pictures are placed by their top edge, so their height is subtracted to put them on the
        // baseline of the text.
        drawAtPoint(painter, picture, baseline - QPoint(0, picture.size().height()));
    }
}
