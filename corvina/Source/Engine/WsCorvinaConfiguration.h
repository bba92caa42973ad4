// What the engine currently plays with. Updated on the process thread, read by other threads.
#pragma once

#include <QString>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "corvina/Source/Engine/WsTimeSignature.h"
#include "corvina/Source/Mixer/Models/TransformGraph.h"
#include "pelionpro/core/PnTypes.h"

class WsController;
class WsCorvinaEngine;
class WsHardwareSetup;
class WsNodeEngine;
class WsParameterMapping;
class WsParameterMappingLink;

class WsCorvinaConfiguration {
public:
    // The reason for an update.
    enum UpdateMode { Ordinary = 0, PatchChange = 1, ConcertOrPortsChanged = 2 };

    // The engine outlives it.
    explicit WsCorvinaConfiguration(WsCorvinaEngine& engine) : m_engine(engine) {}

    // Prevents updates while locked. Recursive. Lock it before the workspace's lock, never after.
    void lockConfiguration() { m_lock.lock(); }
    void unlockConfiguration() { m_lock.unlock(); }

    // The concert's project, which owns the strips that are played; null before it is open. Real-time safe.
    PNDOCUMENT pelionDocument() const { return m_pelionDocument; }
    // When this returns, no event is on its way to the previous project.
    void setPelionDocument(PNDOCUMENT document);

    // The layout's assignments, which also define its keyboards. Used from the next update on.
    void setHardwareSetup(const std::shared_ptr<WsHardwareSetup>& setup);

    // ---- Mappings

    // The curve from a controller's value to a mapping's range, before flipping: the mapping's own graph, or else the
    // default.
    static TransformGraph scalingGraphForMappingAndAssignment(
        const WsParameterMapping& mapping, const std::optional<WsController>& assignment);
    static TransformGraph defaultGraphForMappingAndAssignment(
        const WsParameterMapping& mapping, const std::optional<WsController>& assignment);

    // ---- States that actions show
    //
    // These actions are notified of changes by a MappingEvent with the mapping that has caused it, or null.

    bool isMasterMuted() const;
    void setIsMasterMutedFromMapping(bool isMuted, const std::shared_ptr<WsParameterMapping>& mapping);
    bool isRecording() const { return m_isRecording; }
    void setIsRecordingFromMapping(bool isRecording, const std::shared_ptr<WsParameterMapping>& mapping);
    bool resetCompareActive() const { return m_resetCompareActive; }
    void setResetCompareActiveFromMapping(bool isActive, const std::shared_ptr<WsParameterMapping>& mapping);
    // While true, no parameter counts as touched.
    bool resetCompareInProgress() const { return m_resetCompareInProgress; }
    void setResetCompareInProgress(bool isInProgress) { m_resetCompareInProgress = isInProgress; }
    // How far the whole concert is tuned up or down, in cents.
    int8_t globalTuning() const { return m_globalTuning; }
    void setGlobalTuning(int8_t tuning);
    // As last reported by the document: the tuner, the load in per cent, and the transport.
    bool isTunerActive() const { return m_isTunerActive; }
    void setIsTunerActive(bool isActive);
    int cpuLoad() const { return m_cpuLoad; }
    void setCpuLoad(int percent);
    bool isPlaying() const { return m_isPlaying; }
    void setIsPlaying(bool isPlaying);
    // Whether there is something to stop: the transport or songs, which have a Play of their own.
    bool canStopPlaying() const { return m_isPlaying || m_areSongsPlaying; }
    void setAreSongsPlaying(bool arePlaying);

    // ---- Time

    // The current tempo in beats per minute, and the current metre.
    float tempo() const { return m_tempo; }
    WsTimeSignature timeSignature() const { return m_timeSignature; }
    // Call when a concert was read. Patches in a set without a tempo or time signature keep the current ones.
    void startWithTimeOf(const WsNodeEngine& concert);
    // setTempo() cannot be undone, and ignores values outside 5 to 990. tapTempo() sets the tempo by tapping.
    void setTempo(float tempo);
    void tapTempo();
    // Stores the MIDI layer's tempo in the concert and announces it.
    void tempoChanged();
    // The concert takes its tempo from MIDI clock.
    bool followsMIDITempo() const;
    // The next update applies the current node's tempo. Other updates leave the tempo alone.
    void didSetNewTempo() { m_isTempoDue = true; }

    // The current transposition of a keyboard, in semitones. Real-time safe.
    int32_t getTransposeOffsetForKeyboardIndex(int32_t index) const;

    // The keyboards, parts and mappings that are played, a line each. For the log.
    QString routingDescription();

    // Applies the settings of the current node and plays its parts. Process thread.
    void update(UpdateMode mode);
    // Announces a tempo that MIDI clock has set. Process thread.
    void followOutsideTempo();

    // ---- Offered: Corvina does not call these ----

    // All mappings as of the last update, grouped by screen control.
    std::vector<WsParameterMappingLink> allCurrentMappings() const;
    void setTransposeOffsetForKeyboardIndex(int32_t offset, int32_t index);

private:
    void updateTime(const WsNodeEngine& node, UpdateMode mode);
    void updateTuning(const WsNodeEngine& node) const;
    void announceTempo(float tempo);
    template <typename State>
    void changeState(std::atomic<State>& state, State value, const QString& event,
        const std::shared_ptr<WsParameterMapping>& mapping = nullptr);

    WsCorvinaEngine& m_engine;
    std::recursive_mutex m_lock;
    std::shared_ptr<WsHardwareSetup> m_hardwareSetup;
    std::vector<int32_t> m_strips;  // of the current node. Process thread only.
    std::atomic<PNDOCUMENT> m_pelionDocument = nullptr;
    std::atomic<float> m_tempo = 120;
    std::atomic<WsTimeSignature> m_timeSignature;
    std::atomic<bool> m_isTempoDue = true;      // the current node's tempo is still to be set
    std::weak_ptr<WsNodeEngine> m_tempoSource;  // see WsNodeEngine::nodeWithTempo(). Process thread only.
    std::atomic<bool> m_isPlaying = false;
    std::atomic<bool> m_areSongsPlaying = false;
    std::atomic<bool> m_isRecording = false;
    std::atomic<bool> m_isTunerActive = false;
    std::atomic<int8_t> m_globalTuning = 0;
    std::atomic<int> m_cpuLoad = 0;
    std::atomic<bool> m_resetCompareActive = false;
    std::atomic<bool> m_resetCompareInProgress = false;
};
