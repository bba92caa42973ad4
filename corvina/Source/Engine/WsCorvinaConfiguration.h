// What the engine plays with just now. The process thread brings it up to date; other threads read it.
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
    // Why the configuration is brought up to date.
    enum UpdateMode { Ordinary = 0, PatchChange = 1, ConcertOrPortsChanged = 2 };

    // The engine outlives it.
    explicit WsCorvinaConfiguration(WsCorvinaEngine& engine) : m_engine(engine) {}

    // Keeps the configuration as it is. One thread may lock it several times, and before the workspace's lock.
    void lockConfiguration() { m_lock.lock(); }
    void unlockConfiguration() { m_lock.unlock(); }

    // The concert's project, whose strips are played; null before it is open. Also on threads that play.
    PNDOCUMENT pelionDocument() const { return m_pelionDocument; }
    // When this returns, no event is on its way to the one before.
    void setPelionDocument(PNDOCUMENT document);

    // The layout's assignments, which say what the keyboards are. From the next update on.
    void setHardwareSetup(const std::shared_ptr<WsHardwareSetup>& setup);

    // ---- Mappings

    // Those of the last update, screen control by screen control.
    std::vector<WsParameterMappingLink> allCurrentMappings() const;
    // The way from a controller to a mapping's range, before that is flipped: its own graph, or else the default one.
    static TransformGraph scalingGraphForMappingAndAssignment(
        const WsParameterMapping& mapping, const std::optional<WsController>& assignment);
    static TransformGraph defaultGraphForMappingAndAssignment(
        const WsParameterMapping& mapping, const std::optional<WsController>& assignment);

    // ---- States that actions show
    //
    // A change is told to them as a MappingEvent, with the mapping that has caused it, or null.

    bool isMasterMuted() const;
    void setIsMasterMutedFromMapping(bool isMuted, const std::shared_ptr<WsParameterMapping>& mapping);
    bool isRecording() const { return m_isRecording; }
    void setIsRecordingFromMapping(bool isRecording, const std::shared_ptr<WsParameterMapping>& mapping);
    bool resetCompareActive() const { return m_resetCompareActive; }
    void setResetCompareActiveFromMapping(bool isActive, const std::shared_ptr<WsParameterMapping>& mapping);
    // Meanwhile no parameter counts as touched.
    bool resetCompareInProgress() const { return m_resetCompareInProgress; }
    void setResetCompareInProgress(bool isInProgress) { m_resetCompareInProgress = isInProgress; }
    // How far the whole concert is tuned up or down, in cents.
    int8_t globalTuning() const { return m_globalTuning; }
    void setGlobalTuning(int8_t tuning);
    // What the document has last said of its tuner, of the load in per cent, and of the transport.
    bool isTunerActive() const { return m_isTunerActive; }
    void setIsTunerActive(bool isActive);
    int cpuLoad() const { return m_cpuLoad; }
    void setCpuLoad(int percent);
    bool isPlaying() const { return m_isPlaying; }
    void setIsPlaying(bool isPlaying);

    // ---- Time

    // The current tempo in beats per minute, and the current metre.
    float tempo() const { return m_tempo; }
    WsTimeSignature timeSignature() const { return m_timeSignature; }
    // Sets the tempo by hand, without undo; one that is not from 5 to 990 is refused. The second does so by a tap.
    void setTempo(float tempo);
    void tapTempo();
    // The concert takes over the tempo of the MIDI layer, and it is announced.
    void tempoChanged();
    // The concert takes its tempo from MIDI clock.
    bool followsMIDITempo() const;
    // The next update sets the tempo that the current node asks for. Other updates leave the tempo alone.
    void setDidSetNewTempo(bool didSet) { m_didSetNewTempo = didSet; }

    // By how many semitones the keyboard of that number is transposed just now. Also on threads that play.
    int32_t getTransposeOffsetForKeyboardIndex(int32_t index) const;
    void setTransposeOffsetForKeyboardIndex(int32_t offset, int32_t index);

    // The keyboards, parts and mappings that are played, a line each. For the log.
    QString routingDescription();

    // Takes over what the current node says, and has its parts played. On the process thread.
    void update(UpdateMode mode);
    // Announces a tempo that MIDI clock has set. On that thread, too.
    void followOutsideTempo();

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
    std::atomic<PNDOCUMENT> m_pelionDocument = nullptr;
    std::atomic<float> m_tempo = 120;
    std::atomic<WsTimeSignature> m_timeSignature;
    std::atomic<bool> m_didSetNewTempo = false;
    bool m_isTempoDue = true;  // the current node's; of the process thread
    std::atomic<bool> m_isPlaying = false;
    std::atomic<bool> m_isRecording = false;
    std::atomic<bool> m_isTunerActive = false;
    std::atomic<int8_t> m_globalTuning = 0;
    std::atomic<int> m_cpuLoad = 0;
    std::atomic<bool> m_resetCompareActive = false;
    std::atomic<bool> m_resetCompareInProgress = false;
};
