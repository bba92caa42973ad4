// The thread-safe part of a strip: values, notes, controllers and meters. It lives as long as its project, so late
// events for a deleted strip are harmless.
#pragma once

#include <algorithm>
#include <array>
#include <atomic>
#include <functional>
#include <optional>
#include <utility>
#include <vector>

#include "kxaudioengine/Engine/EngineTypes.h"
#include "kxaudioengine/Engine/Handoff/Relaxed.h"
#include "kxaudioengine/Engine/Host/HostRecords.h"
#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "pelionpro/core/Strips/Fader.h"
#include "platform/midi/CEv.h"

class CDriver;
class CPlugIn;
class MDPlug;

namespace pelion {

// A plug-in as seen by events.
struct LivePlugIn {
    explicit LivePlugIn(CPlugIn& node);

    // Returns whether the value is different afterwards: plug-ins can refuse or round it.
    bool setParam(int32_t index, int32_t value);

    CPlugIn& node;
    MDPlug* const plug;  // the same plug-in as an engine object
    // Which parameters any thread may set. Others have side effects and are set on the main thread.
    std::vector<bool> isLive;
    std::vector<std::atomic<bool>> changed;  // set by events, for PnStripChange
    std::vector<std::atomic<bool>> wasSet;   // see LiveStrip::wasSet()
    static constexpr int32_t kNone = INT32_MIN;
    // The latest values that events have requested for parameters that only the main thread sets.
    std::vector<std::atomic<int32_t>> wanted;
    // Where parameters return that are held for the moment; see PnSendCorvinaEvent().
    std::vector<std::atomic<int32_t>> returnsTo;
};

// The values that are stored.
struct StripValues {
    struct Send {
        int32_t volume = 0;
        bool isMuted = false;
        friend bool operator==(const Send&, const Send&) = default;
    };
    int32_t volume = kPnVolumeUnity;
    int32_t pan = 64;
    int32_t expression = 127;
    bool isMuted = false;
    bool isSoloed = false;
    uint32_t bypassed = 0;  // one bit per slot
    std::array<Send, kPnNumSends> sends {};
    friend bool operator==(const StripValues&, const StripValues&) = default;
};

class LiveStrip {
public:
    explicit LiveStrip(int32_t type) : m_type(type)
    {
        m_returns.fill(noReturn);
        m_returnsFromHold.fill(noReturn);
        forgetLoans();
    }

    // ---- Any thread

    Relaxed<bool> exists = false;
    Relaxed<int32_t> numChannels = 0;

    // Access the values of PnStripParam; return false for other indices. A new value is audible at once if the engine
    // is running. With `returnsTo`, it is held for the moment: the strip is saved with the value to which it returns.
    bool get(int32_t index, int32_t& value) const;
    bool set(int32_t index, int32_t value, CDriver* engine, std::optional<int32_t> returnsTo = {});
    // That value while the value is held, otherwise nullopt.
    std::optional<int32_t> heldValueReturnsTo(int32_t index) const;

    // True while the strip's patch is active. Solo only counts for active strips.
    Relaxed<bool> isActive = true;
    bool isSoloing() const { return m_isSoloed && isActive; }
    // Call it inside an EnginePass when the strip's patch begins, which the main thread may notice later: the strip's
    // effects outside are heard at once.
    void begin();
    bool isBeginning() const;
    // Tells the plug-ins whether the strip's patch is played. Inside an EnginePass.
    void tellPlugIns(bool isInPlay);
    // See PnStripsKeepTempo(). Inside an EnginePass.
    void keepTempo(bool keeps);
    // Reasons for silence besides mute: solo of other strips, and the end of its patch.
    void setSilencedBySolo(bool isSilenced, CDriver* engine) { silence(m_isSilencedBySolo, isSilenced, engine); }
    bool isSilencedBySolo() const { return m_isSilencedBySolo; }
    void setCutOff(bool isCutOff, CDriver* engine) { silence(m_isCutOff, isCutOff, engine); }

    // A pedal changes the expression temporarily; restoring returns to the value that was set last. Returns false if
    // nothing changes.
    void moveExpression(int32_t value, CDriver* engine);
    bool restoreExpression(CDriver* engine);
    int32_t ownExpression() const { return m_ownExpression; }
    // Moves it to where a pedal had it when the project was saved, until anything else changes it.
    void reopenExpression(int32_t value, CDriver* engine);
    bool hasReopenedExpression() const { return m_hasReopenedExpression; }

    // See PnStripReturnLater().
    void returnLater(int32_t index, int32_t value) { m_returns[size_t(index)] = value; }
    std::vector<std::pair<int32_t, int32_t>> takeReturns();
    // See PnStripLend().
    void lend(int32_t index, std::optional<int32_t> own);
    void endLoan(int32_t index);
    void forgetLoans() { m_ownValues.fill(noReturn); }
    // See PnStripOwnValue().
    std::optional<int32_t> ownValue(int32_t index) const;

    // Sends an event to the strip's instrument and stores controller values. Without an engine it only stores them.
    void play(const MidiRegion& event, CDriver* engine);
    // Ends all notes immediately.
    void endAllNotes(CDriver* engine);
    // The last message of each controller on each channel, in the order in which they came.
    std::vector<CEv> controllers() const;
    // True while a key, or a pedal that sustains notes, is held.
    bool isHolding() const;
    // Resets stored controllers and notes, for a new strip.
    void forgetEvents();

    // The latest meter values, by PnMeterPoint.
    struct Meter {
        Relaxed<int32_t> count = 0;
        std::array<Relaxed<float>, 8> level {};
        std::array<Relaxed<float>, 8> peak {};
    };
    std::array<Meter, 2> meters;

    // The plug-ins in the slots. Only access them inside an EnginePass.
    std::array<std::atomic<LivePlugIn*>, kPnNumSlots> plugIns {};

    // ---- Main thread

    // Returns the present values, with the expression that was set last instead of the pedal's.
    StripValues values() const;
    // The same, but with the values to which the strip will return: see set() and PnStripReturnLater().
    StripValues valuesToSave() const;
    // The given values, but with the strip's own ones where it has lent them: see PnStripLend().
    StripValues withOwnValues(const StripValues& values) const;
    void setValues(const StripValues& values);
    // Sets all values, but those that are held only return to the new ones. Also keeps the pedal's expression while
    // that overrides it.
    void takeValues(const StripValues& values);

    // Sets the strip's engine stream (two for an output pair). Without a kind: none.
    void setStream(StreamKind kind, Long index);
    void setNoStream() { m_stream = Stream(); }

    Relaxed<int32_t> panLaw = 0;
    std::array<Relaxed<int32_t>, kPnNumSends> sendModes {};
    // Sends the levels that result from all values to the engine. Thread-safe.
    void applyLevels(CDriver& engine);

    // Events other than releases are only played while the strip is awake. Until then, controllers and notes are
    // stored: the patch may have just become active, and the main thread may wake the strip late. After waking, held
    // notes start, however late that is; a note that has been released already is played with its original length, or
    // dropped if it would be too late.
    Relaxed<bool> isAwake = false;
    // Call it after waking or with a new instrument: plays the held notes. Returns false if the engine has no
    // instrument yet.
    bool resume(CDriver& engine);
    // When the engine has lost its notes: resume() starts those again whose keys are held.
    void keepHeldNotes();
    // Ends all notes if a note-off was lost.
    void endLostNotes(CDriver& engine);
    // Returns once whether events have come without an engine: a new one then needs resume().
    bool takeMissedEvents() { return m_hasMissedEvents && m_hasMissedEvents.exchange(false); }

    // Records that an event has changed a value of the strip or one of its plug-ins. Thread-safe.
    void markChanged(int32_t index);
    void markPlugInChanged(LivePlugIn& plugIn, int32_t index);
    // Records that an event has set a value, even to the one that it had.
    void markSet(int32_t index) { m_wasSet[size_t(index)] = true; }
    // Whether that has happened since forgetSets(), which forgets it for the plug-ins, too.
    bool wasSet(int32_t index) const { return m_wasSet[size_t(index)]; }
    void forgetSets();
    // Calls `report` for each change since the last call; the strip's own values have slot -1.
    void takeChanges(const std::function<void(int32_t slot, int32_t index)>& report);

private:
    struct Stream {
        int16_t kind = -1;
        int16_t index = 0;
    };
    static_assert(std::atomic<Stream>::is_always_lock_free);

    void didChange(int32_t index, CDriver* engine);
    void silence(std::atomic<bool>& reason, bool applies, CDriver* engine);
    bool isSilenced() const { return m_isSilencedBySolo || m_isCutOff; }
    Fader fader() const;
    void forgetControllers();
    void remember(const MidiRegion& event);
    Long send(const MidiRegion& event, CDriver& engine);
    void keepNote(const MidiRegion& event);
    bool endKeptNote(size_t key);
    void playKeptNote(size_t key, CDriver& engine);
    void sendMissedRelease(size_t key, CDriver& engine);

    const int32_t m_type;
    Relaxed<uint64_t> m_beganAt = uint64_t(0);  // microseconds
    std::atomic<Stream> m_stream { Stream() };
    std::atomic<uint32_t> m_version = 0;  // incremented with each changed value

    Relaxed<int32_t> m_volume = kPnVolumeUnity;
    Relaxed<int32_t> m_pan = 64;
    Relaxed<int32_t> m_expression = 127;
    Relaxed<int32_t> m_ownExpression = 127;  // expression without the pedal
    Relaxed<bool> m_hasReopenedExpression = false;
    Relaxed<bool> m_isMuted = false;
    Relaxed<bool> m_isSoloed = false;
    std::atomic<bool> m_isSilencedBySolo = false;
    std::atomic<bool> m_isCutOff = false;
    std::atomic<uint32_t> m_bypassed = 0;
    std::array<Relaxed<int32_t>, kPnNumSends> m_sendVolumes {};
    std::array<Relaxed<bool>, kPnNumSends> m_sendMutes {};
    static constexpr int32_t noReturn = -1;
    using Returns = std::array<Relaxed<int32_t>, 80>;
    Returns m_returns;
    Returns m_returnsFromHold;
    Returns m_ownValues;  // of what is lent
    StripValues valuesWith(const StripValues& values, std::initializer_list<const Returns*> returns) const;
    std::array<std::atomic<bool>, 80> m_changed {};
    std::array<std::atomic<bool>, 80> m_wasSet {};
    std::atomic<bool> m_hasChanges = false;  // in the strip or in a plug-in; set after recording the change

    // Status and last data byte of a MIDI message; 0: none yet.
    using Held = uint16_t;
    // For each channel and number: 0, or the number of its last move << 8 | controllerMoved | value.
    static constexpr uint32_t controllerMoved = 0x80;
    std::array<Relaxed<uint32_t>, size_t(midi::channelCount) * 128> m_controllers {};
    Relaxed<uint32_t> m_controllerMoves = 0U;
    std::array<Relaxed<Held>, 128> m_keys {};  // the note-ons of held keys
    std::array<Relaxed<int32_t>, 128> m_repeats {};  // further note-ons of keys that were down, since any note-off
    bool isPlayedByTrigger() const
    {
        return std::ranges::any_of(m_repeats, [](int32_t count) { return count >= midi::repeatsOfTrigger; });
    }
    std::atomic<uint32_t> m_pitchBend = 0;  // status and both data bytes
    Relaxed<Held> m_pressure = Held(0);
    Relaxed<Held> m_waitingProgram = Held(0);  // a program change that was not yet sent to the engine
    // A note that was not yet sent to the engine.
    struct WaitingNote {
        Held message = 0;
        uint16_t length = 0;     // in milliseconds; 0 while the key is held
        uint32_t pressedAt = 0;  // in milliseconds; wraps around
    };
    static_assert(std::atomic<WaitingNote>::is_always_lock_free);
    bool isOutOfTime(const WaitingNote& note) const;
    bool isPedalDown(uint8_t pedal = midi::Sustain) const;

    std::array<std::atomic<WaitingNote>, 128> m_waitingNotes {};
    std::atomic<uint32_t> m_pedalDownAt = 0;  // in the same unit
    std::atomic<bool> m_hasLostNoteEnd = false;
    std::atomic<bool> m_hasMissedEvents = false;
    std::array<std::atomic<Held>, 128> m_missedReleases {};  // of notes that the next engine may already play
};

}  // namespace pelion
