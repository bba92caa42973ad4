/*
 * Draws a picture of the computer's keyboard and turns mouse positions on it into key codes. The
 * setters store a state and request a repaint of the part that shows it; paintEvent() then draws
 * everything from the stored state. The key labels are drawn once into an overlay picture when the
 * dictionary changes, and painting only copies that picture. Mouse input leaves through signals: a
 * press starts a timer, and the release event, the timer and hiding all end in releaseMouse().
 */
#include "corvina/Source/Keyboard/WsNewCapsLockKeyboardView.h"

#include <QFontDatabase>
#include <QGuiApplication>
#include <QMouseEvent>
#include <QPainter>

#include "corvina/Source/Keyboard/ComputerKeycaps.h"
#include "corvina/Source/UI/Drawing/WsImageDrawing.h"
#include "frameworks/Tessel/theme.h"

using computerKeys::indexIn;
using computerKeys::inPicture;
using View = WsNewCapsLockKeyboardView;

namespace {

// Captions and values have separate areas, so that a changed number repaints only its own. A
// right-aligned caption ends where its value begins: octaveText reaches to 4 + 134 = 138, and
// octaveValue starts at 139.
constexpr auto pitchBendText = inPicture(2, 183, 73, 20), pitchBendValue = inPicture(74, 183, 25, 20);
constexpr auto octaveText = inPicture(4, 13, 134, 20), octaveValue = inPicture(139, 13, 25, 20);
constexpr auto velocityText = inPicture(392.5, 13, 280, 20), velocityValue = inPicture(360, 13, 30, 20);
constexpr auto modulationText = inPicture(501, 183, 155, 20);

QFont labelFont()
{
    const QString family = "Arial Narrow";
    if (!QFontDatabase::hasFamily(family))
        return theme::font(12);
    // The point size of -1 has no effect, as the size is set in pixels below. The last argument
    // makes the font italic.
    QFont font(family, -1, QFont::Normal, true);
    font.setPixelSize(13);
    return font;
}

void drawText(QPainter& painter, const QRectF& area, const QString& text, const QColor& color, Qt::Alignment alignment)
{
    painter.setPen(color);
    // TextDontClip lets glyphs reach beyond the area, while text that is too wide has already been
    // shortened with an ellipsis.
    painter.drawText(area, int(alignment | Qt::AlignTop | Qt::TextDontClip),
        painter.fontMetrics().elidedText(text, Qt::ElideRight, int(area.width())));
}

// Draws only what does not depend on held keys or on the view being enabled, because the result is
// kept as the overlay. The dimming of a disabled view is left to paintEvent().
void drawLabels(QPainter& painter, const computerKeys::Strings& strings)
{
    const auto ink = [](float opacity) { return QColor::fromRgbF(0, 0, 0, opacity); };
    drawAtPoint(painter, imageInSet(WsImageSet::KeycapLabels), {});
    painter.setFont(labelFont());
    for (const auto& cap : computerKeys::keycaps()) {
        const auto text = cap.key == computerKeys::sustain ? View::tr("tab") : strings.value(cap.key).toUpper();
        drawText(painter, cap.label, text, ink(indexIn(computerKeys::ebony, cap.key) ? 0.5F : 0.4F), Qt::AlignLeft);
    }
    drawText(painter, inPicture(68, 138, 60, 12).translated(0, -4), View::tr("sustain"), ink(0.7F), Qt::AlignRight);
    drawText(painter, inPicture(214, 192, 25, 12), View::tr("off"), ink(0.7F), Qt::AlignRight);
    drawText(painter, inPicture(454, 192, 25, 12), View::tr("max"), ink(0.7F), Qt::AlignRight);
}

QRect frameOf(KeyCode key)
{
    const auto& caps = computerKeys::keycaps();
    // A key without a keycap gives an empty rectangle, for which update() does nothing, so callers
    // need not check.
    const auto found = std::ranges::find(caps, key, &computerKeys::Keycap::key);
    return found != caps.end() ? found->frame.toRect() : QRect();
}

// Includes the light copy of the text.
QRect redrawArea(const QRectF& value) { return value.toAlignedRect().adjusted(0, 0, 1, 1); }

}  // namespace

WsNewCapsLockKeyboardView::WsNewCapsLockKeyboardView(QWidget* parent) : QWidget(parent)
{
    setAccessibleName(tr("Keystrum"));
    setFixedSize(computerKeys::pictureSize);
    // Without tracking, move events would only come while a button is held, and hovering would go
    // unnoticed.
    setMouseTracking(true);
    setEnabled(false);
    // Creates the overlay before the first paint.
    setKeyboardStringsDictionary({});
}

// ---- Display -------------------------------------------------------------------------------------------------------

void WsNewCapsLockKeyboardView::setKeyPressed(KeyCode key, bool isPressed)
{
    // Held keys form a set and are not counted: a second press changes nothing, and a single
    // release ends both.
    if (isPressed == isKeyPressed(key))
        return;
    isPressed ? void(m_pressedKeys.insert(key)) : void(m_pressedKeys.remove(key));
    update(frameOf(key));
    // The displayed bend is worked out from the held keys in drawValues(), so it has to be
    // repainted with them.
    if (indexIn(computerKeys::pitchBend, key))
        update(redrawArea(pitchBendValue));
}

void WsNewCapsLockKeyboardView::allVisualKeysUp()
{
    for (const auto key : computerKeys::notes)
        setKeyPressed(key, false);
}

void WsNewCapsLockKeyboardView::setModulation(size_t step)
{
    // The exchange stores the new step and hands over the old one, whose keycap goes dark. The
    // step must be a valid index into computerKeys::modulation, as drawPressedKeycaps() uses it
    // each time it paints.
    update(frameOf(computerKeys::modulation.at(std::exchange(m_modulation, step))));
    update(frameOf(computerKeys::modulation.at(step)));
}

void WsNewCapsLockKeyboardView::setResultingOctave(int octave)
{
    m_resultingOctave = octave;
    update(redrawArea(octaveValue));
}

void WsNewCapsLockKeyboardView::setResultingVelocity(int velocity)
{
    m_resultingVelocity = velocity;
    update(redrawArea(velocityValue));
}

void WsNewCapsLockKeyboardView::setKeyboardStringsDictionary(const computerKeys::Strings& strings)
{
    m_keyboardStrings = strings;
    // The function holds its own copy of the strings and so does not depend on the caller's
    // reference.
    m_keyboardStringsOverlayImage =
        Picture::drawn(computerKeys::pictureSize, [strings](QPainter& painter) { drawLabels(painter, strings); });
    update();
}

// ---- The mouse -----------------------------------------------------------------------------------------------------

bool WsNewCapsLockKeyboardView::event(QEvent* event)
{
    switch (event->type()) {
    case QEvent::MouseButtonRelease:  // a disabled widget's handler would not be called
        if (static_cast<QMouseEvent*>(event)->button() == Qt::LeftButton)
            releaseMouse();
        return true;
    // Hiding can interrupt a press or a hover, so both are ended here. This emits mouseUp() even
    // if no button was down, which receivers have to accept.
    case QEvent::Hide: releaseMouse(); [[fallthrough]];
    case QEvent::Leave: hoverOver(KeyCode::None); break;
    // Comes on enabling as well as on disabling, so the note keys are dark after either.
    case QEvent::EnabledChange: allVisualKeysUp(); break;
    default: break;
    }
    return QWidget::event(event);
}

void WsNewCapsLockKeyboardView::mousePressEvent(QMouseEvent* event)
{
    if (event->button() != Qt::LeftButton)
        return;
    // Started before the signal, so the button is already watched if a receiver opens a menu or
    // dialog.
    m_mouseWatch.start(30, this);
    emit mouseDown(computerKeys::keyAt(event->position()));
}

void WsNewCapsLockKeyboardView::mouseMoveEvent(QMouseEvent* event)
{
    const auto key = computerKeys::keyAt(event->position());
    // Hovering is reported for note keys only, but dragging for whatever is under the mouse, on
    // each move, even if the key is the same as before.
    hoverOver(indexIn(computerKeys::notes, key) ? key : KeyCode::None);
    if (event->buttons() & Qt::LeftButton)
        emit mouseDragged(key);
}

void WsNewCapsLockKeyboardView::timerEvent(QTimerEvent*)
{
    if (!(QGuiApplication::mouseButtons() & Qt::LeftButton))
        releaseMouse();
}

void WsNewCapsLockKeyboardView::releaseMouse()
{
    m_mouseWatch.stop();
    emit mouseUp();
}

void WsNewCapsLockKeyboardView::hoverOver(KeyCode key)
{
    // The new key is stored before the signals, so receivers find the current state. Moving from
    // one note key straight to another emits mouseExited() for the first, then mouseEntered() for
    // the second.
    const auto before = std::exchange(m_hoveredKey, key);
    if (key != before && before != KeyCode::None)
        emit mouseExited(before);
    if (key != before && key != KeyCode::None)
        emit mouseEntered(key);
}

// ---- Drawing -------------------------------------------------------------------------------------------------------

void WsNewCapsLockKeyboardView::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    drawAtPoint(
        painter, imageInSet(WsImageSet::ComputerKeyboard, isEnabled() ? JxState::Off : JxState::OffDisabled), {});
    if (isEnabled()) {
        // The row of black keys is drawn over the lit white ones, and the remaining lit keys over
        // that row. Another order would hide lit black keys or cover the row with white ones.
        drawPressedKeycaps(painter, true);
        const auto blackRow = imageInSet(WsImageSet::EbonyKeycaps);
        drawInRect(painter, blackRow, inPicture(179, 103, blackRow.size().width(), blackRow.size().height()));
        drawPressedKeycaps(painter, false);
    }
    drawAtPoint(painter, m_keyboardStringsOverlayImage, {}, isEnabled() ? 1 : 0.5);
    drawValues(painter);
}

void WsNewCapsLockKeyboardView::drawPressedKeycaps(QPainter& painter, bool areWhite) const
{
    for (const auto& cap : computerKeys::keycaps()) {
        // The key of the current modulation step is lit although it need not be in the set. Keys
        // that are not in computerKeys::ivory, and not just the black ones, wait for the second
        // pass.
        const bool isLit = isKeyPressed(cap.key) || cap.key == computerKeys::modulation[m_modulation];
        if (isLit && indexIn(computerKeys::ivory, cap.key).has_value() == areWhite)
            drawAtPoint(painter, imageInSet(cap.pressedImage), cap.frame.topLeft());
    }
}

void WsNewCapsLockKeyboardView::drawValues(QPainter& painter) const
{
    const auto embossed = [&](const QRectF& area, const QString& text, Qt::Alignment alignment) {
        drawText(painter, area.translated(0.5, 1), text, QColor(180, 180, 180), alignment);
        drawText(painter, area, text, QColor(35, 35, 35), alignment);
    };
    // Each bool counts as 0 or 1. The first key alone gives -1 and displays -20, the second alone
    // displays 20, and both together cancel out to 0.
    const int bend = isKeyPressed(computerKeys::pitchBend[1]) - isKeyPressed(computerKeys::pitchBend[0]);
    painter.setFont(theme::font(11));
    embossed(modulationText, tr("Modulation"), Qt::AlignLeft);
    embossed(pitchBendText, tr("Pitch Bend : "), Qt::AlignRight);
    embossed(pitchBendValue, QString::number(20 * bend), Qt::AlignRight);
    embossed(octaveText, tr("Octave : "), Qt::AlignRight);
    // Octave 0 is displayed as C-2, and 5 as C3.
    embossed(octaveValue, QString::asprintf("C%d", m_resultingOctave - 2), Qt::AlignRight);
    embossed(velocityValue, QString::number(m_resultingVelocity), Qt::AlignRight);
    embossed(velocityText, tr(": Velocity"), Qt::AlignLeft);
}
