// Plays the computer's keyboard as a MIDI keyboard on channel 1: notes, octave, velocity, pitch bend, modulation and
// the sustain pedal (see ComputerKeys.h). The keys can also be played on their picture with the mouse. Messages are
// handled as if they came in from a MIDI port. Main thread only.
#pragma once

#include <QSet>
#include <QTimer>
#include <array>
#include <optional>

#include "corvina/Source/Keyboard/ComputerKeys.h"
#include "frameworks/KxCore/ui/DfOctavePickerView.h"
#include "pelionpro/ui/ProgramKeys.h"

class QAbstractButton;
class WsNewCapsLockKeyboardDetailsView;
class WsNewCapsLockKeyboardView;

class WsNewCapsLockKeyboardController : public QObject {
    Q_OBJECT
public:
    // Creates its views in `content`, which must outlive it; they are hidden and disabled. Sends modulation 0.
    explicit WsNewCapsLockKeyboardController(QWidget* content);
    ~WsNewCapsLockKeyboardController() override;

    // True if the key was used. This includes all keys except the few that pass through, even while the keyboard is
    // disabled and plays nothing. Releases are handled while it is disabled, too.
    bool handleKeyCodeDown(KeyCode key, bool isARepeat);
    bool handleKeyCodeUp(KeyCode key);
    // Releases all notes, the pedal and the pitch wheel.
    void playingNotesOff();

    bool enabled() const;
    void setEnabled(bool isEnabled);

    // Values are limited to their range.
    int velocity() const { return m_velocity; }
    void setVelocity(int velocity);
    int octave() const { return m_octave; }
    void setOctave(int octave);
    // Only the values of the modulation keys are sent and displayed.
    int modulation() const { return m_modulation; }
    void setModulation(int value);

    // The white keys that the note keys can play.
    WhiteKeyRange range() const;
    void setLeftRangeKey(int whiteKey) { setOctave(whiteKey / WhiteKeyRange::keysInOctave); }

    // Updates the labels if the user has changed the keyboard layout.
    void updateKeyboardLayout();
    void allVisualKeysUp();

    QWidget& completeView() const { return *m_completeView; }
    WsNewCapsLockKeyboardView& keyboardView() const { return *m_keyboardView; }
    // Checked while the details are visible; the window makes room for them.
    QAbstractButton& detailsButton() const { return *m_detailsButton; }
    void showDependentViews() { m_completeView->show(); }
    void hideDependentViews() { m_completeView->hide(); }

    // ---- Offered: Corvina does not call these ----

    WsNewCapsLockKeyboardDetailsView& detailsView() const { return *m_detailsView; }

signals:
    // Emitted when the octave keys have changed the range.
    void rangeDidChange(WhiteKeyRange range);

private:
    static constexpr int pitchBendCenter = 8192;

    void endMissedKeys();
    void startNote(size_t slot);
    void stopNote(size_t slot);
    void setSustain(bool isDown);
    bool handledVelocityFromKey(KeyCode key, bool isDown);
    bool handledOctaveFromKey(KeyCode key, bool isDown);
    bool handledPitchBendFromKey(KeyCode key, bool isDown);
    bool handledModulationFromKey(KeyCode key);
    int pitchBendTarget() const;
    void glide();
    void sendPitchBend() const;

    void connectMouse();
    void holdWithMouse(KeyCode key);

    QWidget* m_completeView;
    WsNewCapsLockKeyboardView* m_keyboardView;
    WsNewCapsLockKeyboardDetailsView* m_detailsView;
    QAbstractButton* m_detailsButton;

    std::optional<NeededKeys> m_neededKeys;  // while it plays, also with the pointer on a plug-in's own window
    QSet<KeyCode> m_heldKeys;  // of the real keyboard
    QTimer m_heldKeysTimer;    // runs while there are any
    int m_velocity = 0;
    int m_octave = 0;
    int m_modulation = 0;
    std::array<std::optional<int>, computerKeys::slotCount> m_soundingNotes;
    std::array<bool, 2> m_isBendKeyHeld {};  // for bending down and up
    int m_pitchBendCurrent = pitchBendCenter;
    QTimer m_pitchBendTimer;  // runs while the pitch bend moves
    KeyCode m_lastMousePressedRawKey = KeyCode::None;
    std::optional<QString> m_lastKeyboardLayout;
};
