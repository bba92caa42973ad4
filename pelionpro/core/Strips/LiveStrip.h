// What any thread may touch of a strip: its values, what it plays, its meters. Once made it lives as long as its
// project, so that a late event for a deleted strip does no harm.
#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <vector>

#include "kxaudioengine/Engine/EngineTypes.h"
#include "kxaudioengine/Engine/Handoff/Relaxed.h"
#include "kxaudioengine/Engine/Host/HostRecords.h"
#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "pelionpro/core/Strips/Fader.h"

class CDriver;
class CPlugIn;
class MDPlug;

namespace pelion {

// A plug-in as events reach it.
struct LivePlugIn {
    explicit LivePlugIn(CPlugIn& node);

    CPlugIn& node;
    MDPlug* const plug;  // the same, as the engine knows it
    // Which parameters any thread may set. The others do more than take a value, and are left to the main thread.
    std::vector<bool> isLive;
    std::vector<std::atomic<bool>> changed;  // by an event, for PnStripChange
    // What events have last asked of those that are left to the main thread.
    static constexpr int32_t kNothingWanted = INT32_MIN;
    std::vector<std::atomic<int32_t>> wanted;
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
    uint32_t bypassed = 0;  // one bit for each slot
    std::array<Send, kPnNumSends> sends {};
    friend bool operator==(const StripValues&, const StripValues&) = default;
};

class LiveStrip {
public:
    explicit LiveStrip(int32_t type) : m_type(type) {}

    // ---- Any thread

    Relaxed<bool> exists = false;
    Relaxed<int32_t> numChannels = 0;

    // The values of PnStripParam; false for others. A new value is heard at once when there is an engine.
    bool get(int32_t index, int32_t& value) const;
    bool set(int32_t index, int32_t value, CDriver* engine);

    // Its patch is played. Only then its solo counts.
    Relaxed<bool> isActive = true;
    bool isSoloing() const { return m_isSoloed && isActive; }
    // What silences it besides its mute: the solos of others, and the end of its patch.
    void setSilencedBySolo(bool isSilenced, CDriver* engine) { silence(m_isSilencedBySolo, isSilenced, engine); }
    void setCutOff(bool isCutOff, CDriver* engine) { silence(m_isCutOff, isCutOff, engine); }

    // A pedal moves the expression for the time being; restoring brings back the value that was set last. False when
    // that changes nothing.
    void moveExpression(int32_t value, CDriver* engine);
    bool restoreExpression(CDriver* engine);

    // Plays an event on the strip's instrument, and remembers the controllers. Without an engine it does only that.
    void play(const MidiRegion& event, CDriver* engine);
    // Cuts off what sounds.
    void endAllNotes(CDriver* engine);
    // For a new strip, which has heard nothing yet.
    void forgetEvents();

    // The last reading of the meters, by PnMeterPoint.
    struct Meter {
        Relaxed<int32_t> count = 0;
        std::array<Relaxed<float>, 8> level {};
        std::array<Relaxed<float>, 8> peak {};
    };
    std::array<Meter, 2> meters;

    // The plug-ins in the slots, inside an EnginePass.
    std::array<std::atomic<LivePlugIn*>, kPnNumSlots> plugIns {};

    // ---- Main thread

    // With the expression that was set last, and not where the pedal has moved it.
    StripValues values() const;
    void setValues(const StripValues& values);
    // The same, but a pedal that is down keeps the expression there.
    void takeValues(const StripValues& values);

    // Where the strip is heard: a stream, or two for an output pair. No kind: nowhere.
    void setStream(StreamKind kind, Long index);
    void setNoStream() { m_stream = Stream(); }

    Relaxed<int32_t> panLaw = 0;
    std::array<Relaxed<int32_t>, kPnNumSends> sendModes {};
    // Gives the engine the levels that follow from all values. Any thread.
    void applyLevels(CDriver& engine);

    // Events play only while the strip is awake. Controllers are remembered, and so are notes: their patch may have
    // begun just now, and the main thread may be late to wake the strip. What is still held sounds then, however late
    // that is; a short note sounds as long as it was, or not at all if it would come out of time.
    Relaxed<bool> isAwake = false;
    // After waking, or with a new instrument: what the player holds down. False: the engine has no instrument yet.
    bool resume(CDriver& engine);
    // Ends all notes if the end of one was lost.
    void endLostNotes(CDriver& engine);

    // Events have changed a value of the strip, or of one of its plug-ins. Any thread.
    void noteChange(int32_t index);
    void notePlugInChange(LivePlugIn& plugIn, int32_t index);
    // Calls `report` with those that were noted since the last call; the strip's own values have slot -1.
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

    const int32_t m_type;
    std::atomic<Stream> m_stream { Stream() };
    std::atomic<uint32_t> m_version = 0;  // counts changed values

    Relaxed<int32_t> m_volume = kPnVolumeUnity;
    Relaxed<int32_t> m_pan = 64;
    Relaxed<int32_t> m_expression = 127;
    Relaxed<int32_t> m_ownExpression = 127;  // without the pedal
    Relaxed<bool> m_isMuted = false;
    Relaxed<bool> m_isSoloed = false;
    std::atomic<bool> m_isSilencedBySolo = false;
    std::atomic<bool> m_isCutOff = false;
    std::atomic<uint32_t> m_bypassed = 0;
    std::array<Relaxed<int32_t>, kPnNumSends> m_sendVolumes {};
    std::array<Relaxed<bool>, kPnNumSends> m_sendMutes {};
    std::array<std::atomic<bool>, 80> m_changed {};
    std::atomic<bool> m_hasChanges = false;  // here or in a plug-in; set after the change is noted

    // A message's status and its last byte; 0: none yet.
    using Held = uint16_t;
    std::array<Relaxed<Held>, 128> m_controllers {};
    std::atomic<uint32_t> m_pitchBend = 0;  // status and both bytes
    Relaxed<Held> m_pressure = Held(0);
    // A note that the engine has not got yet.
    struct WaitingNote {
        Held message = 0;
        uint16_t length = 0;     // milliseconds; 0 while its key is down
        uint32_t pressedAt = 0;  // milliseconds, which wrap
    };
    static_assert(std::atomic<WaitingNote>::is_always_lock_free);
    bool isOutOfTime(const WaitingNote& note) const;
    bool isPedalDown() const;

    std::array<std::atomic<WaitingNote>, 128> m_waitingNotes {};
    std::atomic<uint32_t> m_pedalDownAt = 0;  // the same milliseconds
    std::atomic<bool> m_hasLostNoteEnd = false;
};

}  // namespace pelion
