// Plays the computer's keyboard as a MIDI keyboard on channel 1: notes, octave, velocity, pitch bend, modulation and
// the sustain pedal (ComputerKeys.h). The mouse plays the same keys on their picture. Whatever it plays goes the way of
// messages that come in at a port. Main thread only.
#pragma once

#include <QTimer>
#include <array>
#include <optional>

#include "corvina/Source/Keyboard/ComputerKeys.h"
#include "frameworks/KxCore/ui/DfOctavePickerView.h"

class QAbstractButton;
class WsNewCapsLockKeyboardDetailsView;
class WsNewCapsLockKeyboardView;

class WsNewCapsLockKeyboardController : public QObject {
    Q_OBJECT
public:
    // Makes its views in `content`, which outlives it: hidden and disabled. Sends modulation 0.
    explicit WsNewCapsLockKeyboardController(QWidget* content);
    ~WsNewCapsLockKeyboardController() override;

    // True when the key was used. That is every key but the few that pass through, even while the keyboard is disabled
    // and plays none. Releases count while it is disabled, too.
    bool handleKeyCodeDown(KeyCode key, bool isARepeat);
    bool handleKeyCodeUp(KeyCode key);
    // Lets go the notes, the pedal and the pitch wheel.
    void playingNotesOff();

    bool enabled() const;
    void setEnabled(bool isEnabled);

    // Each is kept within its range.
    int velocity() const { return m_velocity; }
    void setVelocity(int velocity);
    int octave() const { return m_octave; }
    void setOctave(int octave);
    // Only the values of the modulation keys are sent and shown.
    int modulation() const { return m_modulation; }
    void setModulation(int value);

    // The white keys that the note keys play.
    WhiteKeyRange range() const;
    void setLeftRangeKey(int whiteKey) { setOctave(whiteKey / WhiteKeyRange::keysInOctave); }

    // Labels the keys anew if the user has chosen another layout.
    void updateKeyboardLayout();
    void allVisualKeysUp();

    QWidget& completeView() const { return *m_completeView; }
    WsNewCapsLockKeyboardView& keyboardView() const { return *m_keyboardView; }
    WsNewCapsLockKeyboardDetailsView& detailsView() const { return *m_detailsView; }
    // Checked while the details are to be seen; the window makes room for them.
    QAbstractButton& detailsButton() const { return *m_detailsButton; }
    void showDependentViews() { m_completeView->show(); }
    void hideDependentViews() { m_completeView->hide(); }

signals:
    // By the octave keys.
    void rangeDidChange(WhiteKeyRange range);

private:
    static constexpr int pitchBendCenter = 8192;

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

    int m_velocity = 0;
    int m_octave = 0;
    int m_modulation = 0;
    std::array<std::optional<int>, computerKeys::slotCount> m_soundingNotes;
    std::array<bool, 2> m_isBendKeyHeld {};  // down and up
    int m_pitchBendCurrent = pitchBendCenter;
    QTimer m_pitchBendTimer;  // runs while the bend glides
    KeyCode m_lastMousePressedRawKey = KeyCode::None;
    std::optional<QString> m_lastKeyboardLayout;
};
