// A project: the object behind PNDOCUMENT. It holds the strips; while it is the active one and there is an engine, it
// also has them played (ProjectSound). Main thread, where nothing else is said.
#pragma once

#include <array>
#include <atomic>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "kxaudioengine/Engine/PlugIns/AutosavedSounds.h"
#include "pelionpro/core/Files/FileCollector.h"
#include "pelionpro/core/Listening/FeedbackWatch.h"
#include "pelionpro/core/Listening/Tuner.h"
#include "pelionpro/core/PlugIns/PnPlugIn.h"
#include "pelionpro/core/PnCallbacks.h"
#include "pelionpro/core/Project/ProjectData.h"
#include "pelionpro/core/Project/ProjectSound.h"
#include "pelionpro/core/Project/Solo.h"
#include "pelionpro/core/Time/Metronome.h"
#include "pelionpro/core/Time/Transport.h"
#include "pelionpro/core/Tuning/ProjectTuning.h"
#include "platform/base/HandoffQueue.h"
#include "platform/base/Published.h"

struct PnProgress {
    double value = 0;
    std::string text;
};

class PnProject {
public:
    PnProject();
    ~PnProject();
    PnProject(const PnProject&) = delete;
    PnProject& operator=(const PnProject&) = delete;

    struct Callbacks {
        PnNameCallback pluginWindowTitle;
        PnNameCallback channelStripName;
        std::function<void(const PnProgress&)> startupText;
        std::function<void(const PnProgress&)> progress;
        std::function<void()> audioDeviceAdded;
        std::function<void()> audioDeviceRemoved;
        std::function<void()> plugInsReloaded;
        std::function<void(double)> tempo;
        std::function<void(bool)> playStop;
        std::function<void(const PnParameterChange&)> parameterChange;
        std::function<void(std::span<const PnStripChange>)> stripChange;
        std::function<void()> feedbackDetected;
    } callbacks;

    pelion::SongData song;        // its tempo is that of the plug-ins; the meter stands in the transport
    pelion::Transport transport;  // any thread
    pelion::ProjectTuning tuning;
    HandoffQueue<PnParameterChange> parameterChanges { 1023 };  // from any thread
    std::string path;           // of the concert, or empty
    pelion::FileCopies copies;  // of files that it plays: the stored project names these
    pelion::UsedFiles knownFiles;  // all that it has named since it was opened, and undo may bring back
    std::optional<pelion::FileCollector::Kinds> consolidates;  // what the next save copies, whatever the flags say
    // What the stored project is to name for a file that is played.
    std::string storedPath(const std::string& file) const;
    AutosavedSounds autosavedSounds;
    void* nsDocument = nullptr;
    std::vector<uint8_t> interfaceSettings;  // see PnApogee.h

    pelion::ProjectData data() const;
    // Replaces everything.
    void setData(pelion::ProjectData data);
    void clear();

    // ---- Strips

    const pelion::Strips& strips() const { return m_strips; }
    pelion::Strip* find(int32_t instance) const;
    // Null when there is one already, or too many.
    pelion::Strip* create(int32_t type, int32_t index);
    void remove(int32_t instance);

    // The strip as any thread may use it; null when there never was one.
    pelion::LiveStrip* live(int32_t instance) const;
    // After a change of a solo. Any thread, inside an EnginePass.
    void applySolo(CDriver* engine) const;
    // See PnStripsWake().
    void wakeAhead(std::span<const int32_t> instances);

    // Changes a strip's settings, and lets the engine follow.
    void setNumChannels(pelion::Strip& strip, int32_t count);
    void setInput(pelion::Strip& strip, const PnStripInput& input);
    void setInputBypassed(pelion::Strip& strip, bool isBypassed);
    void setInputCut(pelion::Strip& strip, bool isCut);
    void setOutput(pelion::Strip& strip, const PnStripOutput& output);
    void setSend(pelion::Strip& strip, size_t send, const PnSend& value);
    void setPanLaw(int32_t law);
    void setTempo(double bpm);
    void setMetronome(const pelion::MetronomeSettings& settings);
    void setTuner(const pelion::TunerSettings& settings);
    std::atomic<float> tunedFrequency = 0;  // any thread
    // After a change of what is protected.
    void updateFeedbackWatches();
    void feedbackCame(pelion::Strip& input) const;
    void setActive(pelion::Strip& strip, bool isActive, int32_t milliseconds);
    bool setParam(pelion::Strip& strip, int32_t slot, int32_t index, int32_t value);

    // Its own sound, also while it is compared with another one.
    pelion::StripData dataOf(const pelion::Strip& strip) const;
    // Loads everything except the strip's number. Plug-ins that are already there keep playing.
    void fill(pelion::Strip& strip, pelion::StripData data);

    // ---- Plug-ins

    // Puts a plug-in into the slot, in place of what was there. False when it cannot be loaded; an unknown one is kept.
    bool setPlugIn(pelion::Strip& strip, size_t slot, std::optional<pelion::PlugInData> plugIn);

    // See PnInsertRearrange. The moves are possible.
    void rearrange(std::span<const PnSlotMove> moves);

    // ---- The engine

    // Loads the plug-ins that were not known before.
    void loadMissing();
    void engineDidStart();
    void engineWillStop();
    void engineDidReset();
    void setActiveProject(bool isActive);
    void idle();
    // An instrument file has been loaded, or could not be. True when the user has to be told of that.
    bool instrumentCame(const std::string& file);

private:
    // Plug-ins are made before the MIDI lock is taken, as some take seconds. Then they change places, inside the lock.
    using NewPlugIns = std::map<size_t, std::unique_ptr<pelion::PlugInSlot>>;  // by slot; null leaves it empty
    bool make(const pelion::Strip& strip, int32_t channels, pelion::PlugInSlot& plugIn);
    // Adds those that have to be made anew, so that each fits the signal which will reach it.
    void makeFitting(const pelion::Strip& strip, int32_t channels, NewPlugIns& plugIns);
    void replace(pelion::Strip& strip, NewPlugIns plugIns);
    void fitPlugIns(pelion::Strip& strip);
    void play(pelion::Strip& strip, size_t slot);
    void take(pelion::Strip& strip, size_t slot);
    void move(std::span<const PnSlotMove> moves, pelion::Strip& origin, pelion::Strip& target);
    bool changesOrder(std::span<const PnSlotMove> moves) const;
    void updateSound();
    void updateTuner();
    void updateSolo();
    void applyTempo();
    void reportChanges();
    void reportTime();
    void reportFeedback();
    void endListening();
    void showProgress();

    pelion::Strips m_strips;
    std::vector<pelion::UnknownChunk> m_unknown;
    bool m_isActive = false;
    uint64_t m_progressShown = 0;  // microseconds
    std::unique_ptr<pelion::ProjectSound> m_sound;
    std::unique_ptr<pelion::Metronome> m_metronome;  // with the sound
    pelion::MetronomeSettings m_metronomeSettings;
    std::unique_ptr<pelion::Tuner> m_tuner;  // while it is on, with the sound
    pelion::TunerSettings m_tunerSettings;
    std::map<int32_t, std::unique_ptr<pelion::FeedbackWatch>> m_feedbackWatches;  // by input strip, with the sound
    bool m_wasPlaying = false;  // as the program was last told
    Published<pelion::SoloRouting> m_soloRouting;

    static constexpr size_t kMostStrips = 256;  // of each type
    std::array<std::array<std::atomic<pelion::LiveStrip*>, kMostStrips>, kPnNumStripTypes> m_live {};
    std::vector<std::unique_ptr<pelion::LiveStrip>> m_liveStrips;
};
