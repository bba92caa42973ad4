/*
 * Turns presses and releases of keys into MIDI messages and keeps the picture of the keyboard in
 * step. Real keys and mouse clicks both go through handleKeyCodeDown() and handleKeyCodeUp(),
 * which try the groups of keys in turn. Each sounding note is remembered by its key's slot, so
 * that it can be ended after the octave has changed. Two timers run only when needed: one looks
 * for releases that never arrived, the other moves the pitch bend gradually to its target.
 */
#include "corvina/Source/Keyboard/WsNewCapsLockKeyboardController.h"

#include <QToolButton>
#include <algorithm>
#include <cmath>

#include "corvina/Source/Engine/LiveMIDI.h"
#include "corvina/Source/Keyboard/ComputerKeycaps.h"
#include "corvina/Source/Keyboard/WsNewCapsLockKeyboardBackgroundView.h"
#include "corvina/Source/Keyboard/WsNewCapsLockKeyboardDetailsView.h"
#include "corvina/Source/Keyboard/WsNewCapsLockKeyboardView.h"
#include "frameworks/Tessel/theme.h"
#include "platform/midi/Midi.h"
#include "platform/model/application/UserSettings.h"

using computerKeys::indexIn;

namespace {

constexpr int firstOctave = 4;
// The highest note is then 9 * 12 + 17 = 125. One octave more would exceed the MIDI limit of 127.
constexpr int highestOctave = 9;
constexpr int velocityStep = 5;
constexpr int highestPitchBend = 16383;
// At each tick, the pitch bend covers this part of the remaining distance.
constexpr std::chrono::milliseconds glideTick(10);
// From the centre to the top, the first tick leads from 8192 to 10650, and the steps get smaller
// from there.
constexpr double glideFraction = 0.3;

void send(midi::Kind kind, int first, int second)
{
    WsMIDIInjectEvent(WsMIDIPortReference::all(), kind, midi::dataByte(first), midi::dataByte(second));
}

// In a pair of keys, the first steps down and the second up.
int directionOf(size_t index) { return index == 0 ? -1 : 1; }

bool passesThrough(KeyCode key) { return indexIn(computerKeys::passThrough, key).has_value(); }

QAbstractButton* makeDetailsButton(QWidget* parent)
{
    auto* button = new QToolButton(parent);
    button->setText(WsNewCapsLockKeyboardController::tr("Details"));
    button->setFont(theme::font(11));
    button->setPalette(QPalette(QColor(207, 210, 213), QColor(180, 184, 188)));  // the background is light here
    button->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    button->setArrowType(Qt::RightArrow);
    button->setIconSize({10, 10});
    button->setFocusPolicy(Qt::NoFocus);
    button->setCheckable(true);
    QObject::connect(button, &QToolButton::toggled, button,
        [button](bool isOpen) { button->setArrowType(isOpen ? Qt::DownArrow : Qt::RightArrow); });
    return button;
}

}  // namespace

// The complete view is created first because it is the parent of the other three. Qt deletes them
// all with the content widget, not with this controller.
WsNewCapsLockKeyboardController::WsNewCapsLockKeyboardController(QWidget* content)
    : m_completeView(new WsNewCapsLockKeyboardBackgroundView(content)),
      m_keyboardView(new WsNewCapsLockKeyboardView(m_completeView)),
      m_detailsView(new WsNewCapsLockKeyboardDetailsView(m_completeView)),
      m_detailsButton(makeDetailsButton(m_completeView))
{
    const int left = (m_keyboardView->width() - m_detailsView->width()) / 2;
    m_detailsButton->setGeometry(left, m_keyboardView->height() + 2, m_detailsButton->sizeHint().width(), 22);
    m_detailsView->move(left, m_keyboardView->height() + 37);
    hideDependentViews();
    connectMouse();

    m_heldKeysTimer.setInterval(30);
    m_heldKeysTimer.callOnTimeout(this, &WsNewCapsLockKeyboardController::endMissedKeys);
    m_pitchBendTimer.setInterval(glideTick);
    m_pitchBendTimer.setTimerType(Qt::PreciseTimer);
    m_pitchBendTimer.callOnTimeout(this, &WsNewCapsLockKeyboardController::glide);
    // These setters also update the picture, so the views must exist by now. The stored default
    // velocity is limited like any other.
    setVelocity(UserSettings::standard().intForKey("defaultMIDIVelocity"));
    setOctave(firstOctave);
    setModulation(0);
}

// enabled() asks the picture's view, which must therefore still exist here.
WsNewCapsLockKeyboardController::~WsNewCapsLockKeyboardController()
{
    if (enabled())
        playingNotesOff();
}

bool WsNewCapsLockKeyboardController::enabled() const { return m_keyboardView->isEnabled(); }

// Disabling does not end sounding notes by itself. They end when their keys are released, as
// handleKeyCodeUp() does not test enabled(), or through playingNotesOff().
void WsNewCapsLockKeyboardController::setEnabled(bool isEnabled)
{
    m_keyboardView->setEnabled(isEnabled);
    m_neededKeys.reset();
    if (isEnabled) {
        std::vector<KeyCode> keys;
        std::ranges::transform(computerKeys::keycaps(), std::back_inserter(keys), &computerKeys::Keycap::key);
        m_neededKeys.emplace(keys);
    }
}

// ---- Keys ----------------------------------------------------------------------------------------------------------

bool WsNewCapsLockKeyboardController::handleKeyCodeDown(KeyCode key, bool isARepeat)
{
    if (!enabled())
        return !passesThrough(key);
    // Only keys that are physically down are watched. A key pressed with the mouse also comes
    // through here; if it were added, endMissedKeys() would release it within 30 ms.
    if (!isARepeat && isHeld(key)) {
        m_heldKeys.insert(key);
        m_heldKeysTimer.start();
    }
    // The velocity keys come before the test for repeats, so holding one keeps changing the value.
    // A repeated note key stops here and does not strike its note again.
    if (handledVelocityFromKey(key, true) || isARepeat)
        return true;
    if (const auto slot = indexIn(computerKeys::notes, key))
        startNote(*slot);
    else if (key == computerKeys::sustain)
        setSustain(true);
    else
        return handledOctaveFromKey(key, true) || handledPitchBendFromKey(key, true) || handledModulationFromKey(key)
            || !passesThrough(key);
    return true;
}

// Modulation keys have no release action, as their value stays; the last test reports them as
// used.
bool WsNewCapsLockKeyboardController::handleKeyCodeUp(KeyCode key)
{
    m_heldKeys.remove(key);
    if (const auto slot = indexIn(computerKeys::notes, key))
        stopNote(*slot);
    else if (key == computerKeys::sustain)
        setSustain(false);
    else
        return handledVelocityFromKey(key, false) || handledOctaveFromKey(key, false)
            || handledPitchBendFromKey(key, false) || !passesThrough(key);
    return true;
}

// While the pointer is on a plug-in's own window, the X server sends releases to that window.
void WsNewCapsLockKeyboardController::endMissedKeys()
{
    // Goes through a copy, because handleKeyCodeUp() removes keys from the set during the loop.
    for (const auto key : QSet(m_heldKeys))
        if (!isHeld(key))
            handleKeyCodeUp(key);
    if (m_heldKeys.isEmpty())
        m_heldKeysTimer.stop();
}

void WsNewCapsLockKeyboardController::playingNotesOff()
{
    setSustain(false);
    for (size_t slot = 0; slot < computerKeys::slotCount; ++slot)
        stopNote(slot);
    // The release events of held keys may never arrive.
    for (const auto& cap : computerKeys::keycaps())
        m_keyboardView->setKeyPressed(cap.key, false);
    // The timer needs no stop here: its next tick finds the set empty and ends it.
    m_heldKeys.clear();
    // With no bend key held, the target is the centre as well, so the wheel jumps there at once
    // instead of gliding.
    m_isBendKeyHeld = {};
    m_pitchBendTimer.stop();
    m_pitchBendCurrent = pitchBendCenter;
    sendPitchBend();
}

void WsNewCapsLockKeyboardController::startNote(size_t slot)
{
    // The slot may still sound, for instance if the key is held on the keyboard and clicked, too.
    // Overwriting its number would leave the old note without an end.
    stopNote(slot);
    // In octave 4, S has slot 2 and plays 4 * 12 + 2 = 50.
    m_soundingNotes[slot] = m_octave * 12 + int(slot);
    send(midi::NoteOn, *m_soundingNotes[slot], m_velocity);
    m_keyboardView->setKeyPressed(computerKeys::notes[slot], true);
}

void WsNewCapsLockKeyboardController::stopNote(size_t slot)
{
    // Uses the stored number, not the current octave. The exchange empties the slot, so a second
    // call sends nothing.
    if (const auto note = std::exchange(m_soundingNotes[slot], std::nullopt))
        send(midi::NoteOff, *note, m_velocity);
    m_keyboardView->setKeyPressed(computerKeys::notes[slot], false);
}

void WsNewCapsLockKeyboardController::setSustain(bool isDown)
{
    send(midi::ControlChange, midi::Sustain, isDown ? midi::highestValue : 0);
    m_keyboardView->setKeyPressed(computerKeys::sustain, isDown);
}

// ---- Velocity, octave and modulation -------------------------------------------------------------------------------

void WsNewCapsLockKeyboardController::setVelocity(int velocity)
{
    // A step is cut off at the limit: 125 + 5 gives 127, and the next step down gives 122.
    m_velocity = std::clamp<int>(velocity, 0, midi::highestValue);
    m_keyboardView->setResultingVelocity(m_velocity);
}

// False means that the key belongs to another group and the caller should try the next one. A
// release only resets the picture.
bool WsNewCapsLockKeyboardController::handledVelocityFromKey(KeyCode key, bool isDown)
{
    const auto index = indexIn(computerKeys::velocity, key);
    if (!index)
        return false;
    if (isDown)
        setVelocity(m_velocity + directionOf(*index) * velocityStep);
    m_keyboardView->setKeyPressed(key, isDown);
    return true;
}

void WsNewCapsLockKeyboardController::setOctave(int octave)
{
    m_octave = std::clamp(octave, 0, highestOctave);
    m_keyboardView->setResultingOctave(m_octave);
}

WhiteKeyRange WsNewCapsLockKeyboardController::range() const
{
    // Octave 4 starts at white key 4 * 7 = 28, and the range covers the eleven keys of the ivory
    // row.
    return {m_octave * WhiteKeyRange::keysInOctave, int(computerKeys::ivory.size())};
}

bool WsNewCapsLockKeyboardController::handledOctaveFromKey(KeyCode key, bool isDown)
{
    const auto index = indexIn(computerKeys::octave, key);
    if (!index)
        return false;
    if (isDown)
        setOctave(m_octave + directionOf(*index));
    m_keyboardView->setKeyPressed(key, isDown);
    // This happens on press and release and also at the limits, so receivers must accept an
    // unchanged range. Notes that sound in the previous octave go on until their keys are
    // released.
    emit rangeDidChange(range());
    allVisualKeysUp();
    return true;
}

void WsNewCapsLockKeyboardController::setModulation(int value)
{
    m_modulation = std::clamp<int>(value, 0, midi::highestValue);
    // Another value, such as 50, is stored and returned by modulation(), but neither sent nor
    // shown.
    if (const auto step = indexIn(computerKeys::modulationValues, m_modulation)) {
        m_keyboardView->setModulation(*step);
        send(midi::ControlChange, midi::Modulation, m_modulation);
    }
}

bool WsNewCapsLockKeyboardController::handledModulationFromKey(KeyCode key)
{
    const auto step = indexIn(computerKeys::modulation, key);
    // Both lists must have the same length and order: Digit5 has index 2 and gives 54.
    if (step)
        setModulation(computerKeys::modulationValues[*step]);
    return step.has_value();
}

// ---- Pitch bend ----------------------------------------------------------------------------------------------------

bool WsNewCapsLockKeyboardController::handledPitchBendFromKey(KeyCode key, bool isDown)
{
    const auto index = indexIn(computerKeys::pitchBend, key);
    if (!index)
        return false;
    m_isBendKeyHeld[*index] = isDown;
    m_keyboardView->setKeyPressed(key, isDown);
    // A running timer needs no restart when the target changes, as glide() computes the target
    // anew at each tick.
    if (m_pitchBendCurrent == pitchBendTarget())
        m_pitchBendTimer.stop();
    else if (!m_pitchBendTimer.isActive())
        m_pitchBendTimer.start();
    return true;
}

int WsNewCapsLockKeyboardController::pitchBendTarget() const
{
    // Gives 0 for the lower key, 16384 for the upper one, and the centre for both or neither.
    return pitchBendCenter * (1 - m_isBendKeyHeld[0] + m_isBendKeyHeld[1]);
}

void WsNewCapsLockKeyboardController::glide()
{
    // The remainder is rounded towards zero, so that the target is reached.
    const int target = pitchBendTarget();
    // At a distance of 1, the remainder 0.7 becomes 0 and the glide ends exactly on the target.
    m_pitchBendCurrent = target + int((m_pitchBendCurrent - target) * (1 - glideFraction));
    sendPitchBend();
    if (m_pitchBendCurrent == target)
        m_pitchBendTimer.stop();
}

void WsNewCapsLockKeyboardController::sendPitchBend() const
{
    // The upper target 16384 does not fit into 14 bits. It is limited only here, so that the
    // stored value can still equal the target and stop the timer.
    const int value = std::min(m_pitchBendCurrent, highestPitchBend);
    // The second value holds the upper seven bits: 64 for the centre, 127 for the top.
    send(midi::PitchBend, value, value >> 7);
}

// ---- The picture ---------------------------------------------------------------------------------------------------

void WsNewCapsLockKeyboardController::connectMouse()
{
    using View = WsNewCapsLockKeyboardView;
    connect(m_keyboardView, &View::mouseDown, this, &WsNewCapsLockKeyboardController::holdWithMouse);
    connect(m_keyboardView, &View::mouseDragged, this, [this](KeyCode key) {
        // A drag goes on only while it holds a key. After a move to None, nothing plays until the
        // next press.
        if (m_lastMousePressedRawKey != KeyCode::None && key != m_lastMousePressedRawKey)
            holdWithMouse(key);
    });
    connect(m_keyboardView, &View::mouseUp, this, [this] { holdWithMouse(KeyCode::None); });

    // Makes one handler for entering and one for leaving; keys other than note keys have no row in
    // the details.
    const auto highlighting = [this](bool isOn) {
        return [this, isOn](KeyCode key) {
            if (const auto slot = indexIn(computerKeys::notes, key))
                m_detailsView->setHighlightedForSlot(isOn, *slot);
        };
    };
    connect(m_keyboardView, &View::mouseEntered, this, highlighting(true));
    connect(m_keyboardView, &View::mouseExited, this, highlighting(false));
}

void WsNewCapsLockKeyboardController::holdWithMouse(KeyCode key)
{
    // The old key is released before the new one is pressed, so the mouse never holds two.
    if (const auto held = std::exchange(m_lastMousePressedRawKey, key); held != KeyCode::None)
        handleKeyCodeUp(held);
    if (key != KeyCode::None)
        handleKeyCodeDown(key, false);
}

// Changes no state of the controller: sounding notes, pedal and pitch bend stay as they are.
void WsNewCapsLockKeyboardController::allVisualKeysUp() { m_keyboardView->allVisualKeysUp(); }

void WsNewCapsLockKeyboardController::updateKeyboardLayout()
{
    const JxKeyCodeConverter converter;
    // No layout is stored before the first call, so that call always fills in the labels.
    if (std::exchange(m_lastKeyboardLayout, converter.layoutName()) == converter.layoutName())
        return;
    computerKeys::Strings strings;
    for (const auto& cap : computerKeys::keycaps())
        strings[cap.key] = converter.translateKeyCode(cap.key);
    m_detailsView->setKeyboardStringsFromDictionary(strings);
    m_keyboardView->setKeyboardStringsDictionary(strings);
}
